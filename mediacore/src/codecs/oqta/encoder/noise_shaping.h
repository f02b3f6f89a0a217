#pragma once

#include <cstdint>

#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/signal/fixed_point.h"

namespace oqta {

// Chooses how coarse each subframe may be coded and where in the spectrum the noise should lie. `residual` is
// the whitened frame.
void OQTA_noise_shape_analysis_FIX(EncoderState& encoder, FrameControl& control, const int16_t* residual);

// Filters the frame so that OQTA_NSQ_del_dec, which shapes its whole output, gives the signal back.
void OQTA_prefilter_FIX(EncoderState& encoder, const FrameControl& control, int16_t* output);

// Filters on a warped frequency axis are sums over a cascade of all-passes (z^-1 - w) / (1 - w z^-1): low
// frequencies get more of the resolution, as in hearing. `state` has the newest signal value first, then the
// sections' outputs. Returns the filter's output for the next sample.
template <class State>
inline int32_t StepWarpedFilter(State& state, const int16_t* coefficients, int warping_Q16, int order) {
  int32_t section = wrap_add(state[0], mulwb(state[1], warping_Q16));
  int32_t sum = 0;
  for (int j = 1; j < order; ++j) {
    const int32_t next = wrap_add(state[j], mulwb(wrap_sub(state[j + 1], section), warping_Q16));
    sum = wrap_add(sum, mulwb(section, coefficients[j - 1]));
    state[j] = section;
    section = next;
  }
  state[order] = section;
  return wrap_add(sum, mulwb(section, coefficients[order - 1]));
}

}  // namespace oqta
