#pragma once

#include <array>
#include <cstdint>

// GF(256), whose primitive element α is x. Adding is XOR.
namespace VoctaRTC::gf {

inline constexpr int Pp = 0x11D;  // x^8 + x^4 + x^3 + x^2 + 1
inline constexpr int kOrder = 255;
inline constexpr uint8_t kLogOfZero = 255;

struct Tables {
  std::array<uint8_t, 256> alpha_to = {};
  std::array<uint8_t, 256> index_of = {kLogOfZero};
};

constexpr void generate_gf(Tables& tables) {
  int power = 1;
  for (int exponent = 0; exponent < kOrder; ++exponent) {
    tables.alpha_to[exponent] = static_cast<uint8_t>(power);
    tables.index_of[power] = static_cast<uint8_t>(exponent);
    power = power << 1 ^ (power & 0x80 ? Pp : 0);
  }
}

// Runs while compiling: encoders and decoders share the tables without a lock.
constexpr Tables Init_RS() {
  Tables tables;
  generate_gf(tables);
  return tables;
}

inline constexpr std::array<uint8_t, 256> Alpha_to = Init_RS().alpha_to;
inline constexpr std::array<uint8_t, 256> Index_of = Init_RS().index_of;

constexpr uint8_t Power(unsigned exponent) { return Alpha_to[exponent % kOrder]; }
constexpr uint8_t Multiply(uint8_t a, uint8_t b) { return a && b ? Power(Index_of[a] + Index_of[b]) : 0; }
// `b` isn't 0.
constexpr uint8_t Divide(uint8_t a, uint8_t b) { return a ? Power(Index_of[a] + kOrder - Index_of[b]) : 0; }

}  // namespace VoctaRTC::gf
