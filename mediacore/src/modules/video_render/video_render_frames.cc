#include "modules/video_render/video_render_frames.h"

#include <algorithm>
#include <utility>

#include "common_video/texture_video_frame.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr int kTicksPerMs = 90;
constexpr int kMaxFrames = 100;
constexpr int64_t kMaxAgeMs = 500;
constexpr int64_t kMaxAheadMs = 10000;

constexpr int64_t kDueWithinMs = 16;
constexpr int64_t kLongestWaitMs = 100;
constexpr float kFramesForNoWait = 32;
// When the timestamps are this much ahead of the time that has passed, frames in between were dropped.
constexpr int64_t kLongestLeadMs = 1000;

constexpr size_t kMaxHeldFrames = 40;
constexpr int64_t kLongestHoldMs = 200;
// Frames are skipped only when this much more than the video delay waits.
constexpr int64_t kSkipMarginTicks = 100 * kTicksPerMs;

}  // namespace

int32_t VideoRenderFrames::AddFrame(I420VideoFrame& frame) {
  if (!IsTimely(frame)) return -1;

  FramePtr queued;
  if (frame.native_handle()) {
    queued = std::make_unique<TextureVideoFrame>(frame.native_handle(), frame.width(), frame.height(),
                                                 frame.timestamp(), frame.render_time_ms());
  } else {
    queued = TakeBuffer(frame.timestamp());
    if (!queued) return -1;
    queued->CreateEmptyFrame(frame.width(), frame.height(), frame.stride(kYPlane), frame.stride(kUPlane),
                             frame.stride(kVPlane));
    queued->SwapFrame(&frame);
  }
  incoming_.push_back(std::move(queued));
  return static_cast<int32_t>(incoming_.size());
}

bool VideoRenderFrames::IsTimely(const I420VideoFrame& frame) const {
  const int64_t now_ms = TickTime::Milliseconds();
  // A late frame is still better than none.
  if (!incoming_.empty() && frame.render_time_ms() < now_ms - kMaxAgeMs) {
    Trace::Add(kTraceWarning, kTraceVideoRenderer, -1, "%s: too old frame, timestamp=%u.", "AddFrame",
               frame.timestamp());
    return false;
  }
  if (frame.render_time_ms() > now_ms + kMaxAheadMs) {
    Trace::Add(kTraceWarning, kTraceVideoRenderer, -1, "%s: frame too long into the future, timestamp=%u.",
               "AddFrame", frame.timestamp());
    return false;
  }
  return true;
}

VideoRenderFrames::FramePtr VideoRenderFrames::TakeBuffer(uint32_t timestamp) {
  if (!free_.empty()) {
    FramePtr buffer = std::move(free_.back());
    free_.pop_back();
    return buffer;
  }
  const auto total = static_cast<int>(incoming_.size());
  if (total > kMaxFrames) {
    Trace::Add(kTraceWarning, kTraceVideoRenderer, -1, "%s: too many frames, timestamp=%u, limit=%d",
               "AddFrame", timestamp, kMaxFrames);
    return nullptr;
  }
  Trace::Add(kTraceMemory, kTraceVideoRenderer, -1, "%s: allocating buffer %d", "AddFrame", total);
  return std::make_unique<I420VideoFrame>();
}

VideoRenderFrames::FramePtr VideoRenderFrames::FrameToRender() {
  const int64_t now_ms = TickTime::Milliseconds();
  FramePtr pick;
  while (!incoming_.empty()) {
    if (last_release_.timestamp != 0 &&
        SmoothRendering(*incoming_.front(), pick.get(), now_ms) > kDueWithinMs) {
      break;
    }
    if (pick) ReturnFrame(std::move(pick));
    pick = std::move(incoming_.front());
    incoming_.pop_front();
    last_dequeue_ = {now_ms, pick->timestamp()};
  }
  if (pick) last_release_ = last_dequeue_;
  return pick;
}

int64_t VideoRenderFrames::SmoothRendering(const I420VideoFrame& next, const I420VideoFrame* previous,
                                           int64_t now_ms) const {
  if (stream_id_ != kLocalStreamId && incoming_.size() <= kMaxHeldFrames) {
    const uint32_t span = incoming_.back()->timestamp() - last_dequeue_.timestamp;
    if (span < video_delay_ticks_)
      return now_ms - last_dequeue_.time_ms <= kLongestHoldMs ? kLongestWaitMs : 0;
    if (previous && span < video_delay_ticks_ + kSkipMarginTicks) return kLongestWaitMs;
  }
  const int64_t elapsed_ms = now_ms - last_release_.time_ms;
  const int64_t gap_ms = (next.timestamp() - last_dequeue_.timestamp) / kTicksPerMs;
  if (gap_ms > elapsed_ms + kLongestLeadMs) return 0;
  const float factor = std::max(0.0f, 1 - static_cast<float>(incoming_.size()) / kFramesForNoWait);
  const uint32_t ticks = next.timestamp() - last_release_.timestamp;
  const auto expected_ms = static_cast<int64_t>(static_cast<float>(ticks) * factor / kTicksPerMs);
  return std::clamp<int64_t>(expected_ms - elapsed_ms, 0, kLongestWaitMs);
}

void VideoRenderFrames::ReturnFrame(FramePtr frame) {
  if (frame->native_handle()) return;
  frame->ResetSize();
  frame->set_timestamp(0);
  frame->set_render_time_ms(0);
  frame->set_source_time_ms(0);
  free_.push_back(std::move(frame));
}

VideoRenderFrames::FramePtr VideoRenderFrames::TakeNewest() {
  if (incoming_.empty()) return nullptr;
  FramePtr newest = std::move(incoming_.back());
  incoming_.clear();
  return newest;
}

void VideoRenderFrames::ReleaseAllFrames() {
  incoming_.clear();
  free_.clear();
}

int32_t VideoRenderFrames::SetVideoDelayInMs(int32_t delay_ms) {
  if (delay_ms < 0) return -1;
  video_delay_ticks_ = int64_t{delay_ms} * kTicksPerMs;
  return 0;
}

int32_t VideoRenderFrames::GetVideoDelayInMs() const {
  return static_cast<int32_t>(video_delay_ticks_ / kTicksPerMs);
}

}  // namespace VoctaRTC
