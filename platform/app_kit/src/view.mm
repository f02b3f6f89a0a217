#import <AppKit/AppKit.h>

#include <mutex>
#include <utility>

#include "platform/drawable.h"
#include "platform/living_objects.h"

namespace {

// Guards all views. It isn't held while a subclass is called.
std::recursive_mutex viewLock;

}  // namespace

@implementation NSView

@synthesize autoresizingMask = _autoresizingMask;

- (instancetype)init {
  return [self initWithFrame:NSZeroRect];
}

- (instancetype)initWithFrame:(NSRect)frame {
  self = [super init];
  std::scoped_lock hold(viewLock);
  _frame = frame;
  if (!_subviews) {
    _subviews = [NSMutableArray new];
    platform::countLiving(platform::Kind::kView, +1);
  }
  return self;
}

- (void)dealloc {
  std::unique_lock hold(viewLock);
  for (NSView* subview in _subviews) subview->_superview = nil;
  hold.unlock();
  [_subviews release];
  platform::countLiving(platform::Kind::kView, -1);
  [super dealloc];
}

- (NSRect)frame {
  std::scoped_lock hold(viewLock);
  return _frame;
}

- (void)setFrame:(NSRect)frame {
  std::unique_lock hold(viewLock);
  const NSSize before = std::exchange(_frame, frame).size;
  hold.unlock();
  for (NSView* subview in self.subviews) {
    NSRect place = subview.frame;
    if (subview.autoresizingMask & NSViewWidthSizable) place.size.width += frame.size.width - before.width;
    if (subview.autoresizingMask & NSViewHeightSizable)
      place.size.height += frame.size.height - before.height;
    subview.frame = place;
  }
}

- (NSRect)bounds {
  std::scoped_lock hold(viewLock);
  return {_boundsOrigin, _frame.size};
}

- (void)setBounds:(NSRect)bounds {
  std::scoped_lock hold(viewLock);
  _boundsOrigin = bounds.origin;
}

- (NSView*)superview {
  std::scoped_lock hold(viewLock);
  return _superview;
}

- (NSArray*)subviews {
  std::scoped_lock hold(viewLock);
  return [NSArray arrayWithArray:_subviews];
}

- (void)addSubview:(NSView*)view {
  std::scoped_lock hold(viewLock);
  [view removeFromSuperview];
  [_subviews addObject:view];
  view->_superview = self;
}

- (void)removeFromSuperview {
  std::scoped_lock hold(viewLock);
  if (!_superview) return;
  [[self retain] autorelease];
  [std::exchange(_superview, nil)->_subviews removeObjectIdenticalTo:self];
}

@end

@implementation NSOpenGLView

// A view that is initialised again keeps its context: making one can take Mesa seconds on a busy machine.
- (instancetype)initWithFrame:(NSRect)frame pixelFormat:(NSOpenGLPixelFormat*)format {
  self = [super initWithFrame:frame];
  NSOpenGLContext* const context = _openGLContext ? [_openGLContext retain] : [NSOpenGLContext new];
  std::scoped_lock hold(viewLock);
  [std::exchange(_openGLContext, context) autorelease];
  [self fitDrawable];
  return self;
}

- (void)dealloc {
  [_openGLContext release];
  [super dealloc];
}

- (NSOpenGLContext*)openGLContext {
  std::scoped_lock hold(viewLock);
  return [[_openGLContext retain] autorelease];
}

- (void)fitDrawable {
  std::scoped_lock hold(viewLock);
  const NSSize size = self.frame.size;
  if (_openGLContext) platform::resizeDrawable([_openGLContext CGLContextObj], size.width, size.height);
}

- (void)setFrame:(NSRect)frame {
  [super setFrame:frame];
  [self update];
  [self reshape];
}

- (void)update {
  [self fitDrawable];
}

- (void)reshape {
}

@end
