#pragma once

#include "modules/audio_processing/echo_canceller/activity.h"
#include "modules/audio_processing/echo_canceller/block_spectrum.h"

namespace VoctaRTC::aec {

// The weights of an average's old value and of a new one.
struct Smoothing {
  float old_weight;
  float new_weight;
};

// The place in these is the rate factor less one.
inline constexpr Smoothing VrtcAec_kNormalSmoothingCoefficients[] = {{0.9f, 0.1f}, {0.93f, 0.07f}};
inline constexpr Smoothing VrtcAec_kExtendedSmoothingCoefficients[] = {{0.9f, 0.1f}, {0.92f, 0.08f}};

// How alike the far signal, the near signal and the filter's error are, bin by bin, from 0 to 1.
class Coherence {
 public:
  Coherence();

  // Takes the block's windowed spectra.
  void Update(const PackedSpectrum& far, const PackedSpectrum& near, const PackedSpectrum& error,
              Smoothing smoothing);

  // Near 1 where the filter found no echo to take away.
  Bins NearWithError() const { return Of(near_error_, near_psd_, error_psd_); }
  // Near 1 where the microphone hears only echo.
  Bins FarWithNear() const { return Of(far_near_, far_psd_, near_psd_); }

  BandLevels levels() const;
  float near_power() const { return Sum(near_psd_); }
  float error_power() const { return Sum(error_psd_); }

 private:
  static Bins Of(const Spectrum& cross, const Bins& first_psd, const Bins& second_psd);

  Bins far_psd_;
  Bins near_psd_;
  Bins error_psd_ = {};
  Spectrum near_error_ = {};
  Spectrum far_near_ = {};
  BandLevels band_powers_;  // of a bin, on average; not in dB yet
};

// The room's noise: the minimum of the microphone's power, with a slow rise.
class NoiseFloor {
 public:
  NoiseFloor() { minimum_.fill(1e6f); }

  void Update(const Bins& near_power, int rate_factor);
  // Fades in during the first seconds.
  const Bins& power() const { return is_settled_ ? minimum_ : initial_minimum_; }
  float level_db() const { return level_db_; }

 private:
  Bins minimum_;
  Bins initial_minimum_ = {};
  int blocks_ = 0;
  bool is_settled_ = false;
  float level_db_ = 0;
};

}  // namespace VoctaRTC::aec
