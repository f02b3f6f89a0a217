#import <AppKit/AppKit.h>

#include <mutex>

#include "platform/living_objects.h"
#include "platform/simulated_views.h"

namespace {

std::mutex frontLock;
NSWindow* frontWindow = nil;  // not retained

}  // namespace

simulated_views::Flushed simulated_views::readFrontWindow() {
  std::scoped_lock hold(frontLock);
  return readView(frontWindow.contentView);
}

@implementation NSColor

+ (NSColor*)blackColor {
  return [[NSColor new] autorelease];
}

@end

@implementation NSWindow

@synthesize contentView = _contentView;
@synthesize backgroundColor = _backgroundColor;
@synthesize level = _level;

- (instancetype)initWithContentRect:(NSRect)rect
                          styleMask:(NSUInteger)style
                            backing:(NSBackingStoreType)backing
                              defer:(BOOL)defer
                             screen:(NSScreen*)screen {
  self = [super init];
  _contentView = [[NSView alloc] initWithFrame:{NSZeroPoint, rect.size}];
  platform::countLiving(platform::Kind::kWindow, +1);
  return self;
}

- (void)dealloc {
  [self orderOut:nil];
  [_contentView release];
  [_backgroundColor release];
  platform::countLiving(platform::Kind::kWindow, -1);
  [super dealloc];
}

- (void)makeKeyAndOrderFront:(id)sender {
  std::scoped_lock hold(frontLock);
  frontWindow = self;
}

- (void)orderOut:(id)sender {
  std::scoped_lock hold(frontLock);
  if (frontWindow == self) frontWindow = nil;
}

@end
