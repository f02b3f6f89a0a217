#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace VoctaRTC::acm2 {

// Gives speech that came at 8 kHz the sound above 4 kHz that it lacks. The upper band is guessed: its shape
// from that of the lower band by a small trained network, its fine structure by mirroring the lower band's.
// One object for each stream; every 10 ms go through both functions in turn.
class AcmBwe {
 public:
  static constexpr int kFrame = 160;  // 10 ms at 16 kHz

  // Doubles the rate: writes 2 samples for each. Returns the number written.
  int BWE_Resample8k_16k(std::span<const int16_t> in, std::span<int16_t> out);
  // Adds the upper band to the resampled frame, and delays it by one frame.
  void BWE_Extention8k_16k(std::span<const int16_t, kFrame> in, std::span<int16_t, kFrame> out);
};

}  // namespace VoctaRTC::acm2
