#pragma once

#include <cstdint>

#include "modules/video_coding/jitter_buffer/encoded_frame.h"
#include "modules/video_coding/jitter_buffer/session_info.h"

namespace VoctaRTC {

// What became of a packet.
enum VCMFrameBufferEnum : int32_t {
  kOutOfBoundsPacket = -7,
  kNotInitialized = -6,
  kOldPacket = -5,
  kGeneralError = -4,
  kFlushIndicator = -3,  // only a key frame helps now
  kTimeStampError = -2,
  kSizeError = -1,
  kNoError = 0,
  kIncomplete = 1,
  kCompleteSession = 3,
  kDecodableSession = 4,
  kDuplicatePacket = 5,
};

enum VCMFrameBufferStateEnum : int32_t {
  kStateEmpty = 0,  // no packet, or padding alone
  kStateIncomplete = 1,
  kStateComplete = 2,
  kStateDecodable = 3,  // incomplete, but good enough
};

// A slot of the jitter buffer: a frame while its packets come in.
class VCMFrameBuffer : public VCMEncodedFrame {
 public:
  static constexpr size_t kMaxBytes = 4'000'000;

  // Keeps its memory.
  void Reset();

  VCMFrameBufferEnum InsertPacket(const VCMPacket& packet, int64_t now_ms, const DecodePolicy& policy);
  // Makes it the VCMEncodedFrame that a decoder can take.
  void PrepareForDecode(bool missing_frame);

  const VCMSessionInfo& session() const { return session_; }
  uint8_t stream() const { return stream_; }
  bool IsKeyFrame() const { return session_.frame_type() == kVideoFrameKey; }

  void SetState(VCMFrameBufferStateEnum state) { state_ = state; }
  VCMFrameBufferStateEnum GetState() const { return state_; }
  bool CanBeDecoded() const { return state_ == kStateComplete || state_ == kStateDecodable; }

  // Whether it has entered the statistics of complete frames.
  void SetCountedFrame(bool counted) { counted_ = counted; }
  bool GetCountedFrame() const { return counted_; }

  // Counts its packets that came after they were missed.
  void IncrementNackCount() { ++nack_count_; }
  int32_t GetNackCount() const { return nack_count_; }
  bool IsRetransmitted() const { return nack_count_ > 0; }

  // Returns -1 before the first packet.
  int64_t LatestPacketTimeMs() const { return latest_packet_ms_; }

 private:
  VCMSessionInfo session_;
  uint8_t stream_ = 0;
  VCMFrameBufferStateEnum state_ = kStateEmpty;
  bool counted_ = false;
  int32_t nack_count_ = 0;
  int64_t latest_packet_ms_ = -1;
};

}  // namespace VoctaRTC
