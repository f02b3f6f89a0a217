#pragma once

#include <cstddef>
#include <functional>
#include <mutex>
#include <utility>

#include "common/log.h"
#include "common/queues/loop_waker.h"
#include "common/queues/timed_queue.h"

namespace vocta::rtc {

// Hands elements from any thread to a consumer on an event loop's thread, in order. The consumer may push
// into its own queue: one wake-up empties the queue, whatever comes in meanwhile included. Destroy it only
// when its loop has ended or on the loop's thread; what still waits is then dropped.
template <class T>
class async_queue {
 public:
  using Consumer = std::function<void(T&)>;

  // A queue that already holds more than `maxSize` elements drops its oldest for a new one; 0 is unbounded.
  async_queue(event_base* loop, EventPriority priority, Consumer consumer, size_t maxSize = 0)
      : m_consumer(std::move(consumer)), m_maxSize(maxSize), m_waker(loop, priority, [this] { drain(); }) {
    log(kLogDebug, "async_queue created: %p", static_cast<void*>(this));
  }
  async_queue(const async_queue&) = delete;
  async_queue& operator=(const async_queue&) = delete;

  // Returns false when the queue is closed, or when the loop can't be woken; the element then waits for the
  // next wake-up.
  bool push(T element) {
    {
      std::lock_guard lock(m_lock);
      if (m_closed) {
        log(kLogWarning, " You should not push an element after this queue was closed!");
        return false;
      }
      if (m_maxSize && m_elements.size() > m_maxSize) m_elements.dropOldest();
      m_elements.push(std::move(element));
    }
    return m_waker.wake();
  }

  bool canWake() const { return m_waker.canWake(); }

  // Makes the queue refuse every further push.
  void close() {
    std::lock_guard lock(m_lock);
    m_closed = true;
  }

  // Drops the elements that wait.
  void discard() {
    std::lock_guard lock(m_lock);
    m_elements.clear();
  }

  QueueStats readStats() const {
    std::lock_guard lock(m_lock);
    return m_elements.stats();
  }

  // Reads the statistics and starts new ones.
  QueueStats takeStats() {
    std::lock_guard lock(m_lock);
    const QueueStats stats = m_elements.stats();
    m_elements.resetStats();
    return stats;
  }

 private:
  void drain() {
    std::unique_lock lock(m_lock);
    while (!m_elements.empty()) {
      {
        T element = m_elements.take();
        lock.unlock();
        m_consumer(element);
      }
      lock.lock();
    }
  }

  const Consumer m_consumer;
  const size_t m_maxSize;
  mutable std::mutex m_lock;
  bool m_closed = false;
  TimedQueue<T> m_elements;
  LoopWaker m_waker;
};

}  // namespace vocta::rtc
