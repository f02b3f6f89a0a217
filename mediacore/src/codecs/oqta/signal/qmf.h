#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace oqta {

inline constexpr int kQmfTaps = 64;
inline constexpr int kQmfMaxLength = 640;

// Splits a signal into its lower and upper half band, each at half the rate, and joins them again. One memory
// for each signal; the outputs may lie over the inputs.
struct QmfAnalysisMemory {
  std::array<int16_t, kQmfTaps - 1> samples{};  // the last inputs, halved
};
struct QmfSynthesisMemory {
  std::array<int16_t, kQmfTaps / 2> samples{};  // the band's last samples
};

void qmf_decomp(std::span<const int16_t> input, const int16_t (&taps)[kQmfTaps], int16_t* low, int16_t* high,
                QmfAnalysisMemory& memory);
void qmf_synth(std::span<const int16_t> low, std::span<const int16_t> high, const int16_t (&taps)[kQmfTaps],
               int16_t* output, QmfSynthesisMemory& low_memory, QmfSynthesisMemory& high_memory);

}  // namespace oqta
