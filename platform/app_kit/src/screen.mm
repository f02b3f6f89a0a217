#import <AppKit/AppKit.h>

#include "platform/simulated_desktop.h"

@implementation NSScreen

@synthesize frame = _frame;
@synthesize backingScaleFactor = _backingScaleFactor;

+ (NSArray*)screens {
  NSMutableArray* const screens = [NSMutableArray array];
  const auto displays = simulated_desktop::displays();
  for (const simulated_desktop::Display& display : displays) {
    const auto [origin, size] = display.bounds;
    NSScreen* const screen = [[NSScreen new] autorelease];
    const CGFloat bottom = displays[0].bounds.size.height - (origin.y + size.height);
    screen->_frame = NSMakeRect(origin.x, bottom, size.width, size.height);
    screen->_backingScaleFactor = display.scale;
    screen->_display = display.id;
    [screens addObject:screen];
  }
  return screens;
}

+ (NSScreen*)mainScreen {
  return [[self screens] firstObject];
}

- (NSDictionary*)deviceDescription {
  return @{@"NSScreenNumber" : @(_display)};
}

- (NSRect)convertRectToBacking:(NSRect)rect {
  const CGFloat scale = _backingScaleFactor;
  return NSMakeRect(rect.origin.x * scale, rect.origin.y * scale, rect.size.width * scale,
                    rect.size.height * scale);
}

@end
