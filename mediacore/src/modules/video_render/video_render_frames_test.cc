/*
 * Checks which frames the render queue accepts, when it hands them out, which it skips and how
 * long it holds them, on a fake clock that moves only when a test advances it. `Queue` numbers the
 * frames it adds and carries the number in the timestamp, so `Take` can tell which one came out.
 * The results depend on the order of adding, advancing and taking.
 */
#include "modules/video_render/video_render_frames.h"

#include <gmock/gmock.h>

#include <vector>

#include "common_video/texture_video_frame.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

using testing::Each;

constexpr uint32_t kTicksPerFrame = 6000;  // 15 frames a second
constexpr int kNone = -1;

// Frames are known by their numbers, from 1.
struct Queue {
  explicit Queue(StreamId stream = 7) : frames(stream) {}

  // A refused frame uses up a number too. A negative `render_in_ms` makes a frame that is already
  // late.
  int Add(int64_t render_in_ms = 0) {
    I420VideoFrame frame;
    frame.CreateEmptyFrame(2, 2, 2, 1, 1);
    frame.set_timestamp(++added * kTicksPerFrame);
    frame.set_render_time_ms(TickTime::Milliseconds() + render_in_ms);
    return frames.AddFrame(frame);
  }
  void AddMany(int count) {
    for (int i = 0; i < count; ++i) Add();
  }
  int Take() {
    auto frame = frames.FrameToRender();
    if (!frame) return kNone;
    const int number = static_cast<int>(frame->timestamp() / kTicksPerFrame);
    frames.ReturnFrame(std::move(frame));
    return number;
  }

  const ScopedFakeClock clock;
  VideoRenderFrames frames;
  int added = 0;
};

TEST(RenderQueue, RefusesFramesThatAreOldEarlyOrTooMany) {
  Queue queue;
  EXPECT_EQ(queue.Add(-501), 1);
  // An equally late frame was accepted while the queue was empty. Refused frames aren't counted: 1
  // + 99 + 1 makes the 101 below.
  EXPECT_EQ(queue.Add(-501), -1);
  EXPECT_EQ(queue.Add(10001), -1);
  queue.AddMany(99);
  EXPECT_EQ(queue.Add(), 101);
  EXPECT_EQ(queue.Add(), -1);
}

TEST(RenderQueue, StartsWithTheNewestFrameAndThenKeepsThePace) {
  Queue queue;
  queue.AddMany(3);
  EXPECT_EQ(queue.Take(), 3);
  // With one frame waiting it is due after 31/32 of its 66 ms, and leaves 16 ms before that.
  queue.Add();
  // 66 * 31 / 32 is 63.9, and less 16 it is 47.9, so 47 ms is too early and 48 is enough.
  TickTime::AdvanceFakeClock(47);
  EXPECT_EQ(queue.Take(), kNone);
  TickTime::AdvanceFakeClock(1);
  EXPECT_EQ(queue.Take(), 4);
}

TEST(RenderQueue, ALongQueueSkipsFrames) {
  Queue queue;
  queue.Add();
  queue.Take();
  queue.AddMany(40);
  // Frames 2 to 9 are dropped at once, though the clock hasn't moved.
  EXPECT_EQ(queue.Take(), 10);  // 31 are left
}

TEST(RenderQueue, DoesNotWaitOutTheTimeOfDroppedFrames) {
  Queue queue;
  queue.Add();
  EXPECT_EQ(queue.Take(), 1);
  // Numbers 2 to 10 are never queued, so ten frame times, 667 ms, lie between the timestamps of 1
  // and 11.
  queue.added += 9;
  queue.Add();
  EXPECT_EQ(queue.Take(), kNone) << "the sender may have a picture every 667 ms";
  TickTime::AdvanceFakeClock(667);
  EXPECT_EQ(queue.Take(), 11);
  // Now the gap is 31 frame times, about 2067 ms, and the frame is drawn without any wait.
  queue.added += 30;
  queue.Add();
  EXPECT_EQ(queue.Take(), 42);
}

TEST(RenderQueue, HoldsARemoteUsersFramesForTheVideoDelay) {
  for (const auto& [stream, frames_late] : {std::pair<StreamId, int>{7, 2}, {4097, 2}, {kLocalStreamId, 0}}) {
    Queue queue(stream);
    ASSERT_EQ(queue.frames.SetVideoDelayInMs(200), 0);
    EXPECT_EQ(queue.frames.SetVideoDelayInMs(-1), -1);
    std::vector<int> lateness;
    for (int ms = 0; ms < 4000; ms += 5, TickTime::AdvanceFakeClock(5)) {
      if (ms * 15 >= queue.added * 1000) queue.Add();
      if (const int drawn = queue.Take(); drawn != kNone && ms >= 2000)
        lateness.push_back(queue.added - drawn);
    }
    // `Each` passes on an empty list, so the size is checked as well: 2 s at 15 frames a second.
    EXPECT_THAT(lateness, testing::SizeIs(30));
    EXPECT_THAT(lateness, Each(frames_late));
  }
}

TEST(RenderQueue, TheHoldEndsAfter200MsOrWithThe41stFrame) {
  for (const bool by_time : {true, false}) {
    Queue queue;
    queue.frames.SetVideoDelayInMs(5000);
    queue.Add();
    queue.Take();
    queue.AddMany(40);
    TickTime::AdvanceFakeClock(200);
    EXPECT_EQ(queue.Take(), kNone);
    by_time ? TickTime::AdvanceFakeClock(1) : queue.AddMany(1);
    EXPECT_EQ(queue.Take(), 2);
  }
}

TEST(RenderQueue, HoldsATexturesHandleUntilItsFrameIsReturned) {
  struct Handle final : NativeHandle {
    int32_t AddRef() override { return ++references; }
    int32_t Release() override { return --references; }
    void* GetHandle() override { return this; }
    int references = 0;
  } handle;
  Queue queue;
  TextureVideoFrame frame(&handle, 16, 16, kTicksPerFrame, TickTime::Milliseconds());
  queue.frames.AddFrame(frame);
  // One reference is the frame's own, the other the queue's, which goes when `Take` returns the
  // frame.
  EXPECT_EQ(handle.references, 2);
  EXPECT_EQ(queue.Take(), 1);
  EXPECT_EQ(handle.references, 1);
}

}  // namespace
}  // namespace VoctaRTC
