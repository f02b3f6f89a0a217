// Signals for tests, and a measure of a tone in them.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>
#include <span>
#include <vector>

namespace spl {

inline std::vector<int16_t> Tone(int length, double hz, int rate, double amplitude) {
  std::vector<int16_t> samples(length);
  for (int i = 0; i < length; ++i) {
    samples[i] =
        static_cast<int16_t>(std::lround(amplitude * std::sin(2 * std::numbers::pi * hz * i / rate)));
  }
  return samples;
}

// Uniform over the whole type, with the extremes more often than by chance.
template <typename T>
std::vector<T> Noise(int length, uint32_t seed) {
  using Limits = std::numeric_limits<T>;
  std::mt19937 random(seed);
  std::uniform_int_distribution<int64_t> value(Limits::min(), Limits::max());
  std::vector<T> samples(length);
  for (T& sample : samples) {
    const uint32_t extreme = random() % 64;
    sample = extreme == 0 ? Limits::min() : extreme == 1 ? Limits::max() : static_cast<T>(value(random));
  }
  return samples;
}

struct ToneMeasure {
  double amplitude;
  double rest;   // the root mean square of everything else
  double phase;  // at the first sample; 0 for a sine that begins there
};

// Finds the tone's part in the samples, which should hold whole periods.
inline ToneMeasure MeasureTone(std::span<const int16_t> samples, double hz, double rate) {
  const double step = 2 * std::numbers::pi * hz / rate;
  double sine = 0;
  double cosine = 0;
  double energy = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    sine += samples[i] * std::sin(step * i) * 2 / samples.size();
    cosine += samples[i] * std::cos(step * i) * 2 / samples.size();
    energy += double(samples[i]) * samples[i] / samples.size();
  }
  const double amplitude = std::hypot(sine, cosine);
  const double rest = energy - amplitude * amplitude / 2;
  return {amplitude, std::sqrt(std::max(0.0, rest)), std::atan2(cosine, sine)};
}

}  // namespace spl
