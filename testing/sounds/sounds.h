// Sounds for tests and benchmarks, and measures of them.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <random>
#include <span>
#include <vector>

namespace sounds {

// `length` samples of a sine, from sample `start` on.
std::vector<int16_t> Tone(int length, double hz, int rate, double amplitude, int start = 0);

// The `block`-th 10 ms of a sine: whole periods when `hz` is a multiple of 100.
inline std::vector<int16_t> ToneBlock(double hz, double amplitude, int rate, int block = 0) {
  return Tone(rate / 100, hz, rate, amplitude, block * (rate / 100));
}

// A steady vowel: the harmonics of a pitch up to 3 kHz.
std::vector<int16_t> Vowel(size_t length, double pitch_hz, int sample_rate_hz, double amplitude = 4000);

// Something between speech and a test signal: vowels with a gliding pitch, hissed consonants and pauses take
// turns, 200 ms each.
std::vector<int16_t> Speech(int rate, double seconds);

std::vector<int16_t> WhiteNoise(size_t length, double deviation, uint32_t seed = 1);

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

// Finds the tone's part in the samples, which should hold whole periods. Of interleaved `channels` it takes
// the one that `samples` begins with.
ToneMeasure MeasureTone(std::span<const int16_t> samples, double hz, double rate, int channels = 1);

inline double Amplitude(std::span<const int16_t> samples, double hz, int rate, int channels = 1) {
  return MeasureTone(samples, hz, rate, channels).amplitude;
}

// Root mean square.
template <typename Samples>
double Level(const Samples& samples) {
  double energy = 0;
  for (const int16_t sample : samples) energy += double{1} * sample * sample;
  return std::sqrt(energy / static_cast<double>(samples.size()));
}

}  // namespace sounds
