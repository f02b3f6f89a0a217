#pragma once

#include <OpenGL/gl.h>

#include <cstdint>
#include <vector>

#include "modules/video_render/mac/texture_quad.h"
#include "modules/video_render/video_render_defines.h"

namespace VoctaRTC {

struct RenderTarget;

// One stream of an OpenGL renderer: keeps its newest frame in a texture.
class VideoChannelNSOpenGL final : public VideoRenderCallback {
 public:
  VideoChannelNSOpenGL(RenderTarget& target, const RenderRect& rect) : target_(target), rect_(rect) {}

  // These are for the stream's thread, and take the context lock.
  int32_t RenderFrame(StreamId stream_id, I420VideoFrame& frame) override;
  bool CheckViewSizeChanged(int& width, int& height) override;

  // These are for the renderer, which holds the lock.
  const RenderRect& rect() const { return rect_; }
  void SetRenderMode(int mode) { render_mode_ = mode; }
  void SetRotateInfo(int rotation) { rotation_ = rotation; }
  // Takes the window's size before each drawing.
  void UpdateStretchSize(int height, int width) { stretch_size_ = {width, height}; }
  // Whether a frame has come since the last drawing.
  bool IsUpdated() const { return buffer_updated_; }

  // These are for the renderer too, which has made the context current.
  void RenderOffScreenBuffer();
  // Called when the context is new. The frame may be the last for long.
  void UploadEarlyFrame();
  // Called before the channel ends or gets another context. The next frame makes a new texture.
  void DeleteTexture();

 private:
  // They tell a new frame from a start image that comes again, which it does every 5 ms.
  struct FrameTimes {
    int64_t render_ms = 0;
    uint32_t timestamp = 0;

    bool operator==(const FrameTimes&) const = default;
  };

  int32_t Upload(const I420VideoFrame& frame);
  int32_t FrameSizeChange(PixelSize size);
  void UpdateSize(int width, int height);
  int32_t DeliverFrame(const I420VideoFrame& frame);

  RenderTarget& target_;
  const RenderRect rect_;
  int render_mode_ = 0;
  int rotation_ = 0;
  PixelSize reported_view_size_ = {-1, -1};
  PixelSize stretch_size_;
  I420VideoFrame early_frame_;  // the newest that came before there was a context
  FrameTimes uploaded_;
  PixelSize frame_size_;
  std::vector<uint8_t> pixels_;  // RGBA
  GLuint texture_ = 0;
  bool buffer_updated_ = false;
};

}  // namespace VoctaRTC
