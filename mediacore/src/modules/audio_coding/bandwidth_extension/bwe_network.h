#pragma once

#include <array>
#include <cstddef>

namespace VoctaRTC::acm2 {

// A network with one hidden layer. Written by train_bwe, in `make tables`.
template <size_t kInputs, size_t kHidden, size_t kOutputs>
struct BweNetwork {
  float IW[kHidden][kInputs];
  float b1[kHidden];
  float LW[kOutputs][kHidden];
  float b2[kOutputs];
  // The values seen in training; they become -1 to 1.
  float xmax_in[kInputs];
  float xmin_in[kInputs];
  float xmax_out[kOutputs];
  float xmin_out[kOutputs];
};

using CepstralNetwork = BweNetwork<12, 20, 20>;
using GainNetwork = BweNetwork<12, 3, 1>;
extern const CepstralNetwork kCepstralNetwork;
extern const GainNetwork kGainNetwork;

// What such a network makes of its input. Defined for the two above.
template <size_t kInputs, size_t kHidden, size_t kOutputs>
std::array<float, kOutputs> MapLp2HbByNN(const BweNetwork<kInputs, kHidden, kOutputs>& network,
                                         const std::array<float, kInputs>& input);

// What the cepstrum of the lower band tells of the whole one: its cepstrum, and the gain that
// FindHbGainByRatio would find.
std::array<float, 20> FindHbCcByNN(const std::array<float, 12>& low);
float FindHbGainByNN(const std::array<float, 12>& low);

}  // namespace VoctaRTC::acm2
