#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace VoctaRTC {

// Keeps a list of missing packets from being asked for again before the answer can have come.
class NackThrottle {
 public:
  // Returns the part of the list to ask for now: all of it once in one and a half round trips, and otherwise
  // what is new at its end. An RTT of 0 is an unknown one.
  std::span<const uint16_t> Select(std::span<const uint16_t> list, uint16_t average_rtt_ms, int64_t now_ms) {
    if (list.empty()) return {};
    const int64_t wait_ms = average_rtt_ms == 0 ? 100 : 5 + 3 * average_rtt_ms / 2;
    if (last_time_sent_full_ms_ < now_ms - wait_ms) {
      last_time_sent_full_ms_ = now_ms;
    } else if (list.back() == last_sequence_number_sent_) {
      return {};
    } else if (const auto sent = std::ranges::find(list, last_sequence_number_sent_); sent != list.end()) {
      list = list.subspan(sent - list.begin() + 1);
    }
    list = list.first(std::min(list.size(), kMaxInOnePacket));
    last_sequence_number_sent_ = list.back();
    return list;
  }

 private:
  static constexpr size_t kMaxInOnePacket = 253;

  int64_t last_time_sent_full_ms_ = 0;
  uint16_t last_sequence_number_sent_ = 0;
};

}  // namespace VoctaRTC
