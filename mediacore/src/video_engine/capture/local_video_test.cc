#include "video_engine/capture/local_video.h"

#include <atomic>
#include <cstring>

#include "platform/living_objects.h"
#include "platform/simulated_camera.h"
#include "platform/simulated_desktop.h"
#include "profile/device_profile.h"
#include "video_engine/capture/yuv_processor.h"
#include "video_engine/frame_observer.h"
#include "video_engine/looped_video_test.h"

namespace vocta::media {
namespace {

using namespace testing;

// Each row has its number, halved, as its brightness.
void paintRows(const simulated_camera::Frame& frame) {
  simulated_camera::flat(0, 128, 128)(frame);
  for (int y = 0; y < frame.height; ++y) std::memset(frame.luma + y * frame.lumaStride, y / 2, frame.width);
}

class LocalVideoTest : public LoopedVideoTest, IVideoFrameObserver {
 protected:
  struct Captured {
    PictureSize size;
    int firstRow = 0;
    int rotation = 0;
  };

  LocalVideoTest() {
    simulated_camera::plugIn(m_camera);
    ExternalVideoFrameObserver.Set(this);
    m_shoot = [this] { simulated_camera::deliverFrame(m_camera.id); };
    create();
  }
  void TearDown() override {
    video()->terminate();
    ExternalVideoFrameObserver.Set(nullptr);
    simulated_camera::unplugAll();
    simulated_desktop::reset();
  }

  Captured captured() {
    std::scoped_lock hold(m_lock);
    return m_captured;
  }
  bool captures(PictureSize size) {
    return runUntil([&] { return captured().size == size; });
  }

  simulated_camera::Camera m_camera = {.paint = paintRows, .runsInRealTime = false};

 private:
  bool deliverCapturedFrame(ExternalVideoFrame& frame) override {
    std::scoped_lock hold(m_lock);
    m_captured = {{frame.width, frame.height}, frame.yBuffer[0] * 2, frame.rotation};
    return true;
  }
  bool deliverRemoteFrame(uint32_t, ExternalVideoFrame&) override { return true; }

  std::mutex m_lock;
  Captured m_captured;
};

TEST_F(LocalVideoTest, TheCameraIsCutToTheShapeThatIsSent) {
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_EQ(simulated_camera::waitUntilRunning(m_camera.id)->size, (simulated_camera::Size{640, 480}));
  ASSERT_TRUE(captures({640, 360}));
  EXPECT_EQ(captured().firstRow, 60);
  EXPECT_EQ(captured().rotation, 0);

  video()->setCodecResolution(424, 240);
  ASSERT_TRUE(captures({640, 364}));
  EXPECT_EQ(captured().firstRow, 58);
  video().show(7);
  EXPECT_TRUE(runUntil([&] { return video().seen(7).last.picture.width == 424; }));

  video()->setViewOrientation(0, 3);
  EXPECT_TRUE(runUntil([&] { return captured().rotation == 270; }));
  set(profile::kCustomRotation, true);
  video()->setCaptureRotation(270);
  EXPECT_TRUE(runUntil([&] { return captured().rotation == 90; }));
}

TEST_F(LocalVideoTest, ARunningCameraGivesLargerPicturesWhenTheyAreWanted) {
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  ASSERT_TRUE(captures({640, 360}));
  video()->setCodecResolution(1280, 720);
  EXPECT_TRUE(captures({1280, 720}));
}

// Its pictures are turned after they are cut, and nothing may be lost to two cuts.
TEST_F(LocalVideoTest, ABroadcastShowsAllOfTheCameraThatFitsItsShape) {
  create(R"("applicationMode": 1, "standardVP8": true)");
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  constexpr int kUpright = 1, kOnTheSide = 3;
  const struct {
    PictureSize sent;
    int held;
    PictureSize cut;
  } cases[] = {{{640, 360}, kUpright, {640, 360}},
               {{640, 360}, kOnTheSide, {272, 480}},
               {{352, 640}, kOnTheSide, {640, 352}},
               {{352, 640}, kUpright, {264, 480}}};
  for (const auto& [sent, held, cut] : cases) {
    video()->setCodecResolution(sent.width, sent.height);
    video()->setViewOrientation(0, held);
    EXPECT_TRUE(captures(cut)) << sent.width << " held " << held;
  }
  set(profile::kCustomRotation, true);
  video()->setCaptureRotation(90);
  EXPECT_TRUE(captures({640, 352}));
}

TEST_F(LocalVideoTest, ABroadcastShowsAllOfAnOwnPictureThatFitsItsShape) {
  create(R"("applicationMode": 1, "standardVP8": true)");
  pictures::Picture own = pictures::Flat(640, 480, 0);
  for (int i = 0; i < 640 * 480; ++i) own.bytes[i] = i / 640 / 2;
  m_shoot = [&] { video().deliver(own, 90); };
  video().useSource();
  video().show(7);
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  // A clockwise turn brings the lowest row to the left.
  const auto lowestRow = [&](PictureSize sent) {
    video()->setCodecResolution(sent.width, sent.height);
    EXPECT_TRUE(runUntil([&] { return video().seen(7).last.picture.width == sent.width; }));
    return video().seen(7).last.picture.bytes[0] * 2;
  };
  EXPECT_NEAR(lowestRow({640, 360}), 479, 20);
  EXPECT_NEAR(lowestRow({352, 640}), 415, 20);
}

TEST_F(LocalVideoTest, ThePreviewIsMirroredAndEndsWithTheCapture) {
  EXPECT_EQ(video()->startLocalRender(), -1);
  EXPECT_TRUE(wasReported(VideoStatus::kLocalRenderBeforeCapture));
  const VideoPreProcessor whiten = [](void*, uint8_t* y, uint8_t*, uint8_t*, int, int, int, int, int) {
    y[0] = 255;
    return 0;
  };
  VoctaRTC::thePreProcessor.Register(whiten, nullptr);
  video().show(0);
  video().show(4097);
  video().users = {4097};
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_TRUE(seesMore(0));
  EXPECT_TRUE(seesMore(4097));
  VoctaRTC::thePreProcessor.Register(nullptr, nullptr);
  ASSERT_GT(video().seen(0).frames, 0);
  EXPECT_TRUE(video().seen(0).last.mirrored);
  EXPECT_FALSE(video().seen(4097).last.mirrored);
  EXPECT_EQ(video().seen(0).last.picture.bytes[0], 255);
  EXPECT_EQ(timesHeard("preview drawn"), 1);

  EXPECT_EQ(video()->enableLocalVideoRender(true), 0);
  EXPECT_TRUE(wasReported(VideoStatus::kLocalRendererRuns));
  EXPECT_EQ(video()->stopCapture(), 0);
  EXPECT_FALSE(video()->isLocalRendering());
  EXPECT_TRUE(simulated_camera::waitUntilStopped(m_camera.id));
  EXPECT_EQ(video()->stopCapture(), 0);
  EXPECT_TRUE(wasReported(VideoStatus::kNoCaptureToStop));
}

TEST_F(LocalVideoTest, AFailedStartDoesNotStandInTheWayOfTheNext) {
  simulated_camera::unplugAll();
  EXPECT_EQ(video()->startCapture(nullptr), -1);
  EXPECT_TRUE(wasReported(VideoStatus::kNoCamera));

  simulated_camera::plugIn(m_camera);
  const IVideoEngine::CaptureCapability tooFast = {.width = 640, .height = 480, .maxFPS = 100};
  EXPECT_EQ(video()->startCapture(&tooFast), -1);
  EXPECT_TRUE(wasReported(VideoStatus::kCapturerNotStarted));
  EXPECT_FALSE(video()->isCapturing());
  EXPECT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_TRUE(captures({640, 360}));

  EXPECT_EQ(video()->EnableLocalVideoCapture(false), 0);
  EXPECT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_FALSE(video()->isCapturing());
}

TEST_F(LocalVideoTest, AnotherCameraTakesOver) {
  const simulated_camera::Camera other = {.id = "other", .runsInRealTime = false};
  simulated_camera::plugIn(other);
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_EQ(video()->setCaptureDevice("nobody's"), -1);
  EXPECT_EQ(video()->setCaptureDevice("other"), 0);
  EXPECT_STREQ(video()->getCaptureDeviceId(), "other");
  EXPECT_TRUE(simulated_camera::waitUntilRunning("other"));
  EXPECT_TRUE(simulated_camera::waitUntilStopped(m_camera.id));
}

// The first of the list is unplugged each time, so the others move up.
TEST_F(LocalVideoTest, CamerasAreChosenWhileOthersComeAndGo) {
  const simulated_camera::Camera second = {.id = "second", .runsInRealTime = false};
  video()->setCaptureDevice(1);  // which isn't there yet
  simulated_camera::plugIn(second);
  simulated_camera::plugIn({.id = "third", .runsInRealTime = false});
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  simulated_camera::unplug(m_camera.id);
  EXPECT_STREQ(video()->getCaptureDeviceId(), "second");
  EXPECT_EQ(video()->setCaptureDevice("third"), 0);
  ASSERT_TRUE(simulated_camera::waitUntilRunning("third"));

  EXPECT_EQ(video()->setCaptureDevice("second"), 0);
  ASSERT_TRUE(simulated_camera::waitUntilRunning("second"));
  simulated_camera::unplug("second");
  EXPECT_EQ(video()->setCaptureDevice("third"), 0);
  ASSERT_TRUE(simulated_camera::waitUntilRunning("third"));

  simulated_camera::unplug("third");
  simulated_camera::plugIn(second);
  EXPECT_EQ(video()->setCaptureDevice("second"), 0);
  EXPECT_TRUE(simulated_camera::waitUntilRunning("second"));
}

TEST_F(LocalVideoTest, ACameraThatIsPluggedInAgainGoesOn) {
  simulated_camera::plugIn({.id = "other", .runsInRealTime = false});
  video().show(0);
  video().show(7);
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  ASSERT_TRUE(seesMore(7));
  simulated_camera::unplug(m_camera.id);
  video()->checkUserOffline();
  EXPECT_FALSE(simulated_camera::format("other")) << "nobody has chosen it";

  simulated_camera::plugIn(m_camera);
  video()->checkUserOffline();
  EXPECT_TRUE(simulated_camera::waitUntilRunning(m_camera.id));
  EXPECT_TRUE(seesMore(0));
  EXPECT_TRUE(seesMore(7));
}

TEST_F(LocalVideoTest, ACameraThatCouldNotBeOpenedAgainComesBackLater) {
  const auto plugIn = [this](bool canBeOpened) {
    m_camera.canBeOpened = canBeOpened;
    simulated_camera::plugIn(m_camera);
    video()->checkUserOffline();
  };
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  ASSERT_TRUE(simulated_camera::waitUntilRunning(m_camera.id));
  simulated_camera::unplug(m_camera.id);
  plugIn(false);
  simulated_camera::unplug(m_camera.id);
  plugIn(true);
  ASSERT_TRUE(simulated_camera::waitUntilRunning(m_camera.id));

  ASSERT_EQ(video()->startDesktopCapture(false), 0);
  simulated_camera::unplug(m_camera.id);
  video()->stopDesktopCapture();
  plugIn(true);
  ASSERT_TRUE(simulated_camera::waitUntilRunning(m_camera.id));

  video()->stopCapture();
  video()->checkUserOffline();
  EXPECT_FALSE(video()->isCapturing());
}

TEST_F(LocalVideoTest, ACameraThatIsChosenAfterAFailedStartRuns) {
  simulated_camera::unplugAll();
  ASSERT_EQ(video()->startCapture(nullptr), -1);
  simulated_camera::plugIn(m_camera);
  EXPECT_EQ(video()->setCaptureDevice(m_camera.id.c_str()), 0);
  EXPECT_TRUE(simulated_camera::waitUntilRunning(m_camera.id));

  video()->stopCapture();
  EXPECT_EQ(video()->setCaptureDevice(0), 0);
  EXPECT_FALSE(video()->isCapturing());
}

TEST_F(LocalVideoTest, TheChosenCameraStaysSoWhileVideoIsOff) {
  const simulated_camera::Camera second = {.id = "second", .runsInRealTime = false};
  simulated_camera::plugIn(second);
  simulated_camera::plugIn({.id = "third", .runsInRealTime = false});
  video()->setCaptureDevice("second");
  simulated_camera::unplug(m_camera.id);
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_TRUE(simulated_camera::waitUntilRunning("second"));

  video()->stopCapture();
  simulated_camera::unplug("second");
  EXPECT_EQ(video()->startCapture(nullptr), -1);
  EXPECT_FALSE(simulated_camera::format("third"));
  simulated_camera::plugIn(second);
  EXPECT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_TRUE(simulated_camera::waitUntilRunning("second"));
}

TEST_F(LocalVideoTest, TheApplicationsSourceComesInForACameraThatIsMissing) {
  m_shoot = [&] { video().deliver(pictures::Flat(640, 360, 230)); };
  video().show(7);
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  ASSERT_TRUE(simulated_camera::waitUntilRunning(m_camera.id));
  simulated_camera::unplugAll();
  video().useSource();
  video()->checkUserOffline();
  EXPECT_TRUE(seesMore(7));

  thePipelineManager.setSource(nullptr);
  video()->stopCapture();
  ASSERT_EQ(video()->startCapture(nullptr), -1);
  video().useSource();
  video()->checkUserOffline();
  EXPECT_TRUE(seesMore(7));
}

TEST_F(LocalVideoTest, TheApplicationsSourceIsSentOnlyWhileItIsWhatRuns) {
  const pictures::Picture own = pictures::Flat(640, 360, 230);
  const auto showsOwn = [&] { return Psnr(own, video().seen(7).last.picture) > 30; };
  const auto sendsNothing = [&] {
    step();  // what was under way
    m_sent.clear();
    for (int i = 0; i < 3; ++i) step();
    return m_sent.empty();
  };
  m_shoot = [&] {
    video().deliver(own);
    simulated_camera::deliverFrame(m_camera.id);
  };
  video().show(7);
  video().useSource();
  EXPECT_TRUE(sendsNothing());
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_FALSE(simulated_camera::format(m_camera.id));
  ASSERT_TRUE(seesMore(7));
  EXPECT_TRUE(showsOwn());
  thePipelineManager.setSource(nullptr);
  EXPECT_TRUE(sendsNothing());

  video()->stopCapture();
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  ASSERT_TRUE(runUntil([&] { return !showsOwn(); }));
  video().useSource();
  for (int i = 0; i < 5; ++i) {
    ASSERT_TRUE(seesMore(7, 1));
    EXPECT_FALSE(showsOwn());
  }
}

TEST_F(LocalVideoTest, AShareThatHasEndedNeverComesBack) {
  video().useSource();
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  ASSERT_EQ(video()->startDesktopCapture(false), 0);
  EXPECT_TRUE(captures({1280, 800}));
  ASSERT_EQ(video()->stopDesktopCapture(), 0);
  thePipelineManager.setSource(nullptr);
  video()->stopCapture();
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  EXPECT_TRUE(simulated_camera::waitUntilRunning(m_camera.id));
}

TEST_F(LocalVideoTest, AShareTakesTheCamerasPlaceAndGivesItBack) {
  simulated_desktop::setDisplays({{.bounds = {{0, 0}, {2880, 1800}}}});
  simulated_desktop::openWindow({.id = 5, .title = "Notes", .bounds = {{0, 0}, {801, 601}}});
  video()->setMaxVideoBitrate(400'000);
  ASSERT_EQ(video()->startCapture(nullptr), 0);

  ASSERT_EQ(video()->startDesktopCapture(false), 0);
  EXPECT_THAT(video()->getUserParams(), EndsWith(" bpscfg 1200000 fpscfg 15 sizecfg 1280 x 800 \n"));
  video()->setWindowSharingID(5);
  ASSERT_EQ(video()->startDesktopCapture(true), 0);
  EXPECT_THAT(video()->getUserParams(), EndsWith(" bpscfg 600000 fpscfg 15 sizecfg 800 x 600 \n"));
  video().show(7);
  const auto seesSize = [&](int width, int height) {
    return runUntil([&] {
      const pictures::Picture& seen = video().seen(7).last.picture;
      return seen.width == width && seen.height == height;
    });
  };
  EXPECT_TRUE(seesSize(800, 600));
  EXPECT_EQ(video().seen(7).last.rotation, 0);
  video()->setCodecResolution(320, 180);
  simulated_desktop::openWindow({.id = 5, .title = "Notes", .bounds = {{0, 0}, {400, 700}}});
  EXPECT_TRUE(seesSize(400, 700));

  video()->setMaxVideoBitrate(200'000);
  ASSERT_EQ(video()->stopDesktopCapture(), 0);
  EXPECT_THAT(video()->getUserParams(), EndsWith(" bpscfg 200000 fpscfg 15 sizecfg 320 x 180 \n"));
  EXPECT_TRUE(captures({640, 360}));
  EXPECT_EQ(platform::living(platform::Kind::kPowerAssertion), 0);

  video()->setWindowSharingID(6);
  EXPECT_EQ(video()->startDesktopCapture(true), -1);
  EXPECT_TRUE(wasReported(VideoStatus::kCaptureDeviceNotCreated));
  EXPECT_TRUE(video()->isCapturing());
}

TEST_F(LocalVideoTest, AShareWithTheCameraOffGoesOn) {
  ASSERT_EQ(video()->startDesktopCapture(false), 0);
  ASSERT_TRUE(captures({1280, 800}));
  video()->setCaptureDevice(0);
  EXPECT_TRUE(video()->isCapturing());
  EXPECT_FALSE(simulated_camera::format(m_camera.id));

  video()->terminate();
  video()->init();
  video()->checkUserOffline();
  EXPECT_TRUE(video()->isCapturing());
  EXPECT_FALSE(simulated_camera::format(m_camera.id));
  video()->stopDesktopCapture();
  video()->checkUserOffline();
  EXPECT_FALSE(video()->isCapturing());
}

TEST_F(LocalVideoTest, AnExternalDeviceWithoutASourceSendsBlack) {
  set(profile::kLiveVideoKesu, true);
  video().show(7);
  ASSERT_EQ(video()->startCapture(nullptr), 0);
  ASSERT_TRUE(seesMore(7, 1));
  EXPECT_GT(Psnr(pictures::Flat(640, 360, 16), video().seen(7).last.picture), 40);
}

TEST(SharingSizeTest, FitsInto1280AndPaysByArea) {
  const std::pair<PictureSize, SendFormat> cases[] = {
      {{2560, 1440}, {{1280, 720}, 1'200'000}},
      {{1000, 500}, {{1000, 500}, 600'000}},
      {{1001, 3000}, {{424, 1280}, 600'000}},
      {{302, 203}, {{300, 200}, 0}},
  };
  for (const auto& [desktop, expected] : cases) {
    EXPECT_EQ(chooseSharingSize(desktop).size, expected.size) << desktop.width;
    EXPECT_EQ(chooseSharingSize(desktop).bitrate, expected.bitrate) << desktop.width;
  }
}

}  // namespace
}  // namespace vocta::media
