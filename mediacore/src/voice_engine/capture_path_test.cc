#include "voice_engine/capture_path.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "common_audio/audio_file/audio_file_writer_wave.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "modules/audio_processing/audio_processing_impl.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

using testing::_;

TEST(MicrophoneGainTest, ConvertsBetweenTheScales) {
  struct Case {
    uint32_t device_level;
    uint32_t device_maximum;
    int level;
    int new_level;
    uint32_t new_device_level;
  };
  for (const Case& c : {Case{100, 200, 128, 255, 200},
                        {100, 200, 128, 128, 0},
                        {300, 200, 255, 100, 118},  // above its own maximum
                        {100, 0, 0, 0, 0}}) {
    MicrophoneGain gain;
    EXPECT_EQ(gain.FromDevice(c.device_level, c.device_maximum, true), c.level) << c.device_level;
    EXPECT_EQ(gain.ToDevice(c.new_level), c.new_device_level);
  }
}

TEST(MicrophoneGainTest, ForgivesTheDeviceItsRounding) {
  MicrophoneGain gain;
  gain.FromDevice(1, 10, true);
  gain.ToDevice(30);
  EXPECT_EQ(gain.FromDevice(1, 10, true), 30);  // 26 by the device's scale
  EXPECT_EQ(gain.FromDevice(2, 10, true), 51);
}

TEST(MicrophoneGainTest, LeavesTheDeviceAloneUnlessItSteers) {
  MicrophoneGain gain;
  EXPECT_EQ(gain.FromDevice(100, 0, false), 0);
  EXPECT_EQ(gain.ToDevice(240), 0u);
}

// Wants the microphone at another level and hears it howl.
class WatchfulProcessing final : public AudioProcessingImpl {
 public:
  WatchfulProcessing() : AudioProcessingImpl(0) { Initialize(); }

  struct Gain : GainControlImpl {
    using GainControlImpl::GainControlImpl;
    AgcModes mode() const override { return kAgcAdaptiveAnalog; }
    int stream_analog_level() override {
      return wanted >= 0 ? wanted : GainControlImpl::stream_analog_level();
    }
    int wanted = -1;
  };
  struct Howling : ExceptionDetectionImpl {
    using ExceptionDetectionImpl::ExceptionDetectionImpl;
    int howling_state() override { return state; }
    int state = 0;
  };

  GainControl& gain_control() override { return gain; }
  ExceptionDetection& exception_detection() override { return howling; }
  void ForgetMicrophone() override { ++microphones; }

  Gain gain{*this};
  Howling howling{*this};
  int microphones = 0;
};

class Observer : public AudioEngineObserver {
 public:
  void OnEvent(int) override {}
  void OnError(int code) override { errors.push_back(code); }
  void OnWarning(int code) override { warnings.push_back(code); }
  void OnDeviceStateChange(const char*, int, int) override {}
  void OnCallInterrupted(bool) override {}
  void OnStatus(int, int) override {}
  void OnSourceChange(RoutingMode) override {}

  std::vector<int> errors;
  std::vector<int> warnings;
};

// Sends at 48 kHz, and shows what the codec got.
class CapturePathTest : public testing::Test, public ACMAudioFileCallback {
 protected:
  CapturePathTest() {
    engine_->base.RegisterAudioEngineObserver(observer_);
    engine_->base.Init();
    ChooseCodec("OPUSFB");
    engine_->shared.coding->RegisterAudioFileCallback(this);
  }
  ~CapturePathTest() override { ExternalAudioFrameObserver.Set(nullptr); }

  void RecordedAudio(uint32_t, int32_t, const int16_t* samples, int32_t size) override {
    sent_.assign(samples, samples + size / sizeof(int16_t));
  }

  void ChooseCodec(const std::string& name) {
    CodecInst codec;
    for (int i = 0; AudioCodingModule::Codec(i, &codec) == 0 && codec.name != name; ++i) {
    }
    EXPECT_EQ(engine_->codec.SetSendCodec(codec), 0);
  }

  const TestDevice::Block& Capture(const TestDevice::Block& block) {
    sent_.clear();
    engine_.device().Capture(block);
    return sent_;
  }

  Observer observer_;
  WatchfulProcessing* const processing_ = new WatchfulProcessing;
  TestEngine engine_{std::unique_ptr<AudioProcessing>(processing_)};
  TestDevice::Block sent_;
};

TEST_F(CapturePathTest, SteersTheMicrophone) {
  Capture(Tone(440, 0));
  EXPECT_EQ(engine_.device().WantedMicrophoneVolume(), 0u);
  processing_->gain.wanted = 255;
  Capture(Tone(440, 1));
  EXPECT_EQ(engine_.device().WantedMicrophoneVolume(), 100u);

  // A block that can't be converted, for want of a codec, leaves it alone.
  ASSERT_EQ(engine_->shared.coding->InitializeSender(), 0);
  EXPECT_TRUE(Capture(Tone(440, 2)).empty());
  EXPECT_EQ(engine_.device().WantedMicrophoneVolume(), 0u);
}

TEST_F(CapturePathTest, AnotherMicrophoneBeginsWithAFreshLevelControl) {
  const auto expect = [&](int microphones, int level) {
    processing_->gain.wanted = -1;
    Capture(Tone(440, 0));
    EXPECT_EQ(processing_->microphones, microphones);
    EXPECT_EQ(processing_->gain.stream_analog_level(), level);
    processing_->gain.wanted = 20;
    Capture(Tone(440, 1));  // the microphone stays at 50 of 100
  };
  engine_->base.StartSend();
  expect(1, 128);
  engine_->base.StopSend();
  engine_->base.StartSend();
  expect(1, 20);
  engine_->hardware.SetRecordingDevice(3, kStereoBoth, false);
  expect(2, 128);
  engine_->base.StopSend();
  engine_->hardware.SetRecordingDevice(4, kStereoBoth, false);
  engine_->base.StartSend();
  expect(3, 128);
}

TEST_F(CapturePathTest, WarnsOnceWhenHowlingBegins) {
  for (const int state : {0, 1024, 1025, 3000, 1024, 2048}) {
    processing_->howling.state = state;
    Capture(Tone(440, 0));
  }
  EXPECT_EQ(observer_.warnings, (std::vector{1051, 1051}));
}

TEST_F(CapturePathTest, ReportsAMicrophoneWithoutSound) {
  TickTime::UseFakeClock(TickTime::Milliseconds());
  for (int i = 0; i <= 1800; ++i) {
    EXPECT_EQ(observer_.errors, std::vector<int>()) << i;
    TickTime::AdvanceFakeClock(10);
    Capture(i < 700 ? Tone(440, i) : TestDevice::Block(TestDevice::kBlock));
  }
  TickTime::UseRealClock();
  EXPECT_EQ(observer_.errors, std::vector{1019});
}

TEST_F(CapturePathTest, AFileReplacesTheMicrophone) {
  const TestFile file("input.wav");
  EXPECT_EQ(engine_->base.StartFileAsInput("/no/such/file.wav"), 1);
  AudioFileWriterWave writer;
  ASSERT_TRUE(writer.AudioFileOpen(file.path(), TestDevice::kSampleRateHz, 1));
  std::vector<TestDevice::Block> blocks;
  for (int i = 0; i < 3; ++i) {
    blocks.push_back(Tone(100, i));
    writer.AudioFileWrite(blocks.back().data());
  }
  writer.AudioFileClose();

  ASSERT_EQ(engine_->base.StartFileAsInput(file.path()), 0);
  const TestDevice::Block silence(TestDevice::kBlock);
  EXPECT_EQ(Capture(silence), blocks[0]);
  EXPECT_EQ(Capture(silence), blocks[1]);
  engine_->base.ReStartFileAsInput();
  for (const TestDevice::Block& block : blocks) EXPECT_EQ(Capture(silence), block);
  EXPECT_EQ(Capture(silence), blocks[0]);
  EXPECT_EQ(engine_->base.StartFileAsInput(""), 0);  // as an application says it
  EXPECT_EQ(Capture(silence), silence);
}

class MockApplication : public vocta::media::IAudioFrameObserver {
 public:
  MOCK_METHOD(bool, onCapturedAudioFrame, (AudioFrame&), (override));
  MOCK_METHOD(bool, onPlayedAudioFrame, (AudioFrame&), (override));
  MOCK_METHOD(void, onRemoteUserAudioFrame, (uint32_t, AudioFrame&), (override));
};

TEST_F(CapturePathTest, TheApplicationHearsAndChangesTheSound) {
  MockApplication application;
  ExternalAudioFrameObserver.Set(&application);
  const auto negate = [](vocta::media::IAudioFrameObserver::AudioFrame& frame) {
    EXPECT_EQ(frame.samples, 960);
    EXPECT_EQ(frame.channels, 1);
    EXPECT_EQ(frame.samplesPerSec, 48000);
    for (int i = 0; i < frame.samples; ++i) frame.buffer[i] = static_cast<int16_t>(-frame.buffer[i]);
    return true;
  };
  const auto negated = [](TestDevice::Block block) {
    for (int16_t& sample : block) sample = static_cast<int16_t>(-sample);
    return block;
  };
  const TestDevice::Block silence(TestDevice::kBlock);

  // The application only listens, 20 ms at a time.
  ASSERT_EQ(engine_->base.SetCaptureRawDataFormat(48000, 1, kRawAudioRead), 0);
  ASSERT_EQ(engine_->base.SetCaptureRawDataInterval(960), 0);
  EXPECT_CALL(application, onCapturedAudioFrame(_)).WillOnce(negate);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Capture(Tone(440, i)), Tone(440, i));

  // The application changes the sound, which comes one of its blocks later.
  ASSERT_EQ(engine_->base.SetCaptureRawDataFormat(48000, 1, kRawAudioReadWrite), 0);
  EXPECT_CALL(application, onCapturedAudioFrame(_)).Times(2).WillRepeatedly(negate);
  EXPECT_EQ(Capture(Tone(440, 0)), silence);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Capture(Tone(440, i + 1)), negated(Tone(440, i)));

  // A block shorter than 10 ms can't be served.
  ASSERT_EQ(engine_->base.SetCaptureRawDataInterval(100), 0);
  EXPECT_TRUE(Capture(silence).empty());
}

TEST_F(CapturePathTest, TheApplicationsStereoReachesAStereoCodec) {
  testing::NiceMock<MockApplication> application;
  ExternalAudioFrameObserver.Set(&application);
  ON_CALL(application, onCapturedAudioFrame(_)).WillByDefault([](auto& frame) {
    for (int i = 0; i < 2 * frame.samples; ++i) frame.buffer[i] = i % 2 == 0 ? 1000 : 2000;
    return true;
  });
  ASSERT_EQ(engine_->base.SetCaptureRawDataFormat(TestDevice::kSampleRateHz, 2, kRawAudioWrite), 0);
  EXPECT_EQ(Capture(Tone(440, 0)), TestDevice::Block(TestDevice::kBlock, 1500));
  ChooseCodec("AACLC_2ch");
  const TestDevice::Block sent = Capture(Tone(440, 1));
  ASSERT_EQ(sent.size(), 2 * TestDevice::kBlock);
  EXPECT_THAT(std::span(sent).first(2), testing::ElementsAre(1000, 2000));
}

// The application's first block comes too late.
TEST_F(CapturePathTest, LoudnessIsMeasuredAfterAMutedBlock) {
  struct Profile final : AudioProfile {
    Profile() { Install(this); }
    ~Profile() override { Install(nullptr); }
    bool GetBool(const char* key, bool absent) const override {
      const std::string_view name = key;
      return name == "useAudioExternalDevice" || name == "externalToApm" ? is_external : absent;
    }
    bool is_external = false;
  } profile;
  testing::NiceMock<MockApplication> application;
  ExternalAudioFrameObserver.Set(&application);
  ON_CALL(application, onCapturedAudioFrame(_)).WillByDefault([](auto& frame) {
    std::ranges::copy(Tone(440, 0), frame.buffer);
    return true;
  });
  ChooseCodec("OPUS");
  ASSERT_EQ(engine_->base.SetCaptureRawDataFormat(TestDevice::kSampleRateHz, 1, kRawAudioReadWrite), 0);
  ASSERT_EQ(engine_->base.SetCaptureRawDataInterval(2 * TestDevice::kBlock), 0);
  processing_->enable_voice_activity_detection(false);  // a tone is no voice
  for (const bool is_external : {false, true}) {
    profile.is_external = is_external;
    for (int i = 0; i < 4; ++i) Capture(Tone(440, i));
    processing_->LoudnessOfSignal(kLoudnessProcessed);  // which begins anew
    for (int i = 0; i < 4; ++i) Capture(Tone(440, i));
    EXPECT_GT(processing_->LoudnessOfSignal(kLoudnessProcessed), 0) << is_external;
  }
}

}  // namespace
}  // namespace VoctaRTC
