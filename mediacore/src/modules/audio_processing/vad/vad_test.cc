#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "modules/audio_processing/testing/streams.h"
#include "modules/audio_processing/vad/voice_activity_detector.h"

namespace VoctaRTC {
namespace {

using namespace streams;
using testing::ElementsAre;

// Returns the probability after each chunk.
std::vector<double> Probabilities(const Signal& signal, int rate = 16000) {
  VoiceActivityDetector detector;
  std::vector<double> probabilities;
  InPieces(signal, rate / 100, [&](int16_t* piece, size_t) {
    detector.ProcessChunk(piece, rate / 100, rate);
    probabilities.push_back(detector.last_voice_probability());
  });
  return probabilities;
}

TEST(VoiceActivityDetectorTest, TellsAVoiceFromSilenceAndNoise) {
  EXPECT_THAT(Probabilities(Signal(640)), ElementsAre(1, 1, 0.01, 0.01));
  EXPECT_GT(Probabilities(Buzz(16000)).back(), 0.4);
  EXPECT_LT(Probabilities(NoiseAt(-20, 16000)).back(), 0.05);
  const std::vector<double> speech = Probabilities(RecordedSpeech(0, 4, 32000), 32000);
  EXPECT_GT(std::ranges::count_if(speech, [](double p) { return p > 0.6; }), 100);
}

TEST(VoiceActivityDetectorTest, KeepsItsAnswerAtARateThatItCannotTake) {
  EXPECT_THAT(Probabilities(Signal(1000), 25000), testing::Each(1));
}

TEST(VadAudioProcTest, FindsPitchAndFormant) {
  VadAudioProc processor;
  AudioFeatures features;
  InPieces(Buzz(4800), 160,
           [&](int16_t* piece, size_t) { processor.ExtractFeatures(piece, 160, &features); });
  ASSERT_EQ(features.num_frames, 3u);
  EXPECT_THAT(features.pitch_lag_freq, testing::Each(testing::DoubleNear(125, 2)));
  EXPECT_THAT(features.peak_frequency, testing::Each(testing::DoubleNear(500, 60)));
}

TEST(VadCircularBufferTest, RemovesOnlyShortBursts) {
  for (const auto& [burst, sum] : {std::pair{3, 0.1}, {4, 4.2}}) {
    const auto buffer = VadCircularBuffer::Create(8);
    for (const double value : {0.1, 0.1}) buffer->Insert(value);
    for (int i = 0; i < burst; ++i) buffer->Insert(1);
    buffer->Insert(0.1);
    buffer->RemoveTransient(3, 0.2);
    EXPECT_NEAR(buffer->Mean() * buffer->BufferLevel(), sum, 1e-9);
  }
}

TEST(PoleZeroFilterTest, NormalisesAndGoesOnAcrossCalls) {
  const float numerator[] = {2}, denominator[] = {2, 1}, zero[] = {0};
  EXPECT_EQ(PoleZeroFilter::Create(numerator, 0, zero, 0), nullptr);
  const auto filter = PoleZeroFilter::Create(numerator, 0, denominator, 1);
  const int16_t in[] = {8, 0, 0, 0};
  float out[4];
  filter->Filter(in, 1, out);
  filter->Filter(in + 1, 3, out + 1);
  EXPECT_THAT(out, ElementsAre(8, -4, 2, -1));
}

}  // namespace
}  // namespace VoctaRTC
