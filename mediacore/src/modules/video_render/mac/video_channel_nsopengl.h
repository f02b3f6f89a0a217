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

  // For the stream's thread. They take the context lock.
  int32_t RenderFrame(StreamId stream_id, I420VideoFrame& frame) override;
  bool CheckViewSizeChanged(int& width, int& height) override;

  // For the renderer, which holds the lock.
  const RenderRect& rect() const { return rect_; }
  void SetRenderMode(int mode) { render_mode_ = mode; }
  void SetRotateInfo(int rotation) { rotation_ = rotation; }
  // The window's size, before each drawing.
  void UpdateStretchSize(int height, int width) { stretch_size_ = {width, height}; }
  // Whether a frame has come since the last drawing.
  bool IsUpdated() const { return buffer_updated_; }

  // The same, with the context current.
  void RenderOffScreenBuffer();
  // When the context is new. The frame may be the last for long.
  void UploadEarlyFrame();
  // Before the channel ends or gets another context. The next frame makes a new texture.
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
