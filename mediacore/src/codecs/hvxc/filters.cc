#include "codecs/hvxc/filters.h"

namespace hvxc {

Polynomial Expanded(const Polynomial& a, float gamma) {
  Polynomial result;
  float factor = 1;
  for (size_t k = 0; k < a.size(); ++k, factor *= gamma) result[k] = a[k] * factor;
  return result;
}

void Convolve(std::span<const float> taps, std::span<const float> input, std::span<float> output) {
  WithWidestVectors([=] {
    const auto compute = [=]<typename V>(size_t n, const V& zero) __attribute__((always_inline)) {
      const float* const newest = &input[n + taps.size() - 1];
      V sum = zero;
      for (size_t k = 0; k < taps.size(); ++k) sum += taps[k] * Load<V>(newest - k);
      Store(&output[n], sum);
    };
    size_t n = 0;
    for (; n + kLanes <= output.size(); n += kLanes) compute(n, Vec8{});
    for (; n < output.size(); ++n) compute(n, 0.0f);
  });
}

void AllPole::Run(const Polynomial& a, std::span<float> samples) {
  const Polynomial taps = a;  // a copy, which the samples can't overlap: it stays in registers
  std::array<float, kOrder + kWindowLength> outputs;
  float* y = std::ranges::copy(outputs_, outputs.data()).out;
  float newest = y[-1];
  for (float& sample : samples) {
    // The newest output comes last: the rest of the sum needn't wait for it.
    float sum = sample;
    for (int k = kOrder; k > 1; --k) sum -= taps[k] * y[-k];
    *y++ = sample = newest = sum - taps[1] * newest;
  }
  std::transform(y - kOrder, y, outputs_.begin(), Flushed<float>);
}

}  // namespace hvxc
