/*
 * Separates the caller that delivers frames from the thread that draws them. RenderFrame mirrors
 * and counts a frame and queues it; the thread made by Start runs IncomingVideoStreamProcess,
 * which takes a frame from the queue, hands it to the external callback or else to the renderer,
 * and gives it back through KeepAsLastFrame. With no frame to draw, it may show a start or timeout
 * picture instead. Frames are refused unless Start has succeeded. buffer_lock_ is the innermost
 * lock: it may be taken under either of the others, and neither is taken while it is held.
 */
#include "modules/video_render/incoming_video_stream.h"

#include <algorithm>
#include <utility>

#include "common_video/frame_utils.h"
#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

// The drawing thread polls, so a frame that becomes due during this sleep is drawn up to about
// this much later.
constexpr int32_t kIdleSleepMs = 5;
constexpr int64_t kRateWindowMs = 1000;
constexpr int64_t kSuspiciousDelayMs = 5000;
constexpr int64_t kMaxDelayMs = 65535;

}  // namespace

IncomingVideoStream::IncomingVideoStream(int32_t module_id, VoctaRTC::StreamId stream_id)
    : stream_id_(stream_id), module_id_(module_id), queue_(stream_id) {
  Trace::Add(kTraceMemory, kTraceVideoRenderer, module_id_, "%s created for stream %d", __func__, uid());
}

IncomingVideoStream::~IncomingVideoStream() {
  Trace::Add(kTraceMemory, kTraceVideoRenderer, module_id_, "%s deleted for stream %d", __func__, uid());
  // The thread's function uses this object, so the thread must end before the members are
  // destroyed.
  if (thread_) Stop();
}

int32_t IncomingVideoStream::Start() {
  std::scoped_lock hold(stream_lock_);
  if (thread_) {
    Trace::Add(kTraceWarning, kTraceVideoRenderer, module_id_, "%s: Already running", __func__);
    return 0;
  }
  auto thread = ThreadWrapper::CreateThread([this] { return IncomingVideoStreamProcess(); },
                                            kRealtimePriority, "IncomingVideoStreamThread");
  if (!thread->Start()) {
    Trace::Add(kTraceError, kTraceVideoRenderer, module_id_, "%s: Could not start send thread", __func__);
    return -1;
  }
  Trace::Add(kTraceInfo, kTraceVideoRenderer, module_id_, "%s: thread started: %u", __func__, uid());
  // Set only once the thread runs, so a failed Start leaves the stream stopped and can be
  // repeated.
  thread_ = std::move(thread);
  return 0;
}

int32_t IncomingVideoStream::Stop() {
  std::unique_lock hold(stream_lock_);
  // Leaves thread_ null: RenderFrame refuses frames from here on, and of two concurrent calls only
  // one gets the thread to stop.
  std::unique_ptr<ThreadWrapper> thread = std::move(thread_);
  hold.unlock();  // whoever delivers frames needn't wait for the thread too

  if (!thread) {
    Trace::Add(kTraceWarning, kTraceVideoRenderer, module_id_, "%s: Not running", __func__);
  } else if (!thread->Stop()) {
    Trace::Add(kTraceWarning, kTraceVideoRenderer, module_id_, "%s: Not able to stop thread, leaking",
               __func__);
  }
  thread.reset();  // it may hang in a callback, and uses this object when that returns
  std::unique_lock hold_buffer(buffer_lock_);
  VideoRenderFrames::FramePtr newest = queue_.TakeNewest();
  // KeepAsLastFrame takes buffer_lock_ itself, and a std::mutex locked twice by one thread would
  // deadlock.
  hold_buffer.unlock();
  // A frame that was still waiting thus becomes the one GetLastRenderedFrame returns, though it
  // was never drawn.
  if (newest) KeepAsLastFrame(std::move(newest));
  return 0;
}

void IncomingVideoStream::Reset() {
  std::scoped_lock hold(buffer_lock_);
  queue_.ReleaseAllFrames();
}

// Must not be called from a callback on the stream's thread: that thread already holds
// thread_lock_, which isn't recursive.
void IncomingVideoStream::SetRenderCallback(VideoRenderCallback* callback) {
  std::scoped_lock hold(thread_lock_);
  render_callback_ = callback;
}

void IncomingVideoStream::SetExternalCallback(VideoRenderCallback* callback) {
  std::scoped_lock hold(thread_lock_);
  external_callback_ = callback;
}

// Acts on frames that arrive later; those already in the queue stay as they are. With enable
// false, the other two arguments don't matter.
void IncomingVideoStream::EnableMirroring(bool enable, bool up_down, bool left_right) {
  std::scoped_lock hold(stream_lock_);
  mirror_up_down_ = enable && up_down;
  mirror_left_right_ = enable && left_right;
}

int32_t IncomingVideoStream::SetExpectedRenderDelay(int32_t delay_ms) {
  std::scoped_lock hold(buffer_lock_);
  return queue_.SetVideoDelayInMs(delay_ms);
}

int32_t IncomingVideoStream::GetExpectedRenderDelay() {
  std::scoped_lock hold(buffer_lock_);
  return queue_.GetVideoDelayInMs();
}

int32_t IncomingVideoStream::SetStartImage(const I420VideoFrame& image) {
  std::scoped_lock hold(thread_lock_);
  return start_image_.CopyFrame(image);
}

int32_t IncomingVideoStream::SetTimeoutImage(const I420VideoFrame& image, uint32_t timeout_ms) {
  std::scoped_lock hold(thread_lock_);
  timeout_ms_ = timeout_ms;
  return timeout_image_.CopyFrame(image);
}

int32_t IncomingVideoStream::GetLastRenderedFrame(I420VideoFrame& frame) {
  std::scoped_lock hold(buffer_lock_);
  return frame.CopyFrame(last_rendered_frame_);
}

int32_t IncomingVideoStream::RenderFrame(VoctaRTC::StreamId stream_id, I420VideoFrame& frame) {
  Trace::Add(kTraceStream, kTraceVideoRenderer, module_id_, "%s for stream %d, render time: %u", __func__,
             uid(), static_cast<uint32_t>(frame.render_time_ms()));
  // Loaded once, so that SetStreamListener can't change it between the test and the call. The
  // listener hears of a remote frame even when the stream isn't running and the frame is refused
  // below.
  VideoRenderListener* const listener = listener_;
  if (listener && stream_id_ != kLocalStreamId) listener->onRemoteVideoRenderRecvStat(uid());

  std::scoped_lock hold(stream_lock_);
  if (!thread_) {
    Trace::Add(kTraceStream, kTraceVideoRenderer, module_id_, "%s: Not running", __func__);
    return -1;
  }
  // Changes the caller's frame in place. Frames with a native handle are queued unmirrored.
  if (!frame.native_handle()) Mirror(frame);
  CountIncomingFrame();
  std::scoped_lock hold_buffer(buffer_lock_);
  queue_.AddFrame(frame);
  return 0;
}

// Writes the mirrored picture into mirrored_frame_ and swaps its planes with the frame's, so the
// old buffers serve as scratch space next time. Size and strides must match, since the frame keeps
// its own. With both flags set, the second pass works on the result of the first, which amounts to
// a half turn. If a pass fails, the frame stays as it was before that pass.
void IncomingVideoStream::Mirror(I420VideoFrame& frame) {
  const auto apply = [&](auto mirror) {
    mirrored_frame_.CreateEmptyFrame(frame.width(), frame.height(), frame.stride(kYPlane),
                                     frame.stride(kUPlane), frame.stride(kVPlane));
    if (mirror(&frame, &mirrored_frame_) != 0) return;
    // Swaps the planes alone: the queue needs the frame's times.
    for (const PlaneType plane : {kYPlane, kUPlane, kVPlane}) {
      frame.GetPlane(plane)->Swap(*mirrored_frame_.GetPlane(plane));
    }
  };
  if (mirror_up_down_) apply(MirrorI420UpDown);
  if (mirror_left_right_) apply(MirrorI420LeftRight);
}

// Updates the rate only when a frame arrives at least a second after the window began: 31 frames
// in 1033 ms give 31 * 1000 / 1033 = 30. If the stream stalls, the old rate stays until the next
// frame, whose long window then lowers it.
void IncomingVideoStream::CountIncomingFrame() {
  ++window_frames_;
  const int64_t now_ms = TickTime::Milliseconds();
  const int64_t window_ms = now_ms - window_start_ms_;
  if (window_ms < kRateWindowMs) return;
  incoming_rate_ = static_cast<uint32_t>(window_frames_ * 1000 / window_ms);
  window_frames_ = 0;
  window_start_ms_ = now_ms;
}

bool IncomingVideoStream::IncomingVideoStreamProcess() {
  // Held from taking the frame until it is delivered, so that a callback can't be replaced
  // halfway.
  std::unique_lock hold(thread_lock_);
  std::unique_lock hold_buffer(buffer_lock_);
  VideoRenderFrames::FramePtr frame = queue_.FrameToRender();
  // Released before drawing, so that a slow renderer doesn't keep RenderFrame from queueing.
  hold_buffer.unlock();

  if (!frame) {
    DrawStandIn();
    // Released before the sleep, or setters such as SetRenderCallback would have to wait for it.
    hold.unlock();
    SleepMs(kIdleSleepMs);
    return true;
  }
  last_render_time_ms_ = Deliver(*frame);
  hold.unlock();
  KeepAsLastFrame(std::move(frame));
  return true;
}

// Runs at each idle pass, so the picture is drawn again about every 5 ms. With a last render time
// of 10000 and a timeout of 3000, the timeout picture appears once the clock is past 13000. If no
// frame has been rendered and there is no start picture, the sum is just the timeout.
void IncomingVideoStream::DrawStandIn() {
  const I420VideoFrame* image = nullptr;
  if (last_render_time_ms_ == 0 && !start_image_.IsZeroSize()) {
    image = &start_image_;
  } else if (!timeout_image_.IsZeroSize() && last_render_time_ms_ + timeout_ms_ < TickTime::Milliseconds()) {
    image = &timeout_image_;
  }
  if (image && render_callback_ && stand_in_frame_.CopyFrame(*image) == 0) {
    render_callback_->RenderFrame(stream_id_, stand_in_frame_);
  }
}

// Returns the frame's render time if it went to the renderer, else 0.
int64_t IncomingVideoStream::Deliver(I420VideoFrame& frame) {
  // The external callback takes the renderer's place: the frame isn't drawn, counted in
  // rendered_frames_ or reported to the listener.
  if (external_callback_) {
    Trace::Add(kTraceStream, kTraceVideoRenderer, module_id_,
               "%s: executing external renderer callback to deliver frame", "IncomingVideoStreamProcess");
    external_callback_->RenderFrame(stream_id_, frame);
    return 0;
  }
  if (!render_callback_) return 0;

  const int64_t render_time_ms = frame.render_time_ms();
  Trace::Add(kTraceStream, kTraceVideoRenderer, module_id_, "%s: Render frame %d * %d, time: %d",
             "IncomingVideoStreamProcess", frame.width(), frame.height(), static_cast<int>(render_time_ms));
  if (!frame.native_handle()) {
    // The listener may ask for the last frame as soon as it hears of the first.
    std::scoped_lock hold(buffer_lock_);
    // Copied only while there is no last frame; later ones get there by the swap in
    // KeepAsLastFrame, after drawing.
    if (last_rendered_frame_.IsZeroSize()) last_rendered_frame_.CopyFrame(frame);
  }
  DrawAndReport(frame);
  return render_time_ms;
}

// Needs render_callback_, which Deliver has checked under the same lock. The size is read first,
// since the callback may take the picture out of the frame. The count isn't reset by Stop, so a
// restarted stream reports no second first frame.
void IncomingVideoStream::DrawAndReport(I420VideoFrame& frame) {
  VideoRenderListener* const listener = listener_;
  const int width = frame.width();
  const int height = frame.height();
  const bool first = ++rendered_frames_ == 1;

  ReportViewSize();
  if (listener) listener->onNewPicRendered(uid(), width, height);
  if (listener && !first && stream_id_ != kLocalStreamId) {
    // The delay is that of an earlier frame, as CalcFrameDelay runs only after drawing; hence the
    // first frame sends no such report.
    listener->onRemoteVideoRenderStat(uid(), width, height, last_frame_delay_ms_);
  }
  render_callback_->RenderFrame(stream_id_, frame);
  CalcFrameDelay(frame.source_time_ms());
  if (listener && first) listener->onFirstVideoFrameDrawed(stream_id_, width, height);
  jtagRenderInputOneFrame(uid(), width, height);
}

void IncomingVideoStream::ReportViewSize() {
  int width = -2;
  int height = -2;
  if (!render_callback_->CheckViewSizeChanged(width, height)) return;
  Trace::Add(kTraceInfo, kTraceVideoRenderer, module_id_, "User %u's view size is changed to %d * %d", uid(),
             width, height);
  if (VideoRenderListener* const listener = listener_) listener->onViewSizeChanged(uid(), width, height);
}

// A source time of 0 counts as unknown and leaves the previous delay. Otherwise a source time of
// 1000 at clock 1120 gives 120, and a delay of 70000 is stored as 65535. Only the upper end is
// capped: a negative delay is traced and stored as it is.
void IncomingVideoStream::CalcFrameDelay(int64_t source_time_ms) {
  if (source_time_ms == 0) return;
  const int64_t now_ms = TickTime::Milliseconds();
  const int64_t delay_ms = now_ms - source_time_ms;
  if (delay_ms < 0) {
    Trace::Add(kTraceError, kTraceVideoRenderer, module_id_, "%s: Render stream %d frame delayed %d",
               __func__, uid(), static_cast<int>(delay_ms));
  } else if (delay_ms > kSuspiciousDelayMs) {
    Trace::Add(kTraceError, kTraceVideoRenderer, module_id_,
               "%s: Render stream %d frame delayed %d too long ts %lld now %lld", __func__, uid(),
               static_cast<int>(delay_ms), static_cast<long long>(source_time_ms),
               static_cast<long long>(now_ms));
  }
  last_frame_delay_ms_ = static_cast<int32_t>(std::min(delay_ms, kMaxDelayMs));
}

void IncomingVideoStream::KeepAsLastFrame(VideoRenderFrames::FramePtr frame) {
  std::scoped_lock hold(buffer_lock_);
  // The swap leaves the previous last picture in the frame, whose buffers then go back to the
  // queue. Native and empty frames are returned without replacing the last picture.
  if (!frame->native_handle() && !frame->IsZeroSize()) last_rendered_frame_.SwapFrame(frame.get());
  queue_.ReturnFrame(std::move(frame));
}

}  // namespace VoctaRTC
