/*
 * Checks the wavelet filters, the detector and the suppressor, the last two on faint noise with
 * one loud burst in a known frame. The suppressor runs at four rates, without keys, without a
 * voice and with one.
 */
#include <gtest/gtest.h>

#include "common_audio/audio_util.h"
#include "modules/audio_processing/testing/streams.h"
#include "modules/audio_processing/transient/transient_suppressor.h"

namespace VoctaRTC {
namespace {

using namespace streams;

TEST(WaveletTest, HasTheKnownCoefficients) {
  const auto& [low, high] = WaveletFilters::Daubechies8();
  for (const auto& [i, value] :
       {std::pair{0, -0.000117477}, {1, 0.000675449}, {14, 0.312871591}, {15, 0.054415842}}) {
    EXPECT_NEAR(low[i], value, 2e-8);
  }
  // The high-pass filter is the low-pass one reversed with alternating signs, so the floats match
  // exactly.
  EXPECT_EQ(high[0], -low[15]);
  EXPECT_EQ(high[1], low[14]);
}

// Faint noise, with a burst of 2 ms in the 31st frame.
Signal WithBurst(int rate) {
  Signal signal = NoiseAt(-60, rate / 2);
  // Starts 4 ms into frame 30, counted from 0, and ends inside it: at 16 kHz, samples 4864 to
  // 4895.
  std::ranges::copy(NoiseAt(-15, rate / 500), signal.begin() + rate * 304 / 1000);
  return signal;
}

TEST(TransientDetectorTest, IsSureOfABurstFor30Ms) {
  TransientDetector detector(16000);
  InPieces(WithBurst(16000), 160, [&](int16_t* piece, size_t at) {
    float chunk[160];
    S16ToFloat(piece, 160, chunk);
    const size_t frame = at / 160;
    // The comparison serves as the expected 0 or 1. Three frames are sure because the detector
    // returns the largest of its last three results.
    EXPECT_NEAR(detector.Detect(chunk, {}), frame >= 30 && frame <= 32, 0.1) << frame;
  });
  EXPECT_EQ(detector.Detect({}, {}), -1);
}

TEST(TransientSuppressorTest, TakesTheBurstOnlyWhileKeysArePressed) {
  const auto apm = AudioProcessing::Create(0);
  for (const auto& [rate, delay] : {std::pair{8000, 48}, {16000, 96}, {32000, 192}, {48000, 544}}) {
    const Signal in = WithBurst(rate);
    const size_t length = rate / 100;
    // Each run gets a fresh suppressor, and the key is held or absent throughout, so suppression
    // starts with the second frame.
    const auto suppressed = [&, rate = rate](float voice_probability, bool key_pressed) {
      TransientSuppressor suppressor(*apm);
      suppressor.Initialize(rate, rate, 1);
      return InPieces(in, length, [&](int16_t* piece, size_t) {
        float data[480];
        S16ToFloat(piece, length, data);
        EXPECT_EQ(suppressor.Suppress(data, length, 1, nullptr, length, {}, voice_probability, key_pressed),
                  0);
        FloatToS16(data, length, piece);
      });
    };
    // The delay is block length minus hop, as in 256 - 160 = 96; without keys the samples must
    // match exactly.
    EXPECT_EQ(suppressed(0, false), Delayed(in, delay)) << rate;
    // The burst lifts the whole signal from -60 to about -39 dBFS, so removing it fully would gain
    // about -21 dB.
    EXPECT_LT(GainDb(in, suppressed(0, true)), -15) << rate;
    // With a voice, its frequencies are spared.
    EXPECT_LT(GainDb(in, suppressed(0.4f, true)), -0.5) << rate;
    EXPECT_GT(GainDb(in, suppressed(0.4f, true)), -15) << rate;
  }
}

}  // namespace
}  // namespace VoctaRTC
