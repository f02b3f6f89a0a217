#pragma once

#include <mutex>

#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// A place for one object that belongs to someone else. Calls to the object hold the place's lock: once Clear
// returns, it isn't called any more. A call may itself set and clear.
template <class T>
class Registration {
 public:
  // The object, for as long as this lives; false when there is none.
  class Held {
   public:
    explicit Held(Registration& registration) : lock_(registration.lock_), object_(registration.object_) {}
    explicit operator bool() const { return object_ != nullptr; }
    T* operator->() const { return object_; }
    T* get() const { return object_; }

   private:
    std::unique_lock<CriticalSection> lock_;
    T* object_;
  };

  Held Hold() { return Held(*this); }

  // Returns false when the place is taken.
  bool Set(T& object) {
    std::scoped_lock hold(lock_);
    if (object_ != nullptr) return false;
    object_ = &object;
    return true;
  }

  // Returns false when there was nothing.
  bool Clear() {
    std::scoped_lock hold(lock_);
    const bool was_set = object_ != nullptr;
    object_ = nullptr;
    return was_set;
  }

 private:
  CriticalSection lock_;
  T* object_ = nullptr;
};

}  // namespace VoctaRTC
