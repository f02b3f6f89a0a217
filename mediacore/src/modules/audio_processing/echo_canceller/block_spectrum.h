// Blocks of 64 samples, and the spectra of two of them in a row.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>

#include "common_audio/sine_window.h"
#include "modules/audio_processing/echo_canceller/aec_rdft.h"
#include "modules/audio_processing/float_math.h"

namespace VoctaRTC::aec {

constexpr int kBlockLength = 64;
constexpr int kBins = kBlockLength + 1;
constexpr int kFrameLength = 80;  // the cores are fed in pieces of this length
constexpr int kFrameBufferLength = kFrameLength + kBlockLength;
constexpr int kMaxPartitions = 32;

using Block = std::array<int16_t, kBlockLength>;
// One real value for each bin.
using Bins = std::array<float, kBins>;

// The previous block and the current one.
struct alignas(32) BlockPair : std::array<float, 2 * kBlockLength> {
  void Push(const auto& block) {
    std::copy(begin() + kBlockLength, end(), begin());
    std::ranges::copy(block, begin() + kBlockLength);
  }
};

// A spectrum as the transform gives it: the real bins 0 and 64, then the pairs of bins 1 to 63.
struct alignas(32) PackedSpectrum : std::array<float, 2 * kBlockLength> {
  VRTC_INLINE Bins Power() const {
    const float* const v = data();
    Bins power;
    for (int k = 0; k < kBlockLength; ++k) power[k] = v[2 * k] * v[2 * k] + v[2 * k + 1] * v[2 * k + 1];
    power[0] = v[0] * v[0];
    power[kBlockLength] = v[1] * v[1];
    return power;
  }

  VRTC_INLINE void Scale(const Bins& gains) {
    float* const v = data();
    const float last = v[1] * gains[kBlockLength];
    for (int k = 0; k < kBlockLength; ++k) {
      v[2 * k] *= gains[k];
      v[2 * k + 1] *= gains[k];
    }
    v[1] = last;
  }
};

// The same spectrum, bin by bin.
struct Spectrum {
  VRTC_INLINE static Spectrum Of(const PackedSpectrum& packed) {
    Spectrum spectrum;
    for (int k = 0; k < kBlockLength; ++k) {
      spectrum.re[k] = packed[2 * k];
      spectrum.im[k] = packed[2 * k + 1];
    }
    spectrum.re[kBlockLength] = packed[1];
    spectrum.im[0] = spectrum.im[kBlockLength] = 0;
    return spectrum;
  }
  VRTC_INLINE float Power(int k) const { return re[k] * re[k] + im[k] * im[k]; }

  Bins re;
  Bins im;
};

inline PackedSpectrum TimeToFrequency(const BlockPair& samples) {
  PackedSpectrum spectrum{samples};
  aec_rdft_forward_128(spectrum.data());
  return spectrum;
}

inline PackedSpectrum WindowedTimeToFrequency(const BlockPair& samples) {
  PackedSpectrum spectrum;
  std::ranges::transform(samples, kSqrtHanning, spectrum.begin(), std::multiplies());
  aec_rdft_forward_128(spectrum.data());
  return spectrum;
}

inline BlockPair FrequencyToTime(const PackedSpectrum& spectrum) {
  BlockPair samples{spectrum};
  aec_rdft_inverse_128(samples.data());
  for (float& sample : samples) sample *= 1.0f / kBlockLength;
  return samples;
}

// The bins of 250 to 1750 Hz, where speech is strongest.
inline std::span<const float> PreferredBand(const Bins& bins, int rate_factor) {
  return std::span(bins).subspan(4 / rate_factor, 24 / rate_factor);
}

VRTC_INLINE Bins Roots(Bins values) {
  for (float& value : values) value = std::sqrt(value);
  return values;
}

VRTC_INLINE void Smooth(Bins& average, const Bins& values, float old_weight, float new_weight) {
  for (int k = 0; k < kBins; ++k) average[k] = old_weight * average[k] + new_weight * values[k];
}

}  // namespace VoctaRTC::aec
