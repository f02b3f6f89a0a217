// Calls between engines, from one's microphone to the other's loudspeaker.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "system_wrappers/tick_time.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

CodecInst CodecNamed(const char* name) {
  CodecInst codec;
  for (int i = 0; AudioCodingModule::Codec(i, &codec) == 0; ++i) {
    if (std::string(codec.name) == name) return codec;
  }
  ADD_FAILURE() << "no codec " << name;
  return codec;
}

// Carries voice packets to another engine at once.
class Wire final : public ChETransport {
 public:
  Wire(uint32_t uid, TestEngine& receiver) : uid_(uid), receiver_(receiver) {}

  int SendPacket(const void* packet, uint16_t length, uint32_t payload_type, SpeechFlag speech,
                 uint32_t timestamp) override {
    ++packets;
    if (lose_every > 0 && packets % lose_every == 0) return ++sequence_number_, 0;
    return receiver_->network.ReceivedRawPacket(uid_, packet, length, static_cast<int>(payload_type),
                                                timestamp, sequence_number_++) < 0
               ? -1
               : 0;
  }

  int packets = 0;
  int lose_every = 0;

 private:
  const uint32_t uid_;
  TestEngine& receiver_;
  uint16_t sequence_number_ = 0;
};

class CallTest : public testing::Test {
 protected:
  CallTest() { TickTime::UseFakeClock(100'000); }
  ~CallTest() override { TickTime::UseRealClock(); }

  void StartCall(const char* codec) {
    for (TestEngine* engine : {&speaker_, &listener_}) {
      ASSERT_EQ((*engine)->base.Init(), 0);
      ASSERT_EQ((*engine)->codec.SetSendCodec(CodecNamed(codec)), 0);
      ASSERT_EQ((*engine)->base.StartReceive(), 0);
      ASSERT_EQ((*engine)->base.StartPlayout(), 0);
      ASSERT_EQ((*engine)->base.StartSend(), 0);
    }
    ASSERT_EQ(speaker_->network.RegisterChETransport(wire_), 0);
  }

  // 10 ms of a tone, from one to the other.
  TestDevice::Block Step(double hz = 440) {
    speaker_.device().Capture(Tone(hz, now_++));
    TickTime::AdvanceFakeClock(10);
    return listener_.device().Play();
  }
  // Returns what was heard, without the beginning.
  std::vector<int16_t> Talk(int blocks) {
    std::vector<int16_t> heard;
    for (int i = 0; i < blocks; ++i) {
      const TestDevice::Block block = Step();
      if (i >= 50) heard.insert(heard.end(), block.begin(), block.end());
    }
    return heard;
  }

  TestEngine speaker_;
  TestEngine listener_;
  Wire wire_{7, listener_};
  int now_ = 0;
};

TEST_F(CallTest, EveryCodecCarriesTheVoice) {
  StartCall("OPUS");
  for (const char* name : {"OPUS", "OPUSFB", "HWAAC", "AACLC", "HEAAC"}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(speaker_->codec.SetSendCodec(CodecNamed(name)), 0);
    EXPECT_GT(ShareOfTone(Talk(150), 440, TestDevice::kSampleRateHz), 0.8);
  }
}

TEST_F(CallTest, PacketsWithSeveralFramesSurviveLoss) {
  StartCall("OPUS");
  ASSERT_EQ(speaker_->base.SetMultiFrameInterleave(3, 1), 0);
EXPECT_GT(ShareOfTone(Talk(200), 440, TestDevice::kSampleRateHz), 0.99);
  EXPECT_EQ(wire_.packets, 49);  // of 100 frames, two new ones in each after the first

  wire_.lose_every = 10;
  EXPECT_GT(ShareOfTone(Talk(200), 440, TestDevice::kSampleRateHz), 0.9);
}

TEST_F(CallTest, RedundancyHidesSingleLosses) {
  StartCall("OPUS");
  // The repeated frame comes one packet later.
  ASSERT_EQ(listener_->base.SetNetEQMinimumPlayoutDelay(0, 60), 0);
  wire_.lose_every = 5;
  EXPECT_LT(ShareOfTone(Talk(200), 440, TestDevice::kSampleRateHz), 0.95);
  ASSERT_EQ(speaker_->codec.SetREDStatus(true), 0);
  bool enabled = false;
  EXPECT_EQ(speaker_->codec.GetREDStatus(enabled), 1);
  EXPECT_GT(ShareOfTone(Talk(200), 440, TestDevice::kSampleRateHz), 0.99);
}

class SpeakerReports final : public ChENetEQ {
 public:
  int GetJitterStatistics(uint32_t, const JitterStatistics&) override { return 0; }
  int GetJitterStatisticsByPkt(uint32_t, const int64_t*, const uint16_t*) override { return 0; }
  int GetRecapStatistics(const uint8_t*, int) override { return 0; }
  int GetSpeakersReport(std::span<const SpeakerVolume> speakers, int) override {
    if (speakers[0].uid == 0) own_volumes.push_back(speakers[0].volume);
    return 0;
  }
  std::vector<int> own_volumes;
};

TEST_F(CallTest, ReportsTheOwnVolume) {
  SpeakerReports reports;
  speaker_->base.registerJitterStatisticsCallBack(reports);
  StartCall("OPUS");
  ASSERT_EQ(speaker_->base.SetVolumeReportEnable(200, 0), 0);
  for (int i = 0; i < 100; ++i) speaker_.device().Capture(Tone(440, i, 32767));
  EXPECT_EQ(reports.own_volumes.size(), 5u);
  EXPECT_EQ(reports.own_volumes.back(), 249);

  speaker_->base.setMuteStatus(true);
  Talk(40);
  EXPECT_EQ(reports.own_volumes.size(), 5u);
  speaker_->base.setMuteStatus(false);
  speaker_->base.SetVolumeReportEnable(5, 0);
  Talk(40);
  EXPECT_EQ(reports.own_volumes.size(), 5u);
  speaker_->base.deRegisterJitterStatisticsCallBack();
}

class CallRecordingTest : public CallTest {
 protected:
  static std::string Path(const char* name) { return testing::TempDir() + name; }

  static std::vector<int16_t> Read(const std::string& path) {
    AudioFileReaderMac reader;
    EXPECT_TRUE(reader.AudioFileOpen(path.c_str()));
    EXPECT_EQ(reader.AudioFileSampleRate(), 32000);
    EXPECT_EQ(reader.AudioFileChannels(), 1);
    std::vector<int16_t> samples;
    std::vector<int16_t> block(reader.AudioFile10msSize());
    while (reader.AudioFileRead(block.data())) samples.insert(samples.end(), block.begin(), block.end());
    return samples;
  }
};

TEST_F(CallRecordingTest, HoldsBothSides) {
  StartCall("OPUS");
  const std::string call = Path("call.wav");
  const std::string near_end = Path("near.wav");
  const std::string far_end = Path("far.wav");
  EXPECT_EQ(listener_->base.StartCallRecording("/no/such/folder/call.wav"), -1);
  EXPECT_EQ(listener_->base.StartCallRecording(nullptr), -1);
  ASSERT_EQ(listener_->base.StartCallRecording(call.c_str()), 0);
  ASSERT_EQ(listener_->base.StartCallRecording(near_end.c_str()), 0);  // the first one goes on
  ASSERT_EQ(listener_->base.StartNearEndRecording(near_end.c_str()), 0);
  ASSERT_EQ(listener_->base.StartFarEndRecording(far_end.c_str()), 0);
  listener_->base.SetMuteOutput(true);
  const TestDevice::Block silence(TestDevice::kBlock);
  int captured = 0;
  for (int i = 0; i < 200; ++i) {
    // Microphone and loudspeaker don't keep the same beat: 0, 1, 2 or 1 blocks for one.
    constexpr int kBeat[] = {0, 1, 2, 1};
    for (int n = 0; n < kBeat[i % 4]; ++n) listener_.device().Capture(Tone(1000, captured++));
    EXPECT_EQ(Step(), silence);
  }
  listener_->base.StopCallRecording();
  listener_->base.StopNearEndRecording();
  listener_->base.StopFarEndRecording();

  const std::vector<int16_t> both = Read(call);
  EXPECT_GT(both.size(), 190u * 320);
  const std::vector<int16_t> settled(both.begin() + both.size() / 2, both.end());
  EXPECT_NEAR(ShareOfTone(settled, 1000, 32000), 0.5, 0.1);
  EXPECT_GT(ShareOfTone(Read(near_end), 1000, 32000), 0.9);
  EXPECT_LT(ShareOfTone(Read(far_end), 1000, 32000), 0.01);
}

}  // namespace
}  // namespace VoctaRTC
