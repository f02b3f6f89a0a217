#include "modules/video_render/mac/video_channel_nsopengl.h"

#include <utility>

#include "common_video/frame_utils.h"
#import "modules/video_render/mac/render_target.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// A word with red in its highest byte, as VideoType::kRGBA has it.
constexpr GLenum kPixelFormat = GL_RGBA;
constexpr GLenum kPixelType = GL_UNSIGNED_INT_8_8_8_8;

}  // namespace

int32_t VideoChannelNSOpenGL::RenderFrame(StreamId stream_id, I420VideoFrame& frame) {
  std::scoped_lock hold(target_.context_lock);
  if (!target_.context.get()) return early_frame_.CopyFrame(frame);
  const ScopedCurrentContext current(target_);
  return Upload(frame);
}

void VideoChannelNSOpenGL::UploadEarlyFrame() {
  if (!early_frame_.IsZeroSize()) Upload(early_frame_);
  early_frame_.ResetSize();
}

int32_t VideoChannelNSOpenGL::Upload(const I420VideoFrame& frame) {
  target_.rotation = frame.get_rotation();
  const FrameTimes times = {frame.render_time_ms(), frame.timestamp()};
  if (times.render_ms != 0 && times == uploaded_) return 0;
  if (FrameSizeChange({frame.width(), frame.height()}) != 0 || DeliverFrame(frame) != 0) return -1;
  uploaded_ = times;
  return 0;
}

bool VideoChannelNSOpenGL::CheckViewSizeChanged(int& width, int& height) {
  std::scoped_lock hold(target_.context_lock);
  const PixelSize size = target_.ViewSize();
  if (std::exchange(reported_view_size_, size) == size) return false;
  width = size.width;
  height = size.height;
  return true;
}

int32_t VideoChannelNSOpenGL::FrameSizeChange(PixelSize size) {
  if (size == frame_size_) return 0;
  DeleteTexture();
  UpdateSize(size.width, size.height);
  glGenTextures(1, &texture_);
  glBindTexture(GL_TEXTURE_RECTANGLE_EXT, texture_);

  GLint longest_side = 0;
  glGetIntegerv(GL_MAX_TEXTURE_SIZE, &longest_side);
  if (size.width > longest_side || size.height > longest_side) return -1;
  glTexImage2D(GL_TEXTURE_RECTANGLE_EXT, 0, GL_RGBA, size.width, size.height, 0, kPixelFormat, kPixelType,
               pixels_.data());
  return glGetError() == GL_NO_ERROR ? 0 : -1;
}

void VideoChannelNSOpenGL::UpdateSize(int width, int height) {
  frame_size_ = {width, height};
  pixels_.assign(size_t{4} * width * height, 0);
}

int32_t VideoChannelNSOpenGL::DeliverFrame(const I420VideoFrame& frame) {
  if (texture_ == 0) return 0;
  if (ConvertFromI420(frame, VideoType::kRGBA, 0, pixels_.data()) < 0) return -1;

  glBindTexture(GL_TEXTURE_RECTANGLE_EXT, texture_);
  if (const GLenum error = glGetError(); error != GL_NO_ERROR) {
    Trace::Add(kTraceError, kTraceVideoRenderer, target_.trace_id, "ERROR %d while calling glBindTexture",
               error);
    return -1;
  }
  glTexSubImage2D(GL_TEXTURE_RECTANGLE_EXT, 0, 0, 0, frame_size_.width, frame_size_.height, kPixelFormat,
                  kPixelType, pixels_.data());
  if (const GLenum error = glGetError(); error != GL_NO_ERROR) {
    Trace::Add(kTraceError, kTraceVideoRenderer, target_.trace_id, "ERROR %d while calling glTexSubImage2d",
               error);
    return -1;
  }
  buffer_updated_ = true;
  return 0;
}

void VideoChannelNSOpenGL::RenderOffScreenBuffer() {
  buffer_updated_ = false;
  if (texture_ == 0) return;
  glBindTexture(GL_TEXTURE_RECTANGLE_EXT, texture_);
  glLoadIdentity();
  glEnable(GL_TEXTURE_RECTANGLE_EXT);
  glBegin(GL_POLYGON);
  for (const QuadCorner& corner : PlaceFrame(frame_size_, rotation_, stretch_size_, rect_, render_mode_)) {
    glTexCoord2f(corner.s, corner.t);
    glVertex2f(corner.x, corner.y);
  }
  glEnd();
  glDisable(GL_TEXTURE_RECTANGLE_EXT);
}

void VideoChannelNSOpenGL::DeleteTexture() {
  if (texture_ != 0) glDeleteTextures(1, &texture_);
  texture_ = 0;
  frame_size_ = {};
  uploaded_ = {};
}

}  // namespace VoctaRTC
