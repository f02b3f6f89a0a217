/*
 * Splits a frame into two bands of half the rate. After a recursive high-pass, the even and the
 * odd samples go through all-pass branches of their own; half the sum of the branches is the lower
 * band and half their difference the upper. Each branch gives two versions: a late one, filtered
 * backwards and then forwards, and an immediate one, filtered forwards alone. The states carry
 * over, so frames must follow each other without gaps.
 */
#include "common_audio/speech_analysis/inner_loops.h"
#include "common_audio/speech_analysis/speech_analysis.h"

using namespace speech_analysis;

namespace {

// The factors by which the backward filter's last state enters that of the forward one.
constexpr float VrtcIsac_kTransform1Float[] = {-0.0015867851f, 0.0012715781f,  -0.0010480568f,
                                               0.00084837247f, 0.0013446799f,  -0.0010775655f,
                                               0.00088814792f, -0.00071893074f};
constexpr float VrtcIsac_kTransform2Float[] = {-0.0017068604f, 0.0013678011f,  -0.0011273653f,
                                               0.00091257057f, 0.0010309428f,  -0.00082615076f,
                                               0.00068092754f, -0.00055119168f};

using Band = std::array<float, kBandLength>;

struct BranchOutput {
  Band late;
  Band lookahead;
};

// Filters every second one of the samples. Filtering backwards first makes up for the phase of both the split
// and the join.
BranchOutput FilterBranch(const float* samples, const float* factors, const float* transform,
                          PreFilterbankState::Branch& stored) {
  PreFilterbankState::Branch state = stored;  // a copy stays in registers
  std::array<float, kLookahead + kBandLength> backward;
  std::array<float, 4> composite = {};
  // The backward pass starts from zero at the newest sample. By the time it reaches the outputs
  // used below it has run through 24 samples, which are filtered again in the next frame with more
  // of their future known.
  for (int n = kBandLength - 1; n >= 0; --n) {
    backward[kLookahead + n] = AllPass(samples[2 * n], VrtcIsac_kCompositeApFactorsFloat, composite);
  }
  for (int k = 0; k < 2; ++k) {
    for (int n = 0; n < 4; ++n) state.forward[k] += composite[n] * transform[2 * k + n];
  }
  for (int k = 0; k < kLookahead; ++k) {
    // The waiting samples are older than the frame, so the backward pass goes on into them. Each
    // is read before a new one takes its place.
    backward[kLookahead - 1 - k] = AllPass(state.waiting[k], VrtcIsac_kCompositeApFactorsFloat, composite);
    state.waiting[k] = samples[2 * (kBandLength - 1 - k)];
  }

  BranchOutput output;
  for (int n = 0; n < kBandLength; ++n) {
    // Takes just the first 240 of the 264 values, hence the delay of 24.
    output.late[n] = AllPass(backward[n], factors, state.forward);
    output.lookahead[n] = AllPass(samples[2 * n], factors, state.lookahead);
  }
  stored = state;
  return output;
}

}  // namespace

void VrtcIsac_InitPreFilterbank(PreFilterbankState* state) { *state = {}; }

void VrtcIsac_SplitAndFilterFloat(const float* in, float* lower, float* upper, double* lower_lookahead,
                                  double* upper_lookahead, PreFilterbankState* state) {
  float x[kFrameLength];
  auto [s0, s1] = state->high_pass;
  for (int n = 0; n < kFrameLength; ++n) {
    x[n] = in[n] - 0.051018260f * s0 + 0.050154839f * s1;
    // Both results need the old s0 and s1, so the shift comes last. A constant input of 1000
    // settles at about 25.
    const float next = in[n] - 0.94984514f * s1 + 1.9489596f * s0;
    s1 = s0;
    s0 = next;
  }
  state->high_pass = {s0, s1};

  const BranchOutput odd =
      FilterBranch(x + 1, VrtcIsac_kUpperApFactorsFloat, VrtcIsac_kTransform1Float, state->upper);
  const BranchOutput even =
      FilterBranch(x, VrtcIsac_kLowerApFactorsFloat, VrtcIsac_kTransform2Float, state->lower);
  for (int n = 0; n < kBandLength; ++n) {
    lower[n] = 0.5f * (odd.late[n] + even.late[n]);
    upper[n] = 0.5f * (odd.late[n] - even.late[n]);
    lower_lookahead[n] = 0.5f * (odd.lookahead[n] + even.lookahead[n]);
    upper_lookahead[n] = 0.5f * (odd.lookahead[n] - even.lookahead[n]);
  }
}
