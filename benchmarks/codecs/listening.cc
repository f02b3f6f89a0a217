#include "benchmarks/codecs/listening.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <map>
#include <numbers>
#include <numeric>
#include <set>

#include "common_audio/fourier_plan.h"
#include "common_audio/resampler/push_sinc_resampler.h"
#include "testing/instruments/wav_file.h"
#include "testing/source_tree/source_tree.h"

namespace listening {
namespace {

using codec_checks::Signal;

constexpr int kSecondsPerSpeaker = 10;
constexpr double kTopHz = 14000;
// Powers of a band, in squared samples.
constexpr double kPause = 2e6;
constexpr double kInaudible = 200;

Signal HeldOutSpeech(int rate) {
  std::error_code missing;
  const std::set<std::filesystem::path> files(
      std::filesystem::directory_iterator(InSourceTree("build/tables/speech/test"), missing), {});
  Signal speech;
  for (const std::filesystem::path& path : files) {
    if (!path.string().ends_with("." + std::to_string(rate / 1000) + ".s16")) continue;
    Signal part(kSecondsPerSpeaker * rate);
    std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(part.data()), 2 * std::ssize(part));
    speech.insert(speech.end(), part.begin(), part.end());
  }
  return speech;
}

Signal ExampleSpeech(int rate) {
  const Sound sound = readWavFile(InSourceTree("testing/sounds/first.wav"));
  if (sound.sampleRate == rate) return sound.samples;
  const int from = sound.sampleRate / 100;
  const int to = rate / 100;
  VoctaRTC::PushSincResampler resampler(from, to);
  Signal speech(sound.samples.size() / from * to);
  for (size_t i = 0; i < speech.size() / to; ++i)
    resampler.Resample(&sound.samples[i * from], from, &speech[i * to], to);
  return speech;
}

// There are twenty bands up to 8 kHz.
size_t BandOf(double hz) { return static_cast<size_t>(20 * std::asinh(hz / 600) / std::asinh(8000.0 / 600)); }

std::vector<double> BandPowers(std::vector<float> samples, int rate) {
  const double length = static_cast<double>(samples.size());
  for (size_t n = 0; n < samples.size(); ++n) {
    samples[n] *= static_cast<float>((1 - std::cos(2 * std::numbers::pi * n / length)) * 1.15 / length);
  }
  VoctaRTC::FourierPlan::OfLength(samples.size()).Forward(samples.data(), samples.data(), -1);
  const double top = std::min(rate / 2.0, kTopHz);
  std::vector<double> powers(BandOf(top - rate / length) + 1);
  for (size_t k = 2; k * rate / length < top; ++k) {
    powers[BandOf(k * rate / length)] += std::pow(samples[2 * k], 2) + std::pow(samples[2 * k + 1], 2);
  }
  return powers;
}

struct Mean {
  void Add(double value) {
    sum += value;
    ++count;
  }
  double value() const { return sum / count; }
  double sum = 0;
  int count = 0;
};

}  // namespace

const Speech& SpeechAt(int rate) {
  static std::map<int, Speech> all;
  Speech& speech = all[rate];
  if (speech.samples.empty()) speech = {"held-out speakers", HeldOutSpeech(rate)};
  if (speech.samples.empty()) speech = {"the example's recording", ExampleSpeech(rate)};
  return speech;
}

// Finds the delay to the millisecond by the envelope and, where the waveform survives, to the sample by the
// steps between its samples, which leave out the phase of low frequencies.
size_t Delay(const Signal& original, const Signal& decoded, int rate) {
  const size_t rough = codec_checks::MatchEnvelopes(original, decoded, rate).delay;
  const size_t reach = 3 * rate / 1000;
  size_t best = rough;
  double highest = 0;
  for (size_t delay = rough - std::min(rough, reach); delay <= rough + reach; ++delay) {
    double sum = 0;
    for (size_t n = 1; n + delay < decoded.size(); ++n) {
      sum +=
          static_cast<double>(original[n] - original[n - 1]) * (decoded[n + delay] - decoded[n + delay - 1]);
    }
    if (sum > highest) {
      highest = sum;
      best = delay;
    }
  }
  return best;
}

Quality Listen(const Signal& original, const Signal& decoded, int rate, size_t delay) {
  const size_t window = std::bit_floor(rate * 45u / 1000);
  const auto decibels = [](double a, double b) {
    return 10 * std::log10((a + kInaudible) / (b + kInaudible));
  };
  Mean low, high, ratio;
  for (size_t start = rate / 2; start + window + delay <= decoded.size(); start += window / 2) {
    const std::vector<float> sent(&original[start], &original[start] + window);
    const std::vector<float> heard(&decoded[start + delay], &decoded[start + delay] + window);
    std::vector<float> difference(window);
    std::ranges::transform(sent, heard, difference.begin(), std::minus());
    const auto wanted = BandPowers(sent, rate);
    if (std::accumulate(wanted.begin(), wanted.end(), 0.0) < kPause) continue;
    const auto got = BandPowers(heard, rate);
    const auto error = BandPowers(difference, rate);
    for (size_t band = 0; band < wanted.size(); ++band) {
      (band < BandOf(4000) || rate == 8000 ? low : high).Add(std::abs(decibels(wanted[band], got[band])));
      ratio.Add(std::clamp(decibels(wanted[band], error[band]), -5.0, 25.0));
    }
  }
  return {.low_distance = low.value(),
          .high_distance = high.count > 0 ? std::optional(high.value()) : std::nullopt,
          .signal_to_noise = ratio.value()};
}

}  // namespace listening
