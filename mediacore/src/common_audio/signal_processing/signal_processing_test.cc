/*
 * Checks the fixed-point library in two ways: small vectors have results worked out by hand, and
 * longer signals are compared with double-precision references computed here, such as Prediction
 * and Dft. Fixed-point results are first divided by the integer that stands for 1.0, or multiplied
 * by 2^scale, so that both sides are in the same unit. The fixture binds the library's function
 * pointers before the first test runs. Several tests reuse a buffer or seed from one call to the
 * next, so the order of their statements matters.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numeric>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "testing/sounds/sounds.h"

using sounds::Noise;
using sounds::Tone;
using spl::kMax16;
using spl::kMax32;
using spl::kMin16;
using spl::kMin32;
using testing::ElementsAre;

namespace {

class SignalProcessing : public testing::Test {
 protected:
  // GoogleTest runs this once, before the fixture's first test. Without it the autocorrelation,
  // the complex inverse transform and the VoctaRtcSpl_ calls would go through unbound pointers.
  static void SetUpTestSuite() { ASSERT_EQ(VrtcSpl_Init(), 0); }
};

TEST_F(SignalProcessing, VersionIsCutToTheBuffer) {
  char version[] = "........";
  // Three characters leave no room for a terminator, so the dots behind "1.2" survive and the
  // array's own terminator ends the string.
  VrtcSpl_get_version(version, 3);
  EXPECT_STREQ(version, "1.2.....");
  VrtcSpl_get_version(version, 8);
  EXPECT_STREQ(version, "1.2.0");
}

TEST_F(SignalProcessing, ExtremesOfEdgeVectors) {
  const int16_t lowest[] = {kMin16};
  const int32_t lowest32[] = {kMin32};
  // The magnitude 32768 has no positive W16 counterpart, so the result saturates; the W32 case is
  // alike.
  EXPECT_EQ(VrtcSpl_MaxAbsValueW16C(lowest, 1), kMax16);
  EXPECT_EQ(VrtcSpl_MaxAbsValueW32C(lowest32, 1), kMax32);
  EXPECT_EQ(VrtcSpl_MaxAbsValueW16C(lowest, 0), -1);
  EXPECT_EQ(VrtcSpl_MaxAbsValueW32C(nullptr, 1), -1);
  EXPECT_EQ(VrtcSpl_MaxValueW16C(nullptr, 3), kMin16);
  EXPECT_EQ(VrtcSpl_MinValueW32C(lowest32, -1), kMax32);

  const int16_t ties[] = {3, 7, -8, 7, -8};
  EXPECT_EQ(VrtcSpl_MaxIndexW16(ties, 5), 1);
  EXPECT_EQ(VrtcSpl_MinIndexW16(ties, 5), 2);
  EXPECT_EQ(VrtcSpl_MaxAbsIndexW16(ties, 5), 2);
  EXPECT_EQ(VrtcSpl_MaxIndexW16(ties, 0), -1);
}

TEST_F(SignalProcessing, VectorOperations) {
  const int16_t in[] = {-32768, -3, 5, 32767};
  const int16_t other[] = {1, 2, 3, 4};
  int16_t out[4];

  VrtcSpl_VectorBitShiftW16(out, 4, in, 1);
  EXPECT_THAT(out, ElementsAre(-16384, -2, 2, 16383));
  // Only the low 16 bits stay: -32768 * 2 = -65536 becomes 0, and 32767 * 2 = 65534 becomes -2.
  VrtcSpl_VectorBitShiftW16(out, 4, in, -1);
  EXPECT_THAT(out, ElementsAre(0, -6, 10, -2));
  const int32_t wide[] = {-70000, -3, 5, 70000};
  VrtcSpl_VectorBitShiftW32ToW16(out, 4, wide, 1);
  EXPECT_THAT(out, ElementsAre(-32768, -2, 2, 32767));

  // 3 * -32768 >> 1 is -49152, which wraps to 16384 here and saturates to -32768 in the next call.
  VrtcSpl_ScaleVector(in, out, 3, 4, 1);
  EXPECT_THAT(out, ElementsAre(16384, -5, 7, -16386));
  VrtcSpl_ScaleVectorWithSat(in, out, 3, 4, 1);
  EXPECT_THAT(out, ElementsAre(-32768, -5, 7, 32767));
  VrtcSpl_ScaleAndAddVectors(in, 1, 1, other, 6, 2, out, 4);
  EXPECT_THAT(out, ElementsAre(-16383, 1, 6, 16389));
  // Half is 1 for a shift of 1, so the third element is (5 + 3 + 1) >> 1 = 4.
  EXPECT_EQ(VrtcSpl_ScaleAndAddVectorsWithRoundC(in, 1, other, 1, 1, out, 4), 0);
  EXPECT_THAT(out, ElementsAre(-16383, 0, 4, 16386));
  EXPECT_EQ(VrtcSpl_ScaleAndAddVectorsWithRoundC(in, 1, other, 1, -1, out, 4), -1);

  VrtcSpl_ElementwiseVectorMult(out, in, other, 4, 1);
  EXPECT_THAT(out, ElementsAre(-16384, -3, 7, -2));
  // The window is passed by its last element and read backwards: the second result is (-3 * 3) >>
  // 1 = -5.
  VrtcSpl_ReverseOrderMultArrayElements(out, in, other + 3, 4, 1);
  EXPECT_THAT(out, ElementsAre(0, -5, 5, 16383));
  VrtcSpl_AddVectorsAndShift(out, in, other, 4, 1);
  EXPECT_THAT(out, ElementsAre(-16384, -1, 4, 16385));
  VrtcSpl_AffineTransformVector(out, other, 3, 1, 1, 4);
  EXPECT_THAT(out, ElementsAre(2, 3, 5, 6));
  // Adds to what the previous call left in out, so each value doubles.
  VrtcSpl_AddAffineVectorToVector(out, other, 3, 1, 1, 4);
  EXPECT_THAT(out, ElementsAre(4, 6, 10, 12));

  VrtcSpl_MemCpyReversedOrder(out + 3, other, 4);
  EXPECT_THAT(out, ElementsAre(4, 3, 2, 1));
  EXPECT_EQ(VrtcSpl_CopyFromEndW16(in, 4, 2, out), 2);
  EXPECT_THAT(out, ElementsAre(5, 32767, 2, 1));
  EXPECT_EQ(VrtcSpl_OnesArrayW16(out, 2), 2);
  // A negative length writes nothing and is returned as it is.
  EXPECT_EQ(VrtcSpl_ZerosArrayW16(out, -1), -1);
  EXPECT_THAT(out, ElementsAre(1, 1, 2, 1));
}

TEST_F(SignalProcessing, CorrelationsFit31BitsAndKeepTheirRatio) {
  for (const double amplitude : {0.0, 90.0, 32767.0}) {
    const std::vector<int16_t> tone = sounds::Tone(240, 500, 8000, amplitude);
    int scale = -1;
    int32_t correlation[11];
    ASSERT_EQ(VrtcSpl_AutoCorrelation(tone.data(), 240, 10, correlation, &scale), 11);
    for (int lag = 0; lag <= 10; ++lag) {
      const double exact = std::inner_product(tone.begin() + lag, tone.end(), tone.begin(), 0.0);
      // Each shifted product loses less than one unit, so a sum of at most 240 products is off by
      // less than 240 units of 2^scale.
      EXPECT_NEAR(correlation[lag] * std::exp2(scale), exact, 240 * std::exp2(scale)) << lag;
    }
    EXPECT_EQ(VrtcSpl_Energy(tone.data(), 240, &scale), correlation[0]);
  }
  int scale;
  int32_t correlation[1];
  EXPECT_EQ(VrtcSpl_AutoCorrelation(nullptr, 0, 1, correlation, &scale), -1);

  const std::vector<int16_t> loudest(300, kMin16);
  // The sum is 300 * 2^30. A shift of 8 gives 1258291200, which fits; 7 would overflow, and 9
  // would waste a bit and fall below 2^30.
  EXPECT_GT(VrtcSpl_Energy(loudest.data(), 300, &scale), 1 << 30);

  // Products are shifted one by one: 3 * 1 >> 1 and -1 * 1 >> 1.
  const int16_t a[] = {3, -1};
  const int16_t ones[] = {1, 1};
  // The terms are 1 and -1. Adding before shifting would give 2 >> 1 = 1 instead.
  EXPECT_EQ(VrtcSpl_DotProductWithScale(a, ones, 2, 1), 0);
}

TEST_F(SignalProcessing, Divisions) {
  EXPECT_EQ(VrtcSpl_DivU32U16(7, 0), 0xFFFFFFFF);
  EXPECT_EQ(VrtcSpl_DivW32W16(5, 0), kMax32);
  EXPECT_EQ(VrtcSpl_DivW32W16(-7, 2), -3);
  // The true quotient, 2^31, is one more than W32 can hold.
  EXPECT_EQ(VrtcSpl_DivW32W16(kMin32, -1), kMax32);
  EXPECT_EQ(VrtcSpl_DivW32W16ResW16(5, 0), 32767);

  const struct {
    int32_t num, den;
  } cases[] = {{1, 3}, {-1, 3}, {1, -3}, {123456789, 2000000000}, {-7, kMin32}, {0, 5}};
  for (const auto& [num, den] : cases) {
    const double exact = std::trunc(std::exp2(31) * num / den);
    EXPECT_EQ(VrtcSpl_DivResultInQ31(num, den), exact) << num << " / " << den;
  }
  // Divisors start at 2^30 because the function needs a normalised one, and the numerators stay
  // below that in magnitude so that the quotient fits Q31.
  for (const int32_t den : {1 << 30, 1500000000, kMax32}) {
    for (const int32_t num : {0, 12345, 700000000, -1000000000}) {
      const spl::HiLow parts = spl::HiLow::Split(den);
      EXPECT_NEAR(VrtcSpl_DivW32HiLow(num, parts.hi, parts.low), std::exp2(31) * num / den, 64);
    }
  }
}

TEST_F(SignalProcessing, Roots) {
  EXPECT_EQ(VrtcSpl_Sqrt(0), 0);
  EXPECT_EQ(VrtcSpl_Sqrt(kMin32), VrtcSpl_Sqrt(kMax32));
  EXPECT_EQ(VrtcSpl_SqrtFloor(15), 3);
  EXPECT_EQ(VrtcSpl_SqrtFloor(16), 4);
  // The step is 1 up to 4999 and then grows with the value, which covers the whole range in
  // reasonable time. The 64-bit counter can pass kMax32 without overflow.
  for (int64_t value = 1; value <= kMax32; value += 1 + value / 5000) {
    const double root = std::sqrt(double(value));
    ASSERT_NEAR(VrtcSpl_Sqrt(static_cast<int32_t>(value)), root, 1 + root / 1250) << value;
    ASSERT_EQ(VrtcSpl_SqrtFloor(static_cast<int32_t>(value)), std::floor(root)) << value;
  }
}

// --- Linear prediction ---

// The exact recursion, for comparison.
struct Prediction {
  std::vector<double> predictor{1};
  std::vector<double> reflection;

  // Levinson-Durbin recursion: order i derives k from the predictor of order i - 1 and the
  // remaining error. r[0] must not be 0, and r needs order + 1 values.
  Prediction(const std::vector<int32_t>& r, int order) {
    double error = r[0];
    for (int i = 1; i <= order; ++i) {
      double k = 0;
      for (int j = 0; j < i; ++j) k -= predictor[j] * r[i - j] / error;
      // The update pairs j with i - j, so it must read the coefficients from before this order;
      // updating in place would mix old and new ones.
      const std::vector<double> old = predictor;
      predictor.push_back(k);
      for (int j = 1; j < i; ++j) predictor[j] += k * old[i - j];
      reflection.push_back(k);
      error *= 1 - k * k;
    }
  }
};

// Noise through a resonance, which gives reflection coefficients of all sizes.
std::vector<int32_t> Correlation(int order) {
  std::vector<int16_t> samples = sounds::Noise<int16_t>(2000, 7);
  for (size_t i = 2; i < samples.size(); ++i) {
    // Samples i - 1 and i - 2 are already filtered, which makes this recursive. Dividing the noise
    // by 16 leaves headroom for the resonance's gain.
    samples[i] = static_cast<int16_t>(samples[i] / 16 + 1.2 * samples[i - 1] - 0.7 * samples[i - 2]);
  }
  std::vector<int32_t> result(order + 1);
  int scale;
  // The scale can be dropped: prediction depends only on the ratios between correlations.
  VrtcSpl_AutoCorrelation(samples.data(), 2000, order, result.data(), &scale);
  return result;
}

TEST_F(SignalProcessing, LinearPredictionMatchesTheExactRecursion) {
  constexpr int kOrder = 10;
  const std::vector<int32_t> r = Correlation(kOrder);
  const Prediction exact(r, kOrder);
  // `one` is the integer for 1.0: 4096 in Q12, 2048 in Q11, 32768 in Q15.
  const auto expect_near = [](const int16_t* values, const std::vector<double>& exact, double one,
                              double error) {
    for (size_t i = 0; i < exact.size(); ++i) EXPECT_NEAR(values[i] / one, exact[i], error) << i;
  };

  int16_t a[kOrder + 1];
  int16_t k[kOrder];
  ASSERT_EQ(VrtcSpl_LevinsonDurbin(r.data(), a, k, kOrder), 1);
  expect_near(a, exact.predictor, 4096, 0.001);
  expect_near(k, exact.reflection, 32768, 0.001);

  int16_t converted[kOrder + 1];
  VrtcSpl_ReflCoefToLpc(k, kOrder, converted);
  expect_near(converted, exact.predictor, 4096, 0.004);
  // This uses up a, so the next Levinson call has to refill it before AToK_JSK reads it.
  VrtcSpl_LpcToReflCoef(a, kOrder, k);
  expect_near(k, exact.reflection, 32768, 0.01);

  ASSERT_EQ(VrtcSpl_LevinsonW32_JSK(r.data(), a, k, kOrder), 1);
  expect_near(a, exact.predictor, 2048, 0.001);
  VrtcSpl_AToK_JSK(a, kOrder, k);
  expect_near(k, exact.reflection, 32768, 0.01);

  VrtcSpl_AutoCorrToReflCoef(r.data(), kOrder, k);
  expect_near(k, exact.reflection, 32768, 0.01);
}

TEST_F(SignalProcessing, UnstablePredictionIsReported) {
  // A pure tone can be predicted without error from two samples on.
  const int32_t tone[] = {1000000000, 866025404, 500000000, 0};
  int16_t a[4] = {};
  int16_t k[3] = {};
  // The values are 10^9 * cos(30° * lag). The first coefficient is -0.866, leaving an error of
  // 0.25; the second is (0.75 - 0.5) / 0.25 = 1.0, which is unstable. The recursion stops there,
  // so k[2] keeps its initial 0.
  EXPECT_EQ(VrtcSpl_LevinsonDurbin(tone, a, k, 3), 0);
  EXPECT_GT(k[1], 32750);
  EXPECT_EQ(k[2], 0);
  EXPECT_EQ(VrtcSpl_LevinsonW32_JSK(tone, a, k, 3), -2);

  const int32_t silence[4] = {};
  // With no energy there is nothing to predict: the call succeeds and gives the bare 1.0 in Q12.
  EXPECT_EQ(VrtcSpl_LevinsonDurbin(silence, a, k, 3), 1);
  EXPECT_THAT(a, ElementsAre(4096, 0, 0, 0));
}

// --- Fourier transforms ---

std::vector<std::complex<double>> Dft(const std::vector<int16_t>& samples) {
  const size_t n = samples.size();
  // Real input makes the upper bins conjugates of the lower ones, so n / 2 + 1 are enough.
  std::vector<std::complex<double>> bins(n / 2 + 1);
  for (size_t k = 0; k < bins.size(); ++k) {
    // Taking k * i modulo n keeps the angle within one turn, where it is most precise.
    for (size_t i = 0; i < n; ++i)
      bins[k] += double(samples[i]) * std::polar(1.0, -2 * M_PI * (k * i % n) / n);
  }
  return bins;
}

TEST_F(SignalProcessing, RealTransformsMatchTheExactOnes) {
  EXPECT_EQ(VrtcSpl_CreateRealFFTC(11), nullptr);
  for (const int order : {3, 7, 8, 10}) {
    const int n = 1 << order;
    VrtcSpl_RealFftHandle* fft = VoctaRtcSpl_CreateRealFFT(order);
    ASSERT_NE(fft, nullptr);

    const std::vector<int16_t> samples = sounds::Noise<int16_t>(n, order);
    // Order 3 has 8 samples and 5 bins, hence 10 values.
    std::vector<int16_t> bins(n + 2);
    ASSERT_EQ(VoctaRtcSpl_RealForwardFFT(fft, samples.data(), bins.data()), 0);
    const std::vector<std::complex<double>> exact = Dft(samples);
    for (int k = 0; k <= n / 2; ++k) {
      EXPECT_NEAR(bins[2 * k], exact[k].real() / n, 2) << n << " bin " << k;
      EXPECT_NEAR(bins[2 * k + 1], exact[k].imag() / n, 2) << n << " bin " << k;
    }

    std::vector<int16_t> restored(n);
    const int scale = VoctaRtcSpl_RealInverseFFT(fft, bins.data(), restored.data());
    ASSERT_GE(scale, 0);
    // The bins' rounding to 16 bits comes back as noise.
    for (int i = 0; i < n; ++i) {
      // Independent rounding errors of n bins add up like the root of n: the limit is 168 for 1024
      // points.
      EXPECT_NEAR(restored[i] * std::exp2(scale), samples[i], 5 * std::sqrt(n) + 8) << n << " sample " << i;
    }
    VoctaRtcSpl_FreeRealFFT(fft);
  }
}

TEST_F(SignalProcessing, ComplexTransforms) {
  int16_t value[] = {1, 2, 3, 4};
  EXPECT_EQ(VrtcSpl_ComplexFFT(value, 11, 0), -1);
  EXPECT_EQ(VrtcSpl_ComplexIFFT(value, 11, 0), -1);
  EXPECT_THAT(value, ElementsAre(1, 2, 3, 4));

  // 20000 makes one stage shift once.
  int16_t pair[] = {20000, 0, 10000, 0};
  // The sum 30000 and the difference 10000 are halved by the one shift; fast rounding turns 15000
  // into 14999.
  EXPECT_EQ(VrtcSpl_ComplexIFFT(pair, 1, 0), 1);
  EXPECT_THAT(pair, ElementsAre(14999, 0, 5000, 0));

  // The fast form agrees with the accurate one but for rounding.
  std::vector<int16_t> fast = sounds::Noise<int16_t>(128, 3);
  std::vector<int16_t> accurate = fast;
  // 128 values are 64 complex ones, hence 6 stages. Bit reversal can be left out, as both modes
  // get the same order.
  VrtcSpl_ComplexFFT(fast.data(), 6, 0);
  VrtcSpl_ComplexFFT(accurate.data(), 6, 1);
  for (size_t i = 0; i < fast.size(); ++i) EXPECT_NEAR(fast[i], accurate[i], 4);
}

// --- Random numbers and window ---

TEST_F(SignalProcessing, RandomNumbers) {
  uint32_t seed = 0;
  EXPECT_EQ(VrtcSpl_RandU(&seed), 0);
  EXPECT_EQ(seed, 1u);
  // Both seeds fit the step seed * 69069 + 1.
  EXPECT_EQ(VrtcSpl_IncreaseSeed(&seed), 69070u);

  constexpr int kCount = 100000;
  double sum = 0;
  double squares = 0;
  for (int i = 0; i < kCount; ++i) {
    const double value = VrtcSpl_RandN(&seed) / 8192.0;
    sum += value;
    squares += value * value;
  }
  // Chance alone moves this mean by about 0.003 and the mean square by about 0.0045, so 0.02 is a
  // wide margin.
  EXPECT_NEAR(sum / kCount, 0, 0.02);
  EXPECT_NEAR(squares / kCount, 1, 0.02);
}

TEST_F(SignalProcessing, HanningWindowOfAnySize) {
  for (const int size : {1, 80, 256, 512, 1024, 3000}) {
    std::vector<int16_t> window(size);
    VrtcSpl_GetHanningWindow(window.data(), static_cast<int16_t>(size));
    for (int i = 0; i < size; ++i) {
      const double exact = 16384 * std::pow(std::sin(M_PI / 2 * (i + 1) / size), 2);
      // The window's steepest slope is 16384 * pi / 2 over its length, so this allows a shift of
      // one sample plus 1/256 of the length.
      EXPECT_NEAR(window[i], exact, 16384 * M_PI / 2 * (1.0 / size + 1.0 / 256)) << size;
    }
  }
  int16_t window[256];
  VrtcSpl_GetHanningWindow(window, 256);
  // At this size the values are the formula rounded to nearest: 0.62 gives 1 and 5.55 gives 6.
  EXPECT_THAT(std::vector(window, window + 8), ElementsAre(1, 2, 6, 10, 15, 22, 30, 39));
  EXPECT_THAT(std::vector(window + 252, window + 256), ElementsAre(16378, 16382, 16383, 16384));
}

}  // namespace
