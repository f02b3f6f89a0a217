/*
 * Runs a small neural network, one tanh layer and one linear layer, whose inputs are scaled by the
 * range seen in training and whose outputs are scaled back by theirs, without clamping at either
 * end.
 */
#include "modules/audio_coding/main/bwe_network.h"

#include <array>
#include <cmath>

namespace VoctaRTC::acm2 {

void FindHbCcByNN(const BweNetwork& network, std::span<const float, kBweInputs> low,
                  std::span<float, kBweOutputs> high) {
  // An input that never varied in training has equal limits, and its range would be zero.
  constexpr float kNoDivisionByZero = 1e-6f;
  std::array<float, kBweInputs> input;
  for (size_t i = 0; i < kBweInputs; ++i) {
    const float range = network.xmax_in_Cepstral[i] - network.xmin_in_Cepstral[i] + kNoDivisionByZero;
    input[i] = 2 * (low[i] - network.xmin_in_Cepstral[i]) / range - 1;
  }
  std::array<float, kBweHidden> hidden;
  for (size_t j = 0; j < kBweHidden; ++j) {
    float sum = network.b1_Cepstral[j];
    for (size_t i = 0; i < kBweInputs; ++i) sum += network.IW_Cepstral[j][i] * input[i];
    hidden[j] = std::tanh(sum);
  }
  for (size_t k = 0; k < kBweOutputs; ++k) {
    float sum = network.b2_Cepstral[k];
    for (size_t j = 0; j < kBweHidden; ++j) sum += network.LW_Cepstral[k][j] * hidden[j];
    const float range = network.xmax_out_Cepstral[k] - network.xmin_out_Cepstral[k] + kNoDivisionByZero;
    // A sum of -1 gives the output's minimum, 0 the middle of its range and 1 its maximum.
    high[k] = range * (sum + 1) / 2 + network.xmin_out_Cepstral[k];
  }
}

}  // namespace VoctaRTC::acm2
