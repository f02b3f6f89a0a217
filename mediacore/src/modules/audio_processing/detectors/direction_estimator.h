#pragma once

#include <array>
#include <complex>

namespace VoctaRTC::bss {

constexpr int kSampleRateHz = 16000;
constexpr int kFftLength = 256;
constexpr int kBins = kFftLength / 2;  // without the last
constexpr float kSpeedOfSound = 343;   // m/s

using Complex = std::complex<float>;
using Spectrum = std::array<Complex, kBins>;

// The direction of a sound, from how much later it reaches one microphone than the other.
class DirectionEstimator {
 public:
  struct Direction {
    float degrees;     // 0 to 180; below 90 the sound reaches the second microphone later
    bool is_reliable;  // else it is the last one that was
  };

  // The spacing is at most 0.3 m.
  Direction TdoaEstimation(const Spectrum& first, const Spectrum& second, float spacing_m);

 private:
  std::array<float, kFftLength> Correlate(const Spectrum& first, const Spectrum& second);

  Spectrum cross_ = {};
  int last_peak_ = 36;  // stands for no lag at the default spacing
};

}  // namespace VoctaRTC::bss
