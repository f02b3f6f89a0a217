#pragma once

#include <Block.h>
#include <dispatch/dispatch.h>

#include <deque>
#include <mutex>

// The blocks that wait. A subclass says which thread runs them.
struct dispatch_queue_s {
 public:
  virtual ~dispatch_queue_s() = default;

  void add(dispatch_block_t block) {
    std::scoped_lock hold(m_lock);
    m_blocks.push_back(Block_copy(block));
    wake();
  }

 protected:
  // Called under the lock when a block was added.
  virtual void wake() = 0;

  // Runs the oldest block, letting go of the lock meanwhile.
  void runNext(std::unique_lock<std::mutex>& hold) {
    const dispatch_block_t block = m_blocks.front();
    m_blocks.pop_front();
    hold.unlock();
    @autoreleasepool {
      block();
      Block_release(block);
    }
    hold.lock();
  }

  std::mutex m_lock;
  std::deque<dispatch_block_t> m_blocks;
};
