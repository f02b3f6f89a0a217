#pragma once

#include <OpenGL/OpenGL.h>

#include <memory>

#include "modules/desktop_capture/mac/screen_copier.h"

namespace VoctaRTC {

// A buffer on the graphics card that pixels are read into.
class ScopedPixelBufferObject {
 public:
  ScopedPixelBufferObject() = default;
  ScopedPixelBufferObject(const ScopedPixelBufferObject&) = delete;
  ~ScopedPixelBufferObject() { Release(); }

  // Whether there is a buffer now. The context must outlive it.
  bool Init(CGLContextObj context, GLsizeiptr size);
  void Release();
  // Returns 0 when there is none.
  GLuint get() const { return buffer_; }

 private:
  CGLContextObj context_ = nullptr;
  GLuint buffer_ = 0;
};

// Reads the main display through a full-screen OpenGL context.
class OpenGlScreenCopier final : public ScreenCopier {
 public:
  // Returns null when the display has no OpenGL.
  static std::unique_ptr<OpenGlScreenCopier> Create(DesktopSize size, const LegacyDisplayFunctions& legacy);
  ~OpenGlScreenCopier() override;

  void Copy(const DesktopRegion& region, const DesktopFrame* previous, DesktopFrame& frame) override;
  bool IsUpsideDown() const override { return true; }

  // Leaves only the slow way.
  void ReleasePixelBuffer() { pixel_buffer_.Release(); }

 private:
  explicit OpenGlScreenCopier(CGLContextObj context) : context_(context) {}

  void CopyThroughBuffer(const DesktopRegion& region, DesktopFrame& frame);
  void CopyWholeScreen(DesktopFrame& frame);

  const CGLContextObj context_;
  ScopedPixelBufferObject pixel_buffer_;
  DesktopRegion last_region_;
};

}  // namespace VoctaRTC
