/*
 * Runs the module against a scripted device, a mock observer and a fake clock, so that results,
 * reports and intervals can be checked without hardware. The tests set fields of FakeDevice, call
 * the module and then compare return codes or the device's counters. The last test instead builds
 * its module through CreateAudioDeviceModule.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "modules/audio_device/audio_device_dummy.h"
#include "modules/audio_device/audio_device_module_impl.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

using testing::StrictMock;

// Methods that aren't overridden keep the dummy's answers. The lifecycle test relies on this,
// because its stream calls have to fail.
class FakeDevice final : public AudioDeviceDummy {
 public:
  int32_t Init() override {
    ++inits;
    return init_result;
  }
  int32_t Terminate() override {
    ++terminates;
    return terminate_result;
  }
  int32_t SetPlayoutBuffer(BufferType, uint16_t size_ms) override {
    buffer_ms = size_ms;
    return 0;
  }
  int32_t SetStereoPlayout(bool) override { return stereo_result; }
  bool PlayoutWarning() const override { return playout_warning; }
  bool RecordingError() const override { return recording_error; }
  void ClearPlayoutWarning() override { playout_warning = false; }
  void ClearRecordingError() override { recording_error = false; }
  // Reports a change once, since the exchange resets the flag as it is read. The mode is written
  // even when the result is false.
  bool DataSourceChange(RoutingMode& mode) override {
    mode = kRoutingSpeakerphone;
    return std::exchange(data_source_change, false);
  }

  int inits = 0;
  int terminates = 0;
  int32_t init_result = 0;
  int32_t terminate_result = 0;
  int32_t stereo_result = 0;
  int buffer_ms = 0;
  bool playout_warning = false;
  bool recording_error = false;
  bool data_source_change = false;
};

class MockObserver : public AudioDeviceObserver {
 public:
  MOCK_METHOD(void, OnErrorIsReported, (EventCode), (override));
  MOCK_METHOD(void, OnWarningIsReported, (EventCode), (override));
  MOCK_METHOD(void, OnDeviceChange, (), (override));
  MOCK_METHOD(void, OnDataSourceChange, (RoutingMode), (override));
};

class AudioDeviceModuleTest : public testing::Test {
 protected:
  // The clock goes on from the time at which the module was made.
  AudioDeviceModuleTest() { TickTime::UseFakeClock(TickTime::Milliseconds()); }
  // The fake clock is global, so it is taken away again before other tests run.
  ~AudioDeviceModuleTest() override { TickTime::UseRealClock(); }

  // The module owns the device and this pointer just looks in. It has to be declared before
  // module_, whose initialiser uses it.
  FakeDevice* const device_ = new FakeDevice;
  AudioDeviceModuleImpl module_{
      7, {std::make_unique<AudioDeviceUtilityDummy>(), std::unique_ptr<AudioDeviceGeneric>(device_)}};
};

// A failed Init leaves the module uninitialised and can be tried again, while an Init after a
// successful one doesn't reach the device. Three calls therefore give two device inits.
TEST_F(AudioDeviceModuleTest, LifecycleFailuresHaveTheirCodes) {
  EXPECT_EQ(module_.InitPlayout(), -1);
  device_->init_result = -1;
  EXPECT_EQ(module_.Init(), 1005);
  EXPECT_FALSE(module_.Initialized());
  device_->init_result = 0;
  EXPECT_EQ(module_.Init(), 0);
  EXPECT_EQ(module_.Init(), 0);
  EXPECT_EQ(device_->inits, 2);

  // The dummy refuses these steps, and each refusal comes back as the step's own code instead of
  // -1.
  EXPECT_EQ(module_.InitPlayout(), 1008);
  EXPECT_EQ(module_.StartPlayout(), 1009);
  EXPECT_EQ(module_.StopPlayout(), 1010);
  EXPECT_EQ(module_.InitRecording(), 1011);
  EXPECT_EQ(module_.StartRecording(), 1012);
  EXPECT_EQ(module_.StopRecording(), 1013);
  EXPECT_EQ(module_.InitLoopbackRecording(), 1022);
  EXPECT_EQ(module_.StartLoopbackRecording(), 1023);
  EXPECT_EQ(module_.StopLoopbackRecording(), 1024);
}

// StrictMock turns an unexpected report into a failure, so the polls also prove what isn't
// reported.
TEST_F(AudioDeviceModuleTest, WarningsAreReportedEvery5SecondsAndErrorsAlways) {
  StrictMock<MockObserver> observer;
  device_->playout_warning = true;
  module_.Process();
  EXPECT_FALSE(device_->playout_warning);  // without an observer too
  module_.RegisterEventObserver(&observer);

  struct Poll {
    int after_ms;
    bool reports_warning;
  };
  // The waits add up to 0, 1000 and 5100 ms. The third poll comes 4100 ms after the second but
  // 5100 ms after the reported warning, which shows that the interval runs from the last report
  // and not from the last poll.
  for (const Poll& poll : {Poll{0, true}, {1000, false}, {4100, true}}) {
    SCOPED_TRACE(poll.after_ms);
    TickTime::AdvanceFakeClock(poll.after_ms);
    device_->playout_warning = device_->recording_error = true;
    // The bool becomes a count of 0 or 1.
    EXPECT_CALL(observer, OnWarningIsReported(AudioDeviceObserver::kPlayoutWarning))
        .Times(poll.reports_warning);
    EXPECT_CALL(observer, OnErrorIsReported(AudioDeviceObserver::kRecordingError));
    module_.Process();
    // Checked after each poll, so that a report in one can't make up for a missing one in another.
    testing::Mock::VerifyAndClearExpectations(&observer);
  }
  // The clock hasn't moved since Process ran, so the whole interval of 1000 ms is left.
  EXPECT_EQ(module_.TimeUntilNextProcess(), 1000);

  device_->data_source_change = true;
  EXPECT_CALL(observer, OnDataSourceChange(kRoutingSpeakerphone));
  module_.Process();
}

TEST_F(AudioDeviceModuleTest, SwitchesToTheExternalDeviceAndBack) {
  ASSERT_EQ(module_.Init(), 0);
  // A device that can't be terminated stays active, and the next attempt terminates it again,
  // hence the count of 2 below.
  device_->terminate_result = -1;  // it still runs
  EXPECT_EQ(module_.SetExternalDevice(true), -1);
  device_->terminate_result = 0;
  EXPECT_EQ(module_.SetExternalDevice(true), 0);
  EXPECT_EQ(device_->terminates, 2);
  EXPECT_TRUE(module_.Initialized());
  char name[AudioDeviceModule::kMaxDeviceNameSize];
  EXPECT_EQ(module_.PlayoutDeviceName(0, name, nullptr), 0);
  EXPECT_STREQ(name, "External Audio Output Device");
  EXPECT_EQ(module_.SetExternalDevice(true), 0);
  EXPECT_EQ(module_.SetExternalDevice(false), 0);
  // One init comes from Init and one from switching back. The repeated switch to the external
  // device added none.
  EXPECT_EQ(device_->inits, 2);
}

TEST_F(AudioDeviceModuleTest, ChecksSettings) {
  ASSERT_EQ(module_.Init(), 0);
  struct Size {
    AudioDeviceModule::BufferType type;
    uint16_t ms;
    int32_t result;
  };
  // Fixed sizes are accepted from 10 to 250 ms inclusive. The adaptive type passes with 0, so the
  // range doesn't apply to it.
  for (const Size& size : {Size{AudioDeviceModule::kFixedBufferSize, 9, -1},
                           {AudioDeviceModule::kFixedBufferSize, 10, 0},
                           {AudioDeviceModule::kFixedBufferSize, 250, 0},
                           {AudioDeviceModule::kFixedBufferSize, 251, -1},
                           {AudioDeviceModule::kAdaptiveBufferSize, 0, 0}}) {
    EXPECT_EQ(module_.SetPlayoutBuffer(size.type, size.ms), size.result) << size.ms;
  }

  EXPECT_EQ(module_.SetStereoPlayout(true), 0);
  // Only -1 from the device is a failure for this setter, so -2 still gives 0.
  device_->stereo_result = -2;
  EXPECT_EQ(module_.SetStereoPlayout(false), 0);
  device_->stereo_result = -1;
  EXPECT_EQ(module_.SetStereoPlayout(false), -1);

  // The device's refusal above left the last error alone, whereas the null name, which the module
  // rejects itself, sets it.
  EXPECT_EQ(module_.LastError(), 0);
  EXPECT_EQ(module_.PlayoutDeviceName(0, nullptr, nullptr), -1);
  EXPECT_EQ(module_.LastError(), 1);
}

TEST(CreateAudioDeviceModuleTest, OffersTheDummyButNoForeignLayers) {
  EXPECT_EQ(CreateAudioDeviceModule(1, AudioDeviceModule::kLinuxAlsaAudio), nullptr);
  AudioDeviceModule* const module = CreateAudioDeviceModule(1, AudioDeviceModule::kDummyAudio);
  ASSERT_NE(module, nullptr);
  // The count starts at 0, so the creator must call AddRef before relying on Release.
  EXPECT_EQ(module->AddRef(), 1);
  EXPECT_EQ(module->Init(), 0);
  EXPECT_EQ(module->PlayoutDevices(), -1);
  EXPECT_FALSE(module->BuiltInAECIsAvailable());
  EXPECT_EQ(module->InitRecording(), 1011);
  EXPECT_EQ(module->Release(), 0);
}

}  // namespace
}  // namespace VoctaRTC
