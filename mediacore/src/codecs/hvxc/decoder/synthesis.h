#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "codecs/hvxc/decoder/post_filter.h"
#include "codecs/hvxc/decoder/voiced_excitation.h"

namespace hvxc {

// Turns decoded frames into sound. A block ends at the middle of its frame.
class Synthesis {
 public:
  void IPC_SynthSC(const DecodedFrame& frame, bool enhanced, Random& random,
                   std::span<int16_t, kFrameLength> samples);

 private:
  Frame harm_srew_synt(const Transition& block, Random& random);
  void IPC_posfil_v(std::span<const Polynomial> subframes, bool enhanced, Frame& samples);
  Frame td_synt(const Transition& block);
  void IPC_posfil_u(std::span<const Polynomial> halves, Frame& samples);
  void IPC_bpf(Frame& samples);

  std::optional<DecodedFrame> previous_;

  HarmonicExcitation harmonics_;
  NoiseInVoiced noise_in_voiced_;
  AllPole voiced_filter_;
  PostFilter voiced_post_filter_;

  std::array<float, kFrameLength / 2> noise_ahead_{};  // the second half of the last frame's excitation
  AllPole unvoiced_filter_;
  PostFilter unvoiced_post_filter_;
  Biquad<float> unvoiced_high_pass_;

  Biquad<float> emphasis_;
  HighPass<double> high_pass_;
  Biquad<float> low_pass_;
};

}  // namespace hvxc
