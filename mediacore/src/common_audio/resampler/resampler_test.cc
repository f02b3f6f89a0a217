#include "common_audio/resampler/resampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "common_audio/resampler/push_resampler.h"
#include "common_audio/resampler/simple_resampler.h"
#include "common_audio/resampler/sinc_resampler.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

TEST(Resampler, EveryRatio) {
  const struct {
    int in_hz, out_hz;
    int block;  // the smallest
  } kRatios[] = {
      {8000, 8000, 1},     {8000, 16000, 1},    {16000, 48000, 160}, {8000, 32000, 1},    {8000, 48000, 80},
      {4000, 48000, 40},   {32000, 48000, 160}, {4000, 22000, 80},   {8000, 22000, 80},   {16000, 22000, 160},
      {22000, 32000, 110}, {11000, 32000, 110}, {32000, 16000, 1},   {48000, 16000, 480}, {32000, 8000, 1},
      {48000, 8000, 480},  {48000, 4000, 480},  {48000, 32000, 240}, {44000, 8000, 220},  {22000, 8000, 220},
      {22000, 16000, 220},
  };
  for (const auto& ratio : kRatios) {
    SCOPED_TRACE(testing::Message() << ratio.in_hz << " to " << ratio.out_hz);
    Resampler resampler(ratio.in_hz, ratio.out_hz, kResamplerSynchronous);
    constexpr int kBlock = 5280;  // of which all smallest blocks, and periods of 400 Hz, are parts
    const std::vector<int16_t> in = sounds::Tone(4 * kBlock, 400, ratio.in_hz, 10000);
    std::vector<int16_t> out(int64_t{kBlock} * ratio.out_hz / ratio.in_hz);
    int length = 0;
    for (int block = 0; block < 4; ++block) {
      const int16_t* const samples = &in[block * kBlock];
      ASSERT_EQ(resampler.Push(samples, kBlock, out.data(), static_cast<int>(out.size()), length), 0);
      ASSERT_EQ(length, static_cast<int>(out.size()));
    }
    const sounds::ToneMeasure tone = sounds::MeasureTone(out, 400, ratio.out_hz);
    EXPECT_NEAR(tone.amplitude, 10000, 300);
    EXPECT_LT(tone.rest, 100);

    EXPECT_EQ(resampler.Push(in.data(), kBlock, out.data(), static_cast<int>(out.size()) - 1, length), -1);
    if (ratio.block > 1) {
      EXPECT_EQ(resampler.Push(in.data(), ratio.block - 1, out.data(), static_cast<int>(out.size()), length),
                -1);
      EXPECT_EQ(resampler.Push(in.data(), ratio.block, out.data(), static_cast<int>(out.size()), length), 0);
    }
  }
}

TEST(Resampler, StereoKeepsItsChannelsApart) {
  Resampler resampler(48000, 16000, kResamplerSynchronousStereo);
  std::vector<int16_t> in(960), out(320);
  for (int i = 0; i < 480; ++i) in[2 * i + 1] = 1000;
  int length = 0;
  EXPECT_EQ(resampler.Push(in.data(), 480, out.data(), 320, length), -1);
  for (int block = 0; block < 3; ++block) {
    ASSERT_EQ(resampler.Push(in.data(), 960, out.data(), 320, length), 0);
  }
  EXPECT_EQ(length, 320);
  EXPECT_NEAR(out[318], 0, 1);
  EXPECT_NEAR(out[319], 1000, 5);
}

TEST(Resampler, RefusesWhatItCantDo) {
  int16_t samples[960] = {};
  int length = 0;
  Resampler resampler;
  EXPECT_EQ(resampler.Push(samples, 160, samples, 960, length), -1);
  EXPECT_EQ(resampler.Reset(44100, 16000, kResamplerSynchronous), -1);
  EXPECT_EQ(resampler.Reset(0, 0, kResamplerSynchronous), -1);
  EXPECT_EQ(resampler.Push(samples, 160, samples, 960, length), -1);
  ASSERT_EQ(resampler.Reset(44000, 16000, kResamplerSynchronous), 0);
  EXPECT_EQ(resampler.ResetIfNeeded(44100, 16000, kResamplerSynchronous), 0);  // the same in kHz
  EXPECT_EQ(resampler.Push(samples, 440, samples, 960, length), 0);
  ASSERT_EQ(resampler.Reset(16000, 8000, kResamplerAsynchronous), 0);
  EXPECT_EQ(resampler.Push(samples, 160, samples, 960, length), -1);
}

// Resamples a second of a sine and returns what comes out of the second half.
std::vector<int16_t> Push(int in_hz, int out_hz, double hz) {
  PushResampler resampler;
  EXPECT_EQ(resampler.InitializeIfNeeded(in_hz, out_hz, 1), 0);
  const int in_block = in_hz / 100;
  const int out_block = out_hz / 100;
  const std::vector<int16_t> in = sounds::Tone(in_hz, hz, in_hz, 10000);
  std::vector<int16_t> out(out_hz);
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(resampler.Resample(&in[i * in_block], in_block, &out[i * out_block], out_block), out_block);
  }
  out.erase(out.begin(), out.begin() + out_hz / 2);
  return out;
}

TEST(PushResampler, KeepsTheSoundAndItsDelay) {
  const struct {
    int in_hz, out_hz;
  } kRates[] = {{48000, 16000}, {16000, 48000}, {44100, 48000},
                {48000, 44100}, {8000, 48000},  {32000, 24000}};
  for (const auto& rates : kRates) {
    SCOPED_TRACE(testing::Message() << rates.in_hz << " to " << rates.out_hz);
    const sounds::ToneMeasure tone =
        sounds::MeasureTone(Push(rates.in_hz, rates.out_hz, 100), 100, rates.out_hz);
    EXPECT_NEAR(tone.amplitude, 10000, 100);
    EXPECT_LT(tone.rest, 7);
    // The delay is half a kernel, and less than one output more.
    const double delay = -tone.phase / (2 * std::numbers::pi * 100) * rates.in_hz;
    EXPECT_GT(delay, 15.9);
    EXPECT_LT(delay, 16 + static_cast<double>(rates.in_hz) / rates.out_hz);
  }
}

TEST(PushResampler, KeepsOutWhatTheLowerRateCantHold) {
  // 12 kHz would come back as 4 kHz.
  const sounds::ToneMeasure alias = sounds::MeasureTone(Push(48000, 16000, 12000), 4000, 16000);
  EXPECT_LT(20 * std::log10((alias.amplitude + alias.rest) / 10000), -70);
}

TEST(PushResampler, RefusesWhatItCantDo) {
  PushResampler resampler;
  int16_t samples[960] = {1, 2, 3};
  int16_t out[960] = {};
  EXPECT_EQ(resampler.InitializeIfNeeded(0, 16000, 1), -1);
  EXPECT_EQ(resampler.InitializeIfNeeded(100, 16000, 1), -1);
  EXPECT_EQ(resampler.InitializeIfNeeded(16000, 16000, 3), -1);
  ASSERT_EQ(resampler.InitializeIfNeeded(48000, 16000, 2), 0);
  EXPECT_EQ(resampler.Resample(samples, 480, out, 960), -1);
  EXPECT_EQ(resampler.Resample(samples, 960, out, 319), -1);
  EXPECT_EQ(resampler.Resample(samples, 960, out, 320), 320);
  ASSERT_EQ(resampler.InitializeIfNeeded(48000, 48000, 2), 0);
  EXPECT_EQ(resampler.Resample(samples, 960, out, 960), 960);
  EXPECT_EQ(out[2], 3);  // at once
}

TEST(SincResampler, RatioCanChangeOnTheWay) {
  struct Ramp : SincResamplerCallback {
    void Run(int frames, float* destination) override {
      for (int i = 0; i < frames; ++i) destination[i] = static_cast<float>(next++);
    }
    int next = 0;
  } ramp;
  SincResampler resampler(1, 160, &ramp);
  std::vector<float> out(1000);
  resampler.Resample(1000, out.data());
  resampler.SetRatio(0.5);
  resampler.Resample(1000, out.data());
  EXPECT_NEAR(out[999] - out[799], 100, 1);
  resampler.Flush();
  ramp.next = 0;
  resampler.Resample(200, out.data());
  EXPECT_NEAR(out[199], 99.5, 1);
}

TEST(SimpleResampler, ConvertsChannels) {
  int16_t in[960], out[3840] = {};
  for (int i = 0; i < 960; ++i) in[i] = i % 2 == 0 ? 100 : 301;
  PushResampler resampler;
  const auto process = [&](int frames, int channels, int hz, int out_channels, int out_hz) {
    return Simple_Resampler::ProcessResample(in, frames, static_cast<int8_t>(channels), hz, out, 0,
                                             static_cast<int8_t>(out_channels), out_hz, resampler);
  };
  EXPECT_EQ(process(160, 1, 16000, 2, 16000), 320);
  EXPECT_EQ(out[2], 301);
  EXPECT_EQ(out[3], 301);
  EXPECT_EQ(process(160, 2, 16000, 2, 16000), 160);
  EXPECT_EQ(out[1], 301);
  EXPECT_EQ(process(160, 2, 16000, 1, 16000), 160);
  EXPECT_EQ(out[1], 200);
  EXPECT_EQ(process(480, 2, 48000, 1, 16000), 160);

  EXPECT_EQ(process(160, 1, 0, 1, 16000), -2);
  EXPECT_EQ(process(160, 1, 16000, 1, -1), -3);
  EXPECT_EQ(process(160, 1, 16000, 3, 16000), -4);
  EXPECT_EQ(process(161, 1, 16000, 1, 16000), -5);
}

}  // namespace
}  // namespace VoctaRTC
