/*
 * A bounded first-in, first-out queue of telephone events, in which each method holds the lock for
 * all of its work. Nothing blocks: a full queue refuses the new event, and an empty one yields
 * nullopt.
 */
#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

namespace VoctaRTC {

// Telephone events that wait to be sent. Callable from any thread.
class DTMFqueue {
 public:
  struct Event {
    uint8_t key = 0;
    uint16_t length_ms = 0;
    uint8_t level = 0;
  };

  // Returns -1 when 20 wait already.
  int32_t AddDTMF(const Event& event) {
    std::scoped_lock hold(lock_);
    if (events_.size() >= kCapacity) return -1;
    events_.push_back(event);
    return 0;
  }

  std::optional<Event> NextDTMF() {
    std::scoped_lock hold(lock_);
    // Possible even right after PendingDTMF() returned true, as another thread may have taken the
    // event.
    if (events_.empty()) return std::nullopt;
    const Event event = events_.front();
    events_.pop_front();
    return event;
  }

  bool PendingDTMF() const {
    std::scoped_lock hold(lock_);
    return !events_.empty();
  }

  void ResetDTMF() {
    std::scoped_lock hold(lock_);
    events_.clear();
  }

 private:
  static constexpr size_t kCapacity = 20;

  mutable std::mutex lock_;
  std::deque<Event> events_;
};

}  // namespace VoctaRTC
