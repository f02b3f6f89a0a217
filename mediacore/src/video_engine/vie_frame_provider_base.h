#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "modules/video_render/video_render_defines.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "video_engine/video_trace.h"

namespace VoctaRTC {

// A callback registers under a remote user's id, or as one of the two consumers of captured frames.
inline constexpr StreamId kEncoderFeedId = 0;
inline constexpr StreamId kPreviewId = -1;
// The target of a frame that is no remote user's.
inline constexpr StreamId kCapturedFrame = -1;

struct FrameFormat {
  int width = 0;
  int height = 0;
  int frame_rate = 0;

  bool IsComplete() const { return width != 0 && height != 0 && frame_rate != 0; }
  bool operator==(const FrameFormat&) const = default;
};

// Takes the frames of a provider.
class ViEFrameCallback {
 public:
  // `id` is the remote user's, or kLocalStreamId for a captured frame. May swap the picture out of `frame`.
  virtual void DeliverFrame(StreamId id, I420VideoFrame& frame, std::span<const uint32_t> csrcs) = 0;
  // Asked of the encoder feed before a captured frame goes to anybody: false drops it.
  virtual bool ProcessVideoFrame(I420VideoFrame& frame) = 0;
  virtual void DelayChanged(int provider_id, int frame_delay_ms) = 0;
  // Returns 0 when it has a preference.
  virtual int GetPreferedFrameSettings(FrameFormat& format) = 0;
  virtual void ProviderDestroyed(int provider_id) = 0;
  virtual ~ViEFrameCallback() = default;
};

// A source of frames, with the callbacks that take them. Its lock is held while they run: once one is
// deregistered, it isn't called any more.
class ViEFrameProviderBase {
 public:
  ViEFrameProviderBase(int id, int engine_id) : trace_{ViEId(engine_id, id)}, id_(id) {}
  virtual ~ViEFrameProviderBase();

  int Id() const { return id_; }

  // The first returns -1 for a callback that is registered already, the second for one that isn't.
  int RegisterFrameCallback(StreamId registration_id, ViEFrameCallback* callback);
  int DeregisterFrameCallback(const ViEFrameCallback* callback);
  bool IsFrameCallbackRegistered(const ViEFrameCallback* callback) const;
  int NumberOfRegisteredFrameCallbacks() const;

  // `target` is a remote user's id or kCapturedFrame.
  void DeliverFrame(I420VideoFrame& frame, StreamId target, std::span<const uint32_t> csrcs = {});

  void SetFrameDelay(int delay_ms);
  // Doesn't wait for a delivery.
  int FrameDelay() const { return frame_delay_ms_; }
  // The largest width, height and rate that any callback prefers; 0 where none does.
  FrameFormat GetBestFormat() const;

 protected:
  // Called after a callback came or went.
  virtual int FrameCallbackChanged() = 0;
  // Gets a remote user's frame that nobody takes. The lock is held: whoever registers next comes after it.
  // May swap the picture out.
  virtual void OnFrameWithoutCallback(StreamId target, I420VideoFrame& frame) {}

  const ViETrace trace_;

 private:
  struct Registration {
    StreamId id;
    ViEFrameCallback* callback;
  };

  void DeliverCapturedFrame(I420VideoFrame& frame, std::span<const uint32_t> csrcs);
  ViEFrameCallback* FirstCallback(StreamId registration_id) const;

  const int id_;
  mutable CriticalSection provider_lock_;
  std::vector<Registration> callbacks_;
  I420VideoFrame spare_frame_;
  std::atomic<int> frame_delay_ms_ = 0;
};

}  // namespace VoctaRTC
