#include "modules/desktop_capture/mac/opengl_screen_copier.h"

#include <utility>

namespace VoctaRTC {
namespace {

// The context is made on one thread, used on another and ended on a third, so it stays current on none.
class ScopedCurrentContext {
 public:
  explicit ScopedCurrentContext(CGLContextObj context) : before_(CGLGetCurrentContext()), context_(context) {
    if (before_ != context_) CGLSetCurrentContext(context_);
  }
  ~ScopedCurrentContext() {
    if (before_ != context_) CGLSetCurrentContext(before_);
  }

 private:
  const CGLContextObj before_;
  const CGLContextObj context_;
};

// `source` is laid out like the frame: both have their top row last.
void CopyBottomUp(const uint8_t* source, const DesktopRegion& region, DesktopFrame& frame) {
  const ptrdiff_t top_row = ptrdiff_t{frame.size().height - 1} * frame.stride();
  CopyRegion(source + top_row, -frame.stride(), frame.data() + top_row, -frame.stride(), region,
             frame.size());
}

}  // namespace

bool ScopedPixelBufferObject::Init(CGLContextObj context, GLsizeiptr size) {
  Release();
  const ScopedCurrentContext current(context);
  GLuint buffer = 0;
  glGenBuffers(1, &buffer);
  if (glGetError() != GL_NO_ERROR) return false;

  context_ = context;
  buffer_ = buffer;
  glBindBuffer(GL_PIXEL_PACK_BUFFER, buffer_);
  glBufferData(GL_PIXEL_PACK_BUFFER, size, nullptr, GL_STREAM_READ);
  glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
  if (glGetError() != GL_NO_ERROR) Release();
  return buffer_ != 0;
}

void ScopedPixelBufferObject::Release() {
  if (buffer_ == 0) return;
  const ScopedCurrentContext current(context_);
  glDeleteBuffers(1, &buffer_);
  buffer_ = 0;
}

std::unique_ptr<OpenGlScreenCopier> OpenGlScreenCopier::Create(DesktopSize size,
                                                               const LegacyDisplayFunctions& legacy) {
  const CGDirectDisplayID display = CGMainDisplayID();
  if (!CGDisplayUsesOpenGLAcceleration(display)) return nullptr;

  const CGLPixelFormatAttribute attributes[] = {kCGLPFAFullScreen, kCGLPFADisplayMask,
                                                CGDisplayIDToOpenGLDisplayMask(display), 0};
  CGLPixelFormatObj format = nullptr;
  GLint screens = 0;
  if (CGLChoosePixelFormat(attributes, &format, &screens) != kCGLNoError) return nullptr;
  CGLContextObj context = nullptr;
  const CGLError error = CGLCreateContext(format, nullptr, &context);
  CGLDestroyPixelFormat(format);
  if (error != kCGLNoError) return nullptr;

  std::unique_ptr<OpenGlScreenCopier> copier(new OpenGlScreenCopier(context));
  legacy.CGLSetFullScreen(context);
  copier->pixel_buffer_.Init(context, GLsizeiptr{DesktopFrame::kBytesPerPixel} * size.width * size.height);
  return copier;
}

OpenGlScreenCopier::~OpenGlScreenCopier() {
  pixel_buffer_.Release();
  CGLDestroyContext(context_);
}

void OpenGlScreenCopier::Copy(const DesktopRegion& region, const DesktopFrame* previous,
                              DesktopFrame& frame) {
  const ScopedCurrentContext current(context_);
  if (pixel_buffer_.get() == 0) return CopyWholeScreen(frame);

  // The frame lacks the previous capture's changes too.
  const DesktopRegion missed = std::exchange(last_region_, region);
  if (previous) CopyBottomUp(previous->data(), missed, frame);
  CopyThroughBuffer(region, frame);
}

void OpenGlScreenCopier::CopyThroughBuffer(const DesktopRegion& region, DesktopFrame& frame) {
  glBindBuffer(GL_PIXEL_PACK_BUFFER, pixel_buffer_.get());
  glReadPixels(0, 0, frame.size().width, frame.size().height, GL_BGRA, GL_UNSIGNED_BYTE, nullptr);
  const auto* pixels = static_cast<const uint8_t*>(glMapBuffer(GL_PIXEL_PACK_BUFFER, GL_READ_ONLY));
  if (pixels) CopyBottomUp(pixels, region, frame);
  if (!pixels || !glUnmapBuffer(GL_PIXEL_PACK_BUFFER)) ReleasePixelBuffer();
  glBindBuffer(GL_PIXEL_PACK_BUFFER, 0);
}

void OpenGlScreenCopier::CopyWholeScreen(DesktopFrame& frame) {
  glReadBuffer(GL_FRONT);
  glPushClientAttrib(GL_CLIENT_PIXEL_STORE_BIT);
  glPixelStorei(GL_PACK_ALIGNMENT, 4);
  for (const GLenum setting : {GL_PACK_ROW_LENGTH, GL_PACK_SKIP_ROWS, GL_PACK_SKIP_PIXELS})
    glPixelStorei(setting, 0);
  glReadPixels(0, 0, frame.size().width, frame.size().height, GL_BGRA, GL_UNSIGNED_BYTE, frame.data());
  glPopClientAttrib();
}

}  // namespace VoctaRTC
