#include "modules/video_coding/module/encode_queue.h"

#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr size_t kMaxQueuedFrames = 5;
constexpr int32_t kPauseMs = 2;
constexpr uint32_t kIdleWaitMs = 100;

}  // namespace

void EncodeQueue::Add(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                      const CodecSpecificInfo* info) {
  std::scoped_lock hold(queue_lock_);
  std::unique_ptr<QueuedFrame> entry = spare_ ? std::move(spare_) : std::make_unique<QueuedFrame>();
  // The encoder judges an empty picture; it must not get the previous one in its place.
  if (entry->frame.CopyFrame(frame) < 0) entry = std::make_unique<QueuedFrame>();
  entry->metrics = metrics ? std::optional(*metrics) : std::nullopt;
  entry->info = info ? std::optional(*info) : std::nullopt;
  queue_.push_back(std::move(entry));
  if (queue_.size() > kMaxQueuedFrames) {
    spare_ = std::move(queue_.front());
    queue_.pop_front();
  }
  wake_->Set();
}

void EncodeQueue::Restart() {
  std::scoped_lock hold(thread_lock_);
  StopEncodeThread();
  StartEncodeThread();
}

void EncodeQueue::StartEncodeThread() {
  const auto turn = [this, announced = false]() mutable {
    if (!std::exchange(announced, true)) {
      Trace::Add(kTraceInfo, kTraceVideoCoding, id_, "%s: thread started: %u", "StartEncodeThread",
                 ThreadWrapper::GetThreadId());
    }
    if (EncodeNextFrame()) {
      SleepMs(kPauseMs);
    } else {
      wake_->Wait(kIdleWaitMs);
    }
    return true;
  };
  thread_ = ThreadWrapper::CreateThread(turn, kHighPriority, "VideoEncodeThread");
  if (!thread_) {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "%s: No thread", __func__);
  } else if (!thread_->Start()) {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "%s: Could not start send thread", __func__);
    thread_.reset();
  }
}

void EncodeQueue::StopEncodeThread() {
  {
    std::scoped_lock hold(queue_lock_);
    queue_.clear();
  }
  if (thread_) thread_->SetNotAlive();
  wake_->Set();
  if (thread_ && !thread_->Stop()) {
    Trace::Add(kTraceWarning, kTraceVideoCoding, id_, "%s: Not able to stop thread, leaking", __func__);
  }
  thread_.reset();  // waits for it, since it works on this queue
}

bool EncodeQueue::EncodeNextFrame() {
  std::unique_lock hold(queue_lock_);
  if (queue_.empty()) return false;
  std::unique_ptr<QueuedFrame> entry = std::move(queue_.front());
  queue_.pop_front();

  hold.unlock();
  encode_(entry->frame, entry->metrics ? &*entry->metrics : nullptr, entry->info ? &*entry->info : nullptr);
  hold.lock();
  spare_ = std::move(entry);
  return true;
}

}  // namespace VoctaRTC
