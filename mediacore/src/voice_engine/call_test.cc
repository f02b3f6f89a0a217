// Calls between engines, from one's microphone to the other's loudspeaker.
#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "common_audio/audio_file/audio_file_writer_wave.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/threads/event_wrapper.h"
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
    if (speech == kSpeech) ++speech_packets;
    if (lose_every > 0 && packets % lose_every == 0) {
      ++sequence_number_;
      return 0;
    }
    return receiver_->network.ReceivedRawPacket(uid_, packet, length, static_cast<int>(payload_type),
                                                timestamp, sequence_number_++) < 0
               ? -1
               : 0;
  }

  int packets = 0;
  int speech_packets = 0;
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
  // Plays three seconds of 700 Hz to one of them, and sends it.
  void StartSong(TestEngine& engine, bool replace = false) {
    AudioFileWriterWave writer;
    ASSERT_TRUE(writer.AudioFileOpen(song_.path(), TestDevice::kSampleRateHz, 1));
    for (int i = 0; i < 300; ++i) writer.AudioFileWrite(Tone(700, i).data());
    writer.AudioFileClose();
    ASSERT_EQ(engine->base.StartRenderFarendAudioFile(song_.path(), 1, true, replace), 3000);
  }

  TestEngine speaker_;
  TestEngine listener_;
  Wire wire_{7, listener_};
  int now_ = 0;
  const TestFile song_{"song.wav"};
};

TEST_F(CallTest, EveryCodecCarriesTheVoice) {
  StartCall("OPUS");
  for (const char* name : {"RYXA", "OQTA", "SILKWB", "G722", "OPUS", "OPUSFB", "HWAAC", "AACLC", "HEAAC"}) {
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

TEST_F(CallTest, RedundantPacketsAreUnderstood) {
  StartCall("OPUS");
  ASSERT_EQ(speaker_->codec.SetREDStatus(true), 0);
  bool enabled = false;
  EXPECT_EQ(speaker_->codec.GetREDStatus(enabled), 1);
  listener_->base.SetNetEQMinimumPlayoutDelay(0, 100);  // the copy comes a packet later
  Talk(200);
  // Concealment would keep the pitch: a tone that changes shows whether the lost frames were played.
  wire_.lose_every = 2;
  std::vector<int16_t> heard;
  for (int i = 0; i < 200; ++i) {
    const TestDevice::Block block = Step(now_ / 2 % 2 ? 400 : 1000);
    heard.insert(heard.end(), block.begin(), block.end());
  }
  for (const double hz : {400, 1000})
    EXPECT_GT(ShareOfTone(heard, hz, TestDevice::kSampleRateHz), 0.15) << hz;
}

TEST_F(CallTest, SilenceIsLeftOutButNothingOfASong) {
  StartCall("OPUS");
  ASSERT_EQ(speaker_->codec.SetDtxMode(kDtxMode2), 0);
  // Returns how many percent of the packets are sent while nobody speaks for two seconds. The first half
  // second is for the change.
  const auto sent = [&] {
    int before = 0;
    for (int i = 0; i < 200; ++i) {
      if (i == 50) before = wire_.speech_packets;
      speaker_.device().Play();
      Step(0);
    }
    return (wire_.speech_packets - before) * 100 / 75;
  };
  for (const char* name : {"RYXA", "OQTA", "SILKWB"}) {
    for (const bool replace : {false, true}) {
      SCOPED_TRACE(std::string(name) + (replace ? " instead of the voice" : " with the voice"));
      ASSERT_EQ(speaker_->codec.SetSendCodec(CodecNamed(name)), 0);
      ASSERT_EQ(speaker_->codec.SetVADStatus(true, kVadAggressive, false), 0);
      StartSong(speaker_, replace);
      speaker_->base.SetRenderFarendAudioFileVolume(3);  // each codec takes the quiet note for noise
      EXPECT_EQ(sent(), 100);
      ASSERT_EQ(speaker_->base.PauseRenderFarendAudioFile(true), 0);
      EXPECT_EQ(sent(), 0);
      ASSERT_EQ(speaker_->base.PauseRenderFarendAudioFile(false), 0);
      sent();  // until its end
      EXPECT_EQ(sent(), 0);
    }
  }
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
  for (int i = 0; i < 20; ++i) speaker_.device().Capture(Tone(440, i, 0));
  for (int i = 0; i < 80; ++i) speaker_.device().Capture(Tone(440, i, 32767));
  EXPECT_EQ(reports.own_volumes.size(), 5u);
  EXPECT_EQ(reports.own_volumes.front(), 0);
  EXPECT_EQ(reports.own_volumes.back(), 249);

  speaker_->base.setMuteStatus(true);
  EXPECT_EQ(reports.own_volumes.back(), 0);  // at once, since the capture may end now
  Talk(40);
  EXPECT_EQ(reports.own_volumes.size(), 6u);
  speaker_->base.setMuteStatus(false);
  speaker_->base.SetVolumeReportEnable(5, 0);
  Talk(40);
  EXPECT_EQ(reports.own_volumes.size(), 6u);
  speaker_->base.deRegisterJitterStatisticsCallBack();
}

class CallRecordingTest : public CallTest {
 protected:
  static std::vector<int16_t> Read(const TestFile& file) {
    AudioFileReaderMac reader;
    EXPECT_TRUE(reader.AudioFileOpen(file.path()));
    EXPECT_EQ(reader.AudioFileSampleRate(), 32000);
    EXPECT_EQ(reader.AudioFileChannels(), 1);
    std::vector<int16_t> samples;
    std::vector<int16_t> block(reader.AudioFile10msSize());
    while (reader.AudioFileRead(block.data())) samples.insert(samples.end(), block.begin(), block.end());
    return samples;
  }
};

TEST_F(CallRecordingTest, HoldsBothSidesAndASentSongOnce) {
  StartCall("OPUS");
  StartSong(listener_);
  const TestFile call("call.wav");
  const TestFile near_end("near.wav");
  const TestFile far_end("far.wav");
  EXPECT_EQ(listener_->base.StartCallRecording("/no/such/folder/call.wav"), -1);
  EXPECT_EQ(listener_->base.StartCallRecording(nullptr), -1);
  ASSERT_EQ(listener_->base.StartCallRecording(call.path()), 0);
  ASSERT_EQ(listener_->base.StartCallRecording(near_end.path()), 0);  // the first one goes on
  ASSERT_EQ(listener_->base.StartNearEndRecording(near_end.path()), 0);
  ASSERT_EQ(listener_->base.StartFarEndRecording(far_end.path()), 0);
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
  for (const double hz : {440, 700, 1000}) EXPECT_NEAR(ShareOfTone(settled, hz, 32000), 0.33, 0.1) << hz;
  for (const double hz : {700, 1000}) EXPECT_NEAR(ShareOfTone(Read(near_end), hz, 32000), 0.5, 0.1) << hz;
  EXPECT_GT(ShareOfTone(Read(far_end), 440, 32000), 0.8);
}

TEST_F(CallRecordingTest, OfTheFarEndAloneHoldsASentSong) {
  StartCall("OPUS");
  StartSong(listener_);
  const TestFile far_end("far.wav");
  ASSERT_EQ(listener_->base.StartFarEndRecording(far_end.path()), 0);
  for (int i = 0; i < 200; ++i) {
    listener_.device().Capture(Tone(1000, i));
    Step();
  }
  listener_->base.StopFarEndRecording();
  for (const double hz : {440, 700}) EXPECT_NEAR(ShareOfTone(Read(far_end), hz, 32000), 0.5, 0.1) << hz;
}

TEST_F(CallRecordingTest, GoesOnWithoutTheMicrophone) {
  StartCall("OPUS");
  const TestFile call("call.wav");
  ASSERT_EQ(listener_->base.StartCallRecording(call.path()), 0);
  StartSong(listener_);
  Talk(200);
  listener_->base.StopCallRecording();
  EXPECT_GT(Read(call).size(), 180u * 320);
  for (const double hz : {440, 700}) EXPECT_NEAR(ShareOfTone(Read(call), hz, 32000), 0.5, 0.1) << hz;
}

TEST_F(CallRecordingTest, OfTheNearEndGoesOnWithoutTheLoudspeaker) {
  StartCall("OPUS");
  const TestFile near_end("near.wav");
  ASSERT_EQ(listener_->base.StartNearEndRecording(near_end.path()), 0);
  for (int i = 0; i < 200; ++i) listener_.device().Capture(Tone(1000, i));
  listener_->base.StopNearEndRecording();
  EXPECT_GT(Read(near_end).size(), 180u * 320);
}

// An application that brings a tone in place of the microphone and listens for it at the loudspeaker.
class ToneApplication final : public vocta::media::IAudioFrameObserver {
 public:
  static constexpr int kSampleRateHz = 48000;

  bool onCapturedAudioFrame(AudioFrame& frame) override {
    std::ranges::copy(Tone(440, now_++), frame.buffer);
    return true;
  }
  bool onPlayedAudioFrame(AudioFrame& frame) override {
    heard_.insert(heard_.end(), frame.buffer, frame.buffer + frame.samples);
    if (heard_.size() < kSampleRateHz / 5) return false;
    if (ShareOfTone(heard_, 440, kSampleRateHz) > 0.99) heard_tone_->Set();
    heard_.clear();
    return false;
  }
  void onRemoteUserAudioFrame(uint32_t, AudioFrame&) override {}

  bool WaitForTone() { return heard_tone_->Wait(60'000) == kEventSignalled; }

 private:
  int now_ = 0;
  std::vector<int16_t> heard_;
  const std::unique_ptr<EventWrapper> heard_tone_ = EventWrapper::Create();
};

// Gives the engine's packets back to it, as another user's, on a thread of its own.
class Echo final : public ChETransport {
 public:
  explicit Echo(ChENetwork& network) : network_(network) {}

  int SendPacket(const void* packet, uint16_t length, uint32_t payload_type, SpeechFlag,
                 uint32_t timestamp) override {
    const auto* const bytes = static_cast<const uint8_t*>(packet);
    std::scoped_lock hold(lock_);
    packets_.push_back({{bytes, bytes + length}, static_cast<int>(payload_type), timestamp});
    arrived_.notify_one();
    return 0;
  }

 private:
  struct Packet {
    std::vector<uint8_t> bytes;
    int payload_type;
    uint32_t timestamp;
  };

  void Run(std::stop_token stop) {
    for (uint16_t sequence_number = 0;; ++sequence_number) {
      std::unique_lock hold(lock_);
      if (!arrived_.wait(hold, stop, [this] { return !packets_.empty(); })) return;
      const Packet packet = std::move(packets_.front());
      packets_.pop_front();
      hold.unlock();
      network_.ReceivedRawPacket(9, packet.bytes.data(), static_cast<uint16_t>(packet.bytes.size()),
                                 packet.payload_type, packet.timestamp, sequence_number);
    }
  }

  ChENetwork& network_;
  std::mutex lock_;
  std::condition_variable_any arrived_;
  std::deque<Packet> packets_;
  std::jthread thread_{[this](std::stop_token stop) { Run(stop); }};
};

class ExternalDeviceProfile final : public AudioProfile {
 public:
  ExternalDeviceProfile() { Install(this); }
  ~ExternalDeviceProfile() override { Install(nullptr); }
  bool GetBool(const char* key, bool absent) const override {
    return std::string_view(key) == "useAudioExternalDevice" || absent;
  }
};

TEST(ExternalDeviceCallTest, RunsInRealTime) {
  const ExternalDeviceProfile profile;
  ToneApplication application;
  ExternalAudioFrameObserver.Set(&application);
  AudioEngine* engine = AudioEngine::Create();
  {
    const InterfacePtr<ChEBase> base(ChEBase::GetInterface(engine));
    const InterfacePtr<ChECodec> codec(ChECodec::GetInterface(engine));
    const InterfacePtr<ChENetwork> network(ChENetwork::GetInterface(engine));
    ASSERT_EQ(base->Init(), 0);
    ASSERT_EQ(codec->SetSendCodec(CodecNamed("OPUSFB")), 0);
    ASSERT_EQ(base->SetCaptureRawDataFormat(ToneApplication::kSampleRateHz, 1, kRawAudioWrite), 0);
    ASSERT_EQ(base->SetRenderRawDataFormat(ToneApplication::kSampleRateHz, 1, kRawAudioRead), 0);
    Echo echo(*network);
    network->RegisterChETransport(echo);
    ASSERT_EQ(base->StartPlayout(), 0);
    ASSERT_EQ(base->StartSend(), 0);

    // Settings may change while the call runs.
    EXPECT_EQ(base->SetNetEQMinimumPlayoutDelay(0, 20), 0);
    EXPECT_EQ(base->SetMultiFrameInterleave(2, 0), 0);
    EXPECT_EQ(base->SetVolumeReportEnable(200, 0), 0);
    EXPECT_TRUE(application.WaitForTone());

    EXPECT_EQ(base->StopSend(), 0);
    EXPECT_EQ(base->StopPlayout(), 0);
    network->DeRegisterChETransport();
    EXPECT_EQ(base->Terminate(), 0);
  }
  AudioEngine::Delete(engine);
  ExternalAudioFrameObserver.Set(nullptr);
}

}  // namespace
}  // namespace VoctaRTC
