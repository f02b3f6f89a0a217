#pragma once

#include <cstdint>
#include <span>

// Spectral envelopes of speech as all-pole filters 1 / A(z), A(z) = 1 + a[1] z^-1 + ..., and as their
// cepstra.
namespace VoctaRTC::acm2 {

// r[j] = sum of x[n] x[n - j]
void CalculateAutoCorrelation(std::span<const float> x, std::span<float> r);
// Does the same in whole numbers, each product shifted right so that the sums fit. Returns the shift.
int CalculateAutoCorrelation(std::span<const int16_t> x, std::span<int32_t> r);

// Turns an autocorrelation into as many coefficients; a[0] is 1. Silence gives a flat envelope.
void LevinsonRecursion(std::span<const float> r, std::span<float> a);

// Both spans leave out their first element: c[0] would be the level, a[0] is 1. They have the same length.
void Lpc2Cc(std::span<const float> a, std::span<float> c);

// Does the inverse for 20 coefficients. `a` gets its first element, too.
void Cc2Lpc(std::span<const float, 20> c, std::span<float, 21> a);

// What brings the envelope of the whole band to the level of the lower one's, between 500 and 3125 Hz, where
// they are the same sound.
float FindHbGainByRatio(std::span<const float> low, std::span<const float> high);

}  // namespace VoctaRTC::acm2
