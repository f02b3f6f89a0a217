// Sound for the tests of the signal operations.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>
#include <vector>

namespace VoctaRTC {

// A steady vowel: the harmonics of a pitch up to 3 kHz.
inline std::vector<int16_t> Vowel(size_t length, double pitch_hz, int sample_rate_hz,
                                  double amplitude = 4000) {
  std::vector<int16_t> samples(length);
  for (size_t i = 0; i < length; ++i) {
    const double phase = 2 * std::numbers::pi * pitch_hz * static_cast<double>(i) / sample_rate_hz;
    double sample = 0;
    // Harmonic k gets 1 / k of the amplitude; the k * k radians shift the harmonics against each
    // other so that their peaks don't coincide. At 200 Hz k runs from 1 to 14, since 15 * 200
    // isn't below 3000.
    for (int k = 1; k * pitch_hz < 3000; ++k) sample += std::sin(k * phase + k * k) / k;
    samples[i] = static_cast<int16_t>(std::lround(amplitude * sample));
  }
  return samples;
}

// The seed fixes the sequence, so a test gets the same noise on each run.
inline std::vector<int16_t> WhiteNoise(size_t length, double deviation, uint32_t seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<double> value(0, deviation);
  std::vector<int16_t> samples(length);
  for (int16_t& sample : samples) sample = static_cast<int16_t>(std::lround(value(random)));
  return samples;
}

// Root mean square.
template <typename Samples>
double Level(const Samples& samples) {
  double energy = 0;
  // The factor makes the product a double. The samples mustn't be empty, as 0 / 0 gives NaN.
  for (const int16_t sample : samples) energy += double{1} * sample * sample;
  return std::sqrt(energy / static_cast<double>(samples.size()));
}

}  // namespace VoctaRTC
