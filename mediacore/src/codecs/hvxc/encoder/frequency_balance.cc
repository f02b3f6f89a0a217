/*
 * Sorts a window into noise, voice or doubtful. One path takes the spectrum of the filtered window
 * for level and tilt, the other measures the spread of short-term levels in the plain samples.
 * Fixed thresholds then combine the three measures.
 */
#include "codecs/hvxc/encoder/frequency_balance.h"

#include <cmath>
#include <numeric>
#include <span>

#include "codecs/hvxc/filters.h"
#include "codecs/hvxc/spectrum.h"

namespace hvxc {
namespace {

constexpr int kBlockLength = 8;

struct Spread {
  float mean;
  float deviation;
};

template <size_t kCount>
Spread SpreadOf(std::array<float, kCount> values) {
  const float mean = std::accumulate(values.begin(), values.end(), 0.0f) / kCount;
  for (float& value : values) value -= mean;
  return {mean, Rms(values)};
}

// How much the level varies from millisecond to millisecond: pitch pulses make it large.
float Variation(const Window& samples) {
  std::array<float, kWindowLength / kBlockLength> levels;
  for (size_t i = 0; i < levels.size(); ++i) {
    levels[i] = Rms(std::span(samples).subspan(i * kBlockLength, kBlockLength));
  }
  const Spread spread = SpreadOf(levels);
  // Near silence the quotient would be unstable; 0.1 makes such a window count as even.
  return spread.mean > 0.001f ? spread.deviation / spread.mean : 0.1f;
}

}  // namespace

Balance FreqBalance(const Window& filtered, const Window& samples) {
  const Magnitudes spectrum = IPC_fcall_fft(IPC_window(ipc_coef(), filtered));
  // Bins 0 to 63 lie below 2000 Hz, 64 to 127 from there up; bin 128 is left out.
  const float low = Energy(std::span(spectrum).first(kBins / 2));
  const float high = Energy(std::span(spectrum).subspan(kBins / 2, kBins / 2));
  const float ratio = high > 0 ? low / high : low > 0 ? 20 : 0;
  const float level = std::sqrt((low + high) / kBins);
  const float variation = Variation(samples);
  const bool even = variation < 0.4f;

  if (SpreadOf(samples).deviation < 8 || (ratio < 5 && level < 550 && even)) return {Balance::kNoise, level};
  // For example, variation 0.42 at level 500 isn't even, but still doubtful.
  const bool doubtful = (variation < 0.45f && level < 550) || (even && level < 600);
  return {doubtful ? Balance::kDoubtful : Balance::kVoice, level};
}

}  // namespace hvxc
