#pragma once

#include "modules/audio_processing/noise_suppression/nsx_spectrum.h"

namespace VoctaRTC::nsx {

// Tells speech from noise by three features of a block: how much likelier its bins are as speech (the
// likelihood ratio, LRT), how flat its spectrum is, and how it differs from that of the pauses. Every 512
// blocks it learns which of them tell something, and where their thresholds lie.
class SpeechModel {
 public:
  // Both are in Q11 and at least 1.
  struct Snr {
    PerBin<uint32_t> posterior;  // magnitude to noise
    PerBin<uint32_t> prior;      // 1 + 2 times speech to noise
  };

  explicit SpeechModel(int stages);

  // Returns the probability of each bin that it holds no speech, in Q8.
  PerBin<int32_t> SpeechNoiseProb(const Magnitudes& magnitudes, const Snr& snr, int block_index);
  // The probability that a block as a whole holds no speech, in Q14.
  int prior_non_speech() const { return prior_non_speech_; }

 private:
  struct Limits {
    int lrt_start;
    int lrt_min;
    int lrt_max;
  };

  void ComputeSpectralFlatness(const Magnitudes& magnitudes);
  void ComputeSpectralDifference(const Magnitudes& magnitudes);
  void FeatureParameterExtraction();
  void RenewEnergyAverage();
  void Refit();
  int64_t UpdateLikelihoodRatios(const Snr& snr, int bins);
  void UpdatePrior(int64_t lrt_sum);
  PerBin<int32_t> NonSpeechProbabilities(int bins) const;
  void UpdatePauseSpectrum(const Magnitudes& magnitudes, const PerBin<int32_t>& non_speech);

  const int stages_;
  const Limits limits_;

  PerBin<int32_t> log_lrt_ = {};  // averaged over time, Q12
  PerBin<int32_t> pause_spectrum_ = {};
  int pause_q_ = 0;
  int64_t first_energy_sum_ = 0;
  int64_t recent_energy_sum_ = 0;
  int64_t energy_average_ = 0;

  int64_t lrt_feature_;      // the mean, in tenths
  int flatness_ = 20480;     // Q10
  int64_t difference_ = 50;  // the sum over the bins, at the scale of the mean energy
  FeatureHistograms histograms_;
  int blocks_since_refit_ = 0;

  int lrt_threshold_;               // of the sum over the bins, Q12
  int flatness_threshold_ = 20480;  // 400 times Q10
  int difference_threshold_ = 50;   // hundredths of the mean energy
  bool uses_flatness_ = false;
  bool uses_difference_ = false;
  int prior_non_speech_ = kOneQ14 / 2;
};

}  // namespace VoctaRTC::nsx
