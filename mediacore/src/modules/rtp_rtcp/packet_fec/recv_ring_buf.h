#pragma once

#include <bitset>
#include <cstdint>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/packet_fec/evp_packet.h"

namespace VoctaRTC {

// One frame that is being received. Each body goes straight to its place, so the frame is rebuilt where it
// lies and handed out without a copy. The memory serves frame after frame.
class RecvRingBuf {
 public:
  static constexpr int64_t kNotComplete = -1;

  void Begin(const RecvPacketInfo& first_packet, size_t body_size, bool key_frame, bool low_stream);
  bool Has(int index) const { return received_[index]; }
  void Add(int index, std::span<const uint8_t> body, int64_t now_ms);

  // Returns the frame with its padding, or nothing when its packets differ in length. It has to be complete.
  std::span<const uint8_t> DecodeAFrame();

  const RecvPacketInfo& first_packet() const { return first_packet_; }
  int64_t frame_number() const { return first_packet_.frame_number; }
  bool complete() const { return complete_time_ != kNotComplete; }
  int64_t complete_time() const { return complete_time_; }
  bool key_frame() const { return key_frame_; }
  bool low_stream() const { return low_stream_; }
  size_t memory() const { return bodies_.capacity(); }

 private:
  RecvPacketInfo first_packet_;
  size_t body_size_ = 0;
  std::vector<uint8_t> bodies_;
  std::bitset<kMaxEvpPackets> received_;
  int count_ = 0;
  int64_t complete_time_ = kNotComplete;  // ms
  bool data_only_ = true;
  bool equal_lengths_ = true;
  bool key_frame_ = false;
  bool low_stream_ = false;
};

}  // namespace VoctaRTC
