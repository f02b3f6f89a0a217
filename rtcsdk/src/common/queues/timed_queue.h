#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <utility>

#include "common/clock.h"

namespace vocta::rtc {

// How a queue did since its statistics were last taken.
struct QueueStats {
  uint32_t waiting = 0;
  uint32_t taken = 0;
  uint32_t meanWaitMs = 0;
  uint32_t longestWaitMs = 0;

  // Joins the figures of several queues: all that waits, and the worst waits.
  QueueStats& operator+=(const QueueStats& other) {
    waiting += other.waiting;
    taken += other.taken;
    meanWaitMs = std::max(meanWaitMs, other.meanWaitMs);
    longestWaitMs = std::max(longestWaitMs, other.longestWaitMs);
    return *this;
  }
};

// A queue that knows how long its elements waited. It has no lock of its own.
template <class T>
class TimedQueue {
 public:
  void push(T element) { m_entries.push_back({std::move(element), steadyMs()}); }
  void pushFront(T element) { m_entries.push_front({std::move(element), steadyMs()}); }

  T take() {
    const auto wait = static_cast<uint32_t>(steadyMs() - m_entries.front().sinceMs);
    m_totalWaitMs += wait;
    m_longestWaitMs = std::max(m_longestWaitMs, wait);
    ++m_taken;
    T element = std::move(m_entries.front().element);
    m_entries.pop_front();
    return element;
  }

  // Removes the oldest element as if it had never been there.
  void dropOldest() { m_entries.pop_front(); }
  void clear() { m_entries.clear(); }

  bool empty() const { return m_entries.empty(); }
  size_t size() const { return m_entries.size(); }

  QueueStats stats() const {
    return {.waiting = static_cast<uint32_t>(size()),
            .taken = m_taken,
            .meanWaitMs = m_taken ? static_cast<uint32_t>(m_totalWaitMs / m_taken) : 0,
            .longestWaitMs = m_longestWaitMs};
  }
  void resetStats() {
    m_taken = 0;
    m_totalWaitMs = 0;
    m_longestWaitMs = 0;
  }

 private:
  struct Entry {
    T element;
    uint64_t sinceMs;
  };

  std::deque<Entry> m_entries;
  uint64_t m_totalWaitMs = 0;
  uint32_t m_taken = 0;
  uint32_t m_longestWaitMs = 0;
};

}  // namespace vocta::rtc
