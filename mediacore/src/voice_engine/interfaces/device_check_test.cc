// The tests of the devices that the engine offers.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <limits>
#include <string>

#include "codecs/g7221c/file_codec.h"
#include "common_audio/audio_file/audio_file_writer_wave.h"
#include "voice_engine/test_engine.h"

namespace VoctaRTC {
namespace {

class LevelReports final : public ChENetEQ {
 public:
  int GetJitterStatistics(uint32_t, const JitterStatistics&) override { return 0; }
  int GetJitterStatisticsByPkt(uint32_t, const int64_t*, const uint16_t*) override { return 0; }
  int GetRecapStatistics(const uint8_t*, int) override { return 0; }
  int GetSpeakersReport(std::span<const SpeakerVolume> speakers, int) override {
    EXPECT_EQ(static_cast<uint32_t>(speakers[0].uid), 0xFFFFFFFF);
    volumes.push_back(speakers[0].volume);
    return 0;
  }
  std::vector<int> volumes;
};

TEST(DeviceCheckTest, MeasuresTheMicrophone) {
  LevelReports reports;
  TestEngine engine;
  engine->base.registerJitterStatisticsCallBack(reports);
  ASSERT_EQ(engine->base.InitHWTest(false), 0);
  ASSERT_EQ(engine->base.StartTestSend(500), 0);
  EXPECT_TRUE(engine.device().recording);
  for (int i = 0; i < 102; ++i) engine.device().Capture(Tone(440, i, 32767));
  EXPECT_EQ(reports.volumes.size(), 2u);  // every 51st block
  EXPECT_EQ(reports.volumes.back(), 249);
  EXPECT_EQ(engine->base.StopTestSend(), 0);
  EXPECT_FALSE(engine.device().recording);
  EXPECT_EQ(engine->base.TerminateTest(), 0);
  EXPECT_EQ(engine->base.Init(), 0);
}

TEST(DeviceCheckTest, PlaysAFileInALoop) {
  TestEngine engine;
  EXPECT_EQ(engine->base.StartTestPlayout("any.wav", -1), -1);
  ASSERT_EQ(engine->base.InitHWTest(true), 0);
  EXPECT_EQ(engine->base.StartTestPlayout("/no/such/file.wav", -1), 1);
  EXPECT_EQ(engine->base.StartTestPlayout(nullptr, 48000), 10036);

  const TestFile file("playout.wav");
  AudioFileWriterWave writer;
  ASSERT_TRUE(writer.AudioFileOpen(file.path(), TestDevice::kSampleRateHz, 1));
  TestDevice::Block block = Tone(100, 0);
  writer.AudioFileWrite(block.data());
  writer.AudioFileClose();
  ASSERT_EQ(engine->base.StartTestPlayout(file.path(), -1), 0);
  EXPECT_TRUE(engine.device().playing);
  EXPECT_EQ(engine.device().Play(), block);
  EXPECT_EQ(engine.device().Play(), block);
  EXPECT_EQ(engine->base.StopTestPlayout(false), 0);
  EXPECT_FALSE(engine.device().playing);
}

TEST(DeviceCheckTest, RecordsAndPlaysLevelledIntros) {
  TestEngine engine(AudioProcessing::Create(1), &g7221c::kFileCodec);
  ChEBase& base = engine->base;
  const TestFile file("intro.pcm");
  EXPECT_EQ(base.StartRecordIntro(file.path(), 8000, 1000), -1);
  for (const int loudness : {1000, 15000, 0}) {
    SCOPED_TRACE(loudness);
    ASSERT_EQ(base.InitHWTest(false), 0);
    EXPECT_EQ(base.StartRecordIntro("/no/such/folder/intro.pcm", 8000, 1000), -1);
    ASSERT_EQ(base.StartRecordIntro(file.path(), 8000, 1000), 0);
    ASSERT_EQ(base.StartTestSend(std::numeric_limits<int>::max()), 0);
    for (int i = 0; i < 300; ++i) engine.device().Capture(Tone(500, i, loudness));
    EXPECT_EQ(base.StopRecordIntro(), 0);
    EXPECT_EQ(base.StopTestSend(), 0);
    EXPECT_EQ(base.TerminateTest(), 0);
    EXPECT_EQ(std::filesystem::file_size(file.path()), 150 * 120u);

    ASSERT_EQ(base.InitHWTest(true), 0);
    EXPECT_EQ(base.StartTestPlayout(file.path(), 64000), -1);
    ASSERT_EQ(base.StartTestPlayout(file.path(), 48000), 0);
    int16_t loudest = 0;
    for (int i = 0; i < 299; ++i) {
      const TestDevice::Block block = engine.device().Play();
      if (i > 100) loudest = std::max(loudest, *std::ranges::max_element(block));
    }
    EXPECT_GE(loudest, loudness > 0 ? 4000 : 0);
    EXPECT_LE(loudest, loudness > 0 ? 20000 : 4);
    EXPECT_EQ(base.StopTestPlayout(true), 0);
    EXPECT_FALSE(engine.device().playing);
    EXPECT_EQ(base.TerminateTest(), 0);
  }
}

TEST(DeviceCheckTest, RefusesAnIntroOfAnotherCodec) {
  TestEngine engine(AudioProcessing::Create(1), &g7221c::kFileCodec);
  ASSERT_EQ(engine->base.InitHWTest(true), 0);
  const TestFile file("intro.amr");
  std::ofstream(file.path()) << "#!AMR\n" << std::string(1000, 'x');
  EXPECT_EQ(engine->base.StartTestPlayout(file.path(), 48000), -1);
  EXPECT_FALSE(engine.device().playing);
}

}  // namespace
}  // namespace VoctaRTC
