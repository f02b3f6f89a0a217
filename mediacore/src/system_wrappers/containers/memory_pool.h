#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Lends objects that are costly to make, such as AudioFrame. Those returned first are lent again first, and
// keep what is in them. Grows by its initial size when it's empty, and shrinks again: objects returned while
// more than twice the initial size lie free are deleted.
template <typename T>
class MemoryPool {
 public:
  explicit MemoryPool(uint32_t initial_size)
      : initial_size_(initial_size), free_(2 * size_t{initial_size} + 1) {
    Grow();
  }

  // Returns null if the pool has an initial size of 0 and nothing free.
  std::unique_ptr<T> PopMemory() {
    std::scoped_lock hold(*lock_);
    if (free_count_ == 0) Grow();
    if (free_count_ == 0) return nullptr;
    --free_count_;
    return std::move(free_[std::exchange(first_, (first_ + 1) % free_.size())]);
  }

  // Returns 0, or -1 for null.
  int32_t PushMemory(std::unique_ptr<T> object) {
    if (!object) return -1;
    std::scoped_lock hold(*lock_);
    if (free_count_ < free_.size()) Append(std::move(object));
    return 0;
  }

 private:
  void Grow() {
    for (uint32_t i = 0; i < initial_size_; ++i) Append(std::make_unique<T>());
  }
  void Append(std::unique_ptr<T> object) {
    free_[(first_ + free_count_++) % free_.size()] = std::move(object);
  }

  const std::unique_ptr<CriticalSectionWrapper> lock_ = CriticalSectionWrapper::CreateCriticalSection();
  const uint32_t initial_size_;
  std::vector<std::unique_ptr<T>> free_;  // a ring
  size_t first_ = 0;
  size_t free_count_ = 0;
};

}  // namespace VoctaRTC
