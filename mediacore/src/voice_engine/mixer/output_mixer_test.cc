#include "voice_engine/mixer/output_mixer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <opus.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <thread>

#include "common_audio/audio_file/audio_file_writer_wave.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "modules/audio_processing/audio_processing_impl.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/mixer/test_frames.h"
#include "voice_engine/mixer/test_voice_packets.h"

namespace VoctaRTC {
namespace {

using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;

// User 1 says 400 Hz, user 2 800 Hz, and so on, each with an amplitude of 4000.
double ToneOf(uint32_t uid) { return 400.0 * uid; }

// Keeps what it gets of the far end.
class NearEnd final : public AudioProcessingImpl {
 public:
  NearEnd() : AudioProcessingImpl(0) { Initialize(); }

  int AnalyzeReverseStream(AudioFrame* frame) override {
    played = *frame;
    return 0;
  }
  int PushAudioPacket(const int16_t* samples, int samples_per_channel, int channels, int sample_rate_hz,
                      FileMixMode mode) override {
    file_loudness = Amplitude({samples, static_cast<size_t>(samples_per_channel * channels)}, ToneOf(9),
                              sample_rate_hz, channels);
    file_mode = mode;
    return 0;
  }

  AudioFrame played;
  double file_loudness = 0;
  FileMixMode file_mode = kFileMixes;
};

class OutputMixerTest : public testing::Test {
 protected:
  static constexpr int kDeviceRate = 48000;

  OutputMixerTest() { TickTime::UseFakeClock(100'000); }
  ~OutputMixerTest() override {
    ExternalAudioFrameObserver.Set(nullptr);
    TickTime::UseRealClock();
    std::filesystem::remove(path);
  }

  // The users talk while the device plays. Returns its last 10 ms.
  std::vector<int16_t> Talk(const std::vector<uint32_t>& users, int blocks = 50, int channels = 1) {
    std::vector<int16_t> heard;
    for (int i = 0; i < blocks; ++i, ++time) {
      for (const uint32_t uid : users) Say(uid);
      heard = Play(channels);
    }
    return heard;
  }

  void Say(uint32_t uid) {
    const std::vector<uint8_t> payload = L16(sounds::ToneBlock(ToneOf(uid), 4000, 16000, time));
    mixer.PushPayload(uid, payload, kL16At16kHz, time * 160u, static_cast<uint16_t>(time), 1);
  }

  std::vector<int16_t> Play(int channels = 1) {
    std::vector<int16_t> samples(kDeviceRate / 100 * channels, 123);
    uint32_t written = 0;
    result = mixer.PullMixedData(kDeviceRate / 100, static_cast<uint8_t>(2 * channels),
                                 static_cast<uint8_t>(channels), kDeviceRate, samples.data(), written);
    EXPECT_EQ(written, kDeviceRate / 100u);
    TickTime::AdvanceFakeClock(10);
    return samples;
  }

  static double Loudness(const std::vector<int16_t>& samples, uint32_t uid, int channels = 1,
                         int channel = 0) {
    return Amplitude(std::span(samples).subspan(channel), ToneOf(uid), kDeviceRate, channels);
  }

  // Writes a file with a tone like user 9's.
  void WriteFile(int blocks, int sample_rate_hz = 16000) {
    AudioFileWriterWave writer;
    ASSERT_TRUE(writer.AudioFileOpen(path.c_str(), sample_rate_hz, 1));
    for (int i = 0; i < blocks; ++i)
      writer.AudioFileWrite(sounds::ToneBlock(ToneOf(9), 4000, sample_rate_hz, i).data());
    writer.AudioFileClose();
  }

  const std::string path = testing::TempDir() + "output_mixer_" + std::to_string(getpid()) + ".wav";
  NearEnd near_end;
  Statistics engine{1};
  OutputMixer mixer{1, near_end, engine};
  uint32_t time = 0;
  int result = 0;
};

TEST_F(OutputMixerTest, NobodyIsSilence) {
  EXPECT_THAT(Play(2), Each(0));
  EXPECT_EQ(result, 0);
}

TEST_F(OutputMixerTest, AFormatThatCannotBeServedIsSilenceToo) {
  Talk({1});
  std::vector<int16_t> samples(480, 123);
  uint32_t written = 0;
  EXPECT_EQ(mixer.PullMixedData(480, 2, 1, 0, samples.data(), written), -1);
  EXPECT_THAT(samples, Each(0));
}

TEST_F(OutputMixerTest, RemoteUsersAreHeardTogetherInEachMode) {
  for (const AudioMixMode mode : {kMixConference, kMixSum}) {
    mixer.SetAudioMixingMode(mode);
    const std::vector<int16_t> heard = Talk({1, 2});
    for (const uint32_t uid : {1, 2}) EXPECT_NEAR(Loudness(heard, uid), 4000, 300) << mode << " " << uid;
  }
  EXPECT_GT(mixer.output_level().Level(), 0);
}

// What Opus itself makes of the same packets is the judge.
TEST_F(OutputMixerTest, ASingleTalkerIsHeardSampleBySample) {
  constexpr int kOpusAt16kHz = 120;
  constexpr int kRate = 16000;
  constexpr int kFrame = kRate / 50;
  OpusEncoder* const encoder = opus_encoder_create(kRate, 1, OPUS_APPLICATION_VOIP, nullptr);
  OpusDecoder* const judge = opus_decoder_create(kRate, 1, nullptr);
  std::vector<int16_t> expected, heard;
  for (uint16_t n = 0; n < 100; ++n) {
    std::vector<int16_t> said = sounds::ToneBlock(300, 8000, kRate, 2 * n);
    std::ranges::copy(sounds::ToneBlock(300, 8000, kRate, 2 * n + 1), std::back_inserter(said));
    std::vector<uint8_t> packet(1000);
    packet.resize(opus_encode(encoder, said.data(), kFrame, packet.data(), 1000));
    int16_t decoded[kFrame];
    ASSERT_EQ(opus_decode(judge, packet.data(), static_cast<int>(packet.size()), decoded, kFrame, 0), kFrame);
    expected.insert(expected.end(), decoded, decoded + kFrame);

    ASSERT_EQ(mixer.PushPayload(1, packet, kOpusAt16kHz, uint32_t{n} * kFrame, n, 1), 0);
    for (int i = 0; i < 2; ++i) {
      int16_t block[kRate / 100];
      uint32_t written = 0;
      mixer.PullMixedData(kRate / 100, 2, 1, kRate, block, written);
      heard.insert(heard.end(), block, block + written);
      TickTime::AdvanceFakeClock(10);
    }
  }
  opus_encoder_destroy(encoder);
  opus_decoder_destroy(judge);
  // The last second.
  EXPECT_NE(std::search(expected.begin(), expected.end(), heard.end() - kRate, heard.end()), expected.end());
}

TEST_F(OutputMixerTest, BinauralUsersSitOnEitherSide) {
  mixer.EnableStereoPlayout(true);
  const std::vector<int16_t> heard = Talk({1, 2}, 50, 2);
  EXPECT_NEAR(Loudness(heard, 1, 2, 0), 4000, 300);
  EXPECT_NEAR(Loudness(heard, 1, 2, 1), 400, 50);
  EXPECT_NEAR(Loudness(heard, 2, 2, 0), 400, 50);
  EXPECT_NEAR(Loudness(heard, 2, 2, 1), 4000, 300);
}

TEST_F(OutputMixerTest, AUserWhoIsGoneIsForgotten) {
  Talk({1, 2});
  int64_t last_ms = 0;
  EXPECT_EQ(mixer.GetLastReceivedTimeMs(1, last_ms), 0);
  Talk({2}, 1499);
  EXPECT_EQ(mixer.GetLastReceivedTimeMs(1, last_ms), 0);
  Talk({2}, 2);
  EXPECT_EQ(mixer.GetLastReceivedTimeMs(1, last_ms), -1);
  EXPECT_NEAR(Loudness(Talk({2}, 1), 2), 4000, 300);
}

TEST_F(OutputMixerTest, AUserWhoComesBackIsHeardAtOnce) {
  for (const int muted_blocks : {0, 150}) {
    Talk({1}, 600);
    Talk({}, 30 + muted_blocks);
    time = muted_blocks;
    EXPECT_NEAR(Loudness(Talk({1}), 1), 4000, 400) << muted_blocks;
  }
}

TEST_F(OutputMixerTest, NobodyIsLateAfterTheLoudspeakerWasAway) {
  for (const int away_blocks : {150, 500}) {
    Talk({1}, 100);
    for (int i = 0; i < away_blocks; ++i, ++time) {
      Say(1);
      TickTime::AdvanceFakeClock(10);
    }
    Talk({1}, 50);
    uint32_t played = 0;
    ASSERT_EQ(mixer.GetPlayoutTimestampNir(1, played), 0);
    EXPECT_LT(time * 160 - played, 200 * 16u) << away_blocks;
  }
}

TEST_F(OutputMixerTest, APacketThatWasSentAgainDoesNotEndItsUser) {
  Talk({1}, 1200);
  Talk({}, 30);
  time -= 250;
  Talk({1}, 1);
  uint32_t played = 0;
  EXPECT_EQ(mixer.GetPlayoutTimestampNir(1, played), 0);
  EXPECT_GT(played, 1150 * 160u);
}

TEST_F(OutputMixerTest, NewUsersGetTheDelaysOfAll) {
  EXPECT_EQ(mixer.SetMinimumPlayoutDelay(1, 100), -1);
  mixer.SetMinimumPlayoutDelay(0, 300);
  Talk({1}, 450);
  int delay_ms = 0;
  EXPECT_EQ(mixer.GetJitterBufferDelayMs(1, delay_ms), 0);
  EXPECT_NEAR(delay_ms, 300, 60);
}

TEST_F(OutputMixerTest, ReportsSpeakersAtTheInterval) {
  RecordingNetEQ neteq;
  mixer.set_neteq_statistics(&neteq);
  struct Case {
    int interval_ms;
    int reports;
  };
  Talk({1, 2});
  for (const auto& [interval_ms, reports] : {Case{5, 100}, {200, 5}, {0, 0}}) {
    mixer.SetVolumeReportEnable(interval_ms, 10);
    neteq.speaker_reports = 0;
    Talk({1, 2}, 100);
    EXPECT_EQ(neteq.speaker_reports, reports) << interval_ms;
  }
}

TEST_F(OutputMixerTest, ReportsOnceThatSomebodyHasFallenSilent) {
  for (const int interval_ms : {200, 1500}) {
    RecordingNetEQ neteq;
    mixer.set_neteq_statistics(&neteq);
    mixer.SetVolumeReportEnable(interval_ms, 10);
    for (int word = 0; word < 6; ++word) {
      Talk({2, 3}, 50);
      Talk({3}, 67);  // so that the reports meet each word at another place
    }
    Talk({3}, 300);
    EXPECT_THAT(neteq.volumes[2], testing::Contains(0).Times(1)) << interval_ms;
    EXPECT_EQ(neteq.volumes[2].back(), 0) << interval_ms;
    EXPECT_THAT(neteq.volumes[3], Each(testing::Gt(0))) << interval_ms;
  }
}

TEST_F(OutputMixerTest, TheGainMutesAndRaises) {
  WriteFile(1000);
  mixer.StartRenderFarendAudioFile(path.c_str(), 1, false, false);
  mixer.SetPlayoutSignalMultiplier(200);
  for (int i = 0; i < 5; ++i) Play();
  EXPECT_NEAR(Loudness(Play(), 9), 8000, 500);  // a file alone
  mixer.StopRenderFarendAudioFile();

  struct Case {
    int percent;
    double loudness;
  };
  for (const auto& [percent, loudness] : {Case{-10, 0}, {100, 4000}, {200, 8100}}) {
    mixer.SetPlayoutSignalMultiplier(percent);
    EXPECT_NEAR(Loudness(Talk({1}), 1), loudness, 500) << percent;
  }
}

TEST_F(OutputMixerTest, TheNearEndLearnsWhatWillEcho) {
  WriteFile(10);
  mixer.StartRenderFarendAudioFile(path.c_str(), 1, false, false);
  for (int i = 0; i < 5; ++i) Play();  // nobody else is there
  EXPECT_NEAR(Amplitude(near_end.played, ToneOf(9)), 4000, 300);
  for (int i = 0; i < 10; ++i) Play();
  EXPECT_EQ(Amplitude(near_end.played, ToneOf(9)), 0);  // and that it is over

  near_end.set_sample_rate_hz(32000);
  Talk({1, 2});
  EXPECT_EQ(near_end.played.sample_rate_hz_, 32000);
  EXPECT_NEAR(Amplitude(near_end.played, ToneOf(1)), 4000, 300);
  EXPECT_NEAR(Amplitude(near_end.played, ToneOf(2)), 4000, 300);
}

// Where the near end isn't processed, it would only count what is played.
TEST_F(OutputMixerTest, ANearEndAtFullBandLearnsItInLiveBroadcastsOnly) {
  struct Profile final : AudioProfile {
    int32_t GetInt(const char* key, int32_t absent) const override {
      return std::string(key) == "applicationMode" ? mode : absent;
    }
    int mode = 0;
  } profile;
  AudioProfile::Install(&profile);
  constexpr int kFullBand = 122;  // Opus; its silence
  const std::vector<uint8_t> payload = {0xF8, 0xFF, 0xFE};
  const struct {
    int near_end_hz, mode, learned_hz;
  } kCases[] = {{48000, 0, 0}, {48000, 1, 48000}, {32000, 0, 32000}};
  for (const auto& c : kCases) {
    profile.mode = c.mode;
    near_end.set_sample_rate_hz(c.near_end_hz);
    near_end.played = {};
    mixer.PushPayload(1, payload, kFullBand, 0, 0, 1);
    Play();
    EXPECT_EQ(near_end.played.sample_rate_hz_, c.learned_hz);
  }
  AudioProfile::Install(nullptr);
}

// ---- The file that plays along

TEST_F(OutputMixerTest, AFilePlaysAsOftenAsAsked) {
  WriteFile(20);
  struct Case {
    int cycles;
    int blocks;  // the last cycle ends with a block that isn't full
  };
  for (const auto& [cycles, blocks] : {Case{1, 21}, {3, 61}}) {
    EXPECT_EQ(mixer.StartRenderFarendAudioFile(path.c_str(), cycles, false, false), 200);
    int played = 0;
    do {
      Play();
    } while (++played < 1000 && !mixer.AudioFileMixingFinished());
    EXPECT_EQ(played, blocks);
    EXPECT_THAT(Play(), Each(0));
  }
  mixer.StartRenderFarendAudioFile(path.c_str(), -1, false, false);
  for (int i = 0; i < 500; ++i) Play();
  EXPECT_FALSE(mixer.AudioFileMixingFinished());
  mixer.StopRenderFarendAudioFile();
  Play();  // what the resampler still has
  EXPECT_THAT(Play(), Each(0));
}

TEST_F(OutputMixerTest, AFileIsHeardWithTheUsersInEachMode) {
  WriteFile(1000, 44100);
  mixer.StartRenderFarendAudioFile(path.c_str(), 1, false, false);
  mixer.SetRenderFarendAudioFileVolume(50);
  for (const AudioMixMode mode : {kMixConference, kMixSum, kMixBinaural}) {
    mixer.SetAudioMixingMode(mode);
    const std::vector<int16_t> heard = Talk({1}, 50, 2);
    EXPECT_NEAR(Loudness(heard, 1, 2), 4000, 300) << mode;
    EXPECT_NEAR(Loudness(heard, 9, 2), 2000, 300) << mode;
  }
}

TEST_F(OutputMixerTest, AFileIsSentWhenAsked) {
  WriteFile(1000);
  for (const bool replace : {true, false}) {
    mixer.StartRenderFarendAudioFile(path.c_str(), 1, true, replace);
    for (const int near_end_hz : {16000, 32000}) {
      near_end.set_sample_rate_hz(near_end_hz);
      for (int i = 0; i < 5; ++i) Play();
      EXPECT_NEAR(near_end.file_loudness, 4000, 300);
      EXPECT_EQ(near_end.file_mode, replace ? kFileReplaces : kFileMixes);
    }
  }
}

TEST_F(OutputMixerTest, AMissingFileLeavesTheOneThatPlays) {
  WriteFile(1000);
  mixer.StartRenderFarendAudioFile(path.c_str(), 1, false, false);
  EXPECT_EQ(mixer.StartRenderFarendAudioFile("/nowhere.wav", 1, false, false), -1);
  for (int i = 0; i < 5; ++i) Play();
  EXPECT_NEAR(Loudness(Play(), 9), 4000, 300);
}

TEST_F(OutputMixerTest, TheNextEngineGoesOnWithTheFile) {
  WriteFile(100);
  mixer.StartRenderFarendAudioFile(path.c_str(), 1, true, false);
  mixer.SetRenderFarendAudioFileMode(true);
  for (int i = 0; i < 30; ++i) Play();
  mixer.StoreFarendAudioFileState();

  OutputMixer next(1, near_end, engine);
  next.RestoreFarendAudioFileState();
  EXPECT_EQ(next.GetRenderFarendAudioFilePlayedMs(), 300);
  EXPECT_EQ(next.GetRenderFarendAudioFileLengthMs(), 1000);
  near_end.file_mode = kFileMixes;
  std::vector<int16_t> samples(kDeviceRate / 100);
  uint32_t written = 0;
  next.PullMixedData(kDeviceRate / 100, 2, 1, kDeviceRate, samples.data(), written);
  EXPECT_EQ(near_end.file_mode, kFileReplaces);  // else the microphone would be heard again

  next.StopRenderFarendAudioFile();
  next.StoreFarendAudioFileState();
  OutputMixer third(1, near_end, engine);
  third.RestoreFarendAudioFileState();
  EXPECT_LE(third.GetRenderFarendAudioFileLengthMs(), 0);  // a file that was stopped stays so
}

// ---- The application

class Listener final : public vocta::media::IAudioFrameObserver {
 public:
  bool onCapturedAudioFrame(AudioFrame& frame) override { return false; }
  bool onPlayedAudioFrame(AudioFrame& frame) override {
    std::fill_n(frame.buffer, frame.samples * frame.channels, 0);
    return true;
  }
  void onRemoteUserAudioFrame(uint32_t uid, AudioFrame& frame) override {
    const std::span samples(frame.buffer, static_cast<size_t>(frame.samples));
    loudness[uid] = Amplitude(samples, ToneOf(uid), frame.samplesPerSec);
    std::ranges::fill(samples, 0);
  }
  std::map<uint32_t, double> loudness;
};

TEST_F(OutputMixerTest, TheApplicationHearsEachUserAndChangesTheMixOnly) {
  Listener listener;
  ExternalAudioFrameObserver.Set(&listener);
  for (const AudioMixMode mode : {kMixConference, kMixSum, kMixBinaural}) {
    mixer.SetAudioMixingMode(mode);
    listener.loudness.clear();
    mixer.SetFarendRawDataFormat(16000, 1, kRawAudioRead);
    EXPECT_NEAR(Loudness(Talk({1, 2}, 50, 2), 1, 2), 4000, 300) << mode;
    EXPECT_THAT(listener.loudness, ElementsAre(testing::Pair(1, DoubleNear(4000, 300)),
                                               testing::Pair(2, DoubleNear(4000, 300))));
    mixer.SetFarendRawDataFormat(16000, 1, kRawAudioReadWrite);
    EXPECT_NEAR(Loudness(Talk({1, 2}, 50, 2), 1, 2), 0, 1) << mode;
  }
}

TEST_F(OutputMixerTest, ABlockThatIsTooShortLeavesTheMixUnobserved) {
  Listener listener;
  ExternalAudioFrameObserver.Set(&listener);
  mixer.SetFarendRawDataFormat(16000, 1, kRawAudioReadWrite);
  mixer.SetFarendRawDataInterval(100);
  EXPECT_NEAR(Loudness(Talk({1}), 1), 4000, 300);
}

// ---- Threads

TEST_F(OutputMixerTest, ServesThreeThreads) {
  TickTime::UseRealClock();
  WriteFile(3);
  std::atomic<bool> is_over = false;
  std::atomic<int> played = 0;
  std::thread device([&] {
    for (; !is_over; ++played) Play();
  });
  std::thread network([&] {
    const std::vector<uint8_t> payload = L16(sounds::ToneBlock(400, 4000, 16000));
    for (uint32_t i = 0; !is_over; ++i) mixer.PushPayload(i % 5, payload, kL16At16kHz, i / 5 * 160, i / 5, 1);
  });
  RecordingNetEQ neteq;
  for (int i = 0; played < 500; ++i) {
    mixer.set_neteq_statistics(i % 2 == 0 ? &neteq : nullptr);
    mixer.SetAudioMixingMode(static_cast<AudioMixMode>(i % 3));
    mixer.SetPlayoutSignalMultiplier(i);
    mixer.SetMinimumPlayoutDelay(0, i % 500);
    mixer.StartRenderFarendAudioFile(path.c_str(), 1, true, false);
    mixer.SetVolumeReportEnable(i % 50, 3);
  }
  is_over = true;
  device.join();
  network.join();
  mixer.set_neteq_statistics(nullptr);
}

}  // namespace
}  // namespace VoctaRTC
