#import <Foundation/Foundation.h>
#include <gtest/gtest.h>
#include <objc/runtime.h>

#include <atomic>
#include <thread>

static std::atomic<int> living = 0;
static int ownReleases = 0;

@interface Counted : NSObject
@end

@implementation Counted
- (instancetype)init {
  ++living;
  return [super init];
}
- (void)dealloc {
  --living;
  [super dealloc];
}
@end

@interface Numbered : NSObject {
 @public
  int number;
}
@end

@implementation Numbered
@end

@interface SelfReleasing : NSObject
@end

@implementation SelfReleasing
- (oneway void)release {
  ++ownReleases;
  [super release];
}
@end

namespace {

id peek(id* slot) {
  @autoreleasepool {
    return objc_loadWeak(slot);
  }
}

TEST(WeakReferencesTest, BecomeNilWithTheLastRelease) {
  for (Class kind : {[Counted class], [NSObject class], [SelfReleasing class]}) {
    const id object = [kind new];
    const id other = [kind new];
    id first = nil, second = nil, moved = nil;
    for (id* slot : {&first, &second, &moved}) objc_storeWeak(slot, object);
    objc_storeWeak(&moved, other);
    [[object retain] release];
    EXPECT_EQ(peek(&first), object);
    [object release];
    EXPECT_FALSE(peek(&first) || peek(&second));
    EXPECT_EQ(peek(&moved), other);
    [other release];
    EXPECT_FALSE(peek(&moved));
  }
  EXPECT_EQ(living, 0);
  EXPECT_GT(ownReleases, 0);
}

TEST(WeakReferencesTest, ALoadRacesTheLastRelease) {
  id slot = nil;
  std::atomic<bool> isOver = false;
  std::thread reader([&] {
    while (!isOver) {
      @autoreleasepool {
        if (objc_loadWeak(&slot)) EXPECT_GT(living, 0);
      }
    }
  });
  for (int i = 0; i < 20'000; ++i) [objc_storeWeak(&slot, [Counted new]) release];
  isOver = true;
  reader.join();
  EXPECT_EQ(living, 0);
}

// The flag orders the threads without the thread sanitizer's notice: it must follow the reference itself.
TEST(ReferencesTest, TheLastOwnerFreesWhatAnotherThreadUsed) {
  Numbered* const object = [[Numbered new] retain];
  std::atomic<bool> isDone = false;
  std::thread other([&] {
    ++object->number;
    [object release];
    isDone.store(true, std::memory_order_relaxed);
  });
  while (!isDone.load(std::memory_order_relaxed)) std::this_thread::yield();
  [object release];
  other.join();
}

}  // namespace
