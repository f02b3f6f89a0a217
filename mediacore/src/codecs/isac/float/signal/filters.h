// Joins two half-bands; and a few plain filters.
#pragma once

#include <array>

struct PostFilterbankState {
  std::array<float, 2> sum = {};  // the all-passes of the two branches
  std::array<float, 2> difference = {};
  std::array<float, 2> first_high_pass = {};
  std::array<float, 2> second_high_pass = {};
};

inline void VrtcIsac_InitPostFilterbank(PostFilterbankState& state) { state = {}; }

// Undoes VrtcIsac_SplitAndFilterFloat: 240 samples of each half-band give 480.
void VrtcIsac_FilterAndCombineFloat(const float* low, const float* high, float* out,
                                    PostFilterbankState& state);

// The `order` values before `in` must be the previous inputs.
void VrtcIsac_AllZeroFilter(const double* in, const double* b, int length, int order, double* out);
// The `order` values before `in` must be the previous inputs, and those before `out` the previous outputs.
void VrtcIsac_ZeroPoleFilter(const double* in, const double* b, const double* a, int length, int order,
                             double* out);
// out[k] = in[k] factor^k. May work in place.
void VrtcIsac_BwExpand(double* out, const double* in, double factor, int length);
// A high-pass of second order, at about 50 Hz when the sampling rate is 8 kHz. The state has 2 values.
void VrtcIsac_Highpass_float(const float* in, double* out, double* state, int length);
