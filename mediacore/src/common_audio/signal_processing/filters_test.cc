#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "testing/sounds/sounds.h"

using sounds::MeasureTone;
using sounds::Noise;
using sounds::Tone;
using sounds::ToneMeasure;
using testing::ElementsAre;

namespace {

TEST(Filters, MovingAverageAndAllPoleUndoEachOther) {
  constexpr int kLength = 200;
  const int16_t coefficients[] = {4096, -3000, 1500};
  std::vector<int16_t> in = sounds::Tone(kLength + 2, 700, 8000, 9000);
  in[0] = in[1] = 0;
  std::vector<int16_t> whitened(kLength);
  VrtcSpl_FilterMAFastQ12(in.data() + 2, whitened.data(), coefficients, 3, kLength);
  std::vector<int16_t> restored(kLength + 2);
  VrtcSpl_FilterARFastQ12(whitened.data(), restored.data() + 2, coefficients, 3, kLength);
  for (int i = 0; i < kLength + 2; ++i) EXPECT_NEAR(restored[i], in[i], 3) << i;

  const int16_t gain_of_4[] = {16384};
  const int16_t loud[] = {20000, -20000};
  int16_t limited[2];
  VrtcSpl_FilterMAFastQ12(loud, limited, gain_of_4, 1, 2);
  EXPECT_THAT(limited, ElementsAre(32767, -32768));
}

TEST(Filters, LongAllPoleFilterGoesOnAcrossCallsOfAnyLength) {
  constexpr int kLength = 160;
  constexpr int kOrder = 4;
  const int16_t a[kOrder + 1] = {4096, -5000, 3000, -800, 200};
  const std::vector<int16_t> in = sounds::Tone(kLength, 300, 8000, 3000);
  const auto filter = [&](int part) {
    std::vector<int16_t> out(kLength), out_low(kLength);
    int16_t state[kOrder] = {}, state_low[kOrder] = {};
    for (int i = 0; i < kLength; i += part) {
      VrtcSpl_FilterAR(a, kOrder + 1, &in[i], part, state, kOrder, state_low, kOrder, &out[i], &out_low[i],
                       part);
    }
    return out;
  };
  const std::vector<int16_t> whole = filter(kLength);
  EXPECT_EQ(filter(2), whole);
  EXPECT_EQ(filter(5), whole);

  std::vector<double> exact(kLength);
  for (int i = 0; i < kLength; ++i) {
    exact[i] = in[i];
    for (int j = 1; j <= std::min(i, kOrder); ++j) exact[i] -= a[j] / 4096.0 * exact[i - j];
    EXPECT_NEAR(whole[i], exact[i], 1) << i;
  }
}

TEST(Filters, DownsampleKeepsEveryNthOutput) {
  const int16_t in[] = {10, 20, 30, 40, 50, 60};
  const int16_t sum_of_two[] = {4096, 4096};
  int16_t out[3] = {};
  EXPECT_EQ(VrtcSpl_DownsampleFastC(in, 6, out, 3, sum_of_two, 2, 2, 1), 0);
  EXPECT_THAT(out, ElementsAre(30, 70, 110));
  EXPECT_EQ(VrtcSpl_DownsampleFastC(in, 5, out, 3, sum_of_two, 2, 2, 1), -1);
  EXPECT_EQ(VrtcSpl_DownsampleFastC(in, 6, out, 0, sum_of_two, 2, 2, 1), -1);
  EXPECT_THAT(out, ElementsAre(30, 70, 110));
}

// --- Two-band split ---

TEST(TwoBandSplit, SeparatesTheBandsAndJoinsThemAgain) {
  constexpr int kBlock = 320;
  constexpr int kBlocks = 20;
  for (const double hz : {1000.0, 12000.0}) {
    const std::vector<int16_t> in = sounds::Tone(kBlock * kBlocks, hz, 32000, 10000);
    std::vector<int16_t> low(in.size() / 2), high(in.size() / 2), out(in.size());
    int32_t analysis[2][6] = {}, synthesis[2][6] = {};
    for (int i = 0; i < kBlocks; ++i) {
      int16_t* const l = &low[i * kBlock / 2];
      int16_t* const h = &high[i * kBlock / 2];
      VrtcSpl_AnalysisQMF(&in[i * kBlock], l, h, analysis[0], analysis[1]);
      VrtcSpl_SynthesisQMF(l, h, &out[i * kBlock], synthesis[0], synthesis[1]);
    }
    const auto energy = [](const std::vector<int16_t>& band) {
      double sum = 0;
      for (size_t i = band.size() / 2; i < band.size(); ++i) sum += double(band[i]) * band[i];
      return sum;
    };
    const double ratio = energy(low) / energy(high);
    EXPECT_GT(hz < 8000 ? ratio : 1 / ratio, 1e4);
    const sounds::ToneMeasure tone =
        sounds::MeasureTone(std::span(out).last(kBlock * kBlocks / 2), hz, 32000);
    EXPECT_NEAR(tone.amplitude, 10000, 100);
    EXPECT_LT(tone.rest, 10);
  }
}

// --- Resampling ---

// A converter of 10 ms blocks, with its state.
struct Converter {
  const char* name;
  int in_rate;
  int out_rate;
  int in_length;
  int out_length;
  std::function<void(const int16_t*, int16_t*)> convert;
};

template <auto kConvert, auto kReset, typename State>
Converter FixedRates(const char* name, int in_rate, int out_rate, int in_length, int out_length,
                     State state) {
  kReset(&state);
  // Exactly as much scratch as promised: the address sanitizer sees any more.
  auto convert = [state, scratch = std::vector<int32_t>(State::kScratchLength)](
                     const int16_t* in, int16_t* out) mutable { kConvert(in, out, &state, scratch.data()); };
  return {name, in_rate, out_rate, in_length, out_length, convert};
}

template <auto kConvert>
Converter ByTwo(const char* name, int in_rate, int out_rate) {
  return {name,
          in_rate,
          out_rate,
          in_rate / 100,
          out_rate / 100,
          [state = std::array<int32_t, 8>{}, in_rate](const int16_t* in, int16_t* out) mutable {
            kConvert(in, static_cast<int16_t>(in_rate / 100), out, state.data());
          }};
}

std::vector<Converter> Converters() {
#define FIXED(in, out) \
  FixedRates<VrtcSpl_Resample##in##khzTo##out##khz, VrtcSpl_ResetResample##in##khzTo##out##khz>
  return {
      ByTwo<VrtcSpl_DownsampleBy2>("16 to 8", 16000, 8000),
      ByTwo<VrtcSpl_UpsampleBy2>("8 to 16", 8000, 16000),
      FIXED(48, 16)("48 to 16", 48000, 16000, 480, 160, VrtcSpl_Resample48khzTo16khzState{}),
      FIXED(16, 48)("16 to 48", 16000, 48000, 160, 480, VrtcSpl_Resample16khzTo48khzState{}),
      FIXED(48, 8)("48 to 8", 48000, 8000, 480, 80, VrtcSpl_Resample48khzTo8khzState{}),
      FIXED(8, 48)("8 to 48", 8000, 48000, 80, 480, VrtcSpl_Resample8khzTo48khzState{}),
      FIXED(22, 16)("22 to 16", 22000, 16000, 220, 160, VrtcSpl_Resample22khzTo16khzState{}),
      FIXED(16, 22)("16 to 22", 16000, 22000, 160, 220, VrtcSpl_Resample16khzTo22khzState{}),
      FIXED(22, 8)("22 to 8", 22000, 8000, 220, 80, VrtcSpl_Resample22khzTo8khzState{}),
      FIXED(8, 22)("8 to 22", 8000, 22000, 80, 220, VrtcSpl_Resample8khzTo22khzState{}),
  };
#undef FIXED
}

std::vector<int16_t> Convert(Converter& converter, const std::vector<int16_t>& in) {
  const int blocks = static_cast<int>(in.size()) / converter.in_length;
  std::vector<int16_t> out(blocks * converter.out_length);
  for (int i = 0; i < blocks; ++i)
    converter.convert(&in[i * converter.in_length], &out[i * converter.out_length]);
  return out;
}

TEST(Resampling, KeepsAToneAsItIs) {
  for (Converter& converter : Converters()) {
    SCOPED_TRACE(converter.name);
    const std::vector<int16_t> out =
        Convert(converter, sounds::Tone(converter.in_rate / 5, 1000, converter.in_rate, 16000));
    const sounds::ToneMeasure tone =
        sounds::MeasureTone(std::span(out).last(out.size() / 2), 1000, converter.out_rate);
    EXPECT_NEAR(tone.amplitude, 16000, 160);
    EXPECT_LT(tone.rest, 16);  // 60 dB below
  }
}

// A clipped signal overshoots in the filters. It must be clipped again, not change its sign: the output is
// that of half the signal, doubled and limited.
TEST(Resampling, ClippedSignalsDontWrap) {
  const auto square_wave = [](int length, int period, int16_t amplitude) {
    std::vector<int16_t> samples(length);
    for (int i = 0; i < length; ++i) samples[i] = i % period < period / 2 ? amplitude : -amplitude;
    return samples;
  };
  for (const int period : {7, 10, 16, 80}) {
    std::vector<Converter> converters = Converters();
    std::vector<Converter> converters_of_half = Converters();
    for (size_t i = 0; i < converters.size(); ++i) {
      const int length = converters[i].in_rate / 5;
      const std::vector<int16_t> out = Convert(converters[i], square_wave(length, period, 32766));
      const std::vector<int16_t> half = Convert(converters_of_half[i], square_wave(length, period, 16383));
      for (size_t j = 0; j < out.size(); ++j) {
        ASSERT_NEAR(out[j], spl::Sat16(2 * half[j]), 8) << converters[i].name << ", sample " << j;
      }
    }
  }
}

}  // namespace
