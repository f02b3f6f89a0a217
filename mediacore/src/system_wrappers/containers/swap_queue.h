#pragma once

#include <cstddef>
#include <mutex>
#include <utility>
#include <vector>

namespace VoctaRTC {

// Hands items from one thread to another by exchanging their contents: nothing is copied or allocated once
// all items have their size.
template <typename T>
class SwapQueue {
 public:
  explicit SwapQueue(size_t size, const T& prototype = T()) : slots_(size, prototype) {}

  // Takes the item's content and leaves that of a free slot. Returns false, with the item as it was, when the
  // queue is full.
  bool Insert(T* item) {
    std::scoped_lock hold(lock_);
    if (count_ == slots_.size()) return false;
    std::swap(*item, slots_[next_write_]);
    next_write_ = (next_write_ + 1) % slots_.size();
    ++count_;
    return true;
  }

  // Exchanges the item's content for the oldest one. Returns false when the queue is empty.
  bool Remove(T* item) {
    std::scoped_lock hold(lock_);
    if (count_ == 0) return false;
    std::swap(*item, slots_[next_read_]);
    next_read_ = (next_read_ + 1) % slots_.size();
    --count_;
    return true;
  }

 private:
  std::mutex lock_;
  std::vector<T> slots_;
  size_t next_read_ = 0;
  size_t next_write_ = 0;
  size_t count_ = 0;
};

}  // namespace VoctaRTC
