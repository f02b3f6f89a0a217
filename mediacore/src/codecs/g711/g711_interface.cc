#include "codecs/g711/g711_interface.h"

#include <bit>
#include <cstring>

namespace {

constexpr int kTopSegment = 7;

// Eight segments, each of twice the step of the one before.
int Segment(int magnitude) { return std::bit_width(static_cast<unsigned>(magnitude | 0xFF)) - 8; }

uint8_t EncodeALaw(int16_t sample) {
  const int mask = sample >= 0 ? 0xD5 : 0x55;
  const int magnitude = sample >= 0 ? sample : -sample - 1;
  const int segment = Segment(magnitude);
  const int step = magnitude >> (segment == 0 ? 4 : segment + 3) & 0x0F;
  return static_cast<uint8_t>((segment << 4 | step) ^ mask);
}

int16_t DecodeALaw(uint8_t code) {
  const int bits = code ^ 0x55;
  const int segment = bits >> 4 & 7;
  const int step = (bits & 0x0F) << 4;
  const int magnitude = segment == 0 ? step + 8 : (step + 264) << (segment - 1);
  return static_cast<int16_t>(code & 0x80 ? magnitude : -magnitude);
}

uint8_t EncodeMuLaw(int16_t sample) {
  const int mask = sample >= 0 ? 0xFF : 0x7F;
  const int biased = sample >= 0 ? sample + 132 : 131 - sample;
  const int segment = Segment(biased);
  if (segment > kTopSegment) return static_cast<uint8_t>(0x7F ^ mask);
  return static_cast<uint8_t>((segment << 4 | (biased >> (segment + 3) & 0x0F)) ^ mask);
}

int16_t DecodeMuLaw(uint8_t code) {
  const int bits = ~code;
  const int biased = (((bits & 0x0F) << 3) + 132) << (bits >> 4 & 7);
  return static_cast<int16_t>(bits & 0x80 ? 132 - biased : biased - 132);
}

template <auto kEncode>
int Encode(const int16_t* samples, int16_t count, uint8_t* codes) {
  if (count < 0) return -1;
  for (int i = 0; i < count; ++i) codes[i] = kEncode(samples[i]);
  if (count % 2 != 0) codes[count] = 0;
  return count;
}

template <auto kDecode>
int Decode(const uint8_t* codes, int16_t count, int16_t* samples, int16_t* speech_type) {
  if (count < 0) return -1;
  for (int i = 0; i < count; ++i) samples[i] = kDecode(codes[i]);
  *speech_type = 1;
  return count;
}

}  // namespace

int VoctaRtcG711_EncodeA(void* state, const int16_t* samples, int16_t count, uint8_t* codes) {
  return Encode<EncodeALaw>(samples, count, codes);
}

int VoctaRtcG711_EncodeU(void* state, const int16_t* samples, int16_t count, uint8_t* codes) {
  return Encode<EncodeMuLaw>(samples, count, codes);
}

int VoctaRtcG711_DecodeA(void* state, const uint8_t* codes, int16_t count, int16_t* samples,
                         int16_t* speech_type) {
  return Decode<DecodeALaw>(codes, count, samples, speech_type);
}

int VoctaRtcG711_DecodeU(void* state, const uint8_t* codes, int16_t count, int16_t* samples,
                         int16_t* speech_type) {
  return Decode<DecodeMuLaw>(codes, count, samples, speech_type);
}

int VoctaRtcG711_DurationEst(void* state, const uint8_t* payload, int length) { return length; }

int VoctaRtcG711_Version(char* version, int16_t capacity) {
  strncpy(version, "2.0.0", static_cast<size_t>(capacity));
  return 0;
}
