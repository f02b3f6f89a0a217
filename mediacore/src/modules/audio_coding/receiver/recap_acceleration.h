#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace VoctaRTC {

// Speeds speech up without changing its pitch: 1.25 times where someone speaks, 2.5 times in the pauses. It
// takes mono.
//
// The output is laid down in blocks. Each is taken from further ahead in the input than the one before was
// long, and is blended into it where the two look most alike.
class RecapAcceleration {
 public:
  explicit RecapAcceleration(int sample_rate_hz);

  // Appends all that can be made with this input. The rest stays for the next call.
  void RECAP_Process(std::span<const int16_t> in, std::vector<int16_t>* out);

 private:
  // Works out, for a speed of 1 / x, how far a block steps in the input and in the output.
  void RECAP_ParasCalculation(double x);
  size_t BestOverlap() const;
  void Blend(size_t overlap);

  size_t window_;         // 15 ms
  size_t memory_length_;  // what the next block may be blended into
  size_t input_hop_ = 0;
  size_t output_hop_ = 0;
  std::vector<int16_t> input_;
  std::vector<int16_t> memory_;  // the output's continuation
};

}  // namespace VoctaRTC
