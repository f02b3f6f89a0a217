/*
 * Evaluates small networks with one hidden layer, which predict properties of the upper band from
 * 12 numbers that describe the lower one. Inputs are scaled by the ranges stored with the network,
 * pass through a tanh layer and a linear layer, and are scaled back to the output's range.
 */
#include "modules/audio_coding/bandwidth_extension/bwe_network.h"

#include <cmath>

namespace VoctaRTC::acm2 {

template <size_t kInputs, size_t kHidden, size_t kOutputs>
std::array<float, kOutputs> MapLp2HbByNN(const BweNetwork<kInputs, kHidden, kOutputs>& network,
                                         const std::array<float, kInputs>& input) {
  constexpr float kNoDivisionByZero = 1e-6f;
  std::array<float, kInputs> normal;
  for (size_t i = 0; i < kInputs; ++i) {
    const float range = network.xmax_in[i] - network.xmin_in[i] + kNoDivisionByZero;
    // Maps the stored range to -1 to 1: with limits 0 and 4, an input of 3 becomes 0.5. Values
    // outside the range aren't clamped.
    normal[i] = 2 * (input[i] - network.xmin_in[i]) / range - 1;
  }
  std::array<float, kHidden> hidden;
  for (size_t j = 0; j < kHidden; ++j) {
    float sum = network.b1[j];
    for (size_t i = 0; i < kInputs; ++i) sum += network.IW[j][i] * normal[i];
    hidden[j] = std::tanh(sum);
  }
  std::array<float, kOutputs> output;
  for (size_t k = 0; k < kOutputs; ++k) {
    float sum = network.b2[k];
    for (size_t j = 0; j < kHidden; ++j) sum += network.LW[k][j] * hidden[j];
    const float range = network.xmax_out[k] - network.xmin_out[k] + kNoDivisionByZero;
    output[k] = range * (sum + 1) / 2 + network.xmin_out[k];
  }
  return output;
}

// The template is defined in this source file, so a network of another shape needs its own
// instantiation here before other files can link to it.
template std::array<float, 20> MapLp2HbByNN(const CepstralNetwork&, const std::array<float, 12>&);
template std::array<float, 1> MapLp2HbByNN(const GainNetwork&, const std::array<float, 12>&);

std::array<float, 20> FindHbCcByNN(const std::array<float, 12>& low) {
  return MapLp2HbByNN(kCepstralNetwork, low);
}

float FindHbGainByNN(const std::array<float, 12>& low) { return MapLp2HbByNN(kGainNetwork, low)[0]; }

}  // namespace VoctaRTC::acm2
