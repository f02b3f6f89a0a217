#pragma once

#include <array>
#include <cstdint>
#include <span>

// The systematic Reed-Solomon code of the packet FEC, one codeword at a time. A codeword has 255 symbols, of
// which m are parity, and the roots α^1 to α^m. Symbol i is the coefficient of x^i. packet_code.h computes
// the same for whole packets.
namespace VoctaRTC {

inline constexpr int kCodewordLength = 255;

// The logarithms of the generator polynomial's coefficients, from x^0 to x^m.
using GeneratorPolynomial = std::array<uint8_t, kCodewordLength + 1>;
GeneratorPolynomial gen_poly(int m);

// Computes the remainder of x^m times the message, divided by the generator; m is the size of `parity`. A
// message of fewer than 255 - m symbols goes on with zeros.
void encode_rs(std::span<const uint8_t> message, std::span<uint8_t> parity, const GeneratorPolynomial& Gg);

// Corrects e errors beside the erasures at the given positions, while 2e + erasures <= m. Returns 0 for a
// codeword, else the number of positions that were corrected, or -1 with the word unchanged.
int eras_dec_rs(std::span<uint8_t, kCodewordLength> word, std::span<const uint8_t> erasures, int m);

}  // namespace VoctaRTC
