// The filters of the encoder and the decoder. All work in place on at most a window of samples.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "codecs/hvxc/dimensions.h"
#include "codecs/hvxc/vectors.h"

namespace hvxc {

// The sum of the products; `b` is at least as long as `a`.
VRTC_INLINE float Dot(std::span<const float> a, std::span<const float> b) {
  Vec8 sums{};
  size_t i = 0;
  for (; i + kLanes <= a.size(); i += kLanes) sums += Load<Vec8>(&a[i]) * Load<Vec8>(&b[i]);
  float sum = ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7]));
  for (; i < a.size(); ++i) sum += a[i] * b[i];
  return sum;
}
inline float Energy(std::span<const float> samples) { return Dot(samples, samples); }
inline float Rms(std::span<const float> samples) {
  return std::sqrt(Energy(samples) / static_cast<float>(samples.size()));
}

// A(z / gamma).
Polynomial Expanded(const Polynomial& a, float gamma);

// output[n] = sum of taps[k] * input[n + taps.size() - 1 - k]: `input` begins with the history.
void Convolve(std::span<const float> taps, std::span<const float> input, std::span<float> output);

// In silence a recursive filter's memory would sink to numbers on which processors are very slow.
template <typename T>
T Flushed(T value) {
  return std::abs(value) < T(1e-15) ? 0 : value;
}

template <size_t kTaps>
class Fir {
 public:
  void Run(const std::array<float, kTaps>& taps, std::span<float> samples) {
    std::array<float, kTaps - 1 + kWindowLength> input;
    std::ranges::copy(samples, std::ranges::copy(history_, input.begin()).out);
    Convolve(taps, input, samples);
    std::copy_n(input.begin() + samples.size(), history_.size(), history_.begin());
  }

 private:
  std::array<float, kTaps - 1> history_{};
};

// The filter 1 / A(z).
class AllPole {
 public:
  void Run(const Polynomial& a, std::span<float> samples);

 private:
  std::array<float, kOrder> outputs_{};  // the newest last
};

// The filter N(z) / D(z).
template <size_t kTaps = kOrder + 1>
class PoleZero {
 public:
  void Run(const std::array<float, kTaps>& numerator, const Polynomial& denominator,
           std::span<float> samples) {
    zeros_.Run(numerator, samples);
    poles_.Run(denominator, samples);
  }

 private:
  Fir<kTaps> zeros_;
  AllPole poles_;
};

// gain * (1 + b1 z^-1 + b2 z^-2) / (1 + a1 z^-1 + a2 z^-2)
struct Section {
  double b1, b2, a1, a2;
  double gain = 1;
};

// Computes in the precision of T.
template <typename T>
class Biquad {
 public:
  void iir2(const Section& section, std::span<float> samples) {
    const T b1 = section.b1, b2 = section.b2, a1 = section.a1, a2 = section.a2, gain = section.gain;
    T x1 = x1_, x2 = x2_, y1 = y1_, y2 = y2_;
    for (float& sample : samples) {
      const T y = sample + b1 * x1 + b2 * x2 - a2 * y2 - a1 * y1;
      x2 = x1;
      x1 = sample;
      y2 = y1;
      y1 = y;
      sample = static_cast<float>(gain * y);
    }
    x1_ = x1;
    x2_ = x2;
    y1_ = Flushed(y1);
    y2_ = Flushed(y2);
  }

 private:
  T x1_ = 0, x2_ = 0, y1_ = 0, y2_ = 0;
};

// A high-pass of the fourth order at 100 Hz. Its pass band has a gain of 1.1.
template <typename T>
class HighPass {
 public:
  void hpf4ji(std::span<float> samples) {
    for (size_t i = 0; i < sections_.size(); ++i) sections_[i].iir2(hpf4ji_coef[i], samples);
  }

 private:
  static constexpr Section hpf4ji_coef[] = {
      {-1.998066423746901, 1.0, -1.962822436245804, 0.9684991816600951},
      {-1.999633313803449, 0.9999999999999999, -1.858097918647416, 0.8654599838007603}};
  std::array<Biquad<T>, 2> sections_;
};

}  // namespace hvxc
