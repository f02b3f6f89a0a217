/*
 * Turns samples into G.722 codes and back. The encoder splits a pair of samples into two bands,
 * quantises each band's distance from its prediction and feeds the code to that band's predictor;
 * the decoder runs the same predictors on the same codes and joins the bands again. At 8 kHz the
 * low band works alone and the filter is passed by. Filter history, predictors and bits short of a
 * byte live in the instance, so the calls for a stream must come in order and share one instance.
 */
#include "codecs/g722/g722_codec.h"

#include <algorithm>
#include <new>

#include "codecs/g722/sub_band.h"

// A code holds six bits of the low band below two of the high band. At lower rates its last bits are left
// out.

struct G722Inst {
  int bits_per_code = 8;
  bool at_8khz = false;
  bool packed = false;
  g722::MirrorFilter filter;
  g722::LowBand low;
  g722::HighBand high;
  // The bits of packed codes that don't make a byte, or a code, yet.
  unsigned waiting = 0;
  int waiting_bits = 0;
};
struct G722EncInst : G722Inst {};
struct G722DecInst : G722Inst {};

namespace {

// The limits between the low band's 30 magnitudes, in Q12 of the step size.
constexpr int kLowLimits[29] = {35,   72,   110,  150,  190,  233,  276,  323,  370,  422,
                                473,  530,  587,  650,  714,  786,  858,  940,  1023, 1121,
                                1219, 1339, 1458, 1612, 1765, 1980, 2195, 2557, 2919};
constexpr int kHighLimit = 564;

// Taking -(difference + 1) gives 0 and -1 the same magnitude 0 and keeps -32768 in range. Positive
// levels 0 to 29 become codes 61 to 32; negative ones become 63, 62, then 31 down to 4. A
// magnitude at or above the last limit gets level 29.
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

int EncodeLow(G722EncInst& encoder, int low) {
  const int code = QuantiseLow(g722::Saturate(low - encoder.low.prediction()), encoder.low.step());
  // The lowest two bits stay out of the predictor, so a decoder that gets fewer bits can still
  // follow it.
  encoder.low.Update(code >> 2);
  return code;
}

int EncodeHigh(G722EncInst& encoder, int high) {
  const int code = QuantiseHigh(g722::Saturate(high - encoder.high.prediction()), encoder.high.step());
  encoder.high.Update(code);
  return code;
}

int EncodePair(G722EncInst& encoder, const int16_t* pair) {
  const auto [even, odd] = encoder.filter.Filter(pair[0], pair[1]);
  // The filter's taps add up to 4096, so a steady 8000 makes both sums 8000 * 4096 and the low
  // band 4000: the bands run at half scale.
  const int low = EncodeLow(encoder, (even + odd) >> 14);
  return EncodeHigh(encoder, (even - odd) >> 14) << 6 | low;
}

// The filter leaves room for 15 bits.
int Limit(int sample) { return std::clamp(sample, -16384, 16383); }

int DecodeLow(G722DecInst& decoder, int code) {
  const int bits = decoder.bits_per_code - 2;
  code &= (1 << bits) - 1;
  // The value must be worked out before Update, which moves both the prediction and the step size.
  const int low = Limit(decoder.low.prediction() + decoder.low.Difference(code, bits));
  decoder.low.Update(code >> (bits - 4));
  return low;
}

int DecodeHigh(G722DecInst& decoder, int code) {
  code >>= decoder.bits_per_code - 2;
  const int high = Limit(decoder.high.prediction() + decoder.high.Difference(code));
  decoder.high.Update(code);
  return high;
}

void DecodePair(G722DecInst& decoder, int code, int16_t* pair) {
  const int low = DecodeLow(decoder, code);
  const int high = DecodeHigh(decoder, code);
  const auto [first, second] = decoder.filter.Filter(low + high, low - high);
  pair[0] = static_cast<int16_t>(g722::Saturate(first >> 11));
  pair[1] = static_cast<int16_t>(g722::Saturate(second >> 11));
}

template <typename State>
State* Init(State* state, int rate, int options) {
  if (state == nullptr) state = new (std::nothrow) State;
  if (state == nullptr) return nullptr;
  *state = State{};
  state->bits_per_code = rate == 48000 ? 6 : rate == 56000 ? 7 : 8;
  state->at_8khz = (options & kG722At8kHz) != 0;
  // Codes of 8 bits are whole bytes already, so packing is dropped for them.
  state->packed = (options & kG722Packed) != 0 && state->bits_per_code != 8;
  return state;
}

template <typename State>
int Release(State* state) {
  delete state;
  return 0;
}

}  // namespace

G722EncInst* VoctaRtc_g722_encode_init(G722EncInst* state, int rate, int options) {
  return Init(state, rate, options);
}

int VoctaRtc_g722_encode_release(G722EncInst* state) { return Release(state); }

int VoctaRtc_g722_encode(G722EncInst* state, uint8_t* codes, const int16_t* samples, int count) {
  constexpr int kNoHighBand = 0xC0;
  const int samples_per_code = state->at_8khz ? 1 : 2;
  uint8_t* next = codes;
  for (int i = 0; i + samples_per_code <= count; i += samples_per_code) {
    const int whole =
        state->at_8khz ? kNoHighBand | EncodeLow(*state, samples[i] >> 1) : EncodePair(*state, &samples[i]);
    const int code = whole >> (8 - state->bits_per_code);
    if (!state->packed) {
      *next++ = static_cast<uint8_t>(code);
      continue;
    }
    // A new code goes above the bits that wait. With 6-bit codes, 12 waiting bits give a byte and
    // leave 4, then 10 leave 2, then 8 leave 0: four codes make three bytes. What is left waits
    // for the next call.
    state->waiting |= static_cast<unsigned>(code) << state->waiting_bits;
    state->waiting_bits += state->bits_per_code;
    if (state->waiting_bits < 8) continue;
    *next++ = static_cast<uint8_t>(state->waiting);
    state->waiting >>= 8;
    state->waiting_bits -= 8;
  }
  return static_cast<int>(next - codes);
}

G722DecInst* VoctaRtc_g722_decode_init(G722DecInst* state, int rate, int options) {
  return Init(state, rate, options);
}

int VoctaRtc_g722_decode_release(G722DecInst* state) { return Release(state); }

int VoctaRtc_g722_decode(G722DecInst* state, int16_t* samples, const uint8_t* codes, int length) {
  const int bits = state->packed ? state->bits_per_code : 8;
  const uint8_t* const end = codes + length;
  int16_t* next = samples;
  // One byte can complete two codes: the third byte of packed 6-bit codes brings 4 waiting bits to
  // 12. Without the second condition the last code would stay behind.
  while (codes != end || state->waiting_bits >= bits) {
    if (state->waiting_bits < bits) {
      state->waiting |= static_cast<unsigned>(*codes++) << state->waiting_bits;
      state->waiting_bits += 8;
      continue;
    }
    const int code = static_cast<int>(state->waiting & ((1U << state->bits_per_code) - 1));
    state->waiting >>= bits;
    state->waiting_bits -= bits;
    if (state->at_8khz) {
      *next++ = static_cast<int16_t>(DecodeLow(*state, code) * 2);
    } else {
      DecodePair(*state, code, next);
      next += 2;
    }
  }
  return static_cast<int>(next - samples);
}
