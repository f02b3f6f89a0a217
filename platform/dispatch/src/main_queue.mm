#import <Foundation/Foundation.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "platform/broken_pipe.h"
#include "platform/main_loop.h"
#include "queue.h"

namespace {

// Wakes the main thread's run loop through a descriptor. As an input of that loop the descriptor also keeps
// it from returning for want of one, as at home.
class MainQueue final : public dispatch_queue_s {
 public:
  int descriptor() const { return m_descriptor; }

  // What the blocks add waits for the loop's next turn.
  void runWaitingBlocks() {
    std::unique_lock hold(m_lock);
    eventfd_t ignored;
    eventfd_read(m_descriptor, &ignored);
    for (size_t left = m_blocks.size(); left > 0 && !m_blocks.empty(); --left) runNext(hold);
  }

  // A child process would otherwise take its parent's signals.
  void renewDescriptor() {
    const int own = open();
    dup3(own, m_descriptor, O_CLOEXEC);
    close(own);
    if (!m_blocks.empty()) wake();
  }

 private:
  static int open() { return eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC); }
  void wake() override { eventfd_write(m_descriptor, 1); }

  const int m_descriptor = open();
};

MainQueue& mainQueue() {
  static auto& queue = *new MainQueue;
  return queue;
}

// Child programs would inherit the pipe that the calling thread's run loop has opened.
void closePipeOnExec() {
  const id loop = static_cast<id>([NSThread currentThread]->_runLoopInfo);
  for (NSString* const end in @[ @"inputFd", @"outputFd" ])
    fcntl([[loop valueForKey:end] intValue], F_SETFD, FD_CLOEXEC);
}

}  // namespace

@interface MainQueueWatcher : NSObject <RunLoopEvents>
@end

@implementation MainQueueWatcher

// Classes are loaded on the main thread, and only that thread may add to its run loop.
+ (void)load {
  @autoreleasepool {
    [[NSRunLoop currentRunLoop] addEvent:reinterpret_cast<void*>(intptr_t{mainQueue().descriptor()})
                                    type:ET_RDESC
                                 watcher:[self new]
                                 forMode:NSDefaultRunLoopMode];
    closePipeOnExec();
  }
  platform::restoreBrokenPipe();
  pthread_atfork(nullptr, nullptr, [] { mainQueue().renewDescriptor(); });
}

- (void)receivedEvent:(void*)data type:(RunLoopEventType)type extra:(void*)extra forMode:(NSString*)mode {
  mainQueue().runWaitingBlocks();
}

@end

dispatch_queue_t dispatch_get_main_queue() { return &mainQueue(); }

namespace platform {

void runMainLoop(std::chrono::milliseconds time) {
  mainQueue().runWaitingBlocks();
  @autoreleasepool {
    const NSTimeInterval seconds = std::chrono::duration<double>(time).count();
    [[NSRunLoop currentRunLoop] runUntilDate:[NSDate dateWithTimeIntervalSinceNow:seconds]];
  }
}

bool runMainLoopUntil(const std::function<bool()>& isDone, std::chrono::milliseconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  for (runMainLoop(); !isDone(); runMainLoop(std::chrono::milliseconds(2))) {
    if (std::chrono::steady_clock::now() > end) return false;
  }
  return true;
}

}  // namespace platform
