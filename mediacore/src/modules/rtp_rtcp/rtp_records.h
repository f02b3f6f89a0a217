#pragma once

#include <cstdint>
#include <vector>

namespace VoctaRTC {

// What is known of a received RTP payload.
struct VrtcRTPHeader {
  bool marker_bit = false;
  uint8_t payload_type = 0;  // audio: bit 7 marks a copy at a low bit rate
  uint16_t sequence_number = 0;
  uint32_t timestamp = 0;
  uint32_t ssrc = 0;
  uint8_t audio_channels = 1;
};

// What a receiver reports of a stream (RFC 3550).
struct RtcpStatistics {
  uint8_t fraction_lost = 0;  // since the last report, in 1/256
  uint32_t cumulative_lost = 0;
  uint32_t extended_highest_sequence_number = 0;
  uint32_t jitter = 0;  // in timestamps
};

// What an encoded frame is.
enum FrameType : int32_t {
  kFrameEmpty = 0,
  kAudioFrameSpeech = 1,
  kAudioFrameCN = 2,  // comfort noise
  kVideoFrameKey = 3,
  kVideoFrameDelta = 4,
  kAudioFrameDtxSilent = 8,   // the silence goes on as it was
  kAudioFrameDtxRefresh = 9,  // renews the noise that the receiver plays
};

// Where the parts of an encoded frame lie in its payload.
struct RTPFragmentationHeader {
  struct Fragment {
    uint32_t offset = 0;
    uint32_t length = 0;
    uint16_t time_diff = 0;  // how far its timestamp lies behind the packet's
    uint8_t payload_type = 0;
  };
  std::vector<Fragment> fragments;
};

}  // namespace VoctaRTC
