#pragma once

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

// A magnitude as 15 bits and the left shift that restores it.
struct Normalised {
  explicit Normalised(int32_t magnitude)
      : shift(spl::BitSize(spl::AbsSat32(magnitude)) - 15),
        value(spl::ShiftRight(spl::AbsSat32(magnitude), shift)) {}

  // The low 15 bits of the product are dropped.
  Normalised operator*(const Normalised& other) const {
    return {(value * other.value) >> 15, shift + other.shift + 15};
  }

  int shift;
  int32_t value;

 private:
  Normalised(int32_t mantissa, int left_shift) : shift(left_shift), value(mantissa) {}
};

// How well an earlier segment matches: its squared correlation over its energy, compared without a division.
struct LagMatch {
  LagMatch(int32_t correlation, int32_t segment_energy)
      : square(Normalised(correlation) * Normalised(correlation)), energy(segment_energy) {}

  bool operator>(const LagMatch& other) const {
    return Exceeds(square.value * other.energy.value, square.shift + other.energy.shift,
                   other.square.value * energy.value, other.square.shift + energy.shift);
  }

  Normalised square;
  Normalised energy;
};

}  // namespace ilbc
