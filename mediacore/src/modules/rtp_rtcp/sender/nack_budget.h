#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace VoctaRTC {

// Keeps retransmissions below the target rate, over a second or the last 60 requests.
class NackBudget {
 public:
  // Whether more may be resent; without a target, always.
  bool ProcessNACKBitRate(uint32_t target_kbps, uint32_t now_ms) const {
    if (target_kbps == 0) return true;
    uint64_t bytes = 0;
    uint64_t interval_ms = 0;
    for (const Entry& entry : entries_) {
      interval_ms = std::min(now_ms - entry.time_ms, kWindowMs);
      if (now_ms - entry.time_ms > kWindowMs) break;
      bytes += entry.bytes;
    }
    return bytes * 8 < target_kbps * interval_ms;
  }

  // A time of 0 adds to the newest entry.
  void UpdateNACKBitRate(uint32_t bytes, uint32_t now_ms) {
    if (bytes == 0) return;
    if (now_ms == 0) {
      entries_.front().bytes += bytes;
      return;
    }
    if (entries_.front().time_ms != 0) std::shift_right(entries_.begin(), entries_.end(), 1);
    entries_.front() = {now_ms, bytes};
  }

 private:
  static constexpr uint32_t kWindowMs = 1000;

  struct Entry {
    uint32_t time_ms = 0;
    uint32_t bytes = 0;
  };

  std::array<Entry, 60> entries_;  // newest first
};

}  // namespace VoctaRTC
