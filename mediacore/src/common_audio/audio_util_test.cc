#include "common_audio/audio_util.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "common_audio/audio_frame.h"
#include "common_audio/audio_frame_operations.h"
#include "common_audio/fir_filter.h"
#include "common_audio/sparse_fir_filter.h"

namespace VoctaRTC {
namespace {

TEST(AudioUtil, ConversionsRoundAndSaturate) {
  const float s16[] = {32766.6f, 32766.4f, -0.5f, 0.49f, -32767.6f, 1e9f, -1e9f, NAN};
  const int16_t s16_expected[] = {32767, 32766, -1, 0, -32768, 32767, -32768, -32768};
  int16_t out[8];
  FloatS16ToS16(s16, 8, out);
  for (int i = 0; i < 8; ++i) EXPECT_EQ(out[i], s16_expected[i]) << s16[i];

  const float plain[] = {1.5f, 1, 0.5f, 0, -0.5f, -1, -1.5f};
  const int16_t plain_expected[] = {32767, 32767, 16384, 0, -16384, -32768, -32768};
  FloatToS16(plain, 7, out);
  for (int i = 0; i < 7; ++i) EXPECT_EQ(out[i], plain_expected[i]) << plain[i];

  std::vector<int16_t> all(65536), back(65536);
  for (int i = 0; i < 65536; ++i) all[i] = static_cast<int16_t>(i);
  std::vector<float> floats(65536);
  S16ToFloat(all.data(), all.size(), floats.data());
  EXPECT_EQ(floats[32767], 1);
  EXPECT_EQ(floats[32768], -1);
  FloatToS16(floats.data(), floats.size(), back.data());
  EXPECT_EQ(back, all);
}

TEST(AudioUtil, AddSaturates) {
  int16_t sum[] = {30000, -30000, 1};
  const int16_t added[] = {10000, -10000, 2};
  SaturateAddS16(sum, added, 3);
  EXPECT_EQ(sum[0], 32767);
  EXPECT_EQ(sum[1], -32768);
  EXPECT_EQ(sum[2], 3);
}

TEST(AudioFrameOperations, ChangesChannels) {
  AudioFrame frame;
  frame.samples_per_channel_ = 1920;
  EXPECT_EQ(AudioFrameOperations::MonoToStereo(&frame), -1);
  frame.samples_per_channel_ = 1919;
  frame.data_[1918] = -7;
  ASSERT_EQ(AudioFrameOperations::MonoToStereo(&frame), 0);
  EXPECT_EQ(frame.num_channels_, 2);
  EXPECT_EQ(frame.data_[3836], -7);
  EXPECT_EQ(frame.data_[3837], -7);
  EXPECT_EQ(AudioFrameOperations::MonoToStereo(&frame), -1);

  frame.data_[3837] = -4;
  AudioFrameOperations::SwapStereoChannels(&frame);
  EXPECT_EQ(frame.data_[3836], -4);
  ASSERT_EQ(AudioFrameOperations::StereoToMono(&frame), 0);
  EXPECT_EQ(frame.data_[1918], -6);  // rounded down
  EXPECT_EQ(AudioFrameOperations::StereoToMono(&frame), -1);
}

TEST(AudioFrameOperations, Scales) {
  AudioFrame frame;
  frame.samples_per_channel_ = 1;
  frame.data_[0] = 20000;
  EXPECT_EQ(AudioFrameOperations::Scale(2, 2, frame), -1);
  frame.num_channels_ = 2;
  frame.data_[1] = -3;
  ASSERT_EQ(AudioFrameOperations::Scale(2, 0.5f, frame), 0);
  EXPECT_EQ(frame.data_[0], 40000 - 65536);
  EXPECT_EQ(frame.data_[1], -1);
  ASSERT_EQ(AudioFrameOperations::ScaleWithSat(2, frame), 0);
  EXPECT_EQ(frame.data_[0], -32768);
  AudioFrameOperations::Mute(frame);
  EXPECT_EQ(frame.data_[0], 0);
  EXPECT_EQ(frame.energy_, 0u);
}

TEST(FirFilters, GoOnAcrossBlocksOfAnyLength) {
  const std::vector<float> taps = {0.5f, -1, 2, 0.25f};
  std::vector<float> in(200);
  std::mt19937 random(1);
  for (float& sample : in) sample = static_cast<float>(random() % 100);

  const struct { size_t sparsity, offset; } kLayouts[] = {{1, 0}, {1, 2}, {4, 0}, {5, 3}};
  for (const auto& layout : kLayouts) {
    SparseFIRFilter sparse(taps.data(), taps.size(), layout.sparsity, layout.offset);
    const auto dense = FIRFilter::Create(taps.data(), taps.size(), 64);
    std::vector<float> out(in.size()), dense_out(in.size());
    for (size_t at = 0, length; at < in.size(); at += length) {
      length = std::min<size_t>(random() % 30, in.size() - at);
      sparse.Filter(&in[at], length, &out[at]);
      dense->Filter(&in[at], length, &dense_out[at]);
    }
    for (size_t i = 0; i < in.size(); ++i) {
      float expected = 0, dense_expected = 0;
      for (size_t tap = 0; tap < taps.size(); ++tap) {
        const size_t delay = tap * layout.sparsity + layout.offset;
        if (delay <= i) expected += taps[tap] * in[i - delay];
        if (tap <= i) dense_expected += taps[tap] * in[i - tap];
      }
      ASSERT_FLOAT_EQ(out[i], expected);
      ASSERT_FLOAT_EQ(dense_out[i], dense_expected);
    }
  }
  EXPECT_EQ(FIRFilter::Create(nullptr, 4, 64), nullptr);
  EXPECT_EQ(FIRFilter::Create(taps.data(), 0, 64), nullptr);
}

}  // namespace
}  // namespace VoctaRTC
