#pragma once

#include <cstddef>
#include <span>

namespace VoctaRTC::acm2 {

inline constexpr size_t kBweInputs = 12;
inline constexpr size_t kBweHidden = 20;
inline constexpr size_t kBweOutputs = 20;

// What turns the cepstrum of the lower band into that of the whole one. Written by train_bwe.
struct BweNetwork {
  float IW_Cepstral[kBweHidden][kBweInputs];
  float b1_Cepstral[kBweHidden];
  float LW_Cepstral[kBweOutputs][kBweHidden];
  float b2_Cepstral[kBweOutputs];
  // The values seen in training; they become -1 to 1.
  float xmax_in_Cepstral[kBweInputs];
  float xmin_in_Cepstral[kBweInputs];
  float xmax_out_Cepstral[kBweOutputs];
  float xmin_out_Cepstral[kBweOutputs];
};

extern const BweNetwork kBweNetwork;

void FindHbCcByNN(const BweNetwork& network, std::span<const float, kBweInputs> low,
                  std::span<float, kBweOutputs> high);

}  // namespace VoctaRTC::acm2
