/*
 * Filters a block subframe by subframe, first for tilt and then with numerator and denominator
 * made from each A(z), and scales the result back to the input's energy. Coefficients, filter
 * memory and gain carry over to the next block, whose start fades from the old settings to the
 * new.
 */
#include "codecs/hvxc/decoder/post_filter.h"

#include <algorithm>
#include <cmath>

namespace hvxc {
namespace {

constexpr float kGateEnergy = 2560;  // a block with less is silenced

}  // namespace

void PostFilter::Run(const Strength& strength, std::span<const Polynomial> subframes, Frame& block) {
  const float input_energy = Energy(block);
  const int length = kFrameLength / static_cast<int>(subframes.size());
  Frame lagging;  // each subframe with the coefficients of the one before; needed only for the fade
  int start = 0;
  for (const Polynomial& a : subframes) {
    const std::span<float> samples = std::span(block).subspan(start, length);
    tilt_.Run({1, std::clamp(strength.tilt_per_a1 * a[1] + strength.tilt, -0.5f, 0.0f)}, samples);
    if (start < strength.fade_length) {
      std::ranges::copy(samples, &lagging[start]);
      // Runs on a copy, so that filter_ keeps its memory for the real pass below.
      PoleZero<>(filter_).Run(
          numerator_, denominator_,
          std::span(lagging).subspan(start, std::min(length, strength.fade_length - start)));
    }
    numerator_ = Expanded(a, strength.numerator_gamma);
    denominator_ = Expanded(a, strength.denominator_gamma);
    filter_.Run(numerator_, denominator_, samples);
    start += length;
  }

  const float output_energy = Energy(block);
  // The gate also keeps a zero energy out of the division.
  const float gain = output_energy >= kGateEnergy ? std::sqrt(input_energy / output_energy) : 0;
  for (float& sample : block) sample *= gain;
  for (int n = 0; n < strength.fade_length; ++n) {
    const float share = static_cast<float>(n) / static_cast<float>(strength.fade_length);
    // The old part takes the old gain, while block[n] already has the new one. At n = 10 of 40 the
    // new part has a quarter.
    block[n] = (1 - share) * gain_ * lagging[n] + share * block[n];
  }
  gain_ = gain;
}

}  // namespace hvxc
