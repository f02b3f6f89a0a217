#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace VoctaRTC {

struct VCMFrameInformation {
  int64_t decode_start_ms = 0;
  int64_t render_time_ms = 0;
};

// Lets a decoded picture find what was noted of its frame. A ring that holds one entry less than its length.
class VCMTimestampMap {
 public:
  explicit VCMTimestampMap(int32_t length) : ring_(length > 0 ? length : 10) {}

  void Reset() { add_ = pop_ = 0; }
  bool IsEmpty() const { return add_ == pop_; }

  // Returns 0, or -1 when the oldest entry had to go.
  int32_t Add(uint32_t timestamp, const VCMFrameInformation& information) {
    ring_[add_] = {.timestamp = timestamp, .information = information};
    add_ = Next(add_);
    if (add_ != pop_) return 0;
    pop_ = Next(pop_);
    return -1;
  }

  // Also forgets the earlier entries with smaller timestamps.
  std::optional<VCMFrameInformation> Pop(uint32_t timestamp) {
    while (!IsEmpty() && ring_[pop_].timestamp <= timestamp) {
      const Entry& entry = ring_[pop_];
      pop_ = Next(pop_);
      if (entry.timestamp == timestamp) return entry.information;
    }
    return std::nullopt;
  }

 private:
  struct Entry {
    uint32_t timestamp = 0;
    VCMFrameInformation information = {};
  };

  size_t Next(size_t index) const { return (index + 1) % ring_.size(); }

  std::vector<Entry> ring_;
  size_t add_ = 0;
  size_t pop_ = 0;
};

}  // namespace VoctaRTC
