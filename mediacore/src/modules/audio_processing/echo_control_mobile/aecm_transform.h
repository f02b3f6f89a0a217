// The mobile echo controller's way into the frequency domain and back, in fixed point.
#pragma once

#include <array>
#include <cstdint>

#include "modules/audio_processing/echo_canceller/block_spectrum.h"

namespace VoctaRTC::aecm {

using aec::Bins;
using aec::Block;
using aec::kBins;
using aec::kBlockLength;

constexpr int kOneQ14 = 1 << 14;
using GainsQ14 = std::array<int16_t, kBins>;

struct Spectrum {
  void Scale(const GainsQ14& gains);
  // Returns the factor that takes the values out of their format.
  float unit() const { return 1.0f / static_cast<float>(1 << q); }

  // The imaginary parts have the sign of the floating-point transform.
  std::array<int16_t, kBins> re = {};
  std::array<int16_t, kBins> im = {};
  std::array<uint16_t, kBins> magnitudes = {};
  int q = 0;
};

// Gives the spectrum of a stream's last two blocks.
class Analyzer {
 public:
  Spectrum TimeToFrequencyDomain(const Block& block);

 private:
  std::array<int16_t, 2 * kBlockLength> samples_ = {};
};

// Turns spectra back into blocks, one block late.
class Synthesizer {
 public:
  Block Synthesize(const Spectrum& spectrum);

 private:
  Block overlap_ = {};
};

// Follows the minimum of each bin, and gives back as much of that as the gains have taken.
class ComfortNoise {
 public:
  ComfortNoise();
  // The spectrum's magnitudes are still those before the gains.
  void Add(const GainsQ14& gains, Spectrum& spectrum);

 private:
  struct Bin {
    void Follow(int32_t magnitude, int fall_shift);

    int32_t noise;  // Q15
    // Where a step would round to nothing, every fifth block takes one.
    int blocks_too_low = 0;
    int blocks_too_high = 0;
  };

  std::array<Bin, kBins> bins_;
  int blocks_ = 0;
  uint32_t seed_ = 666;
};

}  // namespace VoctaRTC::aecm
