/*
 * Turns bytes into Base64 text and computes a seeded 64-bit hash. The hash picks one of four
 * routines by length, and the result is then mixed with the seed. Sums and products wrap at 64
 * bits and the result depends on it, so types, constants and the order of steps must stay as they
 * are.
 */
#include "common/formats/text_codec.h"

#include <bit>
#include <concepts>
#include <span>
#include <utility>

namespace vocta::commons {

// Three bytes become four characters; one or two left over become two or three, padded with '='.
// The byte 'M' (0x4D) alone gives the group 0x4D0000, whose first six-bit pieces are 19 and 16, so
// the text is "TQ==". No input gives an empty text.
std::string ZBase64::Encode(const void* bytes, size_t length) {
  constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  constexpr size_t kBytesPerLine = 57;

  const std::span input(static_cast<const uint8_t*>(bytes), length);
  const size_t tail = length % 3;
  std::string text;
  // This is the exact size: 58 bytes need 20 groups, or 80 characters, and one line end of two.
  text.reserve((length + 2) / 3 * 4 + length / kBytesPerLine * 2);
  // Writes the first characters of a group of three bytes.
  const auto put = [&](uint32_t group, int characters) {
    for (int shift = 18; characters > 0; --characters, shift -= 6) text += kAlphabet[group >> shift & 63];
  };

  for (size_t i = 0; i < length - tail; i += 3) {
    put(input[i] << 16 | input[i + 1] << 8 | input[i + 2], 4);
    // 57 bytes make 76 characters and a line end; 56 bytes also make 76, but the last four come
    // from the tail, so no line end follows.
    if ((i + 3) % kBytesPerLine == 0) text += "\r\n";
  }
  if (tail == 1) {
    put(input[length - 1] << 16, 2);
    text += "==";
  } else if (tail == 2) {
    put(input[length - 2] << 16 | input[length - 1] << 8, 3);
    text += '=';
  }
  return text;
}

}  // namespace vocta::commons

namespace vocta::rtc {
namespace {

constexpr uint64_t k0 = 0xc3a5c85c97cb3127;
constexpr uint64_t k1 = 0xb492b66fbe98f273;
constexpr uint64_t k2 = 0x9ae16a3b2f90404f;
constexpr uint64_t kMixFactor = 0x9ddfea08eb382d69;

using Pair = std::pair<uint64_t, uint64_t>;

template <std::unsigned_integral T>
T load(const char* from) {
  T value = 0;
  // The cast to uint8_t keeps a negative char from filling the higher bytes with ones, and the
  // cast to T must come before the shift, as an int can't be shifted by 32 or more. Going byte by
  // byte gives the same number on any machine and needs no alignment.
  for (size_t i = 0; i < sizeof(T); ++i) value |= static_cast<T>(static_cast<uint8_t>(from[i])) << (8 * i);
  return value;
}
uint64_t load64(const char* from) { return load<uint64_t>(from); }

uint64_t swapBytes(uint64_t value) { return __builtin_bswap64(value); }
uint64_t shiftMix(uint64_t value) { return value ^ value >> 47; }

// Mixes 128 bits into 64.
uint64_t mix(uint64_t low, uint64_t high, uint64_t factor = kMixFactor) {
  const uint64_t first = shiftMix((low ^ high) * factor);
  return shiftMix((high ^ first) * factor) * factor;
}

uint64_t hashUpTo16(const char* s, size_t length) {
  // k2 is odd and twice the length is even, so the factor is always odd and multiplying by it
  // loses no information.
  const uint64_t factor = k2 + length * 2;
  if (length >= 8) {
    const uint64_t a = load64(s) + k2;
    // The two reads overlap rather than run past the text: with 10 bytes, `a` covers bytes 0 to 7
    // and `b` covers 2 to 9.
    const uint64_t b = load64(s + length - 8);
    return mix(std::rotr(b, 37) * factor + a, (std::rotr(a, 25) + b) * factor, factor);
  }
  if (length >= 4) {
    const uint64_t a = load<uint32_t>(s);
    return mix(length + (a << 3), load<uint32_t>(s + length - 4), factor);
  }
  if (length > 0) {
    // Takes the first, middle and last byte; with one byte all three are the same, and with two
    // the middle is the last.
    const uint32_t y = load<uint8_t>(s) + (load<uint8_t>(s + length / 2) << 8);
    const uint32_t z = static_cast<uint32_t>(length) + (load<uint8_t>(s + length - 1) << 2);
    return shiftMix(y * k2 ^ z * k0) * k2;
  }
  return k2;
}

uint64_t hash17To32(const char* s, size_t length) {
  const uint64_t factor = k2 + length * 2;
  const uint64_t a = load64(s) * k1;
  const uint64_t b = load64(s + 8);
  const uint64_t c = load64(s + length - 8) * factor;
  const uint64_t d = load64(s + length - 16) * k2;
  return mix(std::rotr(a + b, 43) + std::rotr(c, 30) + d, a + std::rotr(b + k2, 18) + c, factor);
}

uint64_t hash33To64(const char* s, size_t length) {
  const uint64_t factor = k2 + length * 2;
  const uint64_t a = load64(s) * k2;
  const uint64_t b = load64(s + 8);
  const uint64_t c = load64(s + length - 24);
  const uint64_t d = load64(s + length - 32);
  const uint64_t e = load64(s + 16) * k2;
  const uint64_t f = load64(s + 24) * 9;
  const uint64_t g = load64(s + length - 8);
  const uint64_t h = load64(s + length - 16) * factor;
  const uint64_t u = std::rotr(a + g, 43) + (std::rotr(b, 30) + c) * 9;
  const uint64_t v = ((a + g) ^ d) + f + 1;
  const uint64_t w = swapBytes((u + v) * factor) + h;
  const uint64_t x = std::rotr(e + f, 42) + c;
  const uint64_t y = (swapBytes((v + w) * factor) + g) * factor;
  const uint64_t z = e + f + c;
  const uint64_t last = swapBytes((x + z) * factor + y) + b;
  return shiftMix((z + last) * factor + d + h) * factor + x;
}

// Two weak hashes of 32 bytes, from two seeds.
Pair hash32(const char* s, uint64_t a, uint64_t b) {
  a += load64(s);
  const uint64_t sum = a + load64(s + 8) + load64(s + 16);
  b = std::rotr(b + a + load64(s + 24), 21) + std::rotr(sum, 44);
  return {sum + load64(s + 24), b + a};
}

uint64_t hashLong(const char* s, size_t length) {
  const char* end = s + length;
  uint64_t x = load64(end - 40);
  uint64_t y = load64(end - 16) + load64(end - 56);
  uint64_t z = mix(load64(end - 48) + length, load64(end - 24));
  Pair v = hash32(end - 64, length, z);
  Pair w = hash32(end - 32, y + k1, x);
  x = x * k1 + load64(s);
  // The last 64 bytes are in the state already, so the loop stops short of a full final block: it
  // runs once for 65 to 128 bytes and twice from 129 to 192.
  for (size_t blocks = (length - 1) / 64; blocks > 0; --blocks, s += 64) {
    // `v` and `w` keep the previous round's values until their own lines below, so moving a line
    // changes the hash.
    x = std::rotr(x + y + v.first + load64(s + 8), 37) * k1;
    y = std::rotr(y + v.second + load64(s + 48), 42) * k1;
    x ^= w.second;
    y += v.first + load64(s + 40);
    z = std::rotr(z + w.first, 33) * k1;
    v = hash32(s, v.second * k1, x + w.first);
    w = hash32(s + 32, z + w.second, y + load64(s + 16));
    std::swap(z, x);
  }
  return mix(mix(v.first, w.first) + shiftMix(y) * k1 + z, mix(v.second, w.second) + x);
}

uint64_t cityHash64(const char* s, size_t length) {
  if (length <= 16) return hashUpTo16(s, length);
  if (length <= 32) return hash17To32(s, length);
  if (length <= 64) return hash33To64(s, length);
  return hashLong(s, length);
}

}  // namespace

uint64_t CityHash64WithSeed(const char* bytes, size_t length, uint64_t seed) {
  // Empty text hashes to k2, so the difference is 0 and the result depends on the seed alone.
  return mix(cityHash64(bytes, length) - k2, seed);
}

}  // namespace vocta::rtc
