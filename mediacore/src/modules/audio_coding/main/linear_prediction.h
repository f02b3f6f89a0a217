#pragma once

#include <array>
#include <cstddef>
#include <span>

// Spectral envelopes of speech as all-pole filters 1 / A(z), A(z) = 1 + a[1] z^-1 + ..., and as their
// cepstra.
namespace VoctaRTC::acm2 {

// r[j] = sum of x[n] x[n - j]
void CalculateAutoCorrelation(std::span<const float> x, std::span<float> r);

// From an autocorrelation to as many coefficients; a[0] is 1. Silence gives a flat envelope.
void LevinsonRecursion(std::span<const float> r, std::span<float> a);

// Both without their first element: c[0] would be the level, a[0] is 1. Both have the same length.
void Lpc2Cc(std::span<const float> a, std::span<float> c);

// The inverse for 20 coefficients; `a` gets its first element, too.
void Cc2Lpc(std::span<const float, 20> c, std::span<float, 21> a);

}  // namespace VoctaRTC::acm2
