// The perceptual filters: what they leave of the signal is quantised with one step, so they shape the noise,
// and their gains set its level.
#pragma once

#include "codecs/isac/float/lower_band_coding.h"
#include "codecs/isac/float/upper_band_coding.h"

namespace isac {

using Correlations = std::array<double, kLowOrder + 2>;

// The last 256 samples of a band.
struct AnalysisBuffer {
  // Takes 40 more, and gives the correlations under the window.
  Correlations Advance(const double* subframe, int order);

  std::array<double, kWindowLength> samples = {};
};

struct LowerBandMasking {
  AnalysisBuffer low;
  AnalysisBuffer high;
  Correlations smoothed_low = {};
  Correlations smoothed_high = {};
  double last_energy = 10;
};

struct UpperBandMasking {
  AnalysisBuffer buffer;
  double last_energy = 10;
};

// What a frame's filters and gains are found from.
struct UpperBandLevels {
  std::array<Correlations, kSubframes> correlations;
  double masking_level;
};

}  // namespace isac

inline void VrtcIsac_InitMasking(isac::LowerBandMasking& state) { state = {}; }
inline void VrtcIsac_InitMasking(isac::UpperBandMasking& state) { state = {}; }

// How much noise the signal hides, from 0.25 to 1: most where it is voiced or changes fast. The first
// function takes 264 samples, the second 240.
double VrtcIsac_GetVars(const double* low, const isac::PitchGainsQ12& pitch_gains, double& last_energy);
double VrtcIsac_GetVarsUB(const double* samples, double& last_energy);

// Finds the filters for 264 samples of the low half-band without its pitch, and for 240 of the high one.
isac::LowerBandFilters VrtcIsac_GetLpcCoefLb(const double* low, const double* high,
                                             isac::LowerBandMasking& state, double snr_db,
                                             const isac::PitchGainsQ12& pitch_gains);

// Takes 240 samples for each of `levels`. One of these gives two vectors (12 kHz), two give three (16 kHz).
void VrtcIsac_GetLpcCoefUb(const double* samples, isac::UpperBandMasking& state, isac::Polynomial* vectors,
                           std::span<isac::UpperBandLevels> levels);
isac::UpperGains VrtcIsac_GetLpcGain(double snr_db, const isac::ShapingFilters& filters,
                                     const isac::UpperBandLevels& levels);
