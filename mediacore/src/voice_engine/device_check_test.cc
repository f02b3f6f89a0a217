// The tests of the devices that the engine offers.
#include <gtest/gtest.h>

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
  engine.device().Play();  // the end
  EXPECT_EQ(engine.device().Play(), block);
  EXPECT_EQ(engine->base.StopTestPlayout(false), 0);
  EXPECT_FALSE(engine.device().playing);
}

// Collects 20 ms and "encodes" them by copying what fits: the first 60 samples.
struct FakeG7221c {
  std::vector<int16_t> samples;

  static int Create(void** instance) { return *instance = new FakeG7221c, 0; }
  static int Init(void*, int) { return 60; }
  static int Free(void* instance) { return delete static_cast<FakeG7221c*>(instance), 0; }
  static int Encode(void* instance, const int16_t* samples, int count, void* out) {
    auto& collected = static_cast<FakeG7221c*>(instance)->samples;
    collected.insert(collected.end(), samples, samples + count);
    if (collected.size() < 640) return 0;
    std::memcpy(out, collected.data(), 120);
    collected.clear();
    return 120;
  }
  static int Decode(void*, const void* frame, int, int16_t* out) {
    std::fill_n(out, 640, int16_t{0});
    std::memcpy(out, frame, 120);
    return 640;
  }
};
constexpr G7221cCodec kFakeCodec = {FakeG7221c::Create, FakeG7221c::Init,   FakeG7221c::Encode,
                                    FakeG7221c::Free,   FakeG7221c::Create, FakeG7221c::Init,
                                    FakeG7221c::Decode, FakeG7221c::Free};

TEST(DeviceCheckTest, RecordsALevelledIntro) {
  TestEngine engine;
  ChEBaseTestImpl test(engine->shared, &kFakeCodec);
  const TestFile file("intro.pcm");
  EXPECT_EQ(test.StartRecordIntro("/no/such/folder/intro.pcm", 32000), -1);
  EXPECT_EQ(test.StartRecordIntro(file.path(), 16000), -1);
  ASSERT_EQ(test.StartRecordIntro(file.path(), 32000), 0);
  uint32_t microphone_level = 0;
  for (int i = 0; i < 300; ++i) {
    const TestDevice::Block quiet = Tone(500, i, 1000);
    test.RecordedDataIsAvailable(quiet.data(), TestDevice::kBlock, 2, 1, TestDevice::kSampleRateHz, 0, 0, 0,
                                 false, microphone_level);
  }
  EXPECT_EQ(test.StopRecordIntro(), 0);

  ASSERT_EQ(test.StartMeetingDecode(file.path(), 48000), 0);
  int16_t loudest = 0;
  for (int i = 0; i < 299; ++i) {
    TestDevice::Block block(TestDevice::kBlock);
    uint32_t written = 0;
    test.NeedMorePlayData(TestDevice::kBlock, 2, 1, TestDevice::kSampleRateHz, block.data(), written);
    if (i > 100) loudest = std::max(loudest, *std::ranges::max_element(block));
  }
  EXPECT_GT(loudest, 4000);
  EXPECT_LT(loudest, 32767);
}

}  // namespace
}  // namespace VoctaRTC
