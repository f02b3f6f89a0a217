#pragma once

#include <array>
#include <span>

namespace VoctaRTC {

// The logarithm of the pitch gain, the first formant in Hz, and the pitch in Hz.
using VoiceFeatures = std::array<double, 3>;

// One Gaussian of a mixture.
struct Gaussian {
  struct Symmetric {
    double c00, c01, c02, c11, c12, c22;
  };

  double log_weight;  // its normalisation included
  VoiceFeatures mean;
  Symmetric inverse_covariance;
};

using GmmParameters = std::span<const Gaussian>;

// The mixture's density.
double EvaluateGmm(const VoiceFeatures& x, GmmParameters gmm);

extern const GmmParameters kNoiseGmm;
extern const GmmParameters kVoiceGmm;

}  // namespace VoctaRTC
