/*
 * Runs a filter with evenly spaced taps over blocks of any length. The end of the input is kept in
 * state_ between calls, so blocks passed in order give the same signal as one long block.
 */
#include "common_audio/sparse_fir_filter.h"

#include <algorithm>

#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {

SparseFIRFilter::SparseFIRFilter(const float* nonzero_coeffs, size_t num_nonzero_coeffs, size_t sparsity,
                                 size_t offset)
    : sparsity_(sparsity),
      offset_(offset),
      nonzero_coeffs_(nonzero_coeffs, nonzero_coeffs + num_nonzero_coeffs),
      state_(num_nonzero_coeffs == 0 ? 0 : (num_nonzero_coeffs - 1) * sparsity + offset) {
  // The members are built before these checks run, so the size of state_ guards by itself against
  // 0 - 1 wrapping around.
  VRTC_CHECK_GE(num_nonzero_coeffs, 1u);
  VRTC_CHECK_GE(sparsity, 1u);
}

void SparseFIRFilter::Filter(const float* in, size_t length, float* out) {
  // Tap by tap over the whole block, which the compiler turns into vector code.
  std::fill_n(out, length, 0.0f);
  for (size_t tap = 0; tap < nonzero_coeffs_.size(); ++tap) {
    const float coefficient = nonzero_coeffs_[tap];
    // Three taps with sparsity 2 and offset 1 have delays 1, 3 and 5, and state_ holds 5 samples.
    const size_t delay = tap * sparsity_ + offset_;
    const size_t from_state = std::min(delay, length);
    // past[i] is the input `delay` samples before in[i], for as long as that lies in an earlier
    // block.
    const float* const past = state_.data() + state_.size() - delay;
    for (size_t i = 0; i < from_state; ++i) out[i] += coefficient * past[i];
    for (size_t i = from_state; i < length; ++i) out[i] += coefficient * in[i - delay];
  }

  if (length >= state_.size()) {
    std::copy_n(in + length - state_.size(), state_.size(), state_.begin());
  } else {
    std::shift_left(state_.begin(), state_.end(), static_cast<ptrdiff_t>(length));
    std::copy_n(in, length, state_.end() - static_cast<ptrdiff_t>(length));
  }
}

}  // namespace VoctaRTC
