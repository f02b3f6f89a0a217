// How the engine is started, set and stopped, over a device that the test plays.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

using testing::StrictMock;

class MockEngineObserver : public AudioEngineObserver {
 public:
  MOCK_METHOD(void, OnEvent, (int), (override));
  MOCK_METHOD(void, OnError, (int), (override));
  MOCK_METHOD(void, OnWarning, (int), (override));
  MOCK_METHOD(void, OnDeviceStateChange, (const char*, int, int), (override));
  MOCK_METHOD(void, OnCallInterrupted, (bool), (override));
  MOCK_METHOD(void, OnStatus, (int, int), (override));
  MOCK_METHOD(void, OnSourceChange, (RoutingMode), (override));
};

TEST(AudioEngineTest, LivesUntilTheLastReference) {
  EXPECT_EQ(ChEBase::GetInterface(nullptr), nullptr);
  AudioEngine* engine = AudioEngine::Create();
  InterfacePtr<ChEBase> base(ChEBase::GetInterface(engine));
  InterfacePtr<ChECodec> codec(ChECodec::GetInterface(engine));
  EXPECT_TRUE(AudioEngine::Delete(engine));
  EXPECT_EQ(engine, nullptr);
  EXPECT_FALSE(AudioEngine::Delete(engine));
  EXPECT_GT(codec->NumOfCodecs(), 0);
  EXPECT_EQ(codec.release()->Release(), 1);
  EXPECT_EQ(base.release()->Release(), 0);
}

class VoiceEngineTest : public testing::Test {
 protected:
  ChEBase& base() { return engine_->base; }

  StrictMock<MockEngineObserver> observer_;
  TestEngine engine_;
};

TEST_F(VoiceEngineTest, NeedsInitForTheCall) {
  using Operation = int (ChEBase::*)();
  for (const Operation operation : {&ChEBase::StartReceive, &ChEBase::StopReceive, &ChEBase::StartPlayout,
                                    &ChEBase::StopPlayout, &ChEBase::StartSend, &ChEBase::StopSend}) {
    engine_->shared.statistics.SetLastError(0);
    EXPECT_EQ((base().*operation)(), -1);
    EXPECT_EQ(engine_.LastError(), kNotInitialized);
  }
  EXPECT_EQ(base().Terminate(), 0);
  ASSERT_EQ(base().Init(), 0);
  EXPECT_EQ(base().Init(), 0);
  EXPECT_EQ(engine_.device().playout_device, 0);
  EXPECT_EQ(engine_.device().recording_device, 0);
}

TEST_F(VoiceEngineTest, StartsAgainAfterTheDeviceFailed) {
  base().RegisterAudioEngineObserver(observer_);
  EXPECT_CALL(observer_, OnError(AudioDeviceModule::kDeviceError));
  engine_.device().init_result = -1;
  EXPECT_EQ(base().Init(), -1);
  EXPECT_EQ(engine_.LastError(), kDeviceInitFailed);
  engine_.device().init_result = 0;
  EXPECT_EQ(base().Init(), 0);
  EXPECT_EQ(base().Terminate(), 0);
  EXPECT_EQ(base().Init(), 0);
}

TEST_F(VoiceEngineTest, StopsOnlyWhatItStarted) {
  ASSERT_EQ(base().Init(), 0);
  ASSERT_EQ(base().StartSend(), 0);
  EXPECT_TRUE(engine_.device().recording);
  EXPECT_EQ(base().StopSend(), 0);
  EXPECT_FALSE(engine_.device().recording);

  engine_.device().recording = true;
  EXPECT_EQ(base().StartSend(), 0);
  EXPECT_EQ(base().StopSend(), 0);
  EXPECT_TRUE(engine_.device().recording);

  EXPECT_EQ(base().StartPlayout(), 0);
  EXPECT_EQ(base().Terminate(), 0);
  EXPECT_FALSE(engine_.device().playing);
}

TEST_F(VoiceEngineTest, HasOneObserver) {
  StrictMock<MockEngineObserver> second;
  EXPECT_EQ(base().RegisterAudioEngineObserver(observer_), 0);
  EXPECT_EQ(base().RegisterAudioEngineObserver(second), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidOperation);
  EXPECT_CALL(observer_, OnError(1017));
  engine_->base.OnErrorIsReported(AudioDeviceObserver::kRecordingError);
  EXPECT_EQ(base().DeRegisterAudioEngineObserver(), 0);
  engine_->base.OnErrorIsReported(AudioDeviceObserver::kRecordingError);
}

TEST_F(VoiceEngineTest, TellsWhatTheDeviceWarnsOf) {
  ASSERT_EQ(base().Init(), 0);
  base().RegisterAudioEngineObserver(observer_);
  testing::InSequence in_order;
  EXPECT_CALL(observer_, OnEvent(1014));
  engine_->base.OnWarningIsReported(AudioDeviceObserver::kPlayoutWarning);
  EXPECT_CALL(observer_, OnEvent(1016));  // the device can't tell why
  engine_->base.OnWarningIsReported(AudioDeviceObserver::kRecordingWarning);

  engine_.device().state = 4;
  engine_.device().state_value = 1;
  EXPECT_CALL(observer_, OnCallInterrupted(true));
  engine_->base.OnWarningIsReported(AudioDeviceObserver::kRecordingWarning);
  engine_.device().state = 5;
  engine_.device().state_value = 1002;
  EXPECT_CALL(observer_, OnError(1002));
  engine_->base.OnWarningIsReported(AudioDeviceObserver::kRecordingWarning);
}

TEST_F(VoiceEngineTest, ChangesDevicesDuringTheCall) {
  ASSERT_EQ(base().Init(), 0);
  EXPECT_EQ(engine_->hardware.SetRecordingDevice(2, kStereoBoth, false), 0);
  EXPECT_FALSE(engine_.device().recording);
  base().StartSend();
  EXPECT_EQ(engine_->hardware.SetRecordingDevice(3, kStereoBoth, false), 0);
  EXPECT_EQ(engine_.device().recording_device, 3);
  EXPECT_TRUE(engine_.device().recording);
  EXPECT_EQ(engine_.device().recording_starts, 2);
  EXPECT_EQ(engine_->hardware.SetRecordingDevice("unplugged", kStereoBoth, false), -1);
  EXPECT_TRUE(engine_.device().recording);

  base().StartPlayout();
  EXPECT_EQ(engine_->hardware.SetPlayoutDevice("unplugged"), -1);
  EXPECT_TRUE(engine_.device().playing);

  EXPECT_EQ(engine_->hardware.SetRecordingDevice(nullptr, kStereoBoth, false), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidArgument);
  EXPECT_EQ(engine_->hardware.SetAudioDeviceLayer(0), -1);
  EXPECT_EQ(engine_.LastError(), kAlreadyInitialized);
}

TEST_F(VoiceEngineTest, ScalesVolumes) {
  ASSERT_EQ(base().Init(), 0);
  ChEVolumeControl& volumes = engine_->volume_control;
  for (const auto& [volume, on_device] : {std::pair{255u, 100u}, {128u, 50u}, {0u, 0u}}) {
    EXPECT_EQ(volumes.SetSpeakerVolume(volume), 0);
    EXPECT_EQ(engine_.device().speaker_volume, on_device);
  }
  EXPECT_EQ(volumes.SetSpeakerVolume(256), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidArgument);
  unsigned volume = 0;
  engine_.device().speaker_volume = 50;
  EXPECT_EQ(volumes.GetSpeakerVolume(volume), 0);
  EXPECT_EQ(volume, 128u);
  // A microphone beyond its maximum stays there.
  engine_.device().microphone_volume = 120;
  EXPECT_EQ(volumes.SetMicVolume(255), 0);
  EXPECT_EQ(engine_.device().microphone_volume, 120u);
  EXPECT_EQ(volumes.GetMicVolume(volume), 0);
  EXPECT_EQ(volume, 255u);
}

TEST_F(VoiceEngineTest, DoubtsImpossibleDelays) {
  ASSERT_EQ(base().Init(), 0);
  for (const auto& [reported, told] : {std::pair{700, 700}, {1999, 1999}, {2000, 200}}) {
    engine_.device().playout_delay_ms = static_cast<uint16_t>(reported);
    int jitter_ms = 0;
    int playout_ms = 0;
    EXPECT_EQ(engine_->video_sync.GetDelayEstimate(1, &jitter_ms, &playout_ms), 0);
    EXPECT_EQ(playout_ms, told);
  }
}

TEST_F(VoiceEngineTest, AnRtcpPacketTellsWherePlayoutIs) {
  ASSERT_EQ(base().Init(), 0);
  AudioCodingModule& coding = *engine_->shared.coding;
  ChENetworkImpl& network = engine_->network;
  constexpr uint8_t kPacket[4] = {};
  EXPECT_EQ(network.ReceivedRTCPPacket(kPacket, sizeof(kPacket)), 0);
  EXPECT_EQ(engine_.LastError(), kCannotReadTimestamp);  // nothing has come yet

  engine_.device().playout_delay_ms = 30;
  uint32_t timestamp = 100'000;
  for (const auto& [name, rate] : {std::pair("L16", 16), std::pair("G722", 8), std::pair("OPUS", 16)}) {
    SCOPED_TRACE(name);
    CodecInst codec;
    ASSERT_EQ(AudioCodingModule::Codec(name, &codec, 16000, 1, -1), 0);
    ASSERT_EQ(coding.RegisterReceiveCodec(codec), 0);
    constexpr uint8_t kSound[320] = {};
    timestamp += 10'000;
    ASSERT_EQ(coding.IncomingPayload(kSound, static_cast<uint8_t>(codec.payload_type), timestamp, 1), 0);
    AudioFrame frame;
    ASSERT_EQ(coding.PlayoutData10Ms(-1, &frame), 0);
    uint32_t decoded = 0;
    ASSERT_EQ(coding.PlayoutTimestamp(&decoded), 0);
    EXPECT_EQ(network.ReceivedRTCPPacket(kPacket, sizeof(kPacket)), 0);
    EXPECT_EQ(network.playout_position().timestamp, decoded - 30 * rate);
    EXPECT_EQ(network.playout_position().delay_ms, 30);
  }
}

TEST_F(VoiceEngineTest, ChoosesCodecs) {
  ChECodec& codecs = engine_->codec;
  CodecInst codec;
  ASSERT_EQ(codecs.GetCodec(0, codec), 0);
  EXPECT_EQ(codecs.GetCodec(1000, codec), -1);
  EXPECT_EQ(engine_.LastError(), kInvalidListNumber);
  EXPECT_EQ(codecs.SetSendCodec(codec), -1);
  ASSERT_EQ(base().Init(), 0);

  for (int i = 0; i < codecs.NumOfCodecs(); ++i) {
    ASSERT_EQ(codecs.GetCodec(i, codec), 0);
    const bool is_auxiliary = strcasecmp(codec.name, "CN") == 0 || strcasecmp(codec.name, "RED") == 0;
    if (is_auxiliary) {
      EXPECT_EQ(codecs.SetSendCodec(codec), -1) << codec.name;
      EXPECT_EQ(engine_.LastError(), kInvalidArgument);
    }
  }
  ASSERT_EQ(codecs.GetCodec(0, codec), 0);
  ASSERT_EQ(codecs.SetSendCodec(codec), 0);
  CodecInst read;
  ASSERT_EQ(codecs.GetSendCodec(read), 0);
  EXPECT_EQ(read.payload_type, codec.payload_type);
  codec.packet_size = 960;
  EXPECT_EQ(codecs.SetSendCodec(codec), -1);

  EXPECT_EQ(codecs.SetVADStatus(true, 7, true), 0);
  bool enabled = false;
  bool dtx_disabled = false;
  int mode = -1;
  EXPECT_EQ(codecs.GetVADStatus(enabled, mode, dtx_disabled), 0);
  EXPECT_TRUE(enabled && dtx_disabled);
  EXPECT_EQ(mode, 0);
}

TEST_F(VoiceEngineTest, PlayoutModesAreTheEnginesOwn) {
  ASSERT_EQ(base().Init(), 0);
  for (const auto& [mode, inside] : {std::pair{0, kAudioPlayoutVoice},
                                     {1, kAudioPlayoutStreaming},
                                     {2, kAudioPlayoutFax},
                                     {3, kAudioPlayoutOff}}) {
    EXPECT_EQ(base().SetNetEQPlayoutMode(mode), 0);
    EXPECT_EQ(engine_->shared.coding->PlayoutMode(), inside);
    int read = -1;
    EXPECT_EQ(base().GetNetEQPlayoutMode(read), 0);
    EXPECT_EQ(read, mode);
  }
}

TEST_F(VoiceEngineTest, TellsItsVersion) {
  char text[94];
  EXPECT_EQ(base().GetVersion(text), 0);
  EXPECT_EQ(std::strlen(text), 93u);
  EXPECT_EQ(base().GetVersion(nullptr), -1);
}

TEST_F(VoiceEngineTest, RefusesRawFormatsThatItCannotServe) {
  EXPECT_EQ(base().SetCaptureRawDataFormat(32000, 1, 2), 0);
  EXPECT_EQ(base().SetCaptureRawDataFormat(12000, 1, 2), -1);
  EXPECT_EQ(base().SetCaptureRawDataFormat(32000, 3, 2), -1);
  EXPECT_EQ(base().SetCaptureRawDataFormat(32000, 1, 3), -1);
  for (const auto& [samples, result] : {std::pair{79, -1}, {80, 0}, {3840, 0}, {3841, -1}}) {
    EXPECT_EQ(base().SetCaptureRawDataInterval(samples), result) << samples;
    EXPECT_EQ(base().SetRenderRawDataInterval(samples), result) << samples;
  }
}

}  // namespace
}  // namespace VoctaRTC
