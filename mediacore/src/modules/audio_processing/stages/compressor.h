#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace VoctaRTC {

// Raises what is quiet towards full scale, by a power of the signal's envelope. It looks one block ahead: its
// output lags by a block, and the first comes out as it went in.
class Compressor {
 public:
  static constexpr int kMaxBlock = 480;

  enum Range { kNarrow, kWide };  // how much quieter than full scale a signal is still raised

  // A ratio of 1 or less changes nothing.
  Compressor(float ratio, Range range);

  void SetCompressionRatio(float ratio);
  // Works on 10 ms of mono, in place.
  void ProcessBlock(std::span<int16_t> samples);

 private:
  using Block = std::array<float, kMaxBlock>;

  void SetCompressionFrequency(int rate);
  void ApplyGain(std::span<int16_t> samples);
  void EnvelopFollower(std::span<const float> input);
  // Lets the envelope rise towards a peak before it comes, back into the previous block.
  void LookAhead(int count);
  void LimitRise(int count);

  const float threshold_;  // the lowest envelope
  const float floor_;      // below it the envelope holds
  int quiet_samples_ = 100;
  float rise_ = 1;
  float decay_ = 1;
  float power_ = 0;
  float envelope_;
  int rate_ = 0;
  bool is_first_block_ = true;
  float gain_ = 1;
  Block previous_input_ = {};
  Block previous_envelope_ = {};
  Block current_envelope_ = {};
};

}  // namespace VoctaRTC
