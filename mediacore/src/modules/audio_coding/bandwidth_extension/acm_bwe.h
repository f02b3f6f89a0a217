#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace VoctaRTC::acm2 {

// y[n] = sum of b[k] x[n - k] - sum of a[k] y[n - k], from block to block; a[0] is 1.
template <size_t kSize>
class ARMAFilter {
 public:
  using Coefficients = std::array<float, kSize>;

  ARMAFilter(const Coefficients& a, const Coefficients& b) : a_(a), b_(b) {}

  void Process(std::span<float> samples) {
    for (float& sample : samples) {
      float y = b_[0] * sample;
      for (size_t k = 1; k < kSize; ++k) y += b_[k] * past_in_[k - 1] - a_[k] * past_out_[k - 1];
      for (size_t k = kSize - 2; k > 0; --k) {
        past_in_[k] = past_in_[k - 1];
        past_out_[k] = past_out_[k - 1];
      }
      past_in_[0] = sample;
      past_out_[0] = y;
      sample = y;
    }
  }

 private:
  const Coefficients& a_;
  const Coefficients& b_;
  std::array<float, kSize - 1> past_in_ = {};  // the newest first
  std::array<float, kSize - 1> past_out_ = {};
};

// Gives speech that came at 8 kHz the sound above 4 kHz that it lacks. The upper band is guessed: its shape
// from that of the lower band, by a small trained network; its fine structure by mirroring the lower band's.
// One object for each stream; every 10 ms go through both functions in turn.
class AcmBwe {
 public:
  static constexpr size_t kFrame = 160;  // 10 ms at 16 kHz

  AcmBwe();

  // Doubles the rate: writes 2 samples for each, and returns their number. At most 10 ms.
  int BWE_Resample8k_16k(std::span<const int16_t> in, std::span<int16_t> out);
  // Adds the upper band to the resampled frame, and delays it by one frame.
  void BWE_Extention8k_16k(std::span<const int16_t, kFrame> in, std::span<int16_t, kFrame> out);

 private:
  static constexpr size_t kWindow = 2 * kFrame;
  static constexpr size_t kLowOrder = 12;
  static constexpr size_t kHighOrder = 20;
  using LowLpc = std::array<float, kLowOrder + 1>;
  using HighLpc = std::array<float, kHighOrder + 1>;
  using Block = std::array<float, kWindow>;

  LowLpc AnalyseLowBand(const Block& windowed);
  // Turns the block into what its prediction leaves.
  void Residual(const LowLpc& lpc, Block* block);
  float Gain(const LowLpc& low, const HighLpc& high, const Block& residual);
  void Synthesize(const HighLpc& lpc, Block* excitation);

  ARMAFilter<9> interpolation_;
  ARMAFilter<7> high_pass_;
  std::array<int16_t, kFrame> previous_ = {};  // the last frame, which the next call gives out
  std::array<float, kFrame> tail_ = {};        // of the last upper band
  std::array<float, kLowOrder> residual_memory_ = {};
  std::array<float, kHighOrder> synthesis_memory_ = {};
  LowLpc previous_low_lpc_ = {1};
  float gain_ = 0;
};

}  // namespace VoctaRTC::acm2
