// Windows, transforms, and interpolation along the frequency axis.
#pragma once

#include <array>
#include <cmath>
#include <span>

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

// floor(x + 0.5), for which not every processor has an instruction.
inline int IPC_inint(double x) {
  const int towards_zero = static_cast<int>(x + 0.5);
  return towards_zero - (towards_zero > x + 0.5);
}

// Makes the plans of all transforms, once in the process, so that no frame has to allocate them.
void IPC_HVXCInit();

// The window 0.54 - 0.46 cos(2 pi i / period).
Window Hamming(int period);
// The symmetric Hamming window, of energy 1.
const Window& ipc_coef();
Window IPC_window(const Window& window, const Window& samples);

// These transform in place between real samples and their spectrum, packed as FourierPlan does it: the bins
// at 0 and at half the sampling rate, then real and imaginary parts. The inverse divides by the length.
void IPC_fft(std::span<float> values);
void IPC_ifft(std::span<float> values);
// The squared magnitude of a bin of such a spectrum.
inline float BinPower(std::span<const float> spectrum, size_t bin) {
  if (bin == 0) return spectrum[0] * spectrum[0];
  if (2 * bin == spectrum.size()) return spectrum[1] * spectrum[1];
  return spectrum[2 * bin] * spectrum[2 * bin] + spectrum[2 * bin + 1] * spectrum[2 * bin + 1];
}

// The magnitudes of the bins from 0 to half the sampling rate.
template <size_t kLength>
std::array<float, kLength / 2 + 1> IPC_fcall_fft(std::array<float, kLength> samples) {
  IPC_fft(samples);
  std::array<float, kLength / 2 + 1> magnitudes;
  for (size_t k = 0; k < magnitudes.size(); ++k) magnitudes[k] = std::sqrt(BinPower(samples, k));
  return magnitudes;
}

// Envelopes and harmonics are converted into each other over a grid that is so many times finer.
constexpr int kOversampling = 8;
// The value `place` eighths after the first of `values`. Before them stand zeros; the last one is repeated.
float Oversampled(std::span<const float> values, int place);

// The envelope of those indices, after a 0 for 0 Hz.
std::array<float, kEnvelopePoints + 1> QuantisedEnvelope(int first_shape, int second_shape, int gain);

}  // namespace hvxc
