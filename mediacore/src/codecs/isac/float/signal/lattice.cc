/*
 * Filters a half-band of 240 samples, 40 with each subframe's filter. Both directions first turn
 * the polynomial into a sine and a cosine per stage; the analysis then runs from the first stage
 * to the last, and the synthesis from the last to the first. The state carries the backward values
 * over subframe borders and from call to call, so one state must follow one signal in order.
 */
#include "codecs/isac/float/signal/lattice.h"

#include <algorithm>
#include <cmath>

using namespace isac;

namespace {

// This limit is far above any sound. A damaged packet may ask for more, and the filters would ring for long
// or keep an infinity.
constexpr double kMaxExcitation = 1e6;

// The analysis divides by the cosine of each stage, and this product takes those factors out
// again. A gain of 2 with cosines 0.8 and 0.5 gives 0.8.
double TotalGain(double gain, const Lattice& lattice, int order) {
  for (int k = 0; k < order; ++k) gain *= lattice.cosine[k];
  return gain;
}

// Filters one subframe in place.
void Synthesise(auto order, const Lattice lattice, LatticeState& state, float* samples) {
  LatticeState g = state;
  for (int n = 0; n < kSubframeLength; ++n) {
    float f = samples[n];
    // Going down, g[k] still holds the previous sample's value when stage k reads it; stage k - 1
    // overwrites it afterwards. The other direction would lose this delay.
    for (int k = order - 1; k >= 0; --k) {
      g[k + 1] = lattice.sine[k] * f + lattice.cosine[k] * g[k];
      f = lattice.cosine[k] * f - lattice.sine[k] * g[k];
    }
    samples[n] = g[0] = f;
  }
  state = g;
}

}  // namespace

Lattice VrtcIsac_Dir2Lat(const Polynomial& a, int order) {
  std::array<double, kLowOrder> rc;
  VrtcIsac_Poly2Rc(a, order, rc.data());
  Lattice lattice;
  for (int k = 0; k < order; ++k) {
    lattice.sine[k] = static_cast<float>(rc[k]);
    // VrtcIsac_Poly2Rc holds |rc| at 0.999999 or less, so the cosine stays above 0.001 and the
    // analysis can divide by it.
    lattice.cosine[k] = static_cast<float>(std::sqrt(1 - rc[k] * rc[k]));
  }
  return lattice;
}

BandSignal VrtcIsac_NormLatticeFilterMa(int order, LatticeState& state, const float* in,
                                        const ShapingFilters& filters) {
  BandSignal out;
  for (int u = 0; u < kSubframes; ++u) {
    const Lattice lattice = VrtcIsac_Dir2Lat(filters[u].a, order);
    std::array<float, kSubframeLength> f, g, delayed;
    std::copy_n(in + u * kSubframeLength, kSubframeLength, f.begin());
    g = f;
    for (int k = 0; k < order; ++k) {
      // Delays the backward signal by one sample, with the state filling the gap at the subframe's
      // start. The last value must be saved before the loop below overwrites g.
      delayed[0] = state[k];
      std::copy(g.begin(), g.end() - 1, delayed.begin() + 1);
      state[k] = g.back();
      const float sine = lattice.sine[k], cosine = lattice.cosine[k], inverse = 1 / cosine;
      for (int n = 0; n < kSubframeLength; ++n) {
        f[n] = (f[n] + sine * delayed[n]) * inverse;
        g[n] = cosine * delayed[n] + sine * f[n];
      }
    }
    const double gain = TotalGain(filters[u].gain, lattice, order);
    for (int n = 0; n < kSubframeLength; ++n) out[u * kSubframeLength + n] = gain * f[n];
  }
  return out;
}

void VrtcIsac_NormLatticeFilterAr(int order, LatticeState& state, const BandSignal& in,
                                  const ShapingFilters& filters, float* out) {
  for (int u = 0; u < kSubframes; ++u) {
    const Lattice lattice = VrtcIsac_Dir2Lat(filters[u].a, order);
    const double inverse_gain = 1 / TotalGain(filters[u].gain, lattice, order);
    float* const samples = out + u * kSubframeLength;
    for (int n = 0; n < kSubframeLength; ++n) {
      samples[n] = static_cast<float>(
          std::clamp(in[u * kSubframeLength + n] * inverse_gain, -kMaxExcitation, kMaxExcitation));
    }
    WithOrder(order, [&](auto stages) { Synthesise(stages, lattice, state, samples); });
  }
}
