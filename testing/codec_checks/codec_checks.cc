/*
 * Runs sound through a codec frame by frame and measures what comes out: noise, pitch, clicks and
 * how the loudness follows. Streams can also be packed into bytes and kept in a file, from which
 * later runs read them. The searches for pitch and delay both try one offset after another and
 * rank them with Correlation, which ignores loudness.
 */
#include "testing/codec_checks/codec_checks.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <numeric>
#include <string>

#include "testing/sounds/sounds.h"
#include "testing/source_tree/source_tree.h"

namespace codec_checks {
namespace {

// Correlates over the length of the shorter one, without their means.
template <typename T>
double Correlation(std::span<const T> a, std::span<const T> b) {
  const size_t count = std::min(a.size(), b.size());
  const double mean_a = std::accumulate(a.begin(), a.begin() + count, 0.0) / count;
  const double mean_b = std::accumulate(b.begin(), b.begin() + count, 0.0) / count;
  // The tiny start values keep silence from dividing zero by zero: the result is then 0.
  double both = 0, first = 1e-9, second = 1e-9;
  for (size_t i = 0; i < count; ++i) {
    both += (a[i] - mean_a) * (b[i] - mean_b);
    first += (a[i] - mean_a) * (a[i] - mean_a);
    second += (b[i] - mean_b) * (b[i] - mean_b);
  }
  return both / std::sqrt(first * second);
}

// The level of 20 ms, for each millisecond; compressed, so that a few loud frames don't decide.
std::vector<double> Envelope(std::span<const int16_t> sound, size_t millisecond) {
  std::vector<double> levels;
  // The windows overlap, each a millisecond after the last: 1000 ms give 981 levels, and less than
  // 20 ms give none.
  for (size_t start = 0; start + 20 * millisecond <= sound.size(); start += millisecond) {
    levels.push_back(std::sqrt(sounds::Level(sound.subspan(start, 20 * millisecond))));
  }
  return levels;
}

}  // namespace

Payloads Codec::EncodeAll(std::span<const int16_t> sound) {
  // Rounds down: 1000 samples in frames of 320 make 3 payloads, and the last 40 samples are left
  // out.
  Payloads payloads(sound.size() / frame_length);
  for (size_t i = 0; i < payloads.size(); ++i) Encode(&sound[i * frame_length], payloads[i]);
  return payloads;
}

Signal Codec::DecodeAll(const Payloads& payloads) {
  // A lost payload gets a frame too, so what follows keeps its place in time.
  Signal sound(payloads.size() * frame_length);
  for (size_t i = 0; i < payloads.size(); ++i) Decode(payloads[i], &sound[i * frame_length]);
  return sound;
}

// An empty payload becomes a single 0, so losses survive the way through Split: {7, 9} and {} make
// 2 7 9 0.
std::vector<uint8_t> Join(const Payloads& payloads) {
  std::vector<uint8_t> bytes;
  for (const Payload& payload : payloads) {
    bytes.push_back(static_cast<uint8_t>(payload.size()));
    bytes.insert(bytes.end(), payload.begin(), payload.end());
  }
  return bytes;
}

Payloads Split(std::span<const uint8_t> bytes) {
  Payloads payloads;
  while (!bytes.empty()) {
    // A length beyond the end is cut to what is left: 5 1 2 gives one payload of 1 2.
    const auto payload = bytes.subspan(1, std::min<size_t>(bytes[0], bytes.size() - 1));
    payloads.emplace_back(payload.begin(), payload.end());
    bytes = bytes.subspan(1 + payload.size());
  }
  return payloads;
}

Payloads StoredStream(std::string_view path, const std::function<Payloads()>& make) {
  const std::string name = InSourceTree(path);
  if (!std::filesystem::exists(name)) {
    std::ofstream file(name, std::ios::binary);
    std::ranges::copy(Join(make()), std::ostreambuf_iterator<char>(file));
  }
  std::ifstream file(name, std::ios::binary);
  return Split(std::vector<uint8_t>(std::istreambuf_iterator<char>(file), {}));
}

uint32_t Checksum(std::span<const int16_t> values) {
  uint32_t hash = 2166136261;
  // FNV-1a over whole samples instead of bytes. The cast keeps the sign of a negative sample out
  // of the upper 16 bits.
  for (const int16_t value : values) hash = (hash ^ static_cast<uint16_t>(value)) * 16777619;
  return hash;
}

Signal HardSounds(size_t length) {
  Signal sound(length);
  for (const size_t half_period : {1, 2, 7, 40, 500}) {
    for (size_t i = 0; i < length; ++i) sound.push_back(i / half_period % 2 == 0 ? INT16_MAX : INT16_MIN);
  }
  std::ranges::copy(sounds::Noise<int16_t>(static_cast<int>(length), 1), std::back_inserter(sound));
  return sound;
}

double SignalToNoise(std::span<const int16_t> original, std::span<const int16_t> decoded, size_t delay) {
  double signal = 0, noise = 1e-9;
  for (size_t i = 0; i < original.size() && i + delay < decoded.size(); ++i) {
    signal += std::pow(original[i], 2);
    noise += std::pow(original[i] - decoded[i + delay], 2);
  }
  return 10 * std::log10(signal / noise);
}

double Periodicity(std::span<const int16_t> sound, size_t lag) {
  return Correlation(sound, sound.subspan(lag));
}

// The range must hold at least one lag, and max_lag must not exceed the length of the sound.
size_t PitchLag(std::span<const int16_t> sound, size_t min_lag, size_t max_lag) {
  std::vector<double> likeness;
  for (size_t lag = min_lag; lag <= max_lag; ++lag) likeness.push_back(Periodicity(sound, lag));
  const double best = *std::ranges::max_element(likeness);
  // Multiples of a period score about as well as the period itself: 50, 100 and 150 may all come
  // near 1. So this takes the first lag within 0.1 of the best, perhaps 48, and climbs from there
  // to the peak at 50.
  size_t place =
      std::ranges::find_if(likeness, [&](double value) { return value > best - 0.1; }) - likeness.begin();
  while (place + 1 < likeness.size() && likeness[place + 1] > likeness[place]) ++place;
  return min_lag + place;
}

int LargestStep(std::span<const int16_t> sound) {
  int largest = 0;
  for (size_t i = 1; i < sound.size(); ++i) largest = std::max(largest, std::abs(sound[i] - sound[i - 1]));
  return largest;
}

EnvelopeMatch MatchEnvelopes(std::span<const int16_t> original, std::span<const int16_t> decoded, int rate) {
  const size_t millisecond = rate / 1000;
  const std::vector<double> sent = Envelope(original, millisecond);
  const std::vector<double> heard = Envelope(decoded, millisecond);
  EnvelopeMatch best = {.delay = 0, .likeness = -1};
  // At 16 kHz a best match at 30 ms gives a delay of 480 samples. The decoded sound has to last at
  // least 99 ms, for the last offset to lie within its envelope.
  for (size_t ms = 0; ms <= 80; ++ms) {
    const double likeness = Correlation(std::span(sent), std::span(heard).subspan(ms));
    if (likeness > best.likeness) best = {ms * millisecond, likeness};
  }
  return best;
}

}  // namespace codec_checks
