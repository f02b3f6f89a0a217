// The fixed-point routines against the same in floating point.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <vector>

#include "codecs/oqta/encoder/lpc_analysis.h"
#include "codecs/oqta/encoder/vad.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/numeric.h"
#include "codecs/oqta/signal/resampler.h"
#include "codecs/oqta/tables.h"
#include "testing/sounds/sounds.h"

namespace oqta {
namespace {

using testing::ElementsAre;

TEST(Numeric, LogarithmsAndRootsAreClose) {
  // Each step adds about a seventh, so few values cover the whole range; the last one starts below
  // 1.8e9 and adds at most about 257 million, which keeps `value` inside 32 bits.
  for (int32_t value = 1; value < 1'800'000'000; value += 1 + value / 7) {
    EXPECT_NEAR(OQTA_lin2log(value), 128 * std::log2(value), 3.5) << value;
    EXPECT_NEAR(OQTA_SQRT_APPROX(value), std::sqrt(value), 2 + 0.025 * std::sqrt(value)) << value;
    EXPECT_NEAR(OQTA_log2lin(OQTA_lin2log(value)), value, 1 + 0.03 * value) << value;
  }
  EXPECT_EQ(OQTA_log2lin(0), 1);
  EXPECT_EQ(OQTA_log2lin(128), 2);
  // The logarithm counts 128 steps per octave, so 31 * 128 = 3968 would mean 2^31; one step below
  // that already has to give the largest 32-bit value.
  EXPECT_EQ(OQTA_log2lin(3967), kInt32Max);
  EXPECT_EQ(OQTA_log2lin(-1), 0);
  // The input is in 1/32, so x = 32 stands for 1 and should give about 32768 * 0.731 = 23955.
  for (int x = -250; x < 250; ++x) EXPECT_NEAR(OQTA_sigm_Q15(x), 32768 / (1 + std::exp(-x / 32.0)), 600) << x;
  // The magnitude of -32768 doesn't fit in 16 bits, so the result stops at 32767.
  EXPECT_EQ(OQTA_int16_array_maxabs(std::vector<int16_t>{5, -32768, 7}), 32767);
}

TEST(Numeric, SineWindowRisesAndFalls) {
  for (int length = 16; length <= 120; length += 4) {
    const std::vector<int16_t> ones(length, 16384);
    std::vector<int16_t> rising(length);
    std::vector<int16_t> falling(length);
    OQTA_apply_sine_window_new(rising, ones, WindowSide::kRising);
    OQTA_apply_sine_window_new(falling, ones, WindowSide::kFalling);
    for (int n = 0; n < length; ++n) {
      // The quarter sine touches neither 0 nor 1 inside the window: at length 16 it runs from
      // sin(pi/34), about 1512 of 16384, to about 16314.
      const double sine = std::sin(std::numbers::pi / 2 * (n + 1) / (length + 1));
      EXPECT_NEAR(rising[n], 16384 * sine, 60);
      EXPECT_EQ(falling[length - 1 - n], rising[n]);
    }
  }
}

// Draws unordered values and lets the stabiliser sort and space them. The order + 1 distances
// include those to both edges; at order 16 they add up to 17 * 250 = 4250 of 32768, so there is
// always room.
std::vector<int32_t> RandomNlsf(std::mt19937& random, int order) {
  std::vector<int32_t> nlsf(order);
  for (int32_t& value : nlsf) value = static_cast<int32_t>(random() % 32768);
  const std::vector<int32_t> distances(order + 1, 250);
  OQTA_NLSF_stabilize(nlsf, distances);
  return nlsf;
}

TEST(Lpc, StabilisedFrequenciesKeepTheirDistances) {
  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    const auto nlsf = RandomNlsf(random, i % 2 ? 10 : 16);
    // Starting at 0 also holds the first frequency to its distance from the lower edge; the check
    // after the loop does it for the upper edge.
    int32_t below = 0;
    for (const int32_t value : nlsf) {
      EXPECT_GE(value - below, 250);
      below = value;
    }
    EXPECT_LE(below, 32768 - 250);
  }
}

TEST(Lpc, FiltersFromFrequenciesAreStable) {
  std::mt19937 random(2);
  for (int i = 0; i < 2000; ++i) {
    const auto nlsf = RandomNlsf(random, i % 2 ? 10 : 16);
    std::vector<int16_t> a_Q12(nlsf.size());
    OQTA_NLSF2A_stable(a_Q12, nlsf);
    // The impulse response of a stable filter dies away.
    std::vector<double> past(a_Q12.size(), 0);
    // The impulse itself; from here on each output is predicted from the earlier ones alone,
    // newest first in `past`.
    double value = 1;
    for (int n = 0; n < 60000; ++n) {
      past.insert(past.begin(), value);
      past.pop_back();
      value = 0;
      for (size_t k = 0; k < past.size(); ++k) value += a_Q12[k] / 4096.0 * past[k];
      // A response that grows ends the loop here and then fails the check below, before it can
      // reach infinity.
      if (std::abs(value) > 1e9) break;
      // The first 1000 outputs can't end the loop, since a young response may pass close to zero
      // and grow again.
      if (n > 1000 && std::abs(value) < 1e-9) break;
    }
    EXPECT_LT(std::abs(value), 10);
  }
}

TEST(Lpc, FrequenciesSurviveTheWayToCoefficientsAndBack) {
  const auto speech = sounds::Speech(16000, 2);
  for (const size_t order : {8, 10, 16}) {
    // Four blocks lie end to end, each with `order` samples of lead-in for the predictor and 80
    // that are predicted.
    const size_t length = 80 + order;
    for (size_t start = 0; start + 4 * length < speech.size(); start += 1600) {
      std::vector<int32_t> nlsf(order);
      OQTA_find_LPC_FIX(nlsf, {}, std::span(speech).subspan(start, 4 * length));
      std::vector<int16_t> a_Q12(order);
      OQTA_NLSF2A(a_Q12, nlsf);
      std::vector<int32_t> a_Q16(a_Q12.begin(), a_Q12.end());
      // From Q12 to Q16.
      for (int32_t& a : a_Q16) a *= 16;
      std::vector<int32_t> again(order);
      OQTA_A2NLSF(again, a_Q16);
      // The coefficients were rounded to Q12 on the way, so only closeness can be asked: 150 of
      // 32768 is about 37 Hz at a rate of 16 kHz.
      for (size_t i = 0; i < order; ++i)
        EXPECT_NEAR(again[i], nlsf[i], 150) << "order " << order << " at " << start;
    }
  }
}

TEST(Lpc, PredictionTakesOutAResonance) {
  std::vector<int16_t> blocks;
  // Each of the four blocks has 96 samples: 16 of lead-in for the 16 coefficients and 80 to
  // predict.
  for (int n = 0; n < 4 * 96; ++n) blocks.push_back(static_cast<int16_t>(8000 * std::sin(0.3 * n)));
  std::vector<int32_t> a_Q16(16);
  const int64_t left = OQTA_burg_modified(a_Q16, blocks, 4);
  // 4 * 80 = 320 predicted samples of a sine have the energy 320 * 8000² / 2; at most a thousandth
  // of it, -30 dB, may be left. Two coefficients can predict a pure sine, so 16 are ample.
  EXPECT_LT(left, 320 * 8000.0 * 8000 / 2 / 1000);
}

// Amplitude of one frequency, found by correlating with a rotating phasor. The magnitude ignores
// phase, so a converter's delay doesn't matter, and the first quarter is left out to let its
// filters settle. A real sine puts half its amplitude at the positive frequency, hence the factor
// 2.
double ToneLevel(const std::vector<int16_t>& signal, double hz, int rate) {
  std::complex<double> sum = 0;
  const size_t skip = signal.size() / 4;
  for (size_t n = skip; n < signal.size(); ++n) {
    sum += std::polar<double>(signal[n], -2 * std::numbers::pi * hz * n / rate);
  }
  return 2 * std::abs(sum) / (signal.size() - skip);
}

TEST(Resampler, KeepsTonesInEveryRatio) {
  constexpr int kRates[] = {8000, 12000, 16000, 24000, 32000, 44100, 48000, 96000, 192000};
  for (const int from : {8000, 11025, 12000, 16000, 24000, 32000, 44100, 48000, 96000, 192000}) {
    for (const int to : kRates) {
      Resampler resampler;
      ASSERT_EQ(OQTA_resampler_init(resampler, from, to), 0);
      // Blocks whose length is a whole number of samples at both rates.
      const int block = from % 100 ? from / 25 : from / 100;
      std::vector<int16_t> output;
      double tone_at = 1000;
      for (int i = 0; i < 40; ++i) {
        std::vector<int16_t> input(block);
        for (int n = 0; n < block; ++n) {
          // The phase counts from the start of the whole signal, so a state that isn't carried
          // properly from block to block shows up as a lower tone level.
          input[n] =
              static_cast<int16_t>(10000 * std::sin(2 * std::numbers::pi * tone_at * (i * block + n) / from));
        }
        // Four extra samples hold a known value; the first of them shows whether the converter
        // wrote past its share.
        std::vector<int16_t> converted(static_cast<size_t>(block) * to / from + 4, 12345);
        ASSERT_EQ(OQTA_resampler(resampler, converted.data(), input), 0);
        EXPECT_EQ(converted[block * static_cast<int64_t>(to) / from], 12345) << from << " to " << to;
        output.insert(output.end(), converted.begin(), converted.end() - 4);
      }
      // 1200 of 10000 allows for about 1 dB of ripple.
      EXPECT_NEAR(ToneLevel(output, tone_at, to), 10000, 1200) << from << " to " << to;
    }
  }
}

TEST(Resampler, StopsWhatTheNewRateCannotHold) {
  for (const auto& [from, to] :
       {std::pair{16000, 8000}, {16000, 12000}, {24000, 16000}, {48000, 16000}, {44100, 16000}}) {
    Resampler resampler;
    OQTA_resampler_init(resampler, from, to);
    std::vector<int16_t> input(from / 2);
    for (size_t n = 0; n < input.size(); ++n) {
      // The tone lies above half the new rate but below half the old one. From 16000 to 8000 Hz it
      // is at 4960 Hz and would fold back to 8000 - 4960 = 3040 Hz, which is 0.38 * 8000, where
      // the level is measured below.
      input[n] = static_cast<int16_t>(10000 * std::sin(2 * std::numbers::pi * 0.62 * to * n / from));
    }
    std::vector<int16_t> output(to / 2);
    OQTA_resampler(resampler, output.data(), input);
    EXPECT_LT(ToneLevel(output, 0.38 * to, to), 1000) << from << " to " << to;
  }
}

TEST(Resampler, RefusesOtherRates) {
  Resampler resampler;
  EXPECT_EQ(OQTA_resampler_init(resampler, 7999, 16000), -1);
  EXPECT_EQ(OQTA_resampler_init(resampler, 16000, 192001), -1);
  // Any value but the one a converter might write; it has to survive the refused call.
  int16_t output = 5;
  EXPECT_EQ(OQTA_resampler(resampler, &output, std::vector<int16_t>(10)), -1);
  EXPECT_EQ(output, 5);
}

TEST(VoiceActivity, TellsSpeechFromNoise) {
  VoiceActivityDetector detector;
  OQTA_VAD_Init(detector);
  const auto speech = sounds::Speech(16000, 2);
  std::mt19937 random(3);
  const auto activity = [&](std::span<const int16_t> frame) {
    return OQTA_VAD_GetSA_Q8(detector, frame).speech_Q8;
  };
  EXPECT_LT(activity(std::vector<int16_t>(320)), 5);
  // Keeps the activity of the last frame only, so the detector has 100 frames in which to adapt to
  // the noise.
  int noise = 0;
  for (int i = 0; i < 100; ++i) {
    std::vector<int16_t> frame(320);
    // The subtraction wraps in unsigned arithmetic; the cast to 16 bits brings it back to -100 to
    // 100.
    for (int16_t& sample : frame) sample = static_cast<int16_t>(random() % 201 - 100);
    noise = activity(frame);
  }
  EXPECT_LT(noise, 25);
  int loudest = 0;
  for (size_t start = 0; start + 320 <= speech.size(); start += 320) {
    loudest = std::max(loudest, activity(std::span(speech).subspan(start, 320)));
  }
  // Activity is in Q8, so this asks for more than 240 / 256, about 0.94, in at least one frame, on
  // the detector that has just adapted to noise.
  EXPECT_GT(loudest, 240);
}

}  // namespace
}  // namespace oqta
