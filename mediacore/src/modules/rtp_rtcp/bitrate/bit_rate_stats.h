/*
 * Sums the bytes of the recent packets in a queue and a running total that must agree. Both
 * methods drop aged samples first or last, so times should not run backwards. It has no lock of
 * its own.
 */
#pragma once

#include <cstdint>
#include <deque>

namespace VoctaRTC {

// The rate of the last half second.
class BitRateStats {
 public:
  void Init() { *this = {}; }

  void Update(uint32_t bytes, int64_t now_ms) {
    samples_.push_back({bytes, now_ms});
    total_bytes_ += bytes;
    EraseOld(now_ms);
  }

  // In bit/s.
  uint32_t BitRate(int64_t now_ms) {
    EraseOld(now_ms);
    // Divides by the whole window even when it is only partly filled: 2500 bytes give 2500 * 8 *
    // 1000 / 500 = 40000.
    return static_cast<uint32_t>(
        static_cast<int64_t>(static_cast<float>(total_bytes_) * 8 * 1000 / kWindowMs + 0.5f));
  }

 private:
  static constexpr int kWindowMs = 500;

  struct Sample {
    uint32_t bytes;
    int64_t time_ms;
  };

  void EraseOld(int64_t now_ms) {
    for (; !samples_.empty() && now_ms - samples_.front().time_ms > kWindowMs; samples_.pop_front()) {
      total_bytes_ -= samples_.front().bytes;
    }
  }

  std::deque<Sample> samples_;
  uint32_t total_bytes_ = 0;
};

}  // namespace VoctaRTC
