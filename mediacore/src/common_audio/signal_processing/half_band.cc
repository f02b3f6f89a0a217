// Resampling by two. A half-band low-pass is the mean of two all-pass branches, one of which sees the even
// samples and the other the odd ones.
#include <array>

#include "common_audio/signal_processing/all_pass.h"
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using spl::Sat16;
using spl::Sat32;

namespace {

// One branch, its memory in four words of the caller's state while it isn't at work.
template <auto kMultiply, auto kCoefficients>
class Branch : public spl::AllPassCascade<kMultiply, decltype(kCoefficients)> {
  using Cascade = spl::AllPassCascade<kMultiply, decltype(kCoefficients)>;

 public:
  explicit Branch(int32_t* state)
      : Cascade(kCoefficients, {state[0], state[1], state[2], state[3]}), state_(state) {}
  ~Branch() {
    for (int i = 0; i < 4; ++i) state_[i] = this->memory(i);
  }
  Branch(const Branch&) = delete;
  Branch& operator=(const Branch&) = delete;

 private:
  int32_t* const state_;
};

// --- 16-bit samples, filtered in Q10 with coefficients in Q16 ---

constexpr int64_t MultiplyQ16(int /*section*/, int64_t difference, uint16_t c) {
  return (difference * c) >> 16;
}

using ShortA = Branch<MultiplyQ16, std::array<uint16_t, 3>{3284, 24441, 49528}>;
using ShortB = Branch<MultiplyQ16, std::array<uint16_t, 3>{12199, 37471, 60255}>;

// --- 32-bit samples in Q15, with coefficients in Q14 ---

// Differences are brought to Q1 first: the first section rounds them, the others truncate toward zero.
constexpr int64_t MultiplyQ14(int section, int64_t difference, int16_t c) {
  const int64_t q1 = section == 0 ? (difference + (1 << 13)) >> 14 : (difference >> 14) + (difference < 0);
  return q1 * c;
}

using IntA = Branch<MultiplyQ14, std::array<int16_t, 3>{821, 6110, 12382}>;
using IntB = Branch<MultiplyQ14, std::array<int16_t, 3>{3050, 9368, 15063}>;

constexpr int32_t ToQ15(int16_t sample) { return sample * (1 << 15) + (1 << 14); }
constexpr int32_t ToQ15(int32_t sample) { return sample; }

// What becomes of a filtered Q15 value.
constexpr int32_t Keep(int64_t value) { return Sat32(value); }
constexpr int32_t Whole(int64_t value) { return static_cast<int32_t>(value >> 15); }
constexpr int16_t Short(int64_t value) { return Sat16(Whole(value)); }

constexpr int64_t Mean(int64_t a, int64_t b) { return (a >> 1) + (b >> 1); }

template <auto kFinish, typename In, typename Out>
void HalveRate(const In* in, int length, Out* out, int32_t* state) {
  IntB even(state);
  IntA odd(state + 4);
  for (int i = 0; i < length / 2; ++i) {
    out[i] = kFinish(Mean(even.Next(ToQ15(in[2 * i])), odd.Next(ToQ15(in[2 * i + 1]))));
  }
}

template <auto kFinish, typename In, typename Out>
void DoubleRate(const In* in, int length, Out* out, int32_t* state) {
  IntB odd(state);
  IntA even(state + 4);
  for (int i = 0; i < length; ++i) {
    const int32_t sample = ToQ15(in[i]);
    out[2 * i] = kFinish(even.Next(sample));
    out[2 * i + 1] = kFinish(odd.Next(sample));
  }
}

// Gives both halves of the decimated signal, so that the rate stays.
template <typename In>
void LowPass(const In* in, int length, int32_t* out, int32_t* state) {
  IntB previous_odd(state);
  IntA even(state + 4);
  IntB previous_even(state + 8);
  IntA odd(state + 12);
  for (int i = 0; i < length; i += 2) {
    const int32_t first = ToQ15(in[i]);
    const int32_t second = ToQ15(in[i + 1]);
    out[i] = Whole(Mean(previous_odd.Next(odd.last_input()), even.Next(first)));
    out[i + 1] = Whole(Mean(previous_even.Next(first), odd.Next(second)));
  }
}

}  // namespace

void VrtcSpl_DownsampleBy2(const int16_t* in, int16_t length, int16_t* out, int32_t* state) {
  ShortB even(state);
  ShortA odd(state + 4);
  for (int i = 0; i < length / 2; ++i) {
    const int64_t sum = even.Next(in[2 * i] * (1 << 10)) + odd.Next(in[2 * i + 1] * (1 << 10));
    out[i] = Sat16(Sat32((sum + (1 << 10)) >> 11));
  }
}

void VrtcSpl_UpsampleBy2(const int16_t* in, int16_t length, int16_t* out, int32_t* state) {
  const auto finish = [](int64_t q10) { return Sat16(Sat32((q10 + (1 << 9)) >> 10)); };
  ShortB odd(state);
  ShortA even(state + 4);
  for (int i = 0; i < length; ++i) {
    out[2 * i] = finish(even.Next(in[i] * (1 << 10)));
    out[2 * i + 1] = finish(odd.Next(in[i] * (1 << 10)));
  }
}

void VrtcSpl_DownBy2ShortToInt(const int16_t* in, int length, int32_t* out, int32_t* state) {
  HalveRate<Keep>(in, length, out, state);
}
void VrtcSpl_DownBy2IntToShort(const int32_t* in, int length, int16_t* out, int32_t* state) {
  HalveRate<Short>(in, length, out, state);
}
void VrtcSpl_UpBy2ShortToInt(const int16_t* in, int length, int32_t* out, int32_t* state) {
  DoubleRate<Whole>(in, length, out, state);
}
void VrtcSpl_UpBy2IntToInt(const int32_t* in, int length, int32_t* out, int32_t* state) {
  DoubleRate<Keep>(in, length, out, state);
}
void VrtcSpl_UpBy2IntToShort(const int32_t* in, int length, int16_t* out, int32_t* state) {
  DoubleRate<Short>(in, length, out, state);
}
void VrtcSpl_LPBy2ShortToInt(const int16_t* in, int length, int32_t* out, int32_t* state) {
  LowPass(in, length, out, state);
}
void VrtcSpl_LPBy2IntToInt(const int32_t* in, int length, int32_t* out, int32_t* state) {
  LowPass(in, length, out, state);
}
