#include "voice_engine/che_audio_processing.h"

#include <gtest/gtest.h>

#include "modules/audio_processing/absent_audio_processing.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

template <class Stage>
struct Switchable : Stage {
  int Enable(bool enable) override { return enabled = enable, 0; }
  bool is_enabled() const override { return enabled; }
  bool enabled = false;
};

struct Noise : Switchable<NoiseSuppression> {
  int set_level(Level level) override { return current = level, 0; }
  Level level() const override { return current; }
  Level current = kLow;
};

struct Gain : Switchable<GainControl> {
  int set_mode(AgcModes mode) override { return current = mode, 0; }
  AgcModes mode() const override { return current; }
  int set_target_level_dbfs(int level) override { return level <= 31 ? target = level, 0 : -6; }
  int target_level_dbfs() const override { return target; }
  int set_compression_gain_db(int gain) override { return compression = gain, 0; }
  int compression_gain_db() const override { return compression; }
  AgcModes current = kAgcUnchanged;
  int target = 0;
  int compression = 0;
};

struct Echo : Switchable<EchoCancellation> {
  int set_suppression_level(SuppressionLevel level) override { return suppression = level, 0; }
  SuppressionLevel suppression = kLowSuppression;
};

class StatefulProcessing final : public AbsentAudioProcessing {
 public:
  NoiseSuppression& noise_suppression() override { return upper_noise; }
  NoiseSuppression& noise_suppression2() override { return noise; }
  GainControl& gain_control() override { return gain; }
  EchoCancellation& echo_cancellation() override { return echo; }
  EchoControlMobile& echo_control_mobile() override { return mobile_echo; }

  Noise upper_noise;
  Noise noise;
  Gain gain;
  Echo echo;
  Switchable<EchoControlMobile> mobile_echo;
};

class ChEAudioProcessingTest : public testing::Test {
 protected:
  ChEAudioProcessingTest() { engine_->base.Init(); }

  StatefulProcessing* const stages_ = new StatefulProcessing;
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
    EXPECT_EQ(stages_->noise.current, c.level) << c.mode;
    EXPECT_EQ(stages_->upper_noise.current, NoiseSuppression::kHigh);
    bool enabled = false;
    NsModes mode = kNsUnchanged;
    EXPECT_EQ(settings_.GetNearendNsStatus(enabled, mode), 0);
    EXPECT_TRUE(enabled);
    EXPECT_EQ(mode, c.read);
  }
  EXPECT_FALSE(stages_->upper_noise.enabled);
  EXPECT_EQ(settings_.SetNearendNsStatus(false, kNsDefault, 2), 0);
  EXPECT_TRUE(stages_->upper_noise.enabled);
  EXPECT_FALSE(stages_->noise.enabled);
}

TEST_F(ChEAudioProcessingTest, OneEchoControlAtATime) {
  bool enabled = false;
  EcModes mode = kEcUnchanged;
  EXPECT_EQ(settings_.SetEcStatus(true, kEcConference), 0);
  EXPECT_TRUE(stages_->echo.enabled);
  EXPECT_EQ(stages_->echo.suppression, EchoCancellation::kHighSuppression);

  EXPECT_EQ(settings_.SetEcStatus(true, kEcAecm), 0);
  EXPECT_FALSE(stages_->echo.enabled);
  EXPECT_TRUE(stages_->mobile_echo.enabled);
  EXPECT_EQ(settings_.SetEcStatus(true, kEcUnchanged), 0);
  EXPECT_EQ(settings_.GetEcStatus(enabled, mode), 0);
  EXPECT_TRUE(enabled);
  EXPECT_EQ(mode, kEcAecm);

  EXPECT_EQ(settings_.SetEcStatus(true, kEcAec), 0);
  EXPECT_FALSE(stages_->mobile_echo.enabled);
  EXPECT_EQ(stages_->echo.suppression, EchoCancellation::kModerateSuppression);
  EXPECT_EQ(settings_.SetEcStatus(true, static_cast<EcModes>(5)), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidArgument);
}

TEST_F(ChEAudioProcessingTest, GainControlAlsoSteersTheDevice) {
  engine_.device().agc = false;
  EXPECT_EQ(settings_.SetNearendAgcStatus(true, kAgcFixedDigital), 0);
  EXPECT_FALSE(engine_.device().agc);
  EXPECT_EQ(stages_->gain.compression, 6);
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
