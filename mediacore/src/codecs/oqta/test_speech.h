/*
 * Makes repeatable speech-like samples by sending pulses and noise through resonators and adding
 * up their outputs. The random generator starts from a fixed value, so equal arguments give equal
 * samples.
 */
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

namespace oqta {

// Something between speech and a test signal: vowels with a gliding pitch, hissed consonants and pauses take
// turns, 200 ms each.
inline std::vector<int16_t> TestSpeech(int rate, double seconds) {
  struct Resonance {
    double hz, width;
    double y1 = 0, y2 = 0;
    double Next(double x, int rate) {
      // The pole radius sets the bandwidth: 80 Hz at 16 kHz gives exp(-pi * 80 / 16000), about
      // 0.984. The factor 1 - r scales just the output; y1 and y2 keep the unscaled value that the
      // recursion needs.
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
    // Five syllables a second, in turns of four: 0 and 1 are vowels, 2 is a hiss, 3 a pause with
    // faint noise.
    const int syllable = static_cast<int>(time * 5);
    const double within = time * 5 - syllable;
    const double envelope = std::sin(std::numbers::pi * within);
    random = random * 1664525 + 1013904223;
    const double noise = static_cast<double>(random) / (1u << 31) - 1;
    // Counted in pitch periods. At 120 Hz and 16 kHz a pulse comes about every 133 samples;
    // keeping the remainder stops the pitch from drifting.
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

}  // namespace oqta
