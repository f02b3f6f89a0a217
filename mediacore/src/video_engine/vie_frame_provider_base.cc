#include "video_engine/vie_frame_provider_base.h"

#include <algorithm>
#include <mutex>

namespace VoctaRTC {

ViEFrameProviderBase::~ViEFrameProviderBase() {
  if (callbacks_.empty()) return;
  trace_(kTraceWarning, "FrameCallbacks still exist when Provider deleted %d",
         static_cast<int>(callbacks_.size()));
}

int ViEFrameProviderBase::RegisterFrameCallback(StreamId registration_id, ViEFrameCallback* callback) {
  trace_(kTraceDebugInfo, "%s(0x%p)", __func__, callback);
  {
    std::scoped_lock hold(provider_lock_);
    if (IsFrameCallbackRegistered(callback)) {
      trace_(kTraceWarning, "%s 0x%p already registered", __func__, callback);
      return -1;
    }
    callbacks_.push_back({registration_id, callback});
  }
  callback->DelayChanged(id_, frame_delay_ms_);
  FrameCallbackChanged();
  return 0;
}

int ViEFrameProviderBase::DeregisterFrameCallback(const ViEFrameCallback* callback) {
  trace_(kTraceDebugInfo, "%s(0x%p, %u)", __func__, callback, id_);
  {
    std::scoped_lock hold(provider_lock_);
    if (std::erase_if(callbacks_, [&](const Registration& each) { return each.callback == callback; }) == 0) {
      trace_(kTraceWarning, "%s 0x%p not found", __func__, callback);
      return -1;
    }
  }
  trace_(kTraceDebugInfo, "%s 0x%p deregistered", __func__, callback);
  // Called outside the lock: a capturer may stop its camera, whose thread may want it.
  FrameCallbackChanged();
  return 0;
}

bool ViEFrameProviderBase::IsFrameCallbackRegistered(const ViEFrameCallback* callback) const {
  std::scoped_lock hold(provider_lock_);
  return std::ranges::find(callbacks_, callback, &Registration::callback) != callbacks_.end();
}

int ViEFrameProviderBase::NumberOfRegisteredFrameCallbacks() const {
  std::scoped_lock hold(provider_lock_);
  return static_cast<int>(callbacks_.size());
}

ViEFrameCallback* ViEFrameProviderBase::FirstCallback(StreamId registration_id) const {
  const auto found = std::ranges::find(callbacks_, registration_id, &Registration::id);
  return found == callbacks_.end() ? nullptr : found->callback;
}

void ViEFrameProviderBase::DeliverFrame(I420VideoFrame& frame, StreamId target,
                                        std::span<const uint32_t> csrcs) {
  std::scoped_lock hold(provider_lock_);
  if (callbacks_.size() == 1 && frame.native_handle()) {
    ViEFrameCallback& only = *callbacks_.front().callback;
    if (target != kCapturedFrame) {
      only.DeliverFrame(target, frame, csrcs);
    } else if (only.ProcessVideoFrame(frame)) {
      only.DeliverFrame(kLocalStreamId, frame, csrcs);
    }
  } else if (target == kCapturedFrame) {
    DeliverCapturedFrame(frame, csrcs);
  } else if (ViEFrameCallback* const callback = FirstCallback(target)) {
    callback->DeliverFrame(target, frame, csrcs);
  } else {
    OnFrameWithoutCallback(target, frame);
  }
}

// A preview takes the picture away, so beside one the encoder feed gets a copy.
void ViEFrameProviderBase::DeliverCapturedFrame(I420VideoFrame& frame, std::span<const uint32_t> csrcs) {
  ViEFrameCallback* const feed = FirstCallback(kEncoderFeedId);
  if (feed && !feed->ProcessVideoFrame(frame)) return;
  const bool needs_copy = feed && FirstCallback(kPreviewId);
  if (needs_copy && spare_frame_.CopyFrame(frame) != 0) return;
  for (const auto& [id, callback] : callbacks_) {
    if (id == kEncoderFeedId)
      callback->DeliverFrame(kLocalStreamId, needs_copy ? spare_frame_ : frame, csrcs);
    if (id == kPreviewId) callback->DeliverFrame(kLocalStreamId, frame, csrcs);
  }
}

void ViEFrameProviderBase::SetFrameDelay(int delay_ms) {
  std::scoped_lock hold(provider_lock_);
  frame_delay_ms_ = delay_ms;
  for (const Registration& each : callbacks_) each.callback->DelayChanged(id_, delay_ms);
}

FrameFormat ViEFrameProviderBase::GetBestFormat() const {
  std::scoped_lock hold(provider_lock_);
  FrameFormat best;
  for (const Registration& each : callbacks_) {
    FrameFormat preferred;
    if (each.callback->GetPreferedFrameSettings(preferred) != 0) continue;
    best = {std::max(best.width, preferred.width), std::max(best.height, preferred.height),
            std::max(best.frame_rate, preferred.frame_rate)};
  }
  return best;
}

}  // namespace VoctaRTC
