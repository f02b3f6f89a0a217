// Objective-C++ only.
#pragma once

#import <AppKit/AppKit.h>

// A black window without a border that covers the main display, from grabFullScreen until it ends.
@interface CocoaFullScreenWindow : NSObject {
 @private
  NSWindow* _window;
}
- (void)grabFullScreen;
- (void)releaseFullScreen;
- (NSWindow*)window;
@end
