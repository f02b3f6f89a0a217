/*
 * Fits a comb of harmonics to the spectrum of the windowed residual. Each harmonic is modelled as
 * the analysis window's own spectrum, moved to the harmonic's frequency and scaled to fit its
 * bins. The pitch is refined by comparing the errors of such fits, separately for low and high
 * bins, and the magnitudes are then taken at the two pitches found.
 */
#include "codecs/hvxc/encoder/harmonics.h"

#include <algorithm>
#include <cmath>

#include "codecs/hvxc/filters.h"

namespace hvxc {
namespace {

constexpr float kMaxRefinedLag = 143.5f;
constexpr int kFirstHighBin = 50;
constexpr int kLastLowCentre = 54;  // the bands between the two take the pitch of the high band

// The spectrum of the analysis window by eighths of a bin, to either side of its centre.
constexpr int kSide = kOversampling * kBins;

// Zeros after the window make the transform longer and its steps finer than a bin. The magnitudes
// of a real window are symmetric, so one side is mirrored to allow negative offsets.
std::array<float, 2 * kSide + 1> IPC_make_bss() {
  std::array<float, 2 * kSide> padded{};
  std::ranges::copy(ipc_coef(), padded.begin());
  const auto side = IPC_fcall_fft(padded);
  std::array<float, 2 * kSide + 1> both;
  for (int m = -kSide; m <= kSide; ++m) both[kSide + m] = side[std::abs(m)];
  return both;
}

// Returns a pointer to the centre of that spectrum.
const float* ipc_bsamp() {
  // Built on the first call and kept, so the pointers held by HarmonicBand stay valid.
  static const auto spectrum = IPC_make_bss();
  return &spectrum[kSide];
}

// The magnitude that explains the band best.
float FitMagnitude(const Magnitudes& spectrum, const HarmonicBand& band) {
  // Least squares: the sum of spectrum times shape over the sum of squared shape. An empty band
  // has no energy and gives 0.
  float product = 0;
  float energy = 0;
  for (int k = band.first; k <= band.last; ++k) {
    const float shape = band.Shape(k);
    product += spectrum[k] * shape;
    energy += shape * shape;
  }
  return energy > 0 ? product / energy : 0;
}

struct Fit {
  float total() const { return low_error + high_error; }

  float pitch;
  float low_error = 0;
  float high_error = 0;
};

Fit makeAm_pl_reduce(const Magnitudes& spectrum, float pitch) {
  // Bins above the last band keep an error of 0. At pitch 21.75 the top harmonic is 10 and its
  // band ends at 10.5 * 256 / 21.75, about 124, so bins 125 to 127 don't count.
  std::array<float, kBins> errors{};
  for (HarmonicBand band(pitch); band.harmonic <= TopHarmonic(pitch); band.Next()) {
    const float magnitude = FitMagnitude(spectrum, band);
    for (int k = band.first; k <= band.last; ++k) errors[k] = spectrum[k] - magnitude * band.Shape(k);
  }
  return {pitch, Energy(std::span(errors).first(kFirstHighBin)),
          Energy(std::span(errors).subspan(kFirstHighBin))};
}

struct BandPitches {
  float low;
  float high;
};

BandPitches Refine(const Magnitudes& spectrum, float pitch) {
  const Fit neighbours[] = {makeAm_pl_reduce(spectrum, pitch - 1), makeAm_pl_reduce(spectrum, pitch),
                            makeAm_pl_reduce(spectrum, pitch + 1)};
  // Whole steps are judged by the error over all bins, then quarter steps around the winner by
  // each half alone. The result lies within 1.75 of the estimate.
  const Fit& whole = *std::ranges::min_element(neighbours, {}, &Fit::total);
  Fit low{.pitch = whole.pitch, .low_error = 1e9f};
  Fit high{.pitch = whole.pitch, .high_error = whole.total()};
  for (int quarters = -3; quarters <= 3; ++quarters) {
    const Fit fit =
        quarters == 0 ? whole : makeAm_pl_reduce(spectrum, whole.pitch + static_cast<float>(quarters) / 4);
    if (fit.low_error <= low.low_error) low = fit;
    if (fit.high_error <= high.high_error) high = fit;
  }
  return {low.pitch, high.pitch};
}

}  // namespace

HarmonicBand::HarmonicBand(float pitch)
    : spacing_(kWindowLength / double{pitch}), window_spectrum_(ipc_bsamp()) {
  Next();
}

HarmonicFrame harm_srew(const Window& residual, float pitch) {
  HarmonicFrame frame{.spectrum = IPC_fcall_fft(IPC_window(ipc_coef(), residual))};
  const BandPitches pitches =
      pitch > kMaxRefinedLag ? BandPitches{pitch, pitch} : Refine(frame.spectrum, pitch);
  for (HarmonicBand band(pitches.low); band.harmonic <= TopHarmonic(pitches.low); band.Next()) {
    // The sum of the ends is twice the band's centre. A band from 49 to 55 gives 104, which passes
    // both this test and the one below, so the later loop overwrites its magnitude.
    if (band.first + band.last <= 2 * kLastLowCentre)
      frame.harmonics[band.harmonic] = FitMagnitude(frame.spectrum, band);
  }
  for (HarmonicBand band(pitches.high); band.harmonic <= TopHarmonic(pitches.high); band.Next()) {
    if (band.first + band.last >= 2 * kFirstHighBin)
      frame.harmonics[band.harmonic] = FitMagnitude(frame.spectrum, band);
  }
  // Refinement can go below the shortest lag, from 20 down to 18.25. Only the reported pitch is
  // raised; the magnitudes keep the fit at the refined one.
  frame.pitch = std::max(pitches.low, kMinLag);
  return frame;
}

}  // namespace hvxc
