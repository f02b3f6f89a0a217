// Objective-C++ only.
#pragma once

#include <atomic>
#include <mutex>

#import "modules/video_render/mac/cocoa_render_view.h"
#include "modules/video_render/mac/texture_quad.h"
#include "system_wrappers/scoped_ns_object.h"

namespace VoctaRTC {

// What an OpenGL renderer shares with its channels.
struct RenderTarget {
  // Returns -1 x -1 without a view.
  PixelSize ViewSize() const {
    if (!view.get()) return {-1, -1};
    const NSSize size = [view.get() frame].size;
    return {static_cast<int>(size.width), static_cast<int>(size.height)};
  }

  std::atomic<int32_t> trace_id = 0;
  std::atomic<int> rotation = 0;  // degrees; that of the last frame, unless set since

  // Guards the view, the context, every OpenGL call, and all of the renderer's and the channels' own state.
  std::mutex context_lock;
  ScopedNSObject<CocoaRenderView> view;
  ScopedNSObject<NSOpenGLContext> context;
};

// Makes a target's context current. Several threads take turns with it and any of them may end it, so it
// doesn't stay current on one.
class ScopedCurrentContext {
 public:
  explicit ScopedCurrentContext(const RenderTarget& target) { [target.context.get() makeCurrentContext]; }
  ScopedCurrentContext(const ScopedCurrentContext&) = delete;
  ~ScopedCurrentContext() {
    [NSOpenGLContext clearCurrentContext];
    [pool_ drain];
  }

 private:
  NSAutoreleasePool* const pool_ = [NSAutoreleasePool new];  // the streams' threads have none
};

}  // namespace VoctaRTC
