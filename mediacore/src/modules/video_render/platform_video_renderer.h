#pragma once

#include <cstdint>

#include "common_video/frame_utils.h"
#include "modules/video_render/video_render_defines.h"

namespace VoctaRTC {

// What draws for a render module. VideoRender tells what the operations mean.
class PlatformVideoRenderer {
 public:
  virtual ~PlatformVideoRenderer() = default;
  virtual int32_t Init() = 0;
  virtual int32_t ChangeUniqueId(int32_t id) = 0;
  virtual int32_t ChangeWindow(void* window) = 0;

  // Returns what draws the stream's frames, valid until the stream is deleted; null on failure.
  virtual VideoRenderCallback* AddIncomingRenderStream(StreamId stream_id, uint32_t z_order,
                                                       const RenderRect& rect, int render_mode) = 0;
  virtual int32_t DeleteIncomingRenderStream(StreamId stream_id) = 0;
  virtual int32_t GetIncomingRenderStreamProperties(StreamId stream_id, uint32_t& z_order,
                                                    RenderRect& rect) = 0;
  virtual int32_t StartRender() = 0;
  virtual int32_t StopRender() = 0;

  virtual VideoRenderType RenderType() = 0;
  virtual RawVideoType PerferedVideoType() { return RawVideoType::kI420; }
  virtual bool FullScreen() = 0;
  virtual int32_t GetGraphicsMemory(uint64_t& total, uint64_t& available) = 0;
  virtual int32_t GetScreenResolution(uint32_t& width, uint32_t& height) = 0;
  virtual int32_t SetRenderOverflowMode(StreamId stream_id, int mode) = 0;
  virtual int32_t SetRotateInfo(int video_rotation, int render_rotation) = 0;

  // A desktop's views and cameras don't turn.
  virtual int32_t SetViewOrientation(StreamId stream_id, int orientation) { return 0; }
  virtual int32_t SetCameraOrientation(int camera, int orientation) { return 0; }

  // No renderer does any of these. The renderers differ only in whether they say so.
  virtual int32_t RenderFrameRate(StreamId stream_id) { return unsupported_result_; }
  virtual int32_t SetStreamCropping(StreamId stream_id, const RenderRect& rect) {
    return unsupported_result_;
  }
  virtual int32_t ConfigureRenderer(StreamId stream_id, uint32_t z_order, const RenderRect& rect) {
    return unsupported_result_;
  }
  virtual int32_t SetTransparentBackground(bool enable) { return unsupported_result_; }
  virtual int32_t SetText(uint8_t text_id, const uint8_t* text, int32_t length, uint32_t text_color,
                          uint32_t background_color, const RenderRect& rect) {
    return unsupported_result_;
  }
  virtual int32_t SetBitmap(const void* bitmap, uint8_t picture_id, const void* color_key,
                            const RenderRect& rect) {
    return unsupported_result_;
  }

 protected:
  explicit PlatformVideoRenderer(int32_t unsupported_result) : unsupported_result_(unsupported_result) {}

 private:
  const int32_t unsupported_result_;
};

}  // namespace VoctaRTC
