#include "voice_engine/mixer/audio_player.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "system_wrappers/tick_time.h"
#include "voice_engine/mixer/test_frames.h"
#include "voice_engine/mixer/test_voice_packets.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kUid = 0xFFFFFFF0;

class AudioPlayerTest : public testing::Test {
 protected:
  AudioPlayerTest() { TickTime::UseFakeClock(100'000); }
  ~AudioPlayerTest() override { TickTime::UseRealClock(); }

  AudioFrame Pull(int sample_rate_hz = 16000) {
    AudioFrame frame;
    frame.sample_rate_hz_ = sample_rate_hz;
    EXPECT_EQ(player.PullFrame(frame), 0);
    TickTime::AdvanceFakeClock(10);
    return frame;
  }
  int Push(const std::vector<uint8_t>& payload, int payload_type) {
    const uint16_t sequence_number = next_++;
    return player.PushPayload(payload, payload_type, sequence_number * 160u, sequence_number);
  }
  int PayloadTypeInUse() {
    CodecInst codec;
    return player.GetReceiveCodec(codec) == 0 ? codec.payload_type : -1;
  }

  Statistics engine{1};
  AudioPlayer player{kUid, engine};
  uint16_t next_ = 0;
};

TEST_F(AudioPlayerTest, ThePayloadTypeChoosesTheDecoder) {
  const std::vector<uint8_t> sound = L16(sounds::ToneBlock(400, 8000, 16000));
  std::vector<uint8_t> redundant = sound;
  redundant.insert(redundant.begin(), kL16At16kHz);
  struct Case {
    std::vector<uint8_t> payload;
    int type;
    int decoder;
  };
  for (const auto& [payload, type, decoder] : {Case{redundant, 127, kL16At16kHz},
                                               {sound, kL16At8kHz, kL16At8kHz},
                                               {sound, kL16At16kHz, kL16At16kHz}}) {
    EXPECT_EQ(Push(payload, type), 0) << type;
    EXPECT_EQ(PayloadTypeInUse(), decoder) << type;
  }
  EXPECT_EQ(Push(sound, 55), -1);
  EXPECT_EQ(PayloadTypeInUse(), kL16At16kHz);
}

// Speaks through a codec to a player that missed the first packets.
class Speaker final : AudioPacketizationCallback {
 public:
  Speaker(int payload_type, int missed, AudioPlayer& listener) : missed_(missed), listener_(listener) {
    for (int i = 0; codec.payload_type != payload_type; ++i) AudioCodingModule::Codec(i, &codec);
    StartEncoder();
  }

  void StartEncoder() {
    coding_ = AudioCodingModule::Create(0);
    coding_->RegisterTransportCallback(this);
    coding_->RegisterSendCodec(codec);
  }

  void Say(AudioFrame frame) {
    frame.timestamp_ = std::exchange(timestamp_, timestamp_ + frame.samples_per_channel_);
    coding_->Add10MsData(frame);
    coding_->Process();
  }

  CodecInst codec;

 private:
  int32_t SendData(FrameType, uint8_t payload_type, uint32_t timestamp, std::span<const uint8_t> payload,
                   const RTPFragmentationHeader*) override {
    return sent_++ < missed_ ? 0 : listener_.PushPayload(payload, payload_type, timestamp, sent_);
  }

  const int missed_;
  AudioPlayer& listener_;
  std::unique_ptr<AudioCodingModule> coding_;
  uint32_t timestamp_ = 0;
  uint16_t sent_ = 0;
};

TEST_F(AudioPlayerTest, TellsHowLateAacMakesTheVoice) {
  constexpr int kLoudFromMs = 6000;
  struct Case {
    int payload_type;
    int missed_packets = 0;
    int encoder_restart_ms = 0;
  };
  for (const auto& [type, missed, restart_ms] : {Case{74}, {75}, {77}, {78}, {79}, {79, 3}, {79, 0, 1200}}) {
    AudioPlayer listener(kUid, engine);
    listener.SetMinimumPlayoutDelay(100);
    Speaker speaker(type, missed, listener);
    AudioFrame heard;
    heard.sample_rate_hz_ = speaker.codec.frequency;
    int now_ms = 0;
    for (; now_ms < 2 * kLoudFromMs && Amplitude(heard, 400) < 4000; now_ms += 10) {
      if (now_ms > 0 && now_ms == restart_ms) speaker.StartEncoder();
      speaker.Say(ToneFrame(400, now_ms < kLoudFromMs ? 1000 : 8000, speaker.codec.frequency));
      listener.PullFrame(heard);
      TickTime::AdvanceFakeClock(10);
    }
    EXPECT_NEAR(now_ms - kLoudFromMs - listener.GetJitterBufferDelayMs(), listener.GetCodecDelayMs(), 10)
        << type << ", missed " << missed << ", new encoder at " << restart_ms;
  }
}

TEST_F(AudioPlayerTest, DoesNotStayBehindAfterPlayoutStoodStill) {
  const std::vector<uint8_t> sound = L16(sounds::ToneBlock(400, 8000, 16000));
  Pull();
  for (int i = 0; i < 290; ++i) {
    Push(sound, kL16At16kHz);
    TickTime::AdvanceFakeClock(10);
  }
  for (int i = 0; i < 200; ++i) {
    Push(sound, kL16At16kHz);
    Pull();
  }
  uint32_t played = 0;
  ASSERT_EQ(player.PlayoutTSNir(played), 0);
  EXPECT_LT(next_ * 160 - played, 16000u);
}

// Pictures wait as long as the voice.
TEST_F(AudioPlayerTest, ASleepIsNoDelay) {
  const std::vector<uint8_t> sound = L16(sounds::ToneBlock(400, 8000, 16000));
  const auto talk = [&](int blocks) {
    for (int i = 0; i < blocks; ++i) {
      Push(sound, kL16At16kHz);
      Pull();
    }
  };
  talk(200);
  TickTime::AdvanceFakeClock(10'000);
  for (int i = 0; i < 20; ++i) Push(sound, kL16At16kHz);  // what had waited in the socket
  next_ += 980;
  talk(200);
  EXPECT_LT(player.GetJitterBufferDelayMs(), 400);
}

TEST_F(AudioPlayerTest, SaysWhyAPayloadWasRefused) {
  const std::vector<uint8_t> cut_off = {0x80 | kL16At16kHz, 0};
  EXPECT_EQ(Push(cut_off, 127), -1);
  EXPECT_EQ(engine.LastError(), kCodingModuleError);
}

TEST_F(AudioPlayerTest, PlaysWhatCameAtTheRateThatIsAskedFor) {
  AudioFrame frame;
  for (int i = 0; i < 50; ++i) {
    Push(L16(sounds::ToneBlock(400, 8000, 16000, i)), kL16At16kHz);
    frame = Pull(48000);
  }
  EXPECT_EQ(frame.samples_per_channel_, 480);
  EXPECT_NEAR(Amplitude(frame, 400), 8000, 400);
}

TEST_F(AudioPlayerTest, ExpiresAfterFifteenSecondsOfNothing) {
  Push(L16(sounds::ToneBlock(400, 8000, 16000)), kL16At16kHz);
  TickTime::AdvanceFakeClock(14'990);
  Pull();
  EXPECT_FALSE(player.Expire());
  TickTime::AdvanceFakeClock(1);
  EXPECT_TRUE(player.Expire());
}

TEST_F(AudioPlayerTest, TheBackgroundNoiseIsLogarithmic) {
  player.SetBackgroundNoise(1);
  EXPECT_FLOAT_EQ(player.GetBackgroundNoise(), 1);
  player.SetBackgroundNoise(0);
  EXPECT_NEAR(player.GetBackgroundNoise(), 0.9894, 1e-4);
}

TEST_F(AudioPlayerTest, ReportsEveryTwoSecondsHowTheVoiceArrived) {
  RecordingNetEQ neteq;
  player.SetJitterStatistics(&neteq);
  player.SetMinimumPlayoutDelay(100);
  for (int i = 0; i < 600; ++i) {
    const bool is_lost = i >= 200 && i < 400 && i % 10 == 0;
    if (is_lost) {
      ++next_;
    } else {
      Push(L16(sounds::ToneBlock(400, 8000, 16000, i)), kL16At16kHz);
    }
    Pull();
  }
  EXPECT_EQ(neteq.pulls, 600);
  ASSERT_EQ(neteq.reports.size(), 3u);
  const auto& [uid, statistics] = neteq.reports[1];
  EXPECT_EQ(uid, kUid);
  EXPECT_EQ(statistics.baseDelayMs, 130);
  EXPECT_EQ(statistics.periodMs, 2000);
  EXPECT_NEAR(statistics.lostFrames, 10, 4);
  EXPECT_NEAR(statistics.lastSequence, 399, 20);
  EXPECT_NEAR(statistics.firstSequence, 200, 20);
  EXPECT_NEAR(player.GetJitterBufferDelayMs(), 100, 30);
  EXPECT_GE(static_cast<int>(neteq.reports[2].second.maxBufferMs), player.GetJitterBufferDelayMs());
}

TEST_F(AudioPlayerTest, TheApplicationListensToEachUser) {
  struct File final : ICMFile {
    void Start() override { log += "start "; }
    void Release() override { log += "release"; }
    void PlayoutAudio(uint32_t, int32_t, const int16_t*, int32_t size) override {
      log += std::to_string(size) + " ";
    }
    std::string log;
  };
  struct Files final : ICMFileObserver {
    ICMFile* CreateFile(uint32_t uid) override { return uid == 5 ? &file : nullptr; }
    File file;
  } files;
  codingModuleFileObserver = &files;
  {
    AudioPlayer listened(5, engine);
    const AudioPlayer other(6, engine);
    AudioFrame frame;
    frame.sample_rate_hz_ = 16000;
    listened.PullFrame(frame);
  }
  codingModuleFileObserver = nullptr;
  EXPECT_EQ(files.file.log, "start 320 release");
}

}  // namespace
}  // namespace VoctaRTC
