#include "testing/sounds/sounds.h"

#include <numbers>

namespace sounds {

std::vector<int16_t> Tone(int length, double hz, int rate, double amplitude, int start) {
  std::vector<int16_t> samples(length);
  for (int i = 0; i < length; ++i) {
    samples[i] = static_cast<int16_t>(
        std::lround(amplitude * std::sin(2 * std::numbers::pi * hz * (start + i) / rate)));
  }
  return samples;
}

std::vector<int16_t> Vowel(size_t length, double pitch_hz, int sample_rate_hz, double amplitude) {
  std::vector<int16_t> samples(length);
  for (size_t i = 0; i < length; ++i) {
    const double phase = 2 * std::numbers::pi * pitch_hz * static_cast<double>(i) / sample_rate_hz;
    double sample = 0;
    for (int k = 1; k * pitch_hz < 3000; ++k) sample += std::sin(k * phase + k * k) / k;
    samples[i] = static_cast<int16_t>(std::lround(amplitude * sample));
  }
  return samples;
}

std::vector<int16_t> WhiteNoise(size_t length, double deviation, uint32_t seed) {
  std::mt19937 random(seed);
  std::normal_distribution<double> value(0, deviation);
  std::vector<int16_t> samples(length);
  for (int16_t& sample : samples) sample = static_cast<int16_t>(std::lround(value(random)));
  return samples;
}

std::vector<int16_t> Speech(int rate, double seconds) {
  struct Resonance {
    double hz, width;
    double y1 = 0, y2 = 0;
    double Next(double x, int rate) {
      const double r = std::exp(-std::numbers::pi * width / rate);
      const double y = x + 2 * r * std::cos(2 * std::numbers::pi * hz / rate) * y1 - r * r * y2;
      y2 = y1;
      y1 = y;
      return y * (1 - r);
    }
  };
  Resonance vowel[] = {{600, 80}, {1300, 100}, {2500, 150}, {3400, 200}};
  Resonance hiss{0.3 * rate, 0.1 * rate};
  std::vector<int16_t> samples(static_cast<size_t>(rate * seconds));
  uint32_t random = 1;
  double phase = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    const double time = static_cast<double>(i) / rate;
    const int syllable = static_cast<int>(time * 5);
    const double within = time * 5 - syllable;
    const double envelope = std::sin(std::numbers::pi * within);
    random = random * 1664525 + 1013904223;
    const double noise = static_cast<double>(random) / (1u << 31) - 1;
    phase += (120 + 40 * std::sin(time * 3)) / rate;
    const bool pulse = phase >= 1;
    if (pulse) phase -= 1;
    double sum = 10 * noise;
    const double voice =
        syllable % 4 < 2 ? (pulse ? 250000.0 * std::sqrt(rate / 16000.0) : 0) + 50 * noise : 0;
    for (Resonance& resonance : vowel) sum += resonance.Next(voice * envelope, rate);
    sum += hiss.Next(syllable % 4 == 2 ? 6000 * noise * envelope : 0, rate);
    samples[i] = static_cast<int16_t>(std::lround(std::fmin(std::fmax(sum, -32000), 32000)));
  }
  return samples;
}

ToneMeasure MeasureTone(std::span<const int16_t> samples, double hz, double rate, int channels) {
  const double step = 2 * std::numbers::pi * hz / rate;
  const size_t count = (samples.size() + channels - 1) / channels;
  double sine = 0;
  double cosine = 0;
  double energy = 0;
  for (size_t i = 0; i < count; ++i) {
    const double sample = samples[i * channels];
    sine += sample * std::sin(step * i) * 2 / count;
    cosine += sample * std::cos(step * i) * 2 / count;
    energy += sample * sample / count;
  }
  const double amplitude = std::hypot(sine, cosine);
  const double rest = energy - amplitude * amplitude / 2;
  return {amplitude, std::sqrt(std::max(0.0, rest)), std::atan2(cosine, sine)};
}

}  // namespace sounds
