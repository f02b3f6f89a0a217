/*
 * Filters that work on samples in the time domain: one joins two half-rate bands into a signal,
 * and the others apply zeros, poles or a high-pass. Those with a state argument continue from the
 * last call, so a signal must pass through them in order.
 */
#include "codecs/isac/float/signal/filters.h"

#include "codecs/isac/format/constants.h"
#include "common_audio/speech_analysis/inner_loops.h"
#include "common_audio/speech_analysis/speech_analysis.h"

namespace {

// A second-order section with two states. `forward` holds the zeros' coefficients less those of
// `back`: -1.99701049 + 0.01701049 gives -1.98.
struct HighPass {
  float Filter(float x, std::array<float, 2>& state) const {
    const float y = x + forward[0] * state[0] + forward[1] * state[1];
    // Both new states come from the old ones, and `y` must be computed before they change.
    state = {x - back[0] * state[0] - back[1] * state[1], state[0]};
    return y;
  }

  float back[2];
  float forward[2];
};

constexpr HighPass kFirstHighPass = {{-1.99701049f, 0.99714204f}, {0.01701049f, -0.01704204f}};
constexpr HighPass kSecondHighPass = {{-1.98645295f, 0.98672436f}, {0.00645295f, -0.00662436f}};

}  // namespace

void VrtcIsac_FilterAndCombineFloat(const float* low, const float* high, float* out,
                                    PostFilterbankState& state) {
  using speech_analysis::AllPass;
  PostFilterbankState s = state;  // a copy, which `out` can't alias
  const auto high_pass = [&](float x) {
    return kSecondHighPass.Filter(kFirstHighPass.Filter(x, s.first_high_pass), s.second_high_pass);
  };
  for (int k = 0; k < isac::kBandLength; ++k) {
    // Each pair gives two samples, the difference first. Both go through the same high-pass in the
    // order of time. `out` must not overlap the inputs, as it is written twice as fast as they are
    // read.
    out[2 * k] = high_pass(AllPass(low[k] - high[k], VrtcIsac_kUpperApFactorsFloat, s.difference));
    out[2 * k + 1] = high_pass(AllPass(low[k] + high[k], VrtcIsac_kLowerApFactorsFloat, s.sum));
  }
  state = s;
}

void VrtcIsac_AllZeroFilter(const double* in, const double* b, int length, int order, double* out) {
  for (int n = 0; n < length; ++n) {
    out[n] = 0;
    // Reads back to in[-order], so that many samples must precede `in`. `out` can't be `in`,
    // because out[n] is cleared first.
    for (int k = 0; k <= order; ++k) out[n] += b[k] * in[n - k];
  }
}

void VrtcIsac_ZeroPoleFilter(const double* in, const double* b, const double* a, int length, int order,
                             double* out) {
  VrtcIsac_AllZeroFilter(in, b, length, order, out);
  VrtcIsac_AllPoleFilter(out, a, length, order);
}

void VrtcIsac_BwExpand(double* out, const double* in, double factor, int length) {
  double power = 1;
  // A factor of 0.5 scales by 1, 0.5, 0.25 and so on, leaving the first coefficient alone.
  for (int k = 0; k < length; ++k, power *= factor) out[k] = in[k] * power;
}

void VrtcIsac_Highpass_float(const float* in, double* out, double* state, int length) {
  for (int n = 0; n < length; ++n) {
    const double x = in[n];
    const double y = out[n] = x + state[1];
    // state[1] needs the old state[0], so it must be updated first. A constant input sinks to
    // about 5% of its level.
    state[1] = state[0] + 1.8686466f * y - 1.9952459f * x;
    state[0] = -0.8836f * y + 0.996004f * x;
  }
}
