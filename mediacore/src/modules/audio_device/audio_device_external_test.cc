#include "modules/audio_device/audio_device_external.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

#include "modules/audio_coding/codecs/audio_profile.h"
#include "modules/audio_device/mock_audio_transport.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

using testing::_;
using testing::AtLeast;
using testing::Return;

class RateProfile final : public AudioProfile {
 public:
  explicit RateProfile(int32_t rate) : rate_(rate) { Install(this); }
  ~RateProfile() override { Install(nullptr); }
  int32_t GetInt(const char* key, int32_t absent) const override {
    return std::string_view(key) == "audioSampleRate" ? rate_ : absent;
  }

 private:
  const int32_t rate_;
};

TEST(AudioDeviceExternalTest, RunsBothDirectionsEvery10Ms) {
  RateProfile profile(32000);
  testing::StrictMock<MockAudioTransport> transport;
  AudioDeviceBuffer buffer;
  buffer.RegisterAudioCallback(&transport);
  AudioDeviceExternal device(1);
  device.AttachAudioBuffer(&buffer);
  const int64_t start = TickTime::Milliseconds();  // before the timer, whose late ticks come in a rush
  ASSERT_EQ(device.Init(), 0);
  EXPECT_EQ(device.StartRecording(), -1);
  ASSERT_EQ(device.InitPlayout(), 0);
  ASSERT_EQ(device.InitRecording(), 0);
  EXPECT_EQ(device.SetRecordingDevice(uint16_t{0}), -1);

  const auto enough = EventWrapper::Create();
  int blocks = 0;
  EXPECT_CALL(transport, NeedMorePlayData(320, 2, 1, 32000, _, _))
      .Times(AtLeast(20))
      .WillRepeatedly(Return(0));
  EXPECT_CALL(transport, RecordedDataIsAvailable(_, 320, 2, 1, 32000, _, _, _, _, _))
      .Times(AtLeast(20))
      .WillRepeatedly([&](auto&&...) {
        if (++blocks == 20) enough->Set();
        return 0;
      });
  ASSERT_EQ(device.StartPlayout(), 0);
  ASSERT_EQ(device.StartRecording(), 0);
  EXPECT_EQ(device.InitPlayout(), -1);
  ASSERT_EQ(enough->Wait(60'000), kEventSignalled);
  EXPECT_GE(TickTime::Milliseconds() - start, 180);

  // Both directions end with the device.
  EXPECT_EQ(device.Terminate(), 0);
  EXPECT_FALSE(device.Playing());
  ASSERT_EQ(device.Init(), 0);
  EXPECT_EQ(device.InitPlayout(), 0);
}

TEST(AudioDeviceExternalTest, LateBlocksAreMadeUpForUpTo100Ms) {
  ScopedFakeClock clock;
  testing::NiceMock<MockAudioTransport> transport;
  AudioDeviceBuffer buffer;
  buffer.RegisterAudioCallback(&transport);
  AudioDeviceExternal device(1);
  device.AttachAudioBuffer(&buffer);
  device.Init();
  device.InitRecording();
  const auto captured = EventWrapper::Create();
  std::atomic<int> awaited = 0;
  ON_CALL(transport, RecordedDataIsAvailable).WillByDefault([&](auto&&...) {
    if (--awaited == 0) captured->Set();
    return 0;
  });
  ASSERT_EQ(device.StartRecording(), 0);
  struct Case {
    int late_ms, blocks;
  };
  for (const auto& [late_ms, blocks] : {Case{10, 1}, {70, 7}, {5000, 10}, {10, 1}}) {
    awaited = blocks;
    TickTime::AdvanceFakeClock(late_ms);
    EXPECT_EQ(captured->Wait(60'000), kEventSignalled) << late_ms;
    EXPECT_EQ(awaited, 0) << late_ms;
  }
}

}  // namespace
}  // namespace VoctaRTC
