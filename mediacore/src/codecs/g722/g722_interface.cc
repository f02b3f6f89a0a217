#include "codecs/g722/g722_interface.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "codecs/g722/sub_band.h"

// A code holds six bits of the low band below two of the high band.

struct G722Inst {
  g722::MirrorFilter filter;
  g722::LowBand low;
  g722::HighBand high;
};
struct G722EncInst : G722Inst {};
struct G722DecInst : G722Inst {};

namespace {

// The limits between the low band's 30 magnitudes, in Q12 of the step size.
constexpr int kLowLimits[29] = {35,   72,   110,  150,  190,  233,  276,  323,  370,  422,
                                473,  530,  587,  650,  714,  786,  858,  940,  1023, 1121,
                                1219, 1339, 1458, 1612, 1765, 1980, 2195, 2557, 2919};
constexpr int kHighLimit = 564;

// Differences for the low band's 6-bit codes, in Q15 of the step size.
constexpr int kLowValues[64] = {
    -136,  -136,  -136,  -136,  -24808, -21904, -19008, -16704, -14984, -13512, -12280, -11192, -10232,
    -9360, -8576, -7856, -7192, -6576,  -6000,  -5456,  -4944,  -4464,  -4008,  -3576,  -3168,  -2776,
    -2400, -2032, -1688, -1360, -1040,  -728,   24808,  21904,  19008,  16704,  14984,  13512,  12280,
    11192, 10232, 9360,  8576,  7856,   7192,   6576,   6000,   5456,   4944,   4464,   4008,   3576,
    3168,  2776,  2400,  2032,  1688,   1360,   1040,   728,    432,    136,    -432,   -136};

int QuantiseLow(int difference, int step) {
  const bool negative = difference < 0;
  const int magnitude = negative ? -(difference + 1) : difference;
  const auto* const limit =
      std::ranges::find_if(kLowLimits, [&](int candidate) { return magnitude < (candidate * step) >> 12; });
  const auto level = static_cast<int>(limit - kLowLimits);
  if (!negative) return 61 - level;
  return level < 2 ? 63 - level : 33 - level;
}

int QuantiseHigh(int difference, int step) {
  const bool negative = difference < 0;
  const int magnitude = negative ? -(difference + 1) : difference;
  const bool large = magnitude >= (kHighLimit * step) >> 12;
  return (negative ? 0 : 2) + (large ? 0 : 1);
}

uint8_t EncodePair(G722EncInst& encoder, const int16_t* pair) {
  const auto [even, odd] = encoder.filter.Filter(pair[0], pair[1]);
  const int low = (even + odd) >> 14;
  const int high = (even - odd) >> 14;

  const int low_code = QuantiseLow(g722::Saturate(low - encoder.low.prediction()), encoder.low.step());
  encoder.low.Update(low_code >> 2);
  const int high_code = QuantiseHigh(g722::Saturate(high - encoder.high.prediction()), encoder.high.step());
  encoder.high.Update(high_code);
  return static_cast<uint8_t>(high_code << 6 | low_code);
}

// The filter leaves room for 15 bits.
int Limit(int sample) { return std::clamp(sample, -16384, 16383); }

void DecodePair(G722DecInst& decoder, uint8_t code, int16_t* pair) {
  const int low_code = code & 0x3F;
  const int low = Limit(decoder.low.prediction() + ((decoder.low.step() * kLowValues[low_code]) >> 15));
  decoder.low.Update(low_code >> 2);
  const int high_code = code >> 6;
  const int high = Limit(decoder.high.prediction() + decoder.high.Difference(high_code));
  decoder.high.Update(high_code);

  const auto [first, second] = decoder.filter.Filter(low + high, low - high);
  pair[0] = static_cast<int16_t>(g722::Saturate(first >> 11));
  pair[1] = static_cast<int16_t>(g722::Saturate(second >> 11));
}

template <typename Instance>
int Create(Instance** instance) {
  *instance = new (std::nothrow) Instance;
  return *instance == nullptr ? -1 : 0;
}

template <typename Instance>
int Init(Instance* instance) {
  if (instance == nullptr) return -1;
  *instance = Instance{};
  return 0;
}

template <typename Instance>
int Free(Instance* instance) {
  delete instance;
  return 0;
}

}  // namespace

int VoctaRtcG722_CreateEncoder(G722EncInst** instance) { return Create(instance); }
int VoctaRtcG722_EncoderInit(G722EncInst* instance) { return Init(instance); }
int VoctaRtcG722_FreeEncoder(G722EncInst* instance) { return Free(instance); }

int VoctaRtcG722_Encode(G722EncInst* instance, const int16_t* samples, int16_t count, uint8_t* codes) {
  for (int i = 0; i < count / 2; ++i) codes[i] = EncodePair(*instance, samples + 2 * i);
  return count / 2;
}

int VoctaRtcG722_CreateDecoder(G722DecInst** instance) { return Create(instance); }
int VoctaRtcG722_DecoderInit(G722DecInst* instance) { return Init(instance); }
int VoctaRtcG722_FreeDecoder(G722DecInst* instance) { return Free(instance); }

int VoctaRtcG722_Decode(G722DecInst* instance, const uint8_t* codes, int16_t length, int16_t* samples,
                        int16_t* speech_type) {
  *speech_type = 1;
  for (int i = 0; i < length; ++i) DecodePair(*instance, codes[i], samples + 2 * i);
  return 2 * length;
}

int VoctaRtcG722_Version(char* version, int16_t capacity) {
  constexpr char kVersion[] = "2.0.0\n";
  if (capacity < static_cast<int>(sizeof(kVersion))) return -1;
  memcpy(version, kVersion, sizeof(kVersion));
  return 0;
}
