#include "modules/audio_device/mac/audio_mixer_manager_mac.h"

#include <gtest/gtest.h>

#include "platform/simulated_audio.h"

namespace VoctaRTC {
namespace {

constexpr UInt32 kInput = kAudioDevicePropertyScopeInput;
constexpr UInt32 kOutput = kAudioDevicePropertyScopeOutput;
constexpr UInt32 kVolume = kAudioDevicePropertyVolumeScalar;
constexpr UInt32 kMute = kAudioDevicePropertyMute;

class AudioMixerManagerMacTest : public testing::Test {
 protected:
  ~AudioMixerManagerMacTest() override { simulated_audio::unplug(device_); }

  // Replaces the master control.
  template <typename T>
  void GiveChannelsControls(UInt32 selector, UInt32 scope, T left, T right) {
    simulated_audio::remove(device_, {selector, scope, 0});
    simulated_audio::change(device_, {selector, scope, 1}, left);
    simulated_audio::change(device_, {selector, scope, 2}, right);
  }
  Float32 ScalarOf(UInt32 scope, UInt32 element) {
    const AudioObjectPropertyAddress address = {kVolume, scope, element};
    Float32 value = -1;
    UInt32 size = sizeof value;
    AudioObjectGetPropertyData(device_, &address, 0, nullptr, &size, &value);
    return value;
  }

  const AudioDeviceID device_ = simulated_audio::plugIn({.inputChannels = 2, .outputChannels = 2});
  AudioMixerManagerMac mixer_{1};
  uint32_t volume_ = 0;
  bool answer_ = false;
};

TEST_F(AudioMixerManagerMacTest, PrefersTheMasterControl) {
  EXPECT_EQ(mixer_.SpeakerVolume(volume_), -1);
  ASSERT_EQ(mixer_.OpenSpeaker(device_), 0);
  ASSERT_EQ(mixer_.OpenMicrophone(device_), 0);
  simulated_audio::change(device_, {kVolume, kOutput, 0}, Float32{0.5});
  EXPECT_EQ(mixer_.SpeakerVolume(volume_), 0);
  EXPECT_EQ(volume_, 128u);

  EXPECT_EQ(mixer_.SetMicrophoneVolume(256), -1);
  EXPECT_EQ(ScalarOf(kInput, 0), 1);
  EXPECT_EQ(mixer_.SetMicrophoneVolume(51), 0);
  EXPECT_FLOAT_EQ(ScalarOf(kInput, 0), 0.2f);
}

TEST_F(AudioMixerManagerMacTest, TakesTheChannelsWhereThereIsNoMaster) {
  ASSERT_EQ(mixer_.OpenSpeaker(device_), 0);
  GiveChannelsControls(kVolume, kOutput, Float32{0.2}, Float32{0.4});
  EXPECT_EQ(mixer_.SpeakerVolume(volume_), 0);
  EXPECT_EQ(volume_, 77u);
  EXPECT_EQ(mixer_.SetSpeakerVolume(255), 0);
  EXPECT_EQ(ScalarOf(kOutput, 1) + ScalarOf(kOutput, 2), 2);
  EXPECT_EQ(mixer_.SpeakerVolumeIsAvailable(answer_), 0);
  EXPECT_TRUE(answer_);
  simulated_audio::remove(device_, {kVolume, kOutput, 2});
  EXPECT_EQ(mixer_.SpeakerVolumeIsAvailable(answer_), -1);
  EXPECT_FALSE(answer_);

  GiveChannelsControls(kMute, kOutput, UInt32{1}, UInt32{0});
  EXPECT_EQ(mixer_.SpeakerMute(answer_), 0);
  EXPECT_FALSE(answer_);
  EXPECT_EQ(mixer_.SetSpeakerMute(true), 0);
  EXPECT_EQ(mixer_.SpeakerMute(answer_), 0);
  EXPECT_TRUE(answer_);
}

TEST_F(AudioMixerManagerMacTest, RefusesADeviceThatAnotherProcessHolds) {
  simulated_audio::change(device_, {kAudioDevicePropertyHogMode, kInput, 0}, pid_t{1});
  EXPECT_EQ(mixer_.OpenMicrophone(device_), -1);
  EXPECT_TRUE(mixer_.MicrophoneIsInitialized());
}

}  // namespace
}  // namespace VoctaRTC
