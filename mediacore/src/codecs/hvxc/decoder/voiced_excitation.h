// The excitation of voiced sound: harmonics, and noise in place of those that the voicing class weakens.
#pragma once

#include <array>

#include "codecs/hvxc/decoder/parameter_decoder.h"
#include "codecs/hvxc/decoder/random.h"

namespace hvxc {

// A block leads from the frame before to the current one.
struct Transition {
  const DecodedFrame& previous;
  const DecodedFrame& current;
  bool enhanced;
};

class HarmonicExcitation {
 public:
  static constexpr int kPeriodLength = 128;
  using Period = std::array<float, kPeriodLength>;  // of the waveform, stretched

  Frame IPC_vExt_fft(const Transition& block, Random& random);

 private:
  void AdvancePhases(const Transition& block, Random& random);
  Period ifft_am(const Harmonics& magnitudes) const;

  std::array<float, kMaxHarmonics> phases_{};
  Period period_{};
  bool voiced_two_back_ = false;
};

class NoiseInVoiced {
 public:
  void IPC_UvAdd(const Transition& block, Random& random, Frame& excitation);

 private:
  Window previous_{};  // the last frame's noise, still under its window
};

}  // namespace hvxc
