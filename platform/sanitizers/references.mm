// Foundation counts references where the thread sanitizer doesn't see it. A thread that frees an object would
// then seem to race all that used it before.
#import <Foundation/Foundation.h>
#include <sanitizer/tsan_interface.h>

#pragma clang diagnostic ignored "-Wobjc-protocol-method-implementation"  // on purpose

@implementation NSObject (VisibleReferences)

- (oneway void)release {
  __tsan_release(self);
  if (!NSDecrementExtraRefCountWasZero(self)) return;
  __tsan_acquire(self);
  [self dealloc];
}

@end
