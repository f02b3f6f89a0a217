/*
 * Runs the video render module against an application that brings its own renderer, and checks
 * what that renderer and the listener are told. `Application` registers itself as the render
 * factory and turns the calls it gets into short text notes; `ExternalRenderer` sets up a module
 * on top of it and sends small frames in. Drawing happens on the streams' threads, so the tests
 * wait for a note before they look at results. Frame times come from a fake clock, while the
 * waiting itself uses real time.
 */
#include "modules/video_render/video_render.h"

#include <gmock/gmock.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <sstream>
#include <string>

#include "system_wrappers/tick_time.h"
#include "testing/pictures/padded_frames.h"

namespace VoctaRTC {
namespace {

using namespace vocta::media;
using testing::ElementsAre;

// The render factory, its one renderer and the engine's listener, which note what they are told.
class Application final : public ExternalRenderFactory,
                          public ExternalVideoRenderer,
                          public VideoRenderListener {
 public:
  Application() { setExternalVideoRenderFactory(this); }
  ~Application() override { setExternalVideoRenderFactory(nullptr); }

  // The notes up to the first that begins with `last`.
  std::vector<std::string> NotesUntil(const std::string& last) {
    std::unique_lock hold(lock_);
    std::vector<std::string> taken;
    // Notes are taken in order up to and including the one sought, and later ones stay for the
    // next call. `wait_for` lets go of the lock while it waits, at most a minute for each note;
    // after that the notes so far are returned.
    while ((taken.empty() || !taken.back().starts_with(last)) &&
           noted_.wait_for(hold, std::chrono::minutes(1), [&] { return !notes_.empty(); })) {
      taken.push_back(notes_.front());
      notes_.pop_front();
    }
    return taken;
  }

  ExternalRenderContext context;
  int32_t initialize_result = 0;
  // Called from the drawing thread without a lock, so set it before the stream starts.
  std::function<void(IVideoFrame&)> inspect = [](IVideoFrame&) {};

 private:
  // The same object serves as the renderer each time, which is why `release` only makes a note.
  ExternalVideoRenderer* createRenderer(ExternalRenderContext* given) override {
    context = *given;
    return this;
  }
  int32_t initialize() override { return initialize_result; }
  void release() override { Note("released"); }
  int32_t renderFrame(IVideoFrame* frame, int32_t rotation, bool mirrored) override {
    inspect(*frame);
    // The plus turns the byte into an int, which prints as a number instead of a character.
    Note("drawn", +frame->buffer(IVideoFrame::Y_PLANE)[0], rotation, mirrored);
    return 0;
  }

  void onFirstVideoFrameDrawed(StreamId id, int width, int height) override {
    Note("first", id, width, height);
  }
  void onRemoteVideoRenderStat(uint32_t uid, int, int, int delay_ms) override { Note("stat", uid, delay_ms); }
  void onViewSizeChanged(uint32_t uid, int width, int height) override { Note("view", uid, width, height); }
  void onNewPicRendered(uint32_t uid, int, int) override { Note("picture", uid); }
  void onRemoteVideoRenderRecvStat(uint32_t uid) override { Note("offered", uid); }

  void Note(const char* what, auto... values) {
    std::ostringstream text;
    text << what;
    ((text << ' ' << values), ...);
    std::scoped_lock hold(lock_);
    notes_.push_back(text.str());
    noted_.notify_all();
  }

  std::mutex lock_;
  std::condition_variable noted_;
  std::deque<std::string> notes_;
};

class ExternalRenderer : public testing::Test {
 protected:
  void Start(StreamId id, const RenderRect& rect = {}) {
    // The module hands its listener to a stream while adding it, so this must come first.
    module->SetListener(&application);
    stream = module->AddIncomingRenderStream(stream_id = id, 0, rect, kRenderModeFit);
    ASSERT_EQ(module->StartRender(id), 0);
  }

  // A frame whose luma rises from `corner` at its top left, sent 20 ms ago, and due at once.
  int Offer(int corner, int rotation = 0) {
    // Gives each frame a time of its own. With `corner` 10 the rows are 10 to 13 and 14 to 17, so
    // the first sample tells how the picture was flipped.
    TickTime::AdvanceFakeClock(100);
    PaddedFrame frame(4, 2, [&](int x, int y) { return corner + x + 4 * y; });
    frame.set_timestamp(static_cast<uint32_t>(TickTime::Milliseconds() * 90));
    frame.set_render_time_ms(TickTime::Milliseconds());
    frame.set_source_time_ms(TickTime::Milliseconds() - 20);
    frame.set_rotation(rotation);
    return stream->RenderFrame(stream_id, frame);
  }

  std::string NextDrawn() { return application.NotesUntil("drawn").back(); }

  const ScopedFakeClock clock;
  // Made before the module and destroyed after it, so the factory is registered when a stream
  // needs a renderer, and notes can still be made while the streams end.
  Application application;
  int view = 0;
  const std::unique_ptr<VideoRender> module = VideoRender::CreateVideoRender(1, &view, false);
  VideoRenderCallback* stream = nullptr;
  StreamId stream_id = 0;
};

TEST_F(ExternalRenderer, EachFrameIsDrawnAndReportedWithTheViewsNewSize) {
  Start(4097);
  EXPECT_EQ(application.context.view, &view);
  EXPECT_EQ(application.context.renderMode, kRenderModeFit);
  Offer(10);
  // A view size is reported although the view hasn't told one yet, and `stat` is missing until the
  // second frame.
  EXPECT_THAT(application.NotesUntil("first"), ElementsAre("offered 4097", "view 4097 640 480",
                                                           "picture 4097", "drawn 10 0 0", "first 4097 4 2"));
  I420VideoFrame last;
  ASSERT_EQ(module->GetLastRenderedFrame(4097, last), 0);
  EXPECT_EQ(SampleAt(last, kYPlane, 0, 0), 10);

  // This equals the size already reported, so no `view` note follows.
  application.context.listener->onViewSizeChanged(640, 480);
  Offer(20);
  EXPECT_THAT(application.NotesUntil("drawn"),
              ElementsAre("offered 4097", "picture 4097", "stat 4097 20", "drawn 20 0 0"));

  application.context.listener->onViewSizeChanged(320, 180);
  Offer(30);
  EXPECT_THAT(application.NotesUntil("drawn"), ElementsAre("offered 4097", "view 4097 320 180",
                                                           "picture 4097", "stat 4097 20", "drawn 30 0 0"));
  module->DeleteIncomingRenderStream(4097);
  EXPECT_THAT(application.NotesUntil("released"), ElementsAre("released"));
}

TEST_F(ExternalRenderer, ThePreviewIsUserZeroAndHasNoStatistics) {
  // With `left` greater than `right` the renderer is asked to mirror, by the 1 at the end of the
  // note. The samples stay in place: the first is still 10.
  Start(kLocalStreamId, {.left = 1, .right = 0});
  Offer(10);
  EXPECT_THAT(application.NotesUntil("first"),
              ElementsAre("view 0 640 480", "picture 0", "drawn 10 0 1", testing::_));
  Offer(20);
  EXPECT_THAT(application.NotesUntil("drawn"), ElementsAre("picture 0", "drawn 20 0 1"));
}

TEST_F(ExternalRenderer, TellsTheRotationAndMirrorsOnRequest) {
  Start(7);
  Offer(10, 90);
  EXPECT_EQ(NextDrawn(), "drawn 10 90 0");
  // The render rotation is subtracted from the frame's: 90 - 90 gives 0 here, and 0 - 90 gives the
  // -90 further down.
  module->SetRotateInfo(0, 90);
  module->MirrorRenderStream(7, true, /*up_down=*/false, /*left_right=*/true);
  Offer(10, 90);
  // Mirroring on request moves the samples themselves: the top right one, 10 + 3, now comes first,
  // and the flag stays 0.
  EXPECT_EQ(NextDrawn(), "drawn 13 0 0");
  module->MirrorRenderStream(7, true, /*up_down=*/true, /*left_right=*/true);
  Offer(10);
  // Flipped both ways, the bottom right sample comes first: 10 + 3 + 4.
  EXPECT_EQ(NextDrawn(), "drawn 17 -90 0");
}

TEST_F(ExternalRenderer, TheApplicationMayKeepAndConvertACopy) {
  IVideoFrame* copy = nullptr;
  application.inspect = [&](IVideoFrame& frame) {
    EXPECT_EQ(frame.copyFrame(nullptr), -1);
    EXPECT_EQ(frame.copyFrame(&copy), 0);
  };
  Start(7);
  for (const int corner : {10, 235}) {
    Offer(corner);
    // The note is made after `inspect`, so the copy is finished when this returns.
    NextDrawn();
  }
  module->DeleteIncomingRenderStream(7);

  // Luma 235 is white and higher samples are clipped to it, so white pixels show that the copy
  // holds the second picture, even after its stream is gone.
  uint32_t pixels[4 * 2] = {};
  ASSERT_EQ(copy->convertFrame(IVideoFrame::VIDEO_TYPE_ARGB, 0, reinterpret_cast<uint8_t*>(pixels)), 0);
  EXPECT_THAT(pixels, testing::Each(0xFFFFFFFF));
  copy->release();
}

TEST_F(ExternalRenderer, KeepsTheNewestFrameWhenItStopsBeforeThatIsDue) {
  Start(7);
  // The first frame is drawn despite this delay. The second is still waiting when the stream
  // stops, as the clock stands still after `Offer`.
  module->SetExpectedRenderDelay(7, 1000);
  Offer(10);
  application.NotesUntil("first");
  Offer(20);
  module->StopRender(7);
  I420VideoFrame last;
  ASSERT_EQ(module->GetLastRenderedFrame(7, last), 0);
  EXPECT_EQ(SampleAt(last, kYPlane, 0, 0), 20);
}

TEST_F(ExternalRenderer, ShowsTheStartImageAndLaterTheTimeoutImage) {
  Start(7);
  module->SetStartImage(7, PaddedFrame(4, 2, Level(1)));
  module->SetTimeoutImage(7, PaddedFrame(4, 2, Level(2)), 500);
  EXPECT_EQ(NextDrawn(), "drawn 1 0 0");
  Offer(10);
  // Searches for the frame's own note, since the start image may be drawn again before it.
  EXPECT_EQ(application.NotesUntil("drawn 10").back(), "drawn 10 0 0");
  TickTime::AdvanceFakeClock(501);
  EXPECT_EQ(NextDrawn(), "drawn 2 0 0");
}

TEST_F(ExternalRenderer, AnExternalCallbackTakesTheRenderersPlace) {
  Start(7);
  // Stream 8 is itself a callback, so its `offered` note shows that the frame of stream 7 reached
  // it.
  VideoRenderCallback* const other = module->AddIncomingRenderStream(8, 0, {}, kRenderModeFit);
  ASSERT_EQ(module->AddExternalRenderCallback(7, other), 0);
  Offer(10);
  EXPECT_THAT(application.NotesUntil("offered 8"), ElementsAre("offered 7", "offered 8"));
  // Stream 7 calls into stream 8, so it is stopped before the module destroys both.
  module->StopRender(7);
}

TEST_F(ExternalRenderer, CountsFramesWhileItRuns) {
  Start(7);
  // Eleven frames 100 ms apart span ten intervals, one second, hence the rate of 10.
  for (int i = 0; i < 11; ++i) Offer(0);
  EXPECT_EQ(module->GetIncomingFrameRate(7), 10);
  EXPECT_EQ(module->StopRender(7), 0);
  EXPECT_EQ(Offer(0), -1);
  EXPECT_EQ(module->StartRender(7), 0);
  EXPECT_EQ(Offer(0), 0);
}

TEST_F(ExternalRenderer, RefusesStreamsThatCantBeDrawn) {
  const auto add = [&](StreamId id) {
    return module->AddIncomingRenderStream(id, 0, {}, kRenderModeFit) != nullptr;
  };
  application.initialize_result = -1;
  EXPECT_FALSE(add(7));
  // A renderer that fails to initialise is released, and the id stays free, so a later `add(7)`
  // can succeed.
  EXPECT_THAT(application.NotesUntil("released"), ElementsAre("released"));
  application.initialize_result = 0;
  EXPECT_TRUE(add(7));
  EXPECT_FALSE(add(7));
  // Without a view new streams are refused until `ChangeWindow` names one.
  application.context.listener->onViewDestroyed();
  EXPECT_FALSE(add(8));
  EXPECT_EQ(module->ChangeWindow(&view), 0);
  EXPECT_TRUE(add(8));
  EXPECT_EQ(module->GetNumIncomingRenderStreams(), 2);
  EXPECT_EQ(module->SetRenderOverflowMode(9, kRenderModeFit), -3);
  EXPECT_EQ(module->SetExpectedRenderDelay(9, 10), -1);
}

TEST(RenderModule, WithoutARendererAcceptsNoStreams) {
  // This type yields a module without a renderer, and the calls below show how the answer to that
  // differs by method.
  const auto module = VideoRender::CreateVideoRender(1, nullptr, false, static_cast<VideoRenderType>(3));
  EXPECT_EQ(module->AddIncomingRenderStream(7, 0, {}, kRenderModeFit), nullptr);
  EXPECT_EQ(module->SetRenderOverflowMode(7, kRenderModeFit), -2);
  EXPECT_EQ(module->StartRender(7), -1);
  EXPECT_EQ(module->GetExpectedRenderDelay(7), 0);
}

}  // namespace
}  // namespace VoctaRTC
