#import <AppKit/AppKit.h>

#include "platform/simulated_desktop.h"

@implementation NSImage

@synthesize size = _size;

- (instancetype)initWithCursor:(const simulated_desktop::Cursor*)cursor {
  self = [super init];
  _size = NSMakeSize(cursor->width, cursor->height);
  _image = simulated_desktop::createImage(*cursor);
  return self;
}

- (void)dealloc {
  if (_image) CFRelease(_image);
  [super dealloc];
}

- (CGImageRef)CGImageForProposedRect:(NSRect*)rect
                             context:(NSGraphicsContext*)context
                               hints:(NSDictionary*)hints {
  return _image;
}

@end

@implementation NSCursor

@synthesize image = _image;
@synthesize hotSpot = _hotSpot;

+ (NSCursor*)currentSystemCursor {
  const simulated_desktop::Cursor shown = simulated_desktop::cursor();
  NSCursor* const cursor = [[NSCursor new] autorelease];
  cursor->_image = [[NSImage alloc] initWithCursor:&shown];
  cursor->_hotSpot = NSMakePoint(shown.hotSpot.x, shown.hotSpot.y);
  return cursor;
}

- (void)dealloc {
  [_image release];
  [super dealloc];
}

@end
