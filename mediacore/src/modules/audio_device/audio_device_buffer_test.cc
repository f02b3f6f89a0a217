#include "modules/audio_device/audio_device_buffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "modules/audio_device/mock_audio_transport.h"
#include "system_wrappers/logging/test_trace.h"

namespace VoctaRTC {
namespace {

using testing::_;
using testing::DoAll;
using testing::Each;
using testing::ElementsAre;
using testing::Return;
using testing::SetArgReferee;

class AudioDeviceBufferTest : public testing::Test {
 protected:
  AudioDeviceBufferTest() {
    buffer_.SetRecordingSampleRate(32000);
    buffer_.SetPlayoutSampleRate(32000);
    buffer_.SetRecordingChannels(2);
    buffer_.SetPlayoutChannels(2);
    buffer_.RegisterAudioCallback(&transport_);
  }

  testing::StrictMock<MockAudioTransport> transport_;
  AudioDeviceBuffer buffer_;
};

TEST_F(AudioDeviceBufferTest, DeliversABlockWithWhatBelongsToIt) {
  const std::vector<int16_t> block(640, 5);
  EXPECT_EQ(buffer_.DeliverRecordedData(), -1);
  EXPECT_EQ(buffer_.SetRecordedBuffer(block.data(), 961), -1);
  ASSERT_EQ(buffer_.SetRecordedBuffer(block.data(), 320), 0);
  buffer_.SetVQEData(30, 12, -1);
  buffer_.SetCurrentMicLevel(100);
  buffer_.SetTypingStatus(true);
  EXPECT_CALL(transport_, RecordedDataIsAvailable(_, 320, 4, 2, 32000, 42, -1, 100, true, _))
      .WillOnce(DoAll(SetArgReferee<9>(80), Return(0)))
      .WillOnce(DoAll(SetArgReferee<9>(10), Return(-1)));
  buffer_.DeliverRecordedData();
  buffer_.DeliverRecordedData();
  EXPECT_EQ(buffer_.NewMicLevel(), 80u);
  EXPECT_EQ(buffer_.GetRecordCount(), 2u);
}

TEST_F(AudioDeviceBufferTest, PicksOneSideOfAStereoRecording) {
  const int16_t block[] = {1, -1, 2, -2, 3, -3};
  std::vector<int16_t> delivered;
  EXPECT_CALL(transport_, RecordedDataIsAvailable(_, 3, 2, 1, 32000, _, _, _, _, _))
      .WillRepeatedly([&](const int16_t* samples, uint32_t frames, auto&&...) {
        delivered.assign(samples, samples + frames);
        return 0;
      });
  ASSERT_EQ(buffer_.SetRecordingChannel(AudioDeviceModule::kChannelRight), 0);
  buffer_.SetRecordedBuffer(block, 3);
  buffer_.DeliverRecordedData();
  EXPECT_THAT(delivered, ElementsAre(-1, -2, -3));

  // The choice waits while the device records in mono.
  buffer_.SetRecordingChannels(1);
  EXPECT_EQ(buffer_.SetRecordingChannel(AudioDeviceModule::kChannelLeft), -1);
  buffer_.SetRecordedBuffer(block, 3);
  buffer_.DeliverRecordedData();
  EXPECT_THAT(delivered, ElementsAre(1, -1, 2));
}

TEST_F(AudioDeviceBufferTest, PlaysWhatTheTransportWritesAndSilenceForTheRest) {
  std::vector<int16_t> played(640, 99);
  EXPECT_EQ(buffer_.RequestPlayoutData(961), -1);
  EXPECT_CALL(transport_, NeedMorePlayData(320, 4, 2, 32000, _, _))
      .WillOnce([](uint32_t frames, auto, auto, auto, int16_t* samples, uint32_t& written) {
        std::fill_n(samples, 2 * frames, int16_t{7});
        written = frames;
        return 0;
      })
      .WillOnce(Return(-1));
  EXPECT_EQ(buffer_.RequestPlayoutData(320), 320);
  EXPECT_EQ(buffer_.GetPlayoutData(played.data()), 320);
  EXPECT_THAT(played, Each(7));

  EXPECT_EQ(buffer_.RequestPlayoutData(320), 0);
  EXPECT_EQ(buffer_.GetPlayoutData(played.data()), 320);
  EXPECT_THAT(played, Each(0));

  buffer_.RegisterAudioCallback(nullptr);
  EXPECT_EQ(buffer_.RequestPlayoutData(320), 0);
  EXPECT_EQ(buffer_.GetPlayoutCount(), 2u);
}

TEST_F(AudioDeviceBufferTest, WarnsOfHighDelayAtMostEvery501Blocks) {
  TraceCapture capture;
  const auto warnings = [&] {
    return std::ranges::count_if(capture.Lines(), [](const std::string& line) {
      return line.find("High audio device delay reported (render=200 ms, capture=101 ms)") != line.npos;
    });
  };
  buffer_.SetVQEData(200, 101, 0);
  EXPECT_EQ(warnings(), 1);
  for (int i = 0; i < 500; ++i) buffer_.SetVQEData(200, 101, 0);
  EXPECT_EQ(warnings(), 1);
  buffer_.SetVQEData(200, 101, 0);
  EXPECT_EQ(warnings(), 2);
}

TEST_F(AudioDeviceBufferTest, KeepsRecordingsInFiles) {
  const std::string path = testing::TempDir() + "recording" + std::to_string(getpid());
  const std::vector<int16_t> block(640, 5);
  EXPECT_EQ(buffer_.StartInputFileRecording("/no/such/folder/file"), -1);
  ASSERT_EQ(buffer_.StartInputFileRecording(path.c_str()), 0);
  buffer_.SetRecordedBuffer(block.data(), 320);
  buffer_.SetRecordedBuffer(block.data(), 320);
  buffer_.StopInputFileRecording();
  buffer_.SetRecordedBuffer(block.data(), 320);
  EXPECT_EQ(std::filesystem::file_size(path), 2u * 1280);
  std::filesystem::remove(path);
}

}  // namespace
}  // namespace VoctaRTC
