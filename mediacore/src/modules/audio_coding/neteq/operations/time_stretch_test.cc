/*
 * Runs synthetic vowels and noise through Accelerate and PreemptiveExpand and checks both the
 * return codes and the samples they append. Voiced input must change by whole pitch periods and
 * still match the unbroken vowel, loud noise must pass unchanged, and quiet noise may be cut
 * anywhere. The calls append to their output, so its size and first samples are checked only on a
 * new or cleared vector.
 */
#include "modules/audio_coding/neteq/operations/time_stretch.h"

#include <gmock/gmock.h>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/operations/accelerate.h"
#include "modules/audio_coding/neteq/operations/background_noise.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"
#include "modules/audio_coding/neteq/operations/preemptive_expand.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using Samples = std::vector<int16_t>;
constexpr int kRates[] = {8000, 16000, 32000, 48000};

class TimeStretchTest : public testing::Test {
 protected:
  TimeStretchTest() { VrtcSpl_Init(); }
  BackgroundNoise noise_{1, BackgroundNoise::kOn};
};

Samples Interleave(const Samples& left, const Samples& right) {
  Samples both;
  for (size_t i = 0; i < left.size(); ++i) both.insert(both.end(), {left[i], right[i]});
  return both;
}

// Removes or adds whole periods, so that what follows fits what came before.
TEST_F(TimeStretchTest, ChangesTheLengthByOnePeriod) {
  for (const int rate : kRates) {
    for (const double pitch : {100.0, 160.0, 250.0}) {
      const size_t length = rate * 3 / 100;
      // The vowel goes on for 20 ms after the 30 ms of input, so that the lengthened output still
      // has something to be compared with.
      const Samples voice = sounds::Vowel(length + rate / 50, pitch, rate);
      const Samples input(voice.begin(), voice.begin() + length);
      Accelerate accelerate(rate, 2, noise_);
      PreemptiveExpand expand(rate, 2, noise_, DspHelper::OverlapLength(rate));
      AudioMultiVector shorter(2);
      AudioMultiVector longer(2);
      const TimeStretch::Result removed = accelerate.Process(Interleave(input, input), &shorter);
      const TimeStretch::Result added = expand.Process(Interleave(input, input), 0, &longer);
      for (const TimeStretch::Result& result : {removed, added}) {
        EXPECT_EQ(result.code, TimeStretch::kSuccess) << rate << ' ' << pitch;
        // At 8 kHz and a pitch of 250 Hz, 64 samples are 64 * 250 / 8000 = 2 periods, which is as
        // good as one. The lower bound of 1 keeps an unchanged length from passing as zero
        // periods.
        const double periods = static_cast<double>(result.length_change) * pitch / rate;
        EXPECT_NEAR(periods, std::max(1.0, std::round(periods)), 0.03) << rate << ' ' << pitch;
      }
      ASSERT_EQ(shorter.Size(), length - removed.length_change);
      ASSERT_EQ(longer.Size(), length + added.length_change);
      for (AudioMultiVector* output : {&shorter, &longer}) {
        // A change by anything but whole periods would shift the rest against the vowel and leave
        // a large difference. The subtraction ends with the shorter range.
        Samples error((*output)[1].Samples().begin(), (*output)[1].Samples().end());
        std::ranges::transform(error, voice, error.begin(), std::minus());
        EXPECT_LT(sounds::Level(error), 0.15 * sounds::Level(voice)) << rate << ' ' << pitch;
      }
    }
  }
}

TEST_F(TimeStretchTest, LeavesSpeechWithoutPitchAlone) {
  const Samples rough = sounds::WhiteNoise(480, 8000);
  Accelerate accelerate(16000, 1, noise_);
  AudioMultiVector output(1);
  EXPECT_EQ(accelerate.Process(rough, &output).code, TimeStretch::kNoStretch);
  EXPECT_THAT(output[0].Samples(), testing::ElementsAreArray(rough));

  // What is quiet can lose anything.
  output.Clear();
  const TimeStretch::Result quiet = accelerate.Process(sounds::WhiteNoise(480, 100), &output);
  EXPECT_EQ(quiet.code, TimeStretch::kSuccessLowEnergy);
  EXPECT_EQ(output.Size(), 480 - quiet.length_change);
}

TEST_F(TimeStretchTest, NeedsEnoughSound) {
  const Samples voice = sounds::Vowel(239, 100, 8000);
  AudioMultiVector output(1);
  Accelerate accelerate(8000, 1, noise_);
  // 30 ms are 240 samples here, and 239 are just enough. Even with kError the input is appended.
  EXPECT_EQ(accelerate.Process(std::span(voice).first(238), &output).code, TimeStretch::kError);
  EXPECT_EQ(output.Size(), 238U);
  EXPECT_EQ(accelerate.Process(voice, &output).code, TimeStretch::kSuccess);

  PreemptiveExpand expand(8000, 1, noise_, 5);
  // With 234 of 239 samples played, 5 are new, no more than the overlap of 5. Voiced sound can
  // still be stretched when 120 samples, or 15 ms, were played, but not when 130 were.
  EXPECT_EQ(expand.Process(voice, 234, &output).code, TimeStretch::kError);
  EXPECT_EQ(expand.Process(voice, 130, &output).code, TimeStretch::kNoStretch);  // the period was played
  EXPECT_EQ(expand.Process(voice, 120, &output).code, TimeStretch::kSuccess);

  const Samples quiet = sounds::WhiteNoise(239, 50);
  output.Clear();
  // Only 9 samples are new, so at most 9 can be repeated, and the 230 before them must come out as
  // they were.
  const TimeStretch::Result result = expand.Process(quiet, 230, &output);
  EXPECT_EQ(result.code, TimeStretch::kSuccessLowEnergy);
  EXPECT_LE(result.length_change, 9U);
  EXPECT_THAT(output[0].Samples().first(230), testing::ElementsAreArray(std::span(quiet).first(230)));
}

TEST_F(TimeStretchTest, TheThresholdHasLimits) {
  Accelerate accelerate(8000, 1, noise_);
  EXPECT_EQ(accelerate.SetCorrelationThreshold(14747), -1);
  EXPECT_EQ(accelerate.SetCorrelationThreshold(-1), -1);
  EXPECT_EQ(accelerate.SetCorrelationThreshold(0), 0);
}

}  // namespace
}  // namespace VoctaRTC
