#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace VoctaRTC {

// A stage that is late with one band holds the others back by as much: a frame's bands must stay in step.
template <size_t kSamples>
class BandDelay {
 public:
  // Delays the band in place. An empty band stays empty.
  void Process(std::span<int16_t> band) {
    if (band.empty()) return;
    const auto newest = band.end() - kSamples;
    std::swap_ranges(newest, band.end(), waiting_.begin());
    std::rotate(band.begin(), newest, band.end());
  }

 private:
  std::array<int16_t, kSamples> waiting_ = {};
};

}  // namespace VoctaRTC
