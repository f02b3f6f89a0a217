#include "voice_engine/interfaces/che_audio_processing.h"

#include <gtest/gtest.h>

#include "modules/audio_processing/audio_processing.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

class ChEAudioProcessingTest : public testing::Test {
 protected:
  ChEAudioProcessingTest() { engine_->base.Init(); }

  AudioProcessing* const stages_ = AudioProcessing::Create(0).release();
  TestEngine engine_{std::unique_ptr<AudioProcessing>(stages_)};
  ChEAudioProcessing& settings_ = engine_->audio_processing;
};

TEST_F(ChEAudioProcessingTest, NoiseModesAreLevels) {
  struct Case {
    NsModes mode;
    NoiseSuppression::Level level;
    NsModes read;
  };
  for (const Case& c : {Case{kNsDefault, NoiseSuppression::kModerate, kNsModerateSuppression},
                        {kNsConference, NoiseSuppression::kHigh, kNsHighSuppression},
                        {kNsLowSuppression, NoiseSuppression::kLow, kNsLowSuppression},
                        {kNsVeryHighSuppression, NoiseSuppression::kVeryHigh, kNsVeryHighSuppression},
                        {kNsUnchanged, NoiseSuppression::kVeryHigh, kNsVeryHighSuppression}}) {
    EXPECT_EQ(settings_.SetNearendNsStatus(true, c.mode, 0), 0);
    EXPECT_EQ(stages_->noise_suppression2().level(), c.level) << c.mode;
    EXPECT_EQ(stages_->noise_suppression().level(), NoiseSuppression::kHigh);
    bool enabled = false;
    NsModes mode = kNsUnchanged;
    EXPECT_EQ(settings_.GetNearendNsStatus(enabled, mode), 0);
    EXPECT_TRUE(enabled);
    EXPECT_EQ(mode, c.read);
  }
  EXPECT_FALSE(stages_->noise_suppression().is_enabled());
  EXPECT_EQ(settings_.SetNearendNsStatus(false, kNsDefault, 2), 0);
  EXPECT_TRUE(stages_->noise_suppression().is_enabled());
  EXPECT_FALSE(stages_->noise_suppression2().is_enabled());
}

TEST_F(ChEAudioProcessingTest, OneEchoControlAtATime) {
  bool enabled = false;
  EcModes mode = kEcUnchanged;
  EXPECT_EQ(settings_.SetEcStatus(true, kEcConference), 0);
  EXPECT_TRUE(stages_->echo_cancellation().is_enabled());
  EXPECT_EQ(stages_->echo_cancellation().suppression_level(), EchoCancellation::kHighSuppression);

  EXPECT_EQ(settings_.SetEcStatus(true, kEcAecm), 0);
  EXPECT_FALSE(stages_->echo_cancellation().is_enabled());
  EXPECT_TRUE(stages_->echo_control_mobile().is_enabled());
  EXPECT_EQ(settings_.SetEcStatus(true, kEcUnchanged), 0);
  EXPECT_EQ(settings_.GetEcStatus(enabled, mode), 0);
  EXPECT_TRUE(enabled);
  EXPECT_EQ(mode, kEcAecm);

  EXPECT_EQ(settings_.SetEcStatus(true, kEcAec), 0);
  EXPECT_FALSE(stages_->echo_control_mobile().is_enabled());
  EXPECT_EQ(stages_->echo_cancellation().suppression_level(), EchoCancellation::kModerateSuppression);
  EXPECT_EQ(settings_.SetEcStatus(true, static_cast<EcModes>(5)), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidArgument);
}

TEST_F(ChEAudioProcessingTest, GainControlAlsoSteersTheDevice) {
  engine_.device().agc = false;
  EXPECT_EQ(settings_.SetNearendAgcStatus(true, kAgcFixedDigital), 0);
  EXPECT_FALSE(engine_.device().agc);
  EXPECT_EQ(stages_->gain_control().compression_gain_db(), 6);
  EXPECT_EQ(settings_.SetNearendAgcStatus(true, kAgcAdaptiveAnalog), 0);
  EXPECT_TRUE(engine_.device().agc);

  EXPECT_EQ(settings_.SetNearendAgcConfig({.targetLeveldBOv = 3, .digitalCompressionGaindB = 9}), 0);
  EXPECT_EQ(settings_.SetNearendAgcConfig({.targetLeveldBOv = 32}), -1);
  EXPECT_EQ(engine_.LastError(), kProcessingError);
  AgcConfig config;
  EXPECT_EQ(settings_.GetNearendAgcConfig(config), 0);
  EXPECT_EQ(config.targetLeveldBOv, 3);
  EXPECT_EQ(config.digitalCompressionGaindB, 9);
}

TEST_F(ChEAudioProcessingTest, NoMetricsWithoutEchoCancellation) {
  int erl, erle, rerl, a_nlp;
  EXPECT_EQ(settings_.GetEchoMetrics(erl, erle, rerl, a_nlp), -1);
  EXPECT_EQ(engine_.LastError(), kProcessingError);
}

}  // namespace
}  // namespace VoctaRTC
