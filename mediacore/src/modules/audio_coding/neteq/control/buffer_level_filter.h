#pragma once

#include <cstdint>

namespace VoctaRTC {

// Smooths how full the jitter buffer is, in packets (Q8).
class BufferLevelFilter {
 public:
  void Reset() { *this = BufferLevelFilter(); }
  // To be called every 10 ms. Samples that a time stretch removed (negative: added) count at once.
  void Update(int buffer_size_packets, int time_stretched_samples, int packet_length_samples);
  // The fuller the buffer should be, the slower the filter.
  void SetTargetBufferLevel(int packets);

  int32_t filtered_current_level() const { return filtered_current_level_; }
  void inc_filtered_current_level(int delta) { filtered_current_level_ += delta; }

 private:
  int32_t level_factor_ = 253;  // Q8
  int32_t filtered_current_level_ = 0;
};

}  // namespace VoctaRTC
