#include "video_engine/capture/vie_capturer.h"

#include <gmock/gmock.h>

#include <cmath>
#include <future>
#include <numbers>
#include <semaphore>

#include "platform/simulated_camera.h"
#include "system_wrappers/logging/test_trace.h"
#include "system_wrappers/tick_time.h"
#include "testing/pictures/patterns.h"
#include "testing/pictures/video_frames.h"
#include "video_engine/capture/vie_input_manager.h"

namespace VoctaRTC {
namespace {

using namespace testing;
using pictures::Picture;

struct Consumer : ViEFrameCallback {
  void DeliverFrame(StreamId, I420VideoFrame& frame, std::span<const uint32_t>) override {
    pictures.push_back(pictures::FromFrame(frame));
    I420VideoFrame taken;
    if (swaps) taken.SwapFrame(&frame);
    on_frame();
  }
  bool ProcessVideoFrame(I420VideoFrame&) override { return accepts; }
  void DelayChanged(int, int) override {}
  int GetPreferedFrameSettings(FrameFormat& format) override {
    format = preferred;
    return preferred.IsComplete() ? 0 : -1;
  }
  void ProviderDestroyed(int) override {}

  std::vector<Picture> pictures;
  bool accepts = true;
  bool swaps = false;
  FrameFormat preferred;
  std::function<void()> on_frame = [] {};
};

struct Provider : ViEFrameProviderBase {
  Provider() : ViEFrameProviderBase(1, 0) {}
  int FrameCallbackChanged() override { return 0; }
  void Deliver(StreamId target) {
    I420VideoFrame frame;
    ToFrame(pictures::Flat(4, 4, 99), &frame);
    DeliverFrame(frame, target);
  }
};

TEST(FrameProviderTest, FramesReachWhomTheyAreFor) {
  Provider provider;
  Consumer preview, feed, user, last_user;
  preview.swaps = true;
  provider.RegisterFrameCallback(kPreviewId, &preview);
  provider.RegisterFrameCallback(kEncoderFeedId, &feed);
  provider.RegisterFrameCallback(7, &user);
  provider.RegisterFrameCallback(UINT32_MAX, &last_user);
  EXPECT_EQ(provider.RegisterFrameCallback(8, &user), -1);

  provider.Deliver(kCapturedFrame);
  provider.Deliver(UINT32_MAX);
  feed.accepts = false;
  provider.Deliver(kCapturedFrame);
  for (const Consumer* each : {&preview, &feed, &last_user}) {
    EXPECT_THAT(each->pictures, ElementsAre(pictures::Flat(4, 4, 99)));
  }
  EXPECT_THAT(user.pictures, IsEmpty());

  feed.preferred = {640, 360, 15};
  user.preferred = {320, 480, 30};
  EXPECT_EQ(provider.GetBestFormat(), (FrameFormat{640, 480, 30}));
  EXPECT_EQ(provider.DeregisterFrameCallback(&user), 0);
  EXPECT_EQ(provider.DeregisterFrameCallback(&user), -1);
}

class CapturerTest : public Test {
 protected:
  CapturerTest() {
    feed_.on_frame = [this] {
      delivered_.release();
      if (feed_.pictures.size() == 1) may_go_on_.acquire();
    };
    capturer_->RegisterFrameCallback(kEncoderFeedId, &feed_);
  }

  void Capture(const Picture& picture) {
    I420VideoFrame frame;
    ToFrame(picture, &frame);
    capturer_->OnIncomingCapturedFrame(0, frame);
  }

  Consumer feed_;
  std::counting_semaphore<> delivered_{0}, may_go_on_{0};
  const std::unique_ptr<ProcessThread> process_thread_ = ProcessThread::CreateProcessThread();
  const std::unique_ptr<ViECapturer> capturer_ =
      ViECapturer::CreateViECapture(4097, 0, nullptr, *process_thread_);
};

TEST_F(CapturerTest, ANewerFrameReplacesOneThatWaitsForTheEncoder) {
  const Picture wide = pictures::Noise(1280, 720, 1);
  capturer_->SetTargetWidthHeight({640, 480});
  Capture(pictures::Flat(64, 48, 1));
  delivered_.acquire();
  Capture(pictures::Flat(64, 48, 2));
  Capture(wide);
  may_go_on_.release();
  delivered_.acquire();
  capturer_->DeregisterFrameCallback(&feed_);

  ASSERT_EQ(feed_.pictures.size(), 2u);
  EXPECT_EQ(feed_.pictures[0], pictures::Flat(64, 48, 1));
  const Picture& cut = feed_.pictures[1];
  ASSERT_EQ((PictureSize{cut.width, cut.height}), (PictureSize{960, 720}));
  EXPECT_TRUE(std::equal(cut.plane(0), cut.plane(0) + 960, wide.plane(0) + 160));
  EXPECT_TRUE(std::equal(cut.plane(2), cut.plane(2) + 480, wide.plane(2) + 80));
  EXPECT_EQ(capturer_->GetIncomingSize(), (PictureSize{1280, 720}));
}

TEST_F(CapturerTest, ADarkSceneRaisesTheAlarm) {
  struct Observer : ViECaptureObserver {
    void BrightnessAlarm(int, Brightness brightness) override { alarm.set_value(brightness); }
    void CapturedFrameRate(int, uint8_t) override {}
    void NoPictureAlarm(int, bool) override {}
    std::promise<Brightness> alarm;
  } observer;
  EXPECT_EQ(capturer_->EnableDeflickering(false), -1);
  EXPECT_EQ(capturer_->EnableDeflickering(true), 0);
  EXPECT_EQ(capturer_->EnableDenoising(true), 0);
  EXPECT_EQ(capturer_->EnableBrightnessAlarm(true), 0);
  EXPECT_EQ(capturer_->EnableBrightnessAlarm(true), -1);
  EXPECT_EQ(capturer_->RegisterObserver(observer), 0);
  EXPECT_EQ(capturer_->RegisterObserver(observer), -1);
  may_go_on_.release();
  for (int i = 0; i < 4; ++i) {
    Capture(pictures::Flat(64, 48, 10));
    delivered_.acquire();
  }
  EXPECT_EQ(observer.alarm.get_future().get(), kBrightnessDark);
  capturer_->DeRegisterObserver();
}

TEST(CaptureEnhancerTest, EvensOutTheFlickerOfCapturedFrames) {
  CaptureEnhancer enhancer({});
  ASSERT_EQ(enhancer.EnableDeflickering(true), 0);
  int darkest = 255, brightest = 0;
  for (int i = 0; i < 90; ++i) {  // 30 a second, under a lamp of 50 Hz
    const int light = static_cast<int>(std::lround(24 * std::cos(2 * std::numbers::pi * 100 * i / 30)));
    I420VideoFrame frame;
    ToFrame(pictures::Flat(64, 32, 100 + light), &frame);
    frame.set_render_time_ms(5000 + i * 1000 / 30);
    enhancer.Process(frame);
    if (i < 60) continue;
    darkest = std::min<int>(darkest, frame.buffer(kYPlane)[0]);
    brightest = std::max<int>(brightest, frame.buffer(kYPlane)[0]);
  }
  EXPECT_LE(brightest - darkest, 2);
}

TEST(InputManagerTest, ACameraGoesOnWhenItsConsumersWantAnotherSize) {
  const simulated_camera::Camera camera = {.runsInRealTime = false};
  simulated_camera::plugIn(camera);
  Consumer feed, other;
  feed.preferred = {320, 240, 15};
  other.preferred = {1280, 720, 30};
  const auto process_thread = ProcessThread::CreateProcessThread();
  ViEInputManager inputs(0, *process_thread);
  int id = 0;
  ASSERT_EQ(inputs.CreateCaptureDevice(camera.id.c_str(), id), 0);
  ViECapturer* const capturer = ViEInputManagerScoped(inputs).Capture(id);
  capturer->RegisterFrameCallback(kEncoderFeedId, &feed);
  ASSERT_EQ(capturer->Start({}), 0);
  capturer->RegisterFrameCallback(kPreviewId, &other);
  EXPECT_TRUE(capturer->Started());
  EXPECT_TRUE(simulated_camera::waitUntilRunning(camera.id));
  capturer->DeregisterFrameCallback(&feed);
  capturer->DeregisterFrameCallback(&other);
  inputs.DestroyCaptureDevice(id);
  simulated_camera::unplugAll();
}

TEST(InputManagerTest, HandsOutTheLowestFreeId) {
  const auto process_thread = ProcessThread::CreateProcessThread();
  ViEInputManager inputs(0, *process_thread);
  int id = 0;
  EXPECT_EQ(inputs.CreateCaptureDevice("no such camera", id), kViECaptureDeviceDoesNotExist);
  for (int i = 0; i < 256; ++i) ASSERT_EQ(inputs.CreateExternalCaptureDevice(id), 0);
  EXPECT_EQ(id, 4352);
  EXPECT_EQ(inputs.CreateExternalCaptureDevice(id), kViECaptureDeviceMaxNoDevicesAllocated);
  EXPECT_EQ(inputs.DestroyCaptureDevice(4100), 0);
  EXPECT_EQ(inputs.DestroyCaptureDevice(4100), -1);
  EXPECT_EQ(inputs.CreateExternalCaptureDevice(id), 0);
  EXPECT_EQ(id, 4100);
}

class OveruseTest : public Test {
 protected:
  OveruseTest() { Trace::level_filter_ = kTraceDebugInfo; }
  ~OveruseTest() override { Trace::level_filter_ = 0xFF; }

  // Frames every 100 ms, early and late in turns. Answers the ramp-up delay that the trace tells last.
  int Run(int seconds, int jitter_ms) {
    for (int i = 0; i < seconds * 10; ++i) {
      TickTime::AdvanceFakeClock(100 + (i % 2 ? jitter_ms : -jitter_ms));
      detector_.FrameCaptured(640, 360);
      detector_.Process();
    }
    const std::string line = trace_.LastLine();
    return std::stoi(line.substr(line.find("rampup delay:") + 13));
  }
  // Statistics begin anew with another size.
  void Forget() { detector_.FrameCaptured(2, 2); }

  TraceCapture trace_;
  const ScopedFakeClock clock_;
  OveruseFrameDetector detector_{*Clock::GetRealTimeClock(), 12, 22};
};

TEST_F(OveruseTest, RampUpsThatDoNotLastWaitEverLonger) {
  EXPECT_EQ(Run(60, 21), 30000);
  for (const int delay_ms : {60000, 120000, 120000}) {
    Forget();
    EXPECT_EQ(Run(130, 0), 10000);
    EXPECT_EQ(Run(15, 90), delay_ms);
  }
  Forget();
  Run(130, 0);
  Forget();
  Run(40, 17);
  EXPECT_EQ(Run(15, 90), 30000);
}

}  // namespace
}  // namespace VoctaRTC
