/*
 * Checks the windows, the blocker and the lapped transform against values that can be worked out
 * by hand. The blocker gets a counting ramp, so each output value tells which sample it came from.
 * The transform gets a sine that fits the block exactly, so a single bin shows both scale and
 * sign.
 */
#include "common_audio/lapped_transform.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "common_audio/window_generator.h"

namespace VoctaRTC {
namespace {

TEST(WindowGenerator, KaiserBesselDerivedIsPowerComplementary) {
  for (const size_t length : {2u, 256u, 480u}) {
    std::vector<float> window(length);
    WindowGenerator::KaiserBesselDerived(1.5f, length, window.data());
    for (size_t i = 0; i < length / 2; ++i) {
      // Squares half a window apart add up to 1, so windowing before and after processing keeps
      // the level when blocks overlap by half.
      ASSERT_NEAR(std::pow(window[i], 2) + std::pow(window[i + length / 2], 2), 1, 1e-5);
      ASSERT_EQ(window[i], window[length - 1 - i]);
    }
  }
}

TEST(WindowGenerator, Hanning) {
  std::vector<float> window(5);
  WindowGenerator::Hanning(5, window.data());
  const float expected[] = {0, 0.5f, 1, 0.5f, 0};
  for (int i = 0; i < 5; ++i) EXPECT_NEAR(window[i], expected[i], 1e-6);
}

TEST(Blocker, CutsOverlappingBlocksOutOfTheStream) {
  struct Blocks : BlockerCallback {
    void ProcessBlock(const float* const* input, size_t num_frames, size_t, size_t, float* const*) override {
      blocks.emplace_back(input[1], input[1] + num_frames);
    }
    std::vector<std::vector<float>> blocks;
  } result;
  const std::vector<float> window(256, 2);
  Blocker blocker(160, 256, 2, 1, window.data(), 128, &result);
  // 224 is 256 - 32, where 32 is the greatest common divisor of chunk 160 and shift 128.
  ASSERT_EQ(blocker.initial_delay(), 224u);

  // Block b ends before sample 128 * b + 32. After one chunk, 160 samples complete blocks 0 and 1;
  // after five, 800 complete blocks 0 to 6.
  const size_t counts[] = {2, 3, 4, 5, 7};  // so far, after each chunk
  for (int chunk = 0; chunk < 5; ++chunk) {
    std::vector<float> samples(160);
    // The ramp starts at 1, so that the first sample differs from the silence before it.
    for (int i = 0; i < 160; ++i) samples[i] = static_cast<float>(chunk * 160 + i + 1);
    const float* const channels[] = {samples.data(), samples.data()};
    blocker.ProcessChunk(channels, 160, 2, 1, nullptr);
    EXPECT_EQ(result.blocks.size(), counts[chunk]);
  }
  for (size_t block = 0; block < result.blocks.size(); ++block) {
    for (int i = 0; i < 256; ++i) {
      // Block 0 has sample 0 at i = 224, where the window of 2 turns its value 1 into 2.
      const int sample = static_cast<int>(block) * 128 + i - 224;
      ASSERT_EQ(result.blocks[block][i], sample < 0 ? 0 : 2 * (sample + 1));
    }
  }
}

TEST(LappedTransform, HandsOverSpectra) {
  struct Spectra : LappedTransform::Callback {
    void ProcessAudioBlock(const std::complex<float>* const* in, size_t, size_t frames,
                           size_t num_out_channels, std::complex<float>* const* out) override {
      EXPECT_EQ(frames, 65u);
      out[num_out_channels - 1][frames - 1] = 1;
      bin = in[0][4];
    }
    std::complex<float> bin;
  } spectra;
  const std::vector<float> window(128, 1);
  LappedTransform transform(1, 1, 64, window.data(), 128, 64, &spectra);
  std::vector<float> samples(64);
  // Each chunk holds two whole periods of 32, so repeating it continues the sine without a jump. A
  // block of 128 holds four, hence bin 4.
  for (int i = 0; i < 64; ++i) samples[i] = static_cast<float>(std::sin(2 * std::numbers::pi * i / 32));
  const float* const channel = samples.data();
  for (int chunk = 0; chunk < 3; ++chunk) transform.ProcessChunk(&channel, nullptr);
  EXPECT_NEAR(spectra.bin.real(), 0, 1e-3);
  // A sine of amplitude 1 gives -i * 128 / 2 in its bin. `bin` keeps the last block, which no
  // longer contains leading silence.
  EXPECT_NEAR(spectra.bin.imag(), -64, 1e-3);

  EXPECT_DEATH(LappedTransform(1, 1, 64, window.data(), 100, 50, &spectra),
               R"(Check failed: 0u == block_length_ & \(block_length_ - 1\))");
}

}  // namespace
}  // namespace VoctaRTC
