#include "voice_engine/mixer/audio_conference_mixer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "testing/sounds/sounds.h"
#include "voice_engine/mixer/test_frames.h"

namespace VoctaRTC {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;

// Users 1, 2, 3... say tones of 400, 800, 1200... Hz.
class ConferenceMixerTest : public testing::Test {
 protected:
  static double ToneOf(uint32_t uid) { return 400.0 * uid; }

  AudioFrame Mix(const std::vector<double>& amplitudes, int sample_rate_hz = 16000) {
    for (uint32_t uid = 1; uid <= amplitudes.size(); ++uid) {
      mixer->UpdateParticipantList(uid, ToneFrame(ToneOf(uid), amplitudes[uid - 1], sample_rate_hz), 1);
    }
    return Mixed();
  }

  AudioFrame Mixed() {
    EXPECT_EQ(mixer->Process(), 0);
    AudioFrame frame;
    mixer->ReturnCurrentMixedFrame(frame);
    return frame;
  }

  static std::vector<double> Loudness(const AudioFrame& frame, uint32_t users) {
    std::vector<double> loudness;
    for (uint32_t uid = 1; uid <= users; ++uid) loudness.push_back(Amplitude(frame, ToneOf(uid)));
    return loudness;
  }

  std::unique_ptr<AudioConferenceMixer> mixer = AudioConferenceMixer::Create(1);
};

TEST_F(ConferenceMixerTest, TheThreeLoudestAreHeard) {
  const std::vector<double> amplitudes = {1000, 4000, 2000, 5000, 500};
  Mix(amplitudes);
  EXPECT_THAT(Loudness(Mix(amplitudes), 5),
              ElementsAre(DoubleNear(0, 20), DoubleNear(4000, 20), DoubleNear(2000, 20), DoubleNear(5000, 20),
                          DoubleNear(0, 20)));
}

// At full scale and 48 kHz the energy of a block doesn't fit into 32 bits.
TEST_F(ConferenceMixerTest, FullScaleIsLouderThanAWhisper) {
  const std::vector<double> amplitudes = {2000, 3000, 2500, 32767};
  Mix(amplitudes, 48000);
  EXPECT_GT(Loudness(Mix(amplitudes, 48000), 4)[3], 25000);
}

TEST_F(ConferenceMixerTest, WhoGrowsLouderFadesInAndTheWeakestFadesOut) {
  Mix({3000, 4000, 5000, 100});
  Mix({3000, 4000, 5000, 100});
  const AudioFrame change = Mix({3000, 4000, 5000, 9000});
  const std::span first(change.data_, 80);
  const std::span second(change.data_ + 80, 80);
  EXPECT_NEAR(Amplitude(second, ToneOf(1), 16000), 0, 1000);
  EXPECT_GT(Amplitude(first, ToneOf(1), 16000), 1000);
  EXPECT_NEAR(change.data_[0], 0, 5);  // no click
  EXPECT_THAT(
      Loudness(Mix({3000, 4000, 5000, 9000}), 4),
      ElementsAre(DoubleNear(0, 20), DoubleNear(4000, 80), DoubleNear(5000, 80), DoubleNear(9000, 80)));
}

TEST_F(ConferenceMixerTest, TheLimiterNeverAmplifies) {
  const std::vector<int16_t> voice = sounds::Vowel(160, 200, 16000, 1000);
  AudioFrame said = ToneFrame(0, 0);
  std::ranges::copy(voice, said.data_);
  const auto level_after = [&](int seconds) {
    AudioFrame heard;
    for (int i = 0; i < 100 * seconds; ++i) {
      for (const uint32_t uid : {1, 2}) mixer->UpdateParticipantList(uid, said, 1);
      heard = Mixed();
    }
    return sounds::Level(Samples(heard));
  };
  const double at_first = level_after(1);
  EXPECT_NEAR(level_after(19) / at_first, 1, 0.11);
}

TEST_F(ConferenceMixerTest, TwoLoudUsersStayClear) {
  for (const int rate : {16000, 32000, 48000}) {
    AudioFrame heard;
    for (int i = 0; i < 100; ++i) heard = Mix({28000, 28000}, rate);
    EXPECT_GT(Loudness(heard, 2)[0], 14000) << rate;
    EXPECT_LT(Amplitude(heard, 3 * ToneOf(2)), 300) << rate;  // clipped, they have such overtones
  }
}

TEST_F(ConferenceMixerTest, ASingleUserPassesUnchanged) {
  const AudioFrame said = ToneFrame(700, 32000);
  for (const bool begins : {true, false}) {
    mixer->UpdateParticipantList(7, said, 3);
    const AudioFrame heard = Mixed();
    EXPECT_TRUE(
        std::equal(heard.data_ + (begins ? 80 : 0), heard.data_ + 160, said.data_ + (begins ? 80 : 0)));
  }
}

TEST_F(ConferenceMixerTest, ANoisyUserIsTurnedDown) {
  AudioFrame heard;
  for (int i = 0; i < 2; ++i) {
    mixer->UpdateParticipantList(1, ToneFrame(ToneOf(1), 4000), 4);
    mixer->UpdateParticipantList(2, ToneFrame(ToneOf(2), 4000), 8);
    heard = Mixed();
  }
  // Scale 8.8: 1 - 8 / 8.8 against 1 - 4 / 8.8.
  EXPECT_THAT(Loudness(heard, 2), ElementsAre(DoubleNear(4000, 20), DoubleNear(667, 20)));
}

TEST_F(ConferenceMixerTest, StereoAndMonoMeetInStereo) {
  AudioFrame stereo = ToneFrame(ToneOf(1), 4000);
  stereo.num_channels_ = 2;
  for (int i = 159; i >= 0; --i) stereo.data_[2 * i] = stereo.data_[2 * i + 1] = stereo.data_[i];
  AudioFrame heard;
  for (int i = 0; i < 2; ++i) {
    mixer->UpdateParticipantList(1, stereo, 1);
    mixer->UpdateParticipantList(2, ToneFrame(ToneOf(2), 3000), 1);
    heard = Mixed();
  }
  EXPECT_EQ(heard.num_channels_, 2);
  EXPECT_THAT(Loudness(heard, 2), ElementsAre(DoubleNear(4000, 20), DoubleNear(3000, 20)));
}

TEST_F(ConferenceMixerTest, AnUnknownRateKeepsTheLastMix) {
  const AudioFrame before = Mix({3000});
  mixer->UpdateParticipantList(1, ToneFrame(500, 3000, 44100), 1);
  EXPECT_EQ(mixer->Process(), -1);
  AudioFrame after;
  mixer->ReturnCurrentMixedFrame(after);
  EXPECT_TRUE(std::equal(before.data_, before.data_ + 160, after.data_));
}

TEST_F(ConferenceMixerTest, WithoutNewFramesThereIsSilence) {
  Mix({3000, 3000}, 32000);
  const AudioFrame silence = Mixed();
  EXPECT_EQ(silence.samples_per_channel_, 320);
  EXPECT_EQ(silence.sample_rate_hz_, 32000);
  EXPECT_EQ(Loudness(silence, 2), std::vector<double>({0, 0}));
}

TEST_F(ConferenceMixerTest, AnonymousUsersAreMixedBesideTheThree) {
  EXPECT_EQ(mixer->SetAnonymousMixabilityStatus(1, true), -1);
  EXPECT_EQ(mixer->SetMixabilityStatus(1, true), 0);
  EXPECT_EQ(mixer->SetMixabilityStatus(1, true), -1);
  EXPECT_EQ(mixer->SetAnonymousMixabilityStatus(1, true), 0);
  Mix({500, 4000, 4000, 4000});
  EXPECT_THAT(
      Loudness(Mix({500, 4000, 4000, 4000}), 4),
      ElementsAre(DoubleNear(500, 20), DoubleNear(4000, 20), DoubleNear(4000, 20), DoubleNear(4000, 20)));
}

TEST_F(ConferenceMixerTest, ReportsTheVolumesOfThoseWhoSpeak) {
  mixer->SetVolumeReportOnOff(true);
  const auto mix = [&](int times) {
    for (int i = 0; i < times; ++i) {
      AudioFrame silent = ToneFrame(500, 0);
      silent.vad_activity_ = AudioFrame::kVadPassive;
      mixer->UpdateParticipantList(1, ToneFrame(700, 32767), 1);
      mixer->UpdateParticipantList(2, silent, 1);
      Mixed();
    }
    return mixer->ReportActiveUserVolume();
  };
  std::vector<int> volumes;
  for (const int times : {10, 1, 1, 1, 100}) volumes.push_back(mix(times).speakers.at(0).volume);
  EXPECT_THAT(volumes, ElementsAre(0, 75, 128, 165, 249));
  EXPECT_EQ(mix(1).speakers.size(), 1u);
  EXPECT_EQ(mix(1).total_volume, 252);
}

}  // namespace
}  // namespace VoctaRTC
