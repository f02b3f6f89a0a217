#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace VoctaRTC {

// The largest sample of the last ten seconds, kept as one record for each second.
class RecentMaximum {
 public:
  void Add(int32_t sample, int64_t now_ms) {
    if (records_[0].time_ms != kEmpty && now_ms - records_[0].time_ms < kRecordMs) {
      window_max_ = std::max(window_max_, sample);
      return;
    }
    std::shift_right(records_.begin(), records_.end(), 1);
    records_[0] = {.max = window_max_ == 0 ? sample : window_max_, .time_ms = now_ms};
    window_max_ = 0;
  }

  int32_t Max(int64_t now_ms) const {
    int32_t max = window_max_;
    for (const Record& record : records_) {
      if (record.time_ms == kEmpty || now_ms - record.time_ms > kRecords * kRecordMs) break;
      max = std::max(max, record.max);
    }
    return max;
  }

 private:
  static constexpr int kRecords = 10;
  static constexpr int64_t kRecordMs = 1000;
  static constexpr int64_t kEmpty = -1;

  struct Record {
    int32_t max = 0;
    int64_t time_ms = kEmpty;
  };

  std::array<Record, kRecords> records_;  // newest first
  int32_t window_max_ = 0;                // since the newest record
};

}  // namespace VoctaRTC
