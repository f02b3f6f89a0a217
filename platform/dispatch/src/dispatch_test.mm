#import <Foundation/Foundation.h>
#include <dispatch/dispatch.h>
#include <gmock/gmock.h>

#include <memory>
#include <thread>
#include <vector>

#include "platform/main_loop.h"

namespace {

TEST(Dispatch, SerialQueueKeepsTheOrderAndLetsGoOfWhatBlocksCaptured) {
  static const dispatch_queue_t queue = dispatch_queue_create("test", DISPATCH_QUEUE_SERIAL);
  const auto order = std::make_shared<std::vector<int>>();
  for (int i = 0; i < 4; ++i) {
    dispatch_async(queue, ^{
      order->push_back(i);
    });
  }
  dispatch_sync(queue, ^{
                });
  EXPECT_THAT(*order, testing::ElementsAre(0, 1, 2, 3));
  EXPECT_EQ(order.use_count(), 1);
}

TEST(Dispatch, MainQueueRunsOnlyInTheMainThreadsRunLoop) {
  const auto ranOn = std::make_shared<std::thread::id>();
  const dispatch_block_t note = ^{
    *ranOn = std::this_thread::get_id();
  };
  std::thread([&] { dispatch_async(dispatch_get_main_queue(), note); }).join();
  EXPECT_EQ(*ranOn, std::thread::id());
  @autoreleasepool {
    [[NSRunLoop currentRunLoop] runMode:NSDefaultRunLoopMode
                             beforeDate:[NSDate dateWithTimeIntervalSinceNow:30]];
  }
  EXPECT_EQ(*ranOn, std::this_thread::get_id());
}

}  // namespace
