// Codes an unvoiced frame with shapes of noise, chosen by how they sound after synthesis.
#pragma once

#include <span>

#include "codecs/hvxc/encoder/lpc_stage.h"
#include "codecs/hvxc/filters.h"
#include "codecs/hvxc/params.h"

namespace hvxc {

struct QuantisedNoise {
  NoiseIndices indices{};
  std::array<float, 2> base_gains{};  // before they were quantised
  std::array<float, 4> quarter_gains{};
};

// One layer: it codes what the layer before has left.
class VxcLayer {
 public:
  static constexpr size_t kWeightingTaps = 12;

  // H(z) = W(z) / A(z) takes a shape to what is heard of it.
  struct Filters {
    std::array<float, kWeightingTaps> weighting;  // W(z)
    Polynomial synthesis;                         // the quantised A(z)
  };
  struct Choice {
    int shape;
    int gain;
    float wanted_gain;
  };

  // Leaves the error in `samples`. `level_share` draws the gain from the one of least error towards the one
  // that keeps the energy.
  template <typename Book>
  Choice EncSGVQResBF(const Book& book, const Filters& filters, float level_share, std::span<float> samples);

 private:
  void PerceptualWeightingFilter(const Filters& filters, std::span<float> samples);
  // Takes away what still rings of the subframes before.
  void ZeroInputResponseSubtraction(const Filters& filters, std::span<float> target) const;
  // Spoils `excitation`.
  void UpdateFilterStates(const Filters& filters, std::span<float> excitation);

  Fir<kWeightingTaps> input_weighting_;
  PoleZero<kWeightingTaps> weighted_synthesis_;
  AllPole synthesis_;
};

// Its memory must begin anew after a voiced frame: replace the encoder then.
class VxcEncoder {
 public:
  QuantisedNoise td_encoder(const LpcFrame& frame, bool enhanced);

 private:
  VxcLayer base_;
  VxcLayer enhancement_;
};

}  // namespace hvxc
