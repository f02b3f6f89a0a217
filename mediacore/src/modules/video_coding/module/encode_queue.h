#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "common_video/i420_video_frame.h"
#include "common_video/video_content_metrics.h"
#include "modules/video_coding/codecs/codec_records.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {

// Takes pictures from the capture thread to a thread that encodes them. When that one is slower, the oldest
// go.
class EncodeQueue {
 public:
  using Encode =
      std::function<void(const I420VideoFrame&, const VideoContentMetrics*, const CodecSpecificInfo*)>;

  EncodeQueue(int32_t id, Encode encode) : id_(id), encode_(std::move(encode)) {}
  ~EncodeQueue() { StopEncodeThread(); }

  // Copies all three; the last two may be null.
  void Add(const I420VideoFrame& frame, const VideoContentMetrics* metrics, const CodecSpecificInfo* info);
  // Discards what waits, and starts a new thread.
  void Restart();

 private:
  struct QueuedFrame {
    I420VideoFrame frame;
    std::optional<VideoContentMetrics> metrics;
    std::optional<CodecSpecificInfo> info;
  };

  void StartEncodeThread();
  void StopEncodeThread();
  // Returns false when there is none.
  bool EncodeNextFrame();

  const int32_t id_;
  const Encode encode_;

  std::mutex queue_lock_;  // never held while encoding
  std::deque<std::unique_ptr<QueuedFrame>> queue_;
  std::unique_ptr<QueuedFrame> spare_;  // saves the allocation of a picture
  const std::unique_ptr<EventWrapper> wake_ = EventWrapper::Create();

  std::mutex thread_lock_;
  std::unique_ptr<ThreadWrapper> thread_;
};

}  // namespace VoctaRTC
