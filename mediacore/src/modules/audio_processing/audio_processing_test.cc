#include "modules/audio_processing/audio_processing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "modules/audio_processing/testing/streams.h"
#include "profile/device_profile.h"
#include "system_wrappers/tick_time.h"
#include "testing/sounds/room.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using namespace streams;
using testing::ElementsAre;

class AudioProcessingTest : public testing::Test {
 protected:
  ~AudioProcessingTest() override { vocta::profile::SetProfile("{}"); }

  // The first sample of what 10 ms of a constant become.
  int Process(int16_t value) { return Capture(*apm, Signal(apm->sample_rate_hz() / 100, value)).at(0); }
  int Push(int16_t value, FileMixMode mode) {
    return apm->PushAudioPacket(Signal(160, value).data(), 160, 1, 16000, mode);
  }

  std::unique_ptr<AudioProcessing> apm = AudioProcessing::Create(0);
};

TEST_F(AudioProcessingTest, RefusesAnotherFormatAndLeavesTheFrameAlone) {
  apm->high_pass_filter().Enable(true);
  const struct {
    int samples, rate, channels, error;
  } kCases[] = {{320, 32000, 1, -7}, {80, 16000, 1, -8}, {480, 16000, 3, -9}};
  for (const auto& c : kCases) {
    AudioFrame frame = FrameOf(Signal(c.samples, 1000), c.rate, c.channels);
    EXPECT_EQ(apm->ProcessStream(&frame), c.error);
    EXPECT_EQ(apm->AnalyzeReverseStream(&frame), c.error);
    EXPECT_EQ(frame.data_[0], 1000);
  }
  AudioFrame stereo = FrameOf(Signal(320), 16000, 2);
  EXPECT_EQ(apm->ProcessStream(&stereo), -9);
  EXPECT_EQ(apm->ProcessStream(nullptr), -5);
  EXPECT_EQ(apm->set_sample_rate_hz(44100), -6);
  EXPECT_EQ(apm->set_num_channels(1, 2), -6);
  EXPECT_EQ(apm->set_stream_delay_ms(600), -13);
  EXPECT_EQ(apm->stream_delay_ms(), 500);
}

TEST_F(AudioProcessingTest, MixesTwoInputsIntoOne) {
  apm->set_num_channels(2, 1);
  AudioFrame frame = FrameOf(Signal(320, 32767), 16000, 2);
  frame.data_[1] = -767;
  ASSERT_EQ(apm->ProcessStream(&frame), 0);
  EXPECT_EQ(frame.num_channels_, 1);
  EXPECT_THAT(std::vector(frame.data_, frame.data_ + 2), ElementsAre(16000, 32767));
}

TEST_F(AudioProcessingTest, At48kHzOnlyBroadcastsAreProcessed) {
  apm->set_sample_rate_hz(48000);
  apm->high_pass_filter().Enable(true);
  const Signal hum = sounds::Tone(9600, 20, 48000, 10000);
  EXPECT_EQ(Capture(*apm, hum), hum);
  EXPECT_GT(apm->LoudnessOfSignal(kLoudnessCaptured), 100);

  vocta::profile::SetProfile(R"({"audioEngine": {"applicationMode": 1}})");
  EXPECT_LT(GainDb(hum, Capture(*apm, hum), 4800), -15);
  apm->echo_cancellation().Enable(true);
  AudioFrame without_delay = FrameOf(Signal(480), 48000);
  EXPECT_EQ(apm->ProcessStream(&without_delay), -11);
  EXPECT_EQ(apm->sample_rate_hz(), 48000);
}

TEST_F(AudioProcessingTest, AtEachRateTheUsersVolumeHolds) {
  apm->level_estimator().Enable(true);
  apm->enable_voice_activity_detection(false);  // a tone is no voice
  for (const int rate : {32000, 48000}) {
    apm->set_sample_rate_hz(rate);
    const Signal tone = sounds::Tone(rate, 500, rate, 2000);
    for (const auto& [percent, gain] : {std::pair{0, 0.0}, {100, 1.0}, {200, 1.88}}) {
      apm->level_estimator().setRecordSignalMultiplier(percent);
      EXPECT_NEAR(sounds::Amplitude(Capture(*apm, tone), 500, rate), 2000 * gain, 20)
          << rate << " " << percent;
      EXPECT_GT(apm->LoudnessOfSignal(kLoudnessCaptured), 0);  // also a muted microphone is alive
    }
  }
}

TEST_F(AudioProcessingTest, AStageThatCannotStartStaysOff) {
  apm->set_sample_rate_hz(8000);
  EXPECT_EQ(apm->music_detection().Enable(true), -1);
  EXPECT_FALSE(apm->music_detection().is_enabled());
  apm->set_sample_rate_hz(16000);
  EXPECT_EQ(apm->music_detection().Enable(true), 0);

  EXPECT_EQ(apm->echo_cancellation().Enable(true), 0);
  EXPECT_EQ(apm->echo_control_mobile().Enable(true), -6);
  apm->SetTransientSuppressorStatus(true);
  EXPECT_FALSE(apm->GetTransientSuppressorStatus());
}

TEST_F(AudioProcessingTest, TheFileMixWaitsForFivePacketsEachTime) {
  for (const FileMixMode mode : {kFileReplaces, kFileMixes}) {
    for (int16_t i = 1; i <= 5; ++i) {
      EXPECT_EQ(Process(100), 100);
      Push(i, mode);
    }
    for (int i = 1; i <= 5; ++i) EXPECT_EQ(Process(100), i + (mode == kFileMixes ? 100 : 0));
  }
}

TEST_F(AudioProcessingTest, TheFileMixKeepsTheLastSecond) {
  for (int16_t i = 1; i <= 150; ++i) Push(i, kFileReplaces);
  EXPECT_EQ(Process(0), 51);
  EXPECT_EQ(apm->PushAudioPacket(Signal(161).data(), 161, 1, 16000, kFileMixes), -8);
}

TEST_F(AudioProcessingTest, TheFileMixForgetsWhatWaitedWhileNothingWasCaptured) {
  const ScopedFakeClock clock;
  for (int16_t i = 1; i <= 50; ++i) {
    Push(i, kFileReplaces);
    TickTime::AdvanceFakeClock(10);
  }
  EXPECT_EQ(Process(100), 100);
  for (int16_t i = 51; i <= 55; ++i) Push(i, kFileReplaces);
  EXPECT_EQ(Process(100), 51);
}

TEST_F(AudioProcessingTest, TheFileMixKeepsWhatALateThreadCatchesUpWith) {
  const ScopedFakeClock clock;
  for (int16_t i = 1; i <= 40; ++i) {
    Push(i, kFileReplaces);
    TickTime::AdvanceFakeClock(10);
    if (i <= 10) Process(100);
  }
  for (int i = 7; i <= 40; ++i) EXPECT_EQ(Process(100), i);
}

TEST_F(AudioProcessingTest, DebugRecordingsBelongToTheirInstance) {
  const std::filesystem::path folder = testing::TempDir() + "apm_recording_" + std::to_string(getpid());
  EXPECT_EQ(apm->StartDebugRecording(folder.c_str()), -1);
  std::filesystem::create_directory(folder);
  ASSERT_EQ(apm->StartDebugRecording(folder.c_str()), 0);
  Capture(*AudioProcessing::Create(1), Signal(160));
  Capture(*apm, Signal(320), Signal(320));
  apm->StopDebugRecording();
  for (const char* name : {"far_in.pcm", "near_in.pcm", "near_out.pcm"}) {
    EXPECT_EQ(std::filesystem::file_size(folder / name), 640u) << name;
  }
  std::filesystem::remove_all(folder);
}

TEST_F(AudioProcessingTest, ADefaultCallTakesTheEchoAndKeepsTheVoice) {
  apm = AsInDefaultCall();
  const Signal far = RecordedSpeech(0, 6, 32000);
  const Signal echo = sounds::InRoom({.microphone_rate = 32000, .echo_loss_db = 10}, far, Signal(far.size()));
  EXPECT_LT(GainDb(far, Capture(*apm, echo, far), 2 * 32000), -40);

  const Signal near = RecordedSpeech(1, 3, 32000);
  EXPECT_NEAR(GainDb(near, Capture(*apm, near, Signal(near.size())), 32000), 0, 5);
}

// A sound server can add that much to the room's 40 ms.
TEST_F(AudioProcessingTest, TakesAnEchoThatNoDeviceReports) {
  const Signal far = RecordedSpeech(0, 12, 32000);
  const Signal echo = sounds::InRoom({.microphone_rate = 32000, .echo_loss_db = 10}, far, Signal(far.size()));
  for (const int added_ms : {60, 210}) {
    apm = AsInDefaultCall();
    EXPECT_LT(GainDb(far, Capture(*apm, Delayed(echo, added_ms * 32), far), 8 * 32000), -40) << added_ms;
  }
}

TEST_F(AudioProcessingTest, GoesOnWhenStereoAndMonoTakeTurns) {
  const Signal far = RecordedSpeech(0, 2, 32000);
  const Signal echo = sounds::InRoom({.microphone_rate = 32000, .echo_loss_db = 10}, far, Signal(far.size()));
  const Signal near = RecordedSpeech(1, 2, 32000);
  const auto listener = AsInDefaultCall(), speaker = AsInDefaultCall();
  std::vector<double> echo_db, voice_db;
  for (const int channels : {2, 2, 2, 1, 2}) {
    echo_db.push_back(GainDb(far, Capture(*listener, echo, far, channels)));
    voice_db.push_back(GainDb(near, Capture(*speaker, near, Signal(near.size()), channels)));
  }
  for (const int i : {3, 4}) {
    EXPECT_NEAR(echo_db[i], echo_db[2], 2) << i;
    EXPECT_NEAR(voice_db[i], voice_db[2], 2) << i;
  }
}

TEST_F(AudioProcessingTest, ABroadcasterAloneSendsNoEchoOfAPlayedFile) {
  vocta::profile::SetProfile(R"({"audioEngine": {"applicationMode": 1, "soloMode": true}})");
  apm = AsInDefaultCall();
  const Signal song = Delayed(RecordedSpeech(0, 6, 32000), 32000);  // begins with silence
  const Signal echo =
      sounds::InRoom({.microphone_rate = 32000, .echo_loss_db = 10}, song, Signal(song.size()));
  EXPECT_LT(GainDb(song, Capture(*apm, echo, song), 2 * 32000), -40);
}

TEST_F(AudioProcessingTest, ALoudRoomRaisesThePlayedSpeech) {
  const Signal quiet_speech = Delayed(RecordedSpeech(0, 4), 0, 0.1);
  for (const double noise_dbfs : {-60, -20}) {
    apm = AudioProcessing::Create(0);
    apm->enable_voice_activity_detection(false);
    apm->noise_suppression2().Enable(true);
    Capture(*apm, NoiseAt(noise_dbfs, quiet_speech.size()), quiet_speech);
    const Signal tone = sounds::Tone(160, 500, 16000, 1000);
    AudioFrame frame;
    for (int i = 0; i < 3; ++i) apm->AnalyzeReverseStream(&(frame = FrameOf(tone, 16000)));
    const bool is_loud = noise_dbfs > -30;
    EXPECT_NEAR(apm->GetIntelligibilityIntensity(), is_loud ? 7.5 : 1, 0.5);
    EXPECT_NEAR(Dbfs(Samples(frame)) - Dbfs(tone), is_loud ? 17 : 0, 1);
  }
}

TEST_F(AudioProcessingTest, DownlinkCompressionTakesAnyRate) {
  apm->SetIntelligibilityStatus(false);
  apm->SetDownlinkCompressionStatus(true);
  for (const int rate : {8000, 48000}) {
    apm->set_sample_rate_hz(rate);
    const Signal tone = sounds::ToneBlock(500, 1000, rate);
    AudioFrame frame;
    for (int i = 0; i < 3; ++i) ASSERT_EQ(apm->AnalyzeReverseStream(&(frame = FrameOf(tone, rate))), 0);
    EXPECT_NEAR(Dbfs(Samples(frame)) - Dbfs(tone), 17.5, 0.1);  // 10 to the power of 7/8
  }
}

TEST_F(AudioProcessingTest, SomeLoudspeakersAreTurnedDown) {
  const struct {
    int device;
    RoutingMode routing;
    int16_t in, out;
  } kCases[] = {{6, kRoutingEarpiece, 1001, 500},           {19, kRoutingSpeakerphone, -1009, -100},
                {8, kRoutingEarpiece, 1000, 1000},          {48, kRoutingSpeakerphone, 30000, 30000},
                {990, kRoutingLoudSpeakerphone, 1000, 500}, {0, kRoutingSpeakerphone, 1000, 1000}};
  for (const auto& c : kCases) {
    apm->set_magicId_routing(c.device, c.routing);
    AudioFrame frame = FrameOf(Signal(160, c.in), 16000);
    apm->ScaleReverseStream(&frame);
    EXPECT_EQ(frame.data_[159], c.out) << c.device;
  }
}

}  // namespace
}  // namespace VoctaRTC
