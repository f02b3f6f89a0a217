/*
 * Provides windows, in-place transforms and interpolation between points of a spectrum, and looks
 * up quantised envelopes. The window and the interpolation filter are computed at first use and
 * then only read, so threads can share them. IPC_HVXCInit requests the transform plans beforehand,
 * for which the lengths in its list must cover those used later.
 */
#include "codecs/hvxc/spectrum.h"

#include <algorithm>
#include <numbers>

#include "codecs/hvxc/filters.h"
#include "codecs/hvxc/tables.h"
#include "common_audio/fourier_plan.h"

namespace hvxc {
namespace {

using std::numbers::pi;

constexpr int kReach = 4 * kOversampling;  // of the interpolation, to either side

std::array<float, 2 * kReach + 1> IPC_make_f_coef() {
  std::array<float, 2 * kReach + 1> taps;
  for (int i = 0; i <= 2 * kReach; ++i) {
    const double angle = pi * (i - kReach) / kOversampling;
    // The sinc is 1 at the centre and 0 at all other multiples of kOversampling, so a place that
    // falls on a given point returns that point's value, up to rounding. The raised cosine fades
    // it to 0 at both ends.
    const double sinc = i == kReach ? 1 : std::sin(angle) / angle;
    taps[i] = static_cast<float>(sinc * 0.5 * (1 - std::cos(pi * i / kReach)));
  }
  return taps;
}

Window IPC_makeCoef() {
  // A period one short of the length makes the first and last sample equal.
  Window window = Hamming(kWindowLength - 1);
  const float norm = std::sqrt(Energy(window));
  for (float& value : window) value /= norm;
  return window;
}

}  // namespace

void IPC_HVXCInit() {
  for (const int length :
       {kWindowLength / 2, kWindowLength, 2 * kWindowLength, kOversampling * kWindowLength}) {
    VoctaRTC::FourierPlan::OfLength(length);
  }
}

Window Hamming(int period) {
  Window window;
  for (int i = 0; i < kWindowLength; ++i) {
    window[i] = static_cast<float>(0.54 - 0.46 * std::cos(2 * pi * i / period));
  }
  return window;
}

const Window& ipc_coef() {
  static const Window window = IPC_makeCoef();
  return window;
}

Window IPC_window(const Window& window, const Window& samples) {
  Window product;
  for (int i = 0; i < kWindowLength; ++i) product[i] = window[i] * samples[i];
  return product;
}

void IPC_fft(std::span<float> values) {
  VoctaRTC::FourierPlan::OfLength(values.size()).Forward(values.data(), values.data(), -1);
}

void IPC_ifft(std::span<float> values) {
  const float scale = 2 / static_cast<float>(values.size());
  // The first two values are passed separately because they are the bins at 0 and at half the
  // rate, not a complex pair.
  VoctaRTC::FourierPlan::OfLength(values.size())
      .Inverse(values.data(), values[0], values[1], -1, scale, values.data());
}

float Oversampled(std::span<const float> values, int place) {
  static const auto f_coef = IPC_make_f_coef();
  const int before = place / kOversampling;
  const int last = static_cast<int>(values.size()) - 1;
  float sum = 0;
  // Eight neighbours contribute. For place 20, halfway between points 2 and 3, they would be -1 to
  // 6; the loop starts at 0, and point 2 gets tap 32 + 20 - 16 = 36. The place mustn't be
  // negative, nor the values empty.
  for (int i = std::max(before - 3, 0); i <= before + 4; ++i) {
    sum += values[std::min(i, last)] * f_coef[kReach + place - kOversampling * i];
  }
  return sum;
}

std::array<float, kEnvelopePoints + 1> QuantisedEnvelope(int first_shape, int second_shape, int gain) {
  std::array<float, kEnvelopePoints + 1> points{};
  for (int i = 0; i < kEnvelopePoints; ++i) {
    // Shifted by one, so that point 0 keeps its zero. The shapes go up to 15 and the gain to 31,
    // as their 4 and 5 bits do.
    points[i + 1] =
        (cba_lpc.shapes[0][first_shape][i] + cba_lpc.shapes[1][second_shape][i]) * cba_lpc.gains[gain];
  }
  return points;
}

}  // namespace hvxc
