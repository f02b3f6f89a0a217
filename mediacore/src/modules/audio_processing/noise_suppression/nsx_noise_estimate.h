// The first, rough estimates of the noise, by which speech is told from it.
#pragma once

#include "modules/audio_processing/noise_suppression/nsx_spectrum.h"

namespace VoctaRTC::nsx {

// The lower quartile of each bin over 200 blocks. Three estimators take turns, a third of that time apart.
class QuantileNoise {
 public:
  QuantileNoise();
  NoiseSpectrum NoiseEstimationC(const Magnitudes& magnitudes, int block_index);

 private:
  struct Estimator {
    void Follow(const PerBin<int16_t>& log_magnitudes, int bins, int lowest, int widest_step);

    PerBin<int16_t> log_quantile;  // natural, Q8
    PerBin<int16_t> density;       // of values near it, Q9
    int counter;
  };

  void UpdateNoiseEstimate(const Estimator& estimator, int bins);

  std::array<Estimator, 3> estimators_;
  NoiseSpectrum noise_;
};

// White or pink noise, fitted to the first blocks.
class StartupModel {
 public:
  void Add(const Magnitudes& magnitudes, const Policy& policy);
  // Blends the model into the noise, and gives the gains that it would choose itself, Q14.
  PerBin<uint16_t> Blend(const Magnitudes& magnitudes, const Policy& policy, int block_index,
                         NoiseSpectrum& noise) const;

 private:
  void FitPinkNoise(const Magnitudes& magnitudes);
  uint32_t MeanNoise(int bin, int blocks, int q) const;

  // The sums are at the scale of the loudest block so far.
  int norm_shift_min_ = 15;
  PerBin<uint32_t> magnitude_sums_ = {};
  uint32_t white_level_ = 0;
  int pink_numerator_ = 0;  // log2, Q11
  int pink_exponent_ = 0;   // Q14
};

}  // namespace VoctaRTC::nsx
