#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "common_rtp/rtp_records.h"
#include "common_video/video_codec.h"

namespace VoctaRTC {

// Which part of a NAL unit, or of a VP8 frame, a packet carries.
enum VCMNaluCompleteness : int32_t { kNaluComplete = 1, kNaluStart = 2, kNaluIncomplete = 3, kNaluEnd = 4 };

// One received RTP payload, which it doesn't own, with what the jitter buffer needs to know of it.
struct VCMPacket {
  VCMPacket() = default;
  VCMPacket(std::span<const uint8_t> payload, const VrtcRTPHeader& rtp);

  void Reset() { *this = {}; }

  // H.264 packed by RFC 6184: any packet that begins a NAL unit counts as a first one, and lacks its start
  // code.
  bool IsPackedH264() const { return codec == kVideoCodecH264 && source_version >= 10; }

  // Which of its sender's streams it belongs to. They show the same pictures, with the same timestamps, but
  // number their packets each for itself.
  uint8_t stream() const { return video.simulcast_idx; }

  // The bytes that it takes in its frame, unpacked; none when the lengths of an aggregation packet are wrong.
  std::optional<size_t> UnpackedSize() const;
  // Writes those bytes.
  void Unpack(uint8_t* destination) const;

  std::span<const uint8_t> payload;
  uint8_t payload_type = 0;
  uint32_t timestamp = 0;
  int64_t ntp_time_ms = 0;
  uint16_t sequence_number = 0;
  bool marker_bit = false;
  FrameType frame_type = kFrameEmpty;
  VideoCodecType codec = kVideoCodecUnknown;
  bool is_first_packet = false;
  VCMNaluCompleteness completeness = kNaluComplete;
  bool insert_start_code = false;
  RTPVideoHeader video;
  uint8_t rotation = 0;  // quarter turns
  uint8_t source_version = 0;
};

}  // namespace VoctaRTC
