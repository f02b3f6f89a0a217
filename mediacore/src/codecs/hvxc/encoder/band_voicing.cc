#include "codecs/hvxc/encoder/band_voicing.h"

#include <algorithm>

namespace hvxc {
namespace {

constexpr int kBands = 12;
constexpr double kBinsPerBand = 10.666667;
constexpr float kMaxMisfit = 0.2f;

using Flags = std::array<bool, kBands>;

// The share of the band's energy that its harmonic doesn't explain.
float Misfit(const Magnitudes& spectrum, const HarmonicBand& band, float magnitude) {
  float error = 0;
  float energy = 0;
  for (int k = band.first; k <= band.last; ++k) {
    const float difference = spectrum[k] - magnitude * band.Shape(k);
    error += difference * difference;
    energy += spectrum[k] * spectrum[k];
  }
  return error / (energy != 0 ? energy : 1e-7f);
}

// Flags that change more than once count as voiced up to the highest voiced band if most are voiced, else up
// to a quarter of that.
int CountScattered(const Flags& flags) {
  int highest = kBands - 1;
  while (!flags[highest]) --highest;
  const double density = static_cast<double>(std::ranges::count(flags, true)) / highest;
  const int top = density > (highest <= 3 ? 0.5 : 0.8) ? highest : highest / 4;
  return !flags[0] && !flags[1] && top >= 1 ? 0 : top + 1;
}

int CountVoiced(const Flags& flags) {
  int changes = 0;
  for (int b = 1; b < kBands; ++b) changes += flags[b] != flags[b - 1];
  if (changes > 1) return CountScattered(flags);
  const int run = static_cast<int>(std::ranges::find(flags, !flags[0]) - flags.begin());
  if (flags[0]) return run;
  return run >= 4 ? 0 : kBands;
}

}  // namespace

BandVoicing MeasureBandVoicing(const HarmonicFrame& frame) {
  const int top = TopHarmonic(frame.pitch);
  Flags flags;
  int open_band = 0;
  float misfit_sum = 0;  // of its harmonics, weighted by their magnitudes
  float magnitude_sum = 0;
  int voiced_harmonics = 0;
  const auto open_band_is_voiced = [&] { return misfit_sum <= kMaxMisfit * magnitude_sum; };
  for (HarmonicBand band(frame.pitch); band.harmonic <= top; band.Next()) {
    const int i = band.harmonic;
    if (i == top) band.last = kBins - 1;
    if (band.centre > (open_band + 1) * kBinsPerBand) {
      flags[open_band++] = open_band_is_voiced();
      misfit_sum = magnitude_sum = 0;
    }
    const float misfit = Misfit(frame.spectrum, band, frame.harmonics[i]);
    misfit_sum += misfit * frame.harmonics[i];
    magnitude_sum += frame.harmonics[i];
    voiced_harmonics += i > 0 && i < top && misfit <= kMaxMisfit;
  }
  // A high voice has no harmonic in the last bands: they go with the last one that has.
  std::fill(flags.begin() + open_band, flags.end(), open_band_is_voiced());
  return {.voiced_bands = CountVoiced(flags),
          .voiced_share = static_cast<float>(voiced_harmonics) / static_cast<float>(top - 1)};
}

}  // namespace hvxc
