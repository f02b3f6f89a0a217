// Feeds the plain and the fast versions the same random input and compares them bit for bit. Buffers end
// where the data end, so that the address sanitizer sees a read too far.
#include "common_audio/signal_processing/vector_kernels.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "testing/sounds/sounds.h"

using sounds::Noise;

namespace {

class VectorKernels : public testing::TestWithParam<const spl::VectorKernels*> {
 protected:
  void SetUp() override {
    // The tables are told apart by address. Skipping here keeps the test's body from running AVX2
    // instructions on a processor that lacks them.
    if (&kernels_ == &spl::kAvx2Kernels && !__builtin_cpu_supports("avx2")) GTEST_SKIP();
  }

  // Both ends are included.
  int Random(int min, int max) { return std::uniform_int_distribution(min, max)(random_); }

  const spl::VectorKernels& kernels_ = *GetParam();
  // The seed is fixed and a fixture is made anew for each test, so a failure comes back with the
  // same numbers.
  std::mt19937 random_{1};
};

// Lengths from 0 to 199 leave every possible remainder after whole vectors of 16 or 32 bytes.
TEST_P(VectorKernels, Extremes) {
  EXPECT_EQ(kernels_.max_abs_value_w16(nullptr, 100), -1);
  for (int length = 0; length < 200; ++length) {
    SCOPED_TRACE(length);
    std::vector<int16_t> v16 = sounds::Noise<int16_t>(length, length);
    std::vector<int32_t> v32 = sounds::Noise<int32_t>(length, length);
    // Small values too: the extremes may hide among them anywhere.
    const int shift = Random(0, 8);
    for (int i = 0; i < length; ++i) {
      v16[i] >>= shift;
      v32[i] >>= shift;
    }
    EXPECT_EQ(kernels_.max_abs_value_w16(v16.data(), length), VrtcSpl_MaxAbsValueW16C(v16.data(), length));
    EXPECT_EQ(kernels_.max_abs_value_w32(v32.data(), length), VrtcSpl_MaxAbsValueW32C(v32.data(), length));
    EXPECT_EQ(kernels_.max_value_w16(v16.data(), length), VrtcSpl_MaxValueW16C(v16.data(), length));
    EXPECT_EQ(kernels_.max_value_w32(v32.data(), length), VrtcSpl_MaxValueW32C(v32.data(), length));
    EXPECT_EQ(kernels_.min_value_w16(v16.data(), length), VrtcSpl_MinValueW16C(v16.data(), length));
    EXPECT_EQ(kernels_.min_value_w32(v32.data(), length), VrtcSpl_MinValueW32C(v32.data(), length));
  }
}

TEST_P(VectorKernels, CrossCorrelation) {
  for (int round = 0; round < 500; ++round) {
    const int length = Random(0, 100);
    const int count = Random(0, 12);
    const int step = Random(-3, 3);
    const int shift = Random(0, 15);
    // The last output starts this many samples away from the first one. With step -3 and 5 outputs
    // it is 12; with no outputs it is 0.
    const int reach = std::abs(step) * std::max(0, count - 1);
    const std::vector<int16_t> seq1 = sounds::Noise<int16_t>(length, round);
    const std::vector<int16_t> seq2 = sounds::Noise<int16_t>(length + reach, round + 1000);
    // A negative step walks towards the start of the buffer, so the first output begins `reach`
    // samples in.
    const int16_t* const first = seq2.data() + (step < 0 ? reach : 0);

    std::vector<int32_t> plain(count), fast(count);
    VrtcSpl_CrossCorrelationC(plain.data(), seq1.data(), first, length, count, shift, step);
    kernels_.cross_correlation(fast.data(), seq1.data(), first, length, count, shift, step);
    ASSERT_EQ(fast, plain) << "length " << length << ", step " << step << ", shift " << shift;
  }
}

TEST_P(VectorKernels, DownsampleFast) {
  for (int round = 0; round < 1000; ++round) {
    // DownsampleFast takes at most 64 taps, so some of the long rounds reach its fallback, while
    // the short ones try sizes around one vector.
    const int taps = Random(0, round % 10 == 0 ? 80 : 12);
    const int factor = Random(1, 12);
    const int out_length = Random(0, 40);
    // With at least taps - 1 samples before the first output's newest one, the oldest read is not
    // before the buffer.
    const int delay = std::max(0, taps - 1) + Random(0, 3);
    // The last output's newest sample is at delay + factor * (out_length - 1). With delay 3,
    // factor 2 and 5 outputs that is index 11, so 12 samples are needed. An extra of 0 gives 11,
    // which compares the two on input that is too short.
    const int in_length = delay + factor * std::max(0, out_length - 1) + Random(0, 12);
    const std::vector<int16_t> in = sounds::Noise<int16_t>(in_length, round);
    const std::vector<int16_t> coefficients = sounds::Noise<int16_t>(taps, round + 1000);

    std::vector<int16_t> plain(out_length), fast(out_length);
    const auto run = [&](auto downsample, std::vector<int16_t>& out) {
      return downsample(in.data(), in_length, out.data(), out_length, coefficients.data(), taps, factor,
                        delay);
    };
    ASSERT_EQ(run(kernels_.downsample_fast, fast), run(VrtcSpl_DownsampleFastC, plain));
    ASSERT_EQ(fast, plain) << taps << " taps, factor " << factor << ", " << out_length << " outputs";
  }
}

// The empty first argument leaves the suite without a prefix; the table's name ends the test's
// name, as in Extremes/SSE2.
INSTANTIATE_TEST_SUITE_P(, VectorKernels, testing::Values(&spl::kSse2Kernels, &spl::kAvx2Kernels),
                         [](const auto& info) { return std::string(info.param->name); });

}  // namespace
