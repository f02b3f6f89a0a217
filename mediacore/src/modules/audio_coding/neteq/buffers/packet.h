#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <vector>

namespace VoctaRTC {

// RTP timestamps wrap around: of two, the one less than half the range ahead is the newer.
constexpr bool IsOlderTimestamp(uint32_t a, uint32_t b) { return a != b && b - a < 0x7FFFFFFF; }
// How far `to` is ahead. A sender's timestamps may jump, so it's cut to what lengths can safely be added to.
constexpr int SamplesBetween(uint32_t from, uint32_t to) {
  return static_cast<int>(std::min<uint32_t>(to - from, 1 << 24));
}

// One audio payload on its way to the decoder.
struct Packet {
  uint8_t payload_type = 0;
  uint16_t sequence_number = 0;
  uint32_t timestamp = 0;
  uint32_t ssrc = 0;
  std::vector<uint8_t> payload = {};
  bool primary = true;       // false for a redundant copy
  bool sync = false;         // stands for a packet that never came
  int32_t waiting_time = 0;  // output blocks of 10 ms spent in the buffer

  // Playing order. Of two with the same time, regular packets come before sync packets, and primary ones
  // before redundant ones.
  friend bool operator<(const Packet& a, const Packet& b);
};

using PacketList = std::list<Packet>;

}  // namespace VoctaRTC
