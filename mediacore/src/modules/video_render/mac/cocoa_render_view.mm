#import "modules/video_render/mac/cocoa_render_view.h"

#include "system_wrappers/logging/trace.h"

using namespace VoctaRTC;

@implementation CocoaRenderView

@synthesize glRenderLock = _glRenderLock;

- (void)initCocoaRenderView:(NSOpenGLPixelFormat*)format {
  [self makeContextWithFrame:[self frame] pixelFormat:format];
  self.glRenderLock = [[NSRecursiveLock new] autorelease];
}

- (void)initCocoaRenderViewFullScreen:(NSOpenGLPixelFormat*)format {
  [self makeContextWithFrame:[[NSScreen mainScreen] frame] pixelFormat:format];
}

- (void)makeContextWithFrame:(NSRect)frame pixelFormat:(NSOpenGLPixelFormat*)format {
  if (![super initWithFrame:frame pixelFormat:format]) {
    Trace::Add(kTraceError, kTraceVideoRenderer, 0, "%s:%d Could not create instance", __func__, __LINE__);
    return;
  }
  _nsOpenGLContext = [self openGLContext];
}

- (void)dealloc {
  [_glRenderLock release];
  [super dealloc];
}

- (NSOpenGLContext*)nsOpenGLContext {
  return _nsOpenGLContext;
}

- (void)update {
  const ScopedRenderLock hold(self);
  [super update];
  _hasNewDrawable = true;
}

- (BOOL)takeNewDrawable {
  return _hasNewDrawable.exchange(false);
}

- (void)reshape {
  const ScopedRenderLock hold(self);
  [super reshape];
}

@end
