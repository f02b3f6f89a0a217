// The parts of the floating-point noise suppressor. Their fixed-point twins say more about them.
#pragma once

#include <span>

#include "modules/audio_processing/noise_suppression/feature_histogram.h"

namespace VoctaRTC::ns {

// Added to a divisor, this keeps the quotient finite.
constexpr float kTiny = 0.0001f;

// All values are at least 1.
using Magnitudes = std::span<const float>;

class QuantileNoise {
 public:
  QuantileNoise();
  PerBin<float> Estimate(Magnitudes magnitudes, int block_index);

 private:
  struct Estimator {
    PerBin<float> log_quantile;
    PerBin<float> density;
    int counter;
  };

  std::array<Estimator, 3> estimators_;
  PerBin<float> noise_ = {};
};

class StartupModel {
 public:
  static constexpr int kBlocks = 30;

  // Fits the model to one more block, and blends it into the noise.
  void Blend(Magnitudes magnitudes, float overdrive, int block_index, PerBin<float>& noise);
  // The gains of the last block that was fitted.
  const PerBin<float>& gains() const { return gains_; }

 private:
  void FitPinkNoise(Magnitudes magnitudes);

  PerBin<float> magnitude_sums_ = {};
  PerBin<float> gains_ = {};
  float white_level_ = 0;
  float pink_intercept_ = 0;
  float pink_exponent_ = 0;
};

class SpeechModel {
 public:
  // Both are ratios of speech to noise.
  struct Snr {
    PerBin<float> posterior;
    PerBin<float> prior;
  };

  SpeechModel() { log_lrt_.fill(0.5f); }

  // Returns the probability of each bin that it holds speech. `energy` is the mean square of a bin.
  PerBin<float> Judge(Magnitudes magnitudes, float energy, const Snr& snr, int block_index);
  float prior_speech() const { return prior_speech_; }

 private:
  struct Feature {
    float value = 0.5f;
    float threshold = 0.5f;
    bool is_used = false;
  };

  void UpdateFlatness(Magnitudes magnitudes);
  void UpdateDifference(Magnitudes magnitudes);
  void CollectFeatures();
  void Refit();
  void UpdatePrior();

  PerBin<float> log_lrt_;
  PerBin<float> pause_spectrum_ = {};
  float energy_average_ = 0;
  float recent_energy_sum_ = 0;
  Feature lrt_;
  Feature flatness_;
  Feature difference_;
  FeatureHistograms histograms_;
  int blocks_since_refit_ = 0;
  float prior_speech_ = 0.5f;
};

// Below this probability of speech, a bin counts as a pause.
constexpr float kPauseProbability = 0.2f;

}  // namespace VoctaRTC::ns
