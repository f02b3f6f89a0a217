#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "modules/video_render/video_render_defines.h"

namespace VoctaRTC {

// The frames of one stream that wait to be drawn. They leave at the pace of their RTP timestamps, the faster
// the more of them wait, and a remote user's only once the video delay's worth of newer ones has come. Not
// locked.
class VideoRenderFrames {
 public:
  using FramePtr = std::unique_ptr<I420VideoFrame>;

  explicit VideoRenderFrames(StreamId stream_id) : stream_id_(stream_id) {}

  // Takes the picture, and leaves the caller a buffer of the same size. Returns how many frames wait now, or
  // -1 for a frame that is refused.
  int32_t AddFrame(I420VideoFrame& frame);
  // Returns the newest frame that is due, or null; older ones are skipped. Give it back with ReturnFrame.
  FramePtr FrameToRender();
  void ReturnFrame(FramePtr frame);
  // Returns the newest frame, due or not, or null; afterwards none waits any more. Give it back too.
  FramePtr TakeNewest();
  void ReleaseAllFrames();

  // Returns -1 for a negative delay.
  int32_t SetVideoDelayInMs(int32_t delay_ms);
  int32_t GetVideoDelayInMs() const;

 private:
  // When a frame left the queue, and which.
  struct Mark {
    int64_t time_ms = 0;
    uint32_t timestamp = 0;
  };

  bool IsTimely(const I420VideoFrame& frame) const;
  FramePtr TakeBuffer(uint32_t timestamp);
  // Returns how many ms are left until `next` is due, at most 100. `previous` is the frame picked just
  // before, if any.
  int64_t SmoothRendering(const I420VideoFrame& next, const I420VideoFrame* previous, int64_t now_ms) const;

  const StreamId stream_id_;
  std::deque<FramePtr> incoming_;  // oldest first
  std::vector<FramePtr> free_;
  int64_t video_delay_ticks_ = 0;
  Mark last_release_;  // to be drawn; its timestamp is 0 before the first
  Mark last_dequeue_;  // to be drawn or skipped
};

}  // namespace VoctaRTC
