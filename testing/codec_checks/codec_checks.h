// What the tests, the fuzzers and the benchmark of the codecs share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

namespace codec_checks {

using Signal = std::vector<int16_t>;
using Payload = std::vector<uint8_t>;  // empty when it is lost
using Payloads = std::vector<Payload>;

// An encoder and a decoder with the same settings. Each of our codecs has one in its test_codec.h.
class Codec {
 public:
  explicit Codec(size_t frame_length) : frame_length(frame_length) {}
  virtual ~Codec() = default;

  virtual void Encode(const int16_t* frame, Payload& payload) = 0;
  virtual void Decode(const Payload& payload, int16_t* frame) = 0;

  // Encodes the whole frames of the sound.
  Payloads EncodeAll(std::span<const int16_t> sound);
  Signal DecodeAll(const Payloads& payloads);
  Signal RoundTrip(std::span<const int16_t> sound) { return DecodeAll(EncodeAll(sound)); }

  const size_t frame_length;
};

// --- Streams as bytes: each payload, of at most 255 bytes, after its length ---

std::vector<uint8_t> Join(const Payloads& payloads);
Payloads Split(std::span<const uint8_t> bytes);

// The stream in that file of the source tree, which guards a format. Where the file is missing it is written
// with `make`: delete it when the format is meant to change.
Payloads StoredStream(std::string_view path, const std::function<Payloads()>& make);

uint32_t Checksum(std::span<const int16_t> values);

// --- Sounds and measures ---

// Silence, full-scale squares of several periods and full-scale noise, `length` samples of each.
Signal HardSounds(size_t length);

// Returns the ratio in dB, over what the two share when `decoded` is `delay` samples late.
double SignalToNoise(std::span<const int16_t> original, std::span<const int16_t> decoded, size_t delay);

// The correlation of the sound with itself so many samples later: 1 if it repeats exactly.
double Periodicity(std::span<const int16_t> sound, size_t lag);
// The shortest lag at which it repeats nearly as well as at any.
size_t PitchLag(std::span<const int16_t> sound, size_t min_lag, size_t max_lag);

// The largest difference between neighbouring samples: a click makes it large.
int LargestStep(std::span<const int16_t> sound);

// How the level of `decoded` follows that of `original`, which holds for a vocoder too.
struct EnvelopeMatch {
  size_t delay;     // in samples, up to 80 ms
  double likeness;  // 1 at best
};
EnvelopeMatch MatchEnvelopes(std::span<const int16_t> original, std::span<const int16_t> decoded, int rate);

}  // namespace codec_checks
