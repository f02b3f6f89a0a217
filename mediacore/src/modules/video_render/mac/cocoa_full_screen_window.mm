#import "modules/video_render/mac/cocoa_full_screen_window.h"

#include "system_wrappers/logging/trace.h"

using namespace VoctaRTC;

@implementation CocoaFullScreenWindow

- (instancetype)init {
  self = [super init];
  if (self) {
    Trace::Add(kTraceDebugInfo, kTraceVideoRenderer, 0, "%s:%d Created instance", __func__, __LINE__);
  } else {
    Trace::Add(kTraceError, kTraceVideoRenderer, 0, "%s:%d COULD NOT CREATE INSTANCE", __func__, __LINE__);
  }
  return self;
}

- (void)dealloc {
  [self releaseFullScreen];
  [_window release];
  [super dealloc];
}

- (void)grabFullScreen {
  if (CGDisplayCapture(CGMainDisplayID()) != kCGErrorSuccess) {
    Trace::Add(kTraceError, kTraceVideoRenderer, 0, "%s:%d Could not capture main level", __func__, __LINE__);
  }
  NSScreen* const screen = [NSScreen mainScreen];
  _window = [[NSWindow alloc] initWithContentRect:[screen frame]
                                        styleMask:NSBorderlessWindowMask
                                          backing:NSBackingStoreBuffered
                                            defer:NO
                                           screen:screen];
  [_window setLevel:CGShieldingWindowLevel()];
  [_window setBackgroundColor:[NSColor blackColor]];
  [_window makeKeyAndOrderFront:nil];
}

- (void)releaseFullScreen {
  [_window orderOut:self];
  if (CGDisplayRelease(CGMainDisplayID()) != kCGErrorSuccess) {
    Trace::Add(kTraceError, kTraceVideoRenderer, 0, "%s:%d Could not release the displays", __func__,
               __LINE__);
  }
}

- (NSWindow*)window {
  return _window;
}

@end
