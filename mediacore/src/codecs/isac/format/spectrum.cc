/*
 * Turns a spectrum into coded symbols and back. The writer rounds the dithered bins to steps of
 * 128, fits a power model to the rounded values, and codes that model ahead of them; the reader
 * needs the model first, because the values' distributions follow from it. Both ends take the
 * dither's seed from the coder's range width before they touch the stream, so coding anything
 * earlier at one end alone would give them different dither.
 */
#include "codecs/isac/format/spectrum.h"

#include <span>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace isac {
namespace {

// 0.15 in Q12. A frame at exactly this gain has the dither of strong pitch and the scaling of weak pitch.
constexpr int kWeakPitchGain = 614;

// The values in the order of coding: the real and the imaginary part of one bin after the other.
using Values = std::array<int16_t, 2 * kBandLength>;

class DitherSource {
 public:
  explicit DitherSource(uint32_t seed) : seed_(seed) {}

  // Returns -64 to 63.
  int16_t Draw() {
    seed_ = seed_ * 196314165 + 907633515;
    // Adding half a step rounds the top seven bits instead of cutting them off: a state of
    // 0x01000000 gives 1, not 0.
    return static_cast<int16_t>(static_cast<int32_t>(seed_ + (1 << 24)) >> 25);
  }
  // Does not advance the state, so a choice shares its bits with the draw before it.
  uint32_t choice() const { return seed_ >> 25; }

 private:
  uint32_t seed_;
};

Dither DitherFor(Band band, uint32_t seed, int pitch_gain) {
  if (band == Band::kLower) return GenerateDitherQ7Lb(seed, pitch_gain);
  DitherSource source(seed);
  Dither dither;
  for (int16_t& value : dither) value = source.Draw() >> 2;
  return dither;
}

int BinsSent(Band band) { return band == Band::kUpper12 ? kBandLength / 2 : kBandLength; }

// The 16 kHz band is two pieces of time, whose bins of one frequency lie at both ends.
int BinAt(Band band, int place) {
  if (band != Band::kUpper16) return place;
  // Places 0, 1, 2, 3 map to the first bin, the last, the second and the last but one.
  return place % 2 == 0 ? place / 2 : kBandLength - 1 - place / 2;
}

int16_t Quantise(int16_t value, int16_t dither) {
  // The result plus the dither is a multiple of 128: 100 with dither 10 gives 174, masked to 128,
  // less 10 is 118. The mask leaves a negative sum as a large positive one, which the cast turns
  // back: -100 without dither gives 65408, that is -128.
  return static_cast<int16_t>(((value + dither + 64) & 0xFF80) - dither);
}

Powers PowersOf(std::span<const int16_t> values) {
  const size_t group = values.size() / kEnvelopeLength;
  Powers powers;
  for (int cell = 0; cell < kEnvelopeLength; ++cell) {
    uint32_t sum = 0;
    for (const int16_t value : values.subspan(cell * group, group)) sum += value * value;
    powers[cell] = sum >> (group == 4 ? 2 : 1);
  }
  return powers;
}

void WeakenDither(const InversePowers& inverse_powers, int pitch_gain, Values& values) {
  const bool weak = pitch_gain <= kWeakPitchGain;
  const int32_t numerator = weak ? 30720 : 36864;
  const int32_t offset = 32768 + (weak ? 33 : 40) * 65536;
  for (int cell = 0; cell < kEnvelopeLength; ++cell) {
    // The offset rounds the Q16 value and adds 33 or 40, so the gain falls as the inverse power
    // grows. With weak pitch, an inverse power of 0 gives 30720 / 33 = 930, about 0.91, and one of
    // 33 gives 465, about 0.45.
    const auto denominator = static_cast<int16_t>(spl::WrapAdd(inverse_powers[cell], offset) >> 16);
    const int16_t gain_q10 = VrtcSpl_DivW32W16ResW16(numerator, denominator);
    for (int16_t& value : std::span(values).subspan(4 * cell, 4))
      value = spl::Sat16((value * gain_q10 + 512) >> 10);
  }
}

}  // namespace

Dither GenerateDitherQ7Lb(uint32_t seed, int pitch_gain) {
  DitherSource source(seed);
  Dither dither = {};
  if (pitch_gain < kWeakPitchGain) {
    // Two values of each three get dither and one stays 0. Choices 0 to 4 leave out the third, 5
    // to 9 the second, 10 to 15 the first.
    for (size_t k = 0; k < dither.size(); k += 3) {
      const int16_t first = source.Draw();
      const int16_t second = source.Draw();
      const uint32_t choice = source.choice() & 15;
      dither[k + (choice < 10 ? 0 : 1)] = first;
      dither[k + (choice < 5 ? 1 : 2)] = second;
    }
    return dither;
  }
  // At 614 the factor is 16388, about one; at 1638 it is 6148, about 0.38. One value of each pair
  // gets the dither.
  const int gain_q14 = 22528 - 10 * pitch_gain;
  for (size_t k = 0; k < dither.size(); k += 2) {
    const int value = (gain_q14 * source.Draw() + 8192) >> 14;
    dither[k + (source.choice() & 1)] = static_cast<int16_t>(value);
  }
  return dither;
}

int WriteSpectrum(const Spectrum& spectrum, Band band, int pitch_gain, GainRule gain_rule,
                  IsacBitStream& stream) {
  const Dither dither = DitherFor(band, stream.rangeWidth, pitch_gain);
  Values values;
  for (int place = 0; place < BinsSent(band); ++place) {
    values[2 * place] = Quantise(spectrum.re[BinAt(band, place)], dither[2 * place]);
    values[2 * place + 1] = Quantise(spectrum.im[BinAt(band, place)], dither[2 * place + 1]);
  }
  const std::span sent = std::span(values).first(2 * BinsSent(band));
  const ModelSymbols model = FitModel(PowersOf(sent), gain_rule);
  if (const int status = WriteModel(model, stream); status < 0) return status;
  return VrtcIsac_EncLogisticMulti2(stream, sent, EnvelopeOf(FindInvArSpec(model)));
}

int ReadSpectrum(IsacBitStream& stream, Band band, int pitch_gain, Spectrum& spectrum) {
  const Dither dither = DitherFor(band, stream.rangeWidth, pitch_gain);
  ModelSymbols model;
  if (ReadModel(stream, model) < 0) return -kBadSpectrum;
  const InversePowers inverse_powers = FindInvArSpec(model);
  // The zeros matter for the 12 kHz band, where half of the bins are not sent but all are copied
  // out below.
  Values values = {};
  const int length = VrtcIsac_DecLogisticMulti2(std::span(values).first(2 * BinsSent(band)), stream,
                                                EnvelopeOf(inverse_powers), dither);
  if (length < 0) return -kBadSpectrum;

  if (band == Band::kLower) WeakenDither(inverse_powers, pitch_gain, values);
  for (int place = 0; place < kBandLength; ++place) {
    spectrum.re[BinAt(band, place)] = values[2 * place];
    spectrum.im[BinAt(band, place)] = values[2 * place + 1];
  }
  return length;
}

}  // namespace isac
