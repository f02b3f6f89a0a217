// Objective-C++ only.
#pragma once

#import <AppKit/AppKit.h>

#include <atomic>

// The view that video is drawn into, by another thread than AppKit's.
@interface CocoaRenderView : NSOpenGLView {
 @private
  NSRecursiveLock* _glRenderLock;
  NSOpenGLContext* _nsOpenGLContext;  // the superclass owns it
  std::atomic<bool> _hasNewDrawable;
}
// Keeps AppKit from changing the drawable while a picture is put on the screen. It is nil in full screen.
@property(retain) NSRecursiveLock* glRenderLock;

// After initWithFrame:, these give the view a new context.
- (void)initCocoaRenderView:(NSOpenGLPixelFormat*)format;
- (void)initCocoaRenderViewFullScreen:(NSOpenGLPixelFormat*)format;
- (NSOpenGLContext*)nsOpenGLContext;
// Whether AppKit has changed the drawable since the last call, for a new size. It does so some time after the
// frame has changed.
- (BOOL)takeNewDrawable;

@end

namespace VoctaRTC {

// Holds a view's glRenderLock, also when the view gets another meanwhile.
class ScopedRenderLock {
 public:
  explicit ScopedRenderLock(CocoaRenderView* view) : lock_([view.glRenderLock retain]) { [lock_ lock]; }
  ScopedRenderLock(const ScopedRenderLock&) = delete;
  ~ScopedRenderLock() {
    [lock_ unlock];
    [lock_ release];
  }

 private:
  NSRecursiveLock* const lock_;
};

}  // namespace VoctaRTC
