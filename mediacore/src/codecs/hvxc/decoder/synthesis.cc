/*
 * Makes a block of sound as the sum of a voiced and an unvoiced path, each with its own synthesis
 * filter and post filter. Both work on the transition from the previous frame to the current one,
 * and the sum passes three output filters before it is clamped to 16 bits. Filter memories, the
 * previous frame and half a frame of noise stay in the object, so blocks must be made in order.
 */
#include "codecs/hvxc/decoder/synthesis.h"

#include <algorithm>
#include <cmath>

namespace hvxc {
namespace {

constexpr int kVoicedSubframes = 8;
constexpr int kHalf = kFrameLength / 2;

constexpr PostFilter::Strength kVoicedAt2000 = {.tilt_per_a1 = 0.3f,
                                                .tilt = -0.1f,
                                                .numerator_gamma = 0.4f,
                                                .denominator_gamma = 0.9f,
                                                .fade_length = 40};
constexpr PostFilter::Strength kVoicedAt4000 = {
    .tilt_per_a1 = 0.15f, .tilt = 0, .numerator_gamma = 0.5f, .denominator_gamma = 0.8f, .fade_length = 40};
constexpr PostFilter::Strength kUnvoicedAtBoth = {
    .tilt_per_a1 = 0, .tilt = -0.1f, .numerator_gamma = 0.5f, .denominator_gamma = 0.8f, .fade_length = 20};

constexpr Section hpf_dec_coef = {0.551543, 0.1521, 0.89, 0.198025, 1.226};
constexpr Section hpf_posfil_uv_coef = {-1.999245, 0.9998, -1.656136, 0.710649, 0.83695};
constexpr Section kOutputLowPass = {2.0, 1.0, 1.463578484039075, 0.6084, 0.768};

// Rises from 0 at sample 79 to 1 at 109, while w_celp_down falls from 1 at 50 to 0 at 80. Where
// both apply, between two voiced frames, their product is 0 throughout and no noise is left.
float w_celp_up(int n) { return std::clamp(static_cast<float>(n - 79) / 30, 0.0f, 1.0f); }
float w_celp_down(int n) { return std::clamp(1 - static_cast<float>(n - 50) / 30, 0.0f, 1.0f); }

// A(z) at the middle of each subframe.
std::array<Polynomial, kVoicedSubframes> InterpolatedFilters(const Transition& block) {
  std::array<Polynomial, kVoicedSubframes> filters;
  if (!block.previous.voiced() && !block.current.voiced()) {
    filters.fill(IPC_lsp_lpc(FlatLsp()));
    return filters;
  }
  for (int i = 0; i < kVoicedSubframes; ++i) {
    // The middle of subframe i, from 1/16 for the first to 15/16 for the last, so no subframe has
    // the LSPs of one frame alone.
    const float share = static_cast<float>(2 * i + 1) / (2 * kVoicedSubframes);
    Lsp lsp;
    for (int k = 0; k < kOrder; ++k)
      lsp[k] = (1 - share) * block.previous.lsp[k] + share * block.current.lsp[k];
    filters[i] = IPC_lsp_lpc(lsp);
  }
  return filters;
}

void FilterInParts(AllPole& filter, std::span<const Polynomial> parts, Frame& samples) {
  // One filter runs through all parts and keeps its memory across their borders. The number of
  // parts must divide the frame length.
  const size_t length = kFrameLength / parts.size();
  for (size_t i = 0; i < parts.size(); ++i)
    filter.Run(parts[i], std::span(samples).subspan(i * length, length));
}

// Fades the noise where voiced sound comes before or after it.
void IPC_uvExt(const Transition& block, Frame& excitation) {
  for (int n = 0; n < kFrameLength; ++n) {
    if (block.previous.voiced()) excitation[n] *= w_celp_up(n);
    if (block.current.voiced()) excitation[n] *= w_celp_down(n);
  }
}

}  // namespace

void Synthesis::IPC_SynthSC(const DecodedFrame& frame, bool enhanced, Random& random,
                            std::span<int16_t, kFrameLength> samples) {
  // The first block has no previous frame, so the current one stands on both sides and nothing is
  // interpolated from silence.
  const Transition block{.previous = previous_ ? *previous_ : frame, .current = frame, .enhanced = enhanced};
  Frame sum = harm_srew_synt(block, random);
  const Frame unvoiced = td_synt(block);
  for (int n = 0; n < kFrameLength; ++n) sum[n] += unvoiced[n];
  IPC_bpf(sum);
  previous_ = frame;

  // Indices that no encoder would choose can make a filter unstable. Its memory would never recover.
  if (!std::isfinite(Energy(sum))) {
    *this = {};
    // The reset above also clears previous_, so the next block starts like a first one. This block
    // goes out as silence, since clamping would let a NaN through to the cast.
    sum = {};
  }
  for (int n = 0; n < kFrameLength; ++n)
    samples[n] = static_cast<int16_t>(std::clamp(sum[n], -32767.0f, 32767.0f));
}

Frame Synthesis::harm_srew_synt(const Transition& block, Random& random) {
  Frame samples = harmonics_.IPC_vExt_fft(block, random);
  noise_in_voiced_.IPC_UvAdd(block, random, samples);
  const auto filters = InterpolatedFilters(block);
  // Filters before the post filter, which gets the same eight polynomials and so follows the same
  // interpolation.
  FilterInParts(voiced_filter_, filters, samples);
  IPC_posfil_v(filters, block.enhanced, samples);
  return samples;
}

void Synthesis::IPC_posfil_v(std::span<const Polynomial> subframes, bool enhanced, Frame& samples) {
  voiced_post_filter_.Run(enhanced ? kVoicedAt4000 : kVoicedAt2000, subframes, samples);
}

Frame Synthesis::td_synt(const Transition& block) {
  Frame samples;
  // The noise lags by half a frame: a block is the second half of the last frame's noise and the
  // first half of this one's. A voiced frame leaves zeros here for the next block.
  std::ranges::copy(noise_ahead_, samples.begin());
  std::copy_n(block.current.noise.begin(), kHalf, samples.begin() + kHalf);
  std::copy_n(block.current.noise.begin() + kHalf, kHalf, noise_ahead_.begin());
  // Fades the excitation and not the output, so that the filter can still ring out after the noise
  // has stopped.
  IPC_uvExt(block, samples);
  // Matches the halves of the block, as the first holds noise of the previous frame and the second
  // that of the current one.
  const Polynomial filters[] = {IPC_lsp_lpc(block.previous.lsp), IPC_lsp_lpc(block.current.lsp)};
  FilterInParts(unvoiced_filter_, filters, samples);
  IPC_posfil_u(filters, samples);
  return samples;
}

void Synthesis::IPC_posfil_u(std::span<const Polynomial> halves, Frame& samples) {
  unvoiced_post_filter_.Run(kUnvoicedAtBoth, halves, samples);
  unvoiced_high_pass_.iir2(hpf_posfil_uv_coef, samples);
}

void Synthesis::IPC_bpf(Frame& samples) {
  // Each filter has its own memory, which runs on from block to block, so the block borders leave
  // no seam.
  emphasis_.iir2(hpf_dec_coef, samples);
  high_pass_.hpf4ji(samples);
  low_pass_.iir2(kOutputLowPass, samples);
}

}  // namespace hvxc
