#pragma once

#include <cstdint>
#include <span>

namespace VoctaRTC {

// Noise of unit variance in Q13, the same after every Reset.
class RandomVector {
 public:
  static constexpr int kRandomTableSize = 256;
  static std::span<const int16_t, kRandomTableSize> Table();

  void Reset() { *this = RandomVector(); }
  void Generate(std::span<int16_t> noise);
  // How many table entries are passed with each sample.
  void IncreaseSeedIncrement(int by) { seed_increment_ = (seed_increment_ + by) & (kRandomTableSize - 1); }
  void set_seed_increment(int increment) { seed_increment_ = increment; }

 private:
  uint32_t seed_ = 777;
  int seed_increment_ = 1;
};

}  // namespace VoctaRTC
