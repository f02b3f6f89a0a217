#pragma once

#include <cstdint>

#include "common_video/i420_video_frame.h"

namespace VoctaRTC {

// A remote user's id, or kLocalStreamId.
using StreamId = int64_t;
// The local preview. It lies outside the user ids, all of which may be remote users.
inline constexpr StreamId kLocalStreamId = StreamId{1} << 32;

// The user whom a stream shows; 0 is the local one.
constexpr uint32_t UserOfStream(StreamId id) { return id == kLocalStreamId ? 0 : static_cast<uint32_t>(id); }

enum VideoRenderType : int32_t { kRenderExternal = 0, kRenderCocoa = 2, kRenderDefault = 7 };

// What becomes of a picture whose aspect isn't the view's. Other values fill.
enum RenderMode : int32_t {
  kRenderModeFill = 1,      // cropped
  kRenderModeFit = 2,       // with black bars
  kRenderModeAdaptive = 3,  // fitted when the aspects are within a tenth of each other, else cropped
};

// A place in a view: 0 is its left or top edge, 1 its right or bottom edge. With left greater than right the
// picture is mirrored.
struct RenderRect {
  float left = 0;
  float top = 0;
  float right = 1;
  float bottom = 1;

  bool operator==(const RenderRect&) const = default;
};

// Takes the frames of one stream.
class VideoRenderCallback {
 public:
  // May swap the picture out of `frame`. Returns 0, or -1.
  virtual int32_t RenderFrame(StreamId stream_id, I420VideoFrame& frame) = 0;
  // Returns true and the new size when the view's size isn't the one reported last. A sink without a view has
  // none.
  virtual bool CheckViewSizeChanged(int& width, int& height) { return false; }
  virtual ~VideoRenderCallback() = default;
};

// Called on the stream's render thread, which StopRender waits for; onRemoteVideoRenderRecvStat on the thread
// that delivers the frames. User 0 is the local one, of whom there are no statistics.
class VideoRenderListener {
 public:
  virtual ~VideoRenderListener() = default;
  virtual void onFirstVideoFrameDrawed(StreamId stream_id, int width, int height) = 0;
  // Called for each frame but the first, with the delay of the one before it.
  virtual void onRemoteVideoRenderStat(uint32_t uid, int width, int height, int delay_ms) = 0;
  virtual void onViewSizeChanged(uint32_t uid, int width, int height) = 0;
  virtual void onNewPicRendered(uint32_t uid, int width, int height) = 0;
  // Called for each frame that is offered to the stream, running or not.
  virtual void onRemoteVideoRenderRecvStat(uint32_t uid) = 0;
};

}  // namespace VoctaRTC
