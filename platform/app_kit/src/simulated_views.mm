#include "platform/simulated_views.h"

#import <AppKit/AppKit.h>

namespace simulated_views {
namespace {

NSView* viewOf(void* handle) { return static_cast<NSView*>(handle); }

}  // namespace

Flushed readView(void* view) {
  @autoreleasepool {
    for (id subview in [viewOf(view).subviews reverseObjectEnumerator]) {
      NSOpenGLContext* const context =
          [subview isKindOfClass:[NSOpenGLView class]] ? [subview openGLContext] : nil;
      if (context) return platform::lastFlushed([context CGLContextObj]);
    }
    return {};
  }
}

View::View(int width, int height) : m_view([[NSView alloc] initWithFrame:NSMakeRect(0, 0, width, height)]) {}

View::~View() {
  @autoreleasepool {
    [viewOf(m_view) release];
  }
}

void View::resize(int width, int height) {
  @autoreleasepool {
    viewOf(m_view).frame = NSMakeRect(0, 0, width, height);
  }
}

int View::subviewCount() const {
  @autoreleasepool {
    return static_cast<int>([viewOf(m_view).subviews count]);
  }
}

int View::retainCount() const { return static_cast<int>([viewOf(m_view) retainCount]); }

}  // namespace simulated_views
