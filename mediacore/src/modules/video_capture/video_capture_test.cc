/*
 * Tests the capture module from two sides: frames pushed in by hand through VideoCaptureExternal,
 * and a simulated camera that the module opens by its id. Either way the pictures come back
 * through the callbacks of Sink, which keeps the last one and whatever else was reported. The
 * external tests run on a fake clock, so the time between two frames is exact. The camera tests
 * plug a camera in before they create the module, and their fixture checks at the end that no
 * capture session lives on.
 */
#include "modules/video_capture/video_capture.h"

#include <gmock/gmock.h>

#include <atomic>
#include <semaphore>
#include <thread>
#include <vector>

#include "platform/living_objects.h"
#include "platform/simulated_camera.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/logging/test_trace.h"
#include "system_wrappers/tick_time.h"
#include "testing/pictures/padded_frames.h"

namespace VoctaRTC {
namespace {

using simulated_camera::Camera;
using testing::ElementsAre;
using testing::HasSubstr;

struct Sink final : VideoCaptureDataCallback, VideoCaptureFeedBack {
  void OnIncomingCapturedFrame(int32_t, I420VideoFrame& frame) override {
    last.SwapFrame(&frame);
    ++frames;
    if (during_frame) during_frame();
  }
  void OnCaptureDelayChanged(int32_t, int32_t delay_ms) override { delays.push_back(delay_ms); }
  void OnCaptureFrameRate(int32_t, uint32_t rate) override { rates.push_back(rate); }
  void OnNoPictureAlarm(int32_t, VideoCaptureAlarm alarm) override { alarms.push_back(alarm); }

  I420VideoFrame last;
  std::atomic<int> frames = 0;
  std::function<void()> during_frame;
  std::vector<int> delays, rates, alarms;
};

class ExternalCapture : public testing::Test {
 protected:
  ExternalCapture() {
    module->RegisterCaptureDataCallback(sink);
    module->RegisterCaptureCallback(sink);
  }

  int Push(int after_ms = 33, int length = 12) {
    TickTime::AdvanceFakeClock(after_ms);
    return input->IncomingFrame(pixels, length, format);
  }

  // As 4x2 I420 these are the luma rows 1 to 4 and 5 to 8, then 20, 21 for U and 30, 31 for V: 8 +
  // 2 + 2 = 12 bytes, the default length of Push.
  const uint8_t pixels[16] = {1, 2, 3, 4, 5, 6, 7, 8, 20, 21, 30, 31};
  VideoCaptureCapability format = {.width = 4, .height = 2, .rawType = RawVideoType::kI420};
  const ScopedFakeClock clock;
  Sink sink;
  // Has to stand before the module: Create sets it, and a later initializer would put null back.
  // The module comes last also to be destroyed first, while the sink that it calls still exists.
  VideoCaptureExternal* input = nullptr;
  const VideoCaptureRef module = VideoCaptureFactory::Create(1, input);
};

TEST_F(ExternalCapture, ConvertsAndTagsFrames) {
  module->SetCaptureRotation(90);
  // Not a right angle, so the 90 stays.
  module->SetCaptureRotation(45);
  format.rawType = RawVideoType::kNV12;
  format.height = -2;
  ASSERT_EQ(Push(33, 16), 0);
  // The negative height turns the picture over, so the first row out is the second one in, which
  // starts with 5. NV12 interleaves the chroma as 20, 21, 30, 31, where the second V is 31.
  EXPECT_EQ(SampleAt(sink.last, kYPlane, 0, 0), 5);
  EXPECT_EQ(SampleAt(sink.last, kVPlane, 1, 0), 31);
  EXPECT_EQ(sink.last.get_rotation(), 90);
  EXPECT_EQ(sink.last.render_time_ms(), TickTime::Milliseconds());

  format.codecType = kVideoCodecTexture;
  // For a texture the length argument is its id, not a count of bytes; the buffer has only 16.
  ASSERT_EQ(Push(33, 77), 0);
  EXPECT_EQ(sink.last.texture().id, 77);
}

TEST_F(ExternalCapture, CopiesPlanesAndCountsTheirTimeFromNtp) {
  const int64_t ntp_ms = Clock::GetRealTimeClock()->CurrentNtpInMilliseconds() - 1'000'000;
  ASSERT_EQ(input->IncomingFrameI420({pixels, pixels + 8, pixels + 10, 4, 2, 2, 3, 2}, ntp_ms), 0);
  // Row 1, column 2 is pixels[1 * 4 + 2], which is 7. The rows are 3 samples wide but 4 apart;
  // counting by the width would give 6.
  EXPECT_EQ(SampleAt(sink.last, kYPlane, 2, 1), 7);
  EXPECT_NEAR(sink.last.render_time_ms(), TickTime::Milliseconds() - 1'000'000, 60'000);
}

TEST_F(ExternalCapture, RefusesWhatIsShortUnknownOrOfTheSameTime) {
  EXPECT_EQ(Push(), 0);
  // The clock hasn't moved since the last frame. The other bad pushes do move it, so each is
  // refused for its own fault.
  EXPECT_EQ(Push(0), -1);
  EXPECT_EQ(Push(33, 11), -1);
  format.strideY = 8;
  EXPECT_EQ(Push(33, 16), -1);
  format = {.width = 4, .height = 2};
  EXPECT_EQ(Push(), -1);
  format = {.width = 4, .height = 2, .rawType = RawVideoType::kI420, .codecType = kVideoCodecVP8};
  EXPECT_EQ(Push(), -1);
  EXPECT_EQ(sink.frames, 1);
}

TEST_F(ExternalCapture, PreDecimatorKeepsFifteenFramesASecondAtLeast) {
  module->StartCapture({.maxFrameRate = 5});
  module->EnableCapturePreDecimator(true);
  // Sixty frames 33 ms apart last about two seconds. At the 5 frames a second asked for, some 10
  // would pass; 30 mean 15 a second. A dropped frame returns 0 as well.
  for (int i = 0; i < 60; ++i) EXPECT_EQ(Push(), 0);
  EXPECT_NEAR(sink.frames, 30, 1);
}

TEST_F(ExternalCapture, ReportsDelayRateAndMissingPictures) {
  module->EnableNoPictureAlarm(true);
  module->EnableFrameRateCallback(true);
  module->SetCaptureDelay(40);
  // Three rounds without a picture raise the alarm once, not three times.
  for (int i = 0; i < 3; ++i) module->Process();
  EXPECT_EQ(module->CaptureDelay(), 0);
  for (int i = 0; i < 61; ++i) Push();
  module->Process();
  EXPECT_THAT(sink.alarms, ElementsAre(kAlarmRaised, kAlarmCleared));
  EXPECT_THAT(sink.rates, ElementsAre(30));
  EXPECT_THAT(sink.delays, ElementsAre(40));
  EXPECT_EQ(module->TimeUntilNextProcess(), 300);
}

class CameraCapture : public testing::Test {
 protected:
  ~CameraCapture() override {
    // The module references are locals of the tests and so are gone by now; a session that still
    // lives was leaked.
    simulated_camera::unplugAll();
    EXPECT_EQ(platform::living(platform::Kind::kCaptureSession), 0);
  }

  VideoCaptureRef Open(const Camera& camera) {
    simulated_camera::plugIn(camera);
    VideoCaptureRef module = VideoCaptureFactory::Create(1, camera.id.c_str());
    if (module) module->RegisterCaptureDataCallback(sink);
    return module;
  }

  const VideoCaptureCapability kVga = {.width = 640, .height = 480, .maxFrameRate = 30};
  Camera camera = {.runsInRealTime = false};
  Sink sink;
};

TEST_F(CameraCapture, OpensAtAPresetAndAFrameRateOfTheCamera) {
  const std::vector<simulated_camera::Size> all = camera.presets;
  // A size between the presets gets one that covers it, 640x480 for 640x360; if none is large
  // enough, the largest serves. The rate isn't simply the nearest: 24 with 15 and 30 on offer
  // gives 15, and 15 with 30 and 15 gives 30.
  const struct {
    VideoCaptureCapability request;
    std::vector<simulated_camera::Size> presets;
    std::vector<double> rates;
    simulated_camera::Format expected;
  } kCases[] = {
      {{1920, 1080, 30}, all, {30}, {{1280, 720}, 30}},
      {{1280, 720, 24}, {{352, 288}, {640, 480}}, {15, 30}, {{640, 480}, 15}},
      {{640, 360, 15}, all, {30, 15}, {{640, 480}, 30}},
      {{320, 240, 60}, all, {30, 60}, {{352, 288}, 60}},
  };
  for (const auto& test : kCases) {
    camera.presets = test.presets;
    camera.maxFrameRates = test.rates;
    const VideoCaptureRef module = Open(camera);
    ASSERT_EQ(module->StartCapture(test.request), 0);
    EXPECT_EQ(simulated_camera::waitUntilRunning(camera.id), test.expected) << test.request.width;
    simulated_camera::unplugAll();
  }
}

TEST_F(CameraCapture, ReadsEachPlaneOfAPaddedBufferInItsOwnPlace) {
  // Luma and U carry half the row number, V a quarter of the byte's column, so a wrong stride or
  // plane offset shows as a wrong sample. For x = 639, V's column 319 is byte 639, and 639 / 4 =
  // 159.
  camera.paint = [](const simulated_camera::Frame& frame) {
    for (int y = 0; y < frame.height; ++y) {
      std::fill_n(frame.luma + y * frame.lumaStride, frame.width, y / 2);
      for (int x = 0; x < frame.width; ++x)
        frame.chroma[y / 2 * frame.chromaStride + x] = x % 2 ? x / 4 : y / 2;
    }
  };
  const ScopedFakeClock clock;
  const VideoCaptureRef module = Open(camera);
  module->StartCapture(kVga);
  simulated_camera::waitUntilRunning(camera.id);
  TickTime::AdvanceFakeClock(33);
  ASSERT_TRUE(simulated_camera::deliverFrame(camera.id));

  ASSERT_EQ(sink.last.height(), 480);
  for (const auto& [x, y] : {std::pair{0, 0}, {639, 479}, {100, 300}}) {
    EXPECT_EQ(SampleAt(sink.last, kYPlane, x, y), y / 2);
    EXPECT_EQ(SampleAt(sink.last, kUPlane, x / 2, y / 2), y / 2);
    EXPECT_EQ(SampleAt(sink.last, kVPlane, x / 2, y / 2), x / 4);
  }
  // The sink still holds the picture, so the planes were copied and the camera's buffer was given
  // back.
  EXPECT_EQ(platform::living(platform::Kind::kPixelBuffer), 0);
}

TEST_F(CameraCapture, OneRunsAtATimeAndEachOnlyOnce) {
  const VideoCaptureRef first = Open(camera);
  VideoCaptureRef idle = Open({.id = "other"});
  EXPECT_EQ(first->StopCapture(), -1);
  EXPECT_EQ(first->StartCapture({640, 480, 61}), -1);
  EXPECT_EQ(first->StartCapture({640, 480, -1}), -1);
  ASSERT_EQ(first->StartCapture(kVga), 0);
  EXPECT_EQ(VideoCaptureFactory::Create(2, "other"), nullptr);
  EXPECT_EQ(idle->StartCapture(kVga), -1);
  idle.reset();

  EXPECT_TRUE(first->CaptureStarted());
  EXPECT_EQ(first->StopCapture(), 0);
  EXPECT_EQ(first->StartCapture(kVga), -1);
  EXPECT_FALSE(simulated_camera::deliverFrame(camera.id));
  EXPECT_NE(VideoCaptureFactory::Create(2, "other"), nullptr);
}

TEST_F(CameraCapture, LogsWhatGoesWrongWithTheDevice) {
  TraceCapture trace;
  EXPECT_EQ(VideoCaptureFactory::Create(1, ""), nullptr);
  EXPECT_EQ(VideoCaptureFactory::Create(1, "unknown"), nullptr);
  EXPECT_EQ(VideoCaptureFactory::Create(1, "\xFF"), nullptr);
  EXPECT_EQ(Open({.id = "busy", .canBeOpened = false}), nullptr);
  EXPECT_THAT(trace.LastLine(), HasSubstr("deviceInputWithDevice error:The camera can't be opened."));

  const VideoCaptureRef module = Open(camera);
  module->StartCapture(kVga);
  simulated_camera::waitUntilRunning(camera.id);
  simulated_camera::unplug(camera.id);
  EXPECT_THAT(trace.LastLine(), HasSubstr("[AVCaptureSession startRunning] error."));
}

TEST_F(CameraCapture, EndsOnlyAfterTheFrameThatIsBeingDelivered) {
  std::counting_semaphore<> began(0);
  std::atomic<bool> is_in_frame = false;
  sink.during_frame = [&] {
    is_in_frame = true;
    began.release();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // a slow consumer
    is_in_frame = false;
  };
  VideoCaptureRef module = Open({.id = "live"});
  module->StartCapture({352, 288, 30});
  // The third acquire normally returns while that frame's callback still sleeps. So the reset
  // falls into a delivery and has to wait for its end; if it returned at once, is_in_frame would
  // still be true.
  for (int i = 0; i < 3; ++i) began.acquire();
  module.reset();
  EXPECT_FALSE(is_in_frame);
  EXPECT_FALSE(simulated_camera::format("live"));
}

}  // namespace
}  // namespace VoctaRTC
