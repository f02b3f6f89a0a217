#include "modules/audio_processing/echo_canceller/coherence.h"

namespace VoctaRTC::aec {
namespace {

// Keeps the coherence with a silent far end low.
constexpr float kMinFarPsd = 15;
constexpr int kLowBandBins = 40;

VRTC_INLINE void SmoothCross(Spectrum& cross, const Spectrum& a, const Spectrum& b, Smoothing smoothing) {
  const auto [old_weight, new_weight] = smoothing;
  for (int k = 0; k < kBins; ++k) {
    cross.re[k] = old_weight * cross.re[k] + new_weight * (a.re[k] * b.re[k] + a.im[k] * b.im[k]);
    cross.im[k] = old_weight * cross.im[k] + new_weight * (a.re[k] * b.im[k] - a.im[k] * b.re[k]);
  }
}

void SmoothBand(float& power, const Bins& psd, int bins) {
  power = 0.9f * power + 0.1f * Mean(std::span(psd).first(bins));
}

}  // namespace

Coherence::Coherence() {
  far_psd_.fill(1);
  near_psd_.fill(1);
}

void Coherence::Update(const PackedSpectrum& far, const PackedSpectrum& near, const PackedSpectrum& error,
                       Smoothing smoothing) {
  Vectorized([&] {
    Bins far_power = far.Power();
    for (float& power : far_power) power = std::max(power, kMinFarPsd);
    Smooth(far_psd_, far_power, smoothing.old_weight, smoothing.new_weight);
    Smooth(near_psd_, near.Power(), smoothing.old_weight, smoothing.new_weight);
    Smooth(error_psd_, error.Power(), smoothing.old_weight, smoothing.new_weight);
    const Spectrum near_bins = Spectrum::Of(near);
    SmoothCross(near_error_, near_bins, Spectrum::Of(error), smoothing);
    SmoothCross(far_near_, near_bins, Spectrum::Of(far), smoothing);
  });
  SmoothBand(band_powers_.far, far_psd_, kLowBandBins);
  SmoothBand(band_powers_.near, near_psd_, kLowBandBins);
  SmoothBand(band_powers_.error, error_psd_, kLowBandBins);
  SmoothBand(band_powers_.near_lowest, near_psd_, 2);
}

Bins Coherence::Of(const Spectrum& cross, const Bins& first_psd, const Bins& second_psd) {
  return Vectorized([&] {
    Bins coherence;
    // Rounding could lead beyond 1, and so to a negative gain.
    for (int k = 0; k < kBins; ++k) {
      coherence[k] = std::min(1.0f, cross.Power(k) / (first_psd[k] * second_psd[k] + 1e-10f));
    }
    return coherence;
  });
}

BandLevels Coherence::levels() const {
  return {.far = AmplitudeDb(band_powers_.far),
          .near = AmplitudeDb(band_powers_.near),
          .error = AmplitudeDb(band_powers_.error),
          .near_lowest = AmplitudeDb(band_powers_.near_lowest)};
}

void NoiseFloor::Update(const Bins& near_power, int rate_factor) {
  constexpr int kFirstBlocks = 50;
  constexpr float kRise = 1.0002f;
  if (blocks_ > kFirstBlocks) {
    for (int k = 0; k < kBins; ++k) {
      const float fallen = near_power[k] + 0.1f * (minimum_[k] - near_power[k]);
      minimum_[k] = (near_power[k] < minimum_[k] ? fallen : minimum_[k]) * kRise;
    }
    level_db_ = AmplitudeDb(Sum(minimum_) / kBlockLength);
  }
  is_settled_ = blocks_ >= 500 * rate_factor;
  if (is_settled_) return;
  ++blocks_;
  for (int k = 0; k < kBins; ++k) {
    float& initial = initial_minimum_[k];
    initial = minimum_[k] > initial ? 0.999f * initial + 0.001f * minimum_[k] : minimum_[k];
  }
}

}  // namespace VoctaRTC::aec
