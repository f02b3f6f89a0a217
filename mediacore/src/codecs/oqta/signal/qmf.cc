#include "codecs/oqta/signal/qmf.h"

#include <algorithm>

namespace oqta {
namespace {

constexpr int kHalf = kQmfTaps / 2;

// The filter taken apart: every other tap, the first one last. It's symmetric, so the odd taps backwards are
// the even ones.
struct Phases {
  std::array<int16_t, kHalf> even;
  std::array<int16_t, kHalf> odd;

  explicit Phases(const int16_t (&taps)[kQmfTaps]) {
    for (int i = 0; i < kHalf; ++i) {
      even[i] = taps[2 * i];
      odd[i] = taps[2 * i + 1];
    }
  }
};

int32_t Dot(const std::array<int16_t, kHalf>& taps, const int16_t* signal) {
  int32_t sum = 0;
  for (int i = 0; i < kHalf; ++i) sum += taps[i] * signal[i];
  return sum;
}

int16_t FromQ15(int64_t value) {
  return static_cast<int16_t>(std::clamp<int64_t>((value + 16384) >> 15, -32767, 32767));
}

}  // namespace

void qmf_decomp(std::span<const int16_t> input, const int16_t (&taps)[kQmfTaps], int16_t* low, int16_t* high,
                QmfAnalysisMemory& memory) {
  const Phases phases(taps);
  const int length = static_cast<int>(input.size());
  // The samples at even and at odd times. One more in front than the memory has: it meets no tap.
  std::array<int16_t, kHalf + kQmfMaxLength / 2> even;
  std::array<int16_t, kHalf + kQmfMaxLength / 2> odd;
  for (int i = 0; i < kHalf; ++i) {
    odd[i] = memory.samples[2 * i];
    if (i + 1 < kHalf) even[i] = memory.samples[2 * i + 1];
  }
  for (int i = 0; i < length / 2; ++i) {
    even[kHalf - 1 + i] = static_cast<int16_t>(input[2 * i] >> 1);
    odd[kHalf + i] = static_cast<int16_t>(input[2 * i + 1] >> 1);
  }
  for (int i = 0; i < kHalf; ++i) {
    memory.samples[2 * i] = odd[length / 2 + i];
    if (i + 1 < kHalf) memory.samples[2 * i + 1] = even[length / 2 + i];
  }
  for (int k = 0; k < length / 2; ++k) {
    const int64_t at_even = Dot(phases.odd, &even[k]);
    const int64_t at_odd = Dot(phases.even, &odd[k]);
    low[k] = FromQ15(at_even + at_odd);
    high[k] = FromQ15(at_even - at_odd);
  }
}

void qmf_synth(std::span<const int16_t> low, std::span<const int16_t> high, const int16_t (&taps)[kQmfTaps],
               int16_t* output, QmfSynthesisMemory& low_memory, QmfSynthesisMemory& high_memory) {
  const Phases phases(taps);
  const int length = static_cast<int>(low.size());
  using Signal = std::array<int16_t, kHalf + kQmfMaxLength / 2>;
  const auto continue_past = [length](std::span<const int16_t> band, QmfSynthesisMemory& memory,
                                      Signal& signal) {
    std::copy(memory.samples.begin(), memory.samples.end(), signal.begin());
    std::copy(band.begin(), band.end(), signal.begin() + kHalf);
    std::copy_n(signal.begin() + length, kHalf, memory.samples.begin());
  };
  Signal l;
  Signal h;
  continue_past(low, low_memory, l);
  continue_past(high, high_memory, h);
  for (int n = 0; n < length; ++n) {
    // Backwards in time, the even taps are the odd ones forwards.
    output[2 * n] = FromQ15(int64_t{Dot(phases.odd, &l[n + 1])} - Dot(phases.odd, &h[n + 1]));
    output[2 * n + 1] = FromQ15(int64_t{Dot(phases.even, &l[n + 1])} + Dot(phases.even, &h[n + 1]));
  }
}

}  // namespace oqta
