#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

// The records in which frames and payloads pass between the coding modules and the transport.
namespace VoctaRTC {

inline constexpr size_t kRtpHeaderSize = 12;  // without CSRCs and extensions
inline constexpr size_t kRtpCsrcSize = 15;    // the most CSRCs that a header holds
inline constexpr int32_t kVideoPayloadTypeFrequency = 90000;

// Bits of the first two bytes of an RTP header.
inline constexpr uint8_t kRtpVersionMask = 0xC0;
inline constexpr uint8_t kRtpVersion2 = 0x80;
inline constexpr uint8_t kRtpPaddingBit = 0x20;
inline constexpr uint8_t kRtpExtensionBit = 0x10;
inline constexpr uint8_t kRtpMarkerBit = 0x80;
inline constexpr uint8_t kRtpPayloadTypeMask = 0x7F;

// What an encoded frame is.
enum FrameType : int32_t {
  kFrameEmpty = 0,
  kAudioFrameSpeech = 1,
  kAudioFrameCN = 2,  // comfort noise
  kVideoFrameKey = 3,
  kVideoFrameDelta = 4,
  kVideoFrameGolden = 5,
  kVideoFrameAltRef = 6,
  kVideoFrameAdditional = 7,  // means nothing to the engine, which passes it on
  kAudioFrameDtxSilent = 8,   // the silence goes on as it was
  kAudioFrameDtxRefresh = 9,  // renews the noise that the receiver plays
};

struct RTPHeaderExtension {
  int32_t transmission_time_offset = 0;  // from capture to sending, at 90 kHz
  uint32_t absolute_send_time = 0;       // seconds in Q18, 24 bits
  uint8_t rotation = 0;                  // quarter turns
};

// The header of an RTP packet.
struct RTPHeader {
  bool marker_bit = false;
  uint8_t payload_type = 0;  // audio: bit 7 marks a copy at a low bit rate
  uint16_t sequence_number = 0;
  uint32_t timestamp = 0;
  uint32_t ssrc = 0;
  uint8_t csrc_count = 0;
  std::array<uint32_t, kRtpCsrcSize> csrcs = {};
  uint8_t padding_length = 0;
  uint16_t header_length = 0;          // up to the payload
  int32_t payload_type_frequency = 0;  // Hz; not on the wire, the receiving side fills it in
  RTPHeaderExtension extension = {};
};

enum RtpVideoCodecTypes : int32_t {
  kRtpVideoNone = 0,
  kRtpVideoGeneric = 1,
  kRtpVideoVp8 = 2,
  kRtpVideoH264 = 3,
};

inline constexpr int16_t kNoPictureId = -1;
inline constexpr int16_t kNoTl0PicIdx = -1;
inline constexpr uint8_t kNoTemporalIdx = 255;
inline constexpr int32_t kNoKeyIdx = -1;

// The payload descriptor of RFC 7741.
struct RTPVideoHeaderVP8 {
  bool non_reference = false;
  int16_t picture_id = kNoPictureId;      // 0 to 32767
  int16_t tl0_pic_idx = kNoTl0PicIdx;     // 0 to 255
  uint8_t temporal_idx = kNoTemporalIdx;  // 0 to 3
  bool layer_sync = false;
  int32_t key_idx = kNoKeyIdx;  // 0 to 31
  int32_t partition_id = 0;
  bool beginning_of_partition = false;
  uint8_t size_digest = 0;  // of the encoded width and height; not on the wire
};

enum H264PacketizationTypes : int32_t { kH264SingleNalu = 0, kH264StapA = 1, kH264FuA = 2 };

struct RTPVideoHeaderH264 {
  uint8_t nalu_type = 0;
  H264PacketizationTypes packetization_type = kH264SingleNalu;
  // No payload format sets these three.
  bool single_nalu = false;
  bool reserved_flag = false;
  uint32_t reserved_value = 0;
  uint32_t frame_number = 0;  // the encoder's
};

// The part that belongs to RTPVideoHeader::codec counts.
struct RTPVideoTypeHeader {
  RTPVideoHeaderVP8 vp8 = {};
  RTPVideoHeaderH264 h264 = {};
};

struct RTPVideoHeader {
  uint16_t width = 0;  // 0 where the payload doesn't tell
  uint16_t height = 0;
  bool is_first_packet = false;
  uint8_t simulcast_idx = 0;
  RtpVideoCodecTypes codec = kRtpVideoNone;
  RTPVideoTypeHeader codec_header = {};
};

// What is known of a received RTP payload.
struct VrtcRTPHeader {
  RTPHeader header = {};
  FrameType frame_type = kFrameEmpty;
  RTPVideoHeader video = {};
  uint8_t source_version = 0;  // above 9, the sender packs H.264 by RFC 6184
  int64_t arrival_time_ms = 0;
  int64_t ntp_time_ms = 0;
};

// What a receiver reports of a stream (RFC 3550).
struct RtcpStatistics {
  uint8_t fraction_lost = 0;  // since the last report, in 1/256
  uint32_t cumulative_lost = 0;
  uint32_t extended_highest_sequence_number = 0;
  uint32_t jitter = 0;  // in timestamps
};

// Where the parts of an encoded frame lie in its payload.
struct RTPFragmentationHeader {
  struct Fragment {
    uint32_t offset = 0;
    uint32_t length = 0;
    uint16_t time_diff = 0;  // how far its timestamp lies behind the packet's
    uint8_t payload_type = 0;
  };

  // Adds empty fragments up to `size`; never removes one.
  void VerifyAndAllocateFragmentationHeader(uint16_t size) {
    if (size > fragments.size()) fragments.resize(size);
  }
  void CopyFrom(const RTPFragmentationHeader& other) { fragments = other.fragments; }

  std::vector<Fragment> fragments;
};

// Which losses the ULPFEC masks are made for.
enum FecMaskType : int32_t { kFecMaskRandom = 0, kFecMaskBursty = 1 };

// How much ULPFEC a kind of frame gets.
struct FecProtectionParams {
  int32_t protection_factor = 0;    // FEC packets for each media packet, in Q8: 0 to 255
  bool use_uep_protection = false;  // the first packets of a frame get FEC packets of their own
  int32_t max_fec_frames = 1;       // that one group may span
  FecMaskType mask_type = kFecMaskRandom;
};

}  // namespace VoctaRTC
