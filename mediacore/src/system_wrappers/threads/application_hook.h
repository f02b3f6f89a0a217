#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace VoctaRTC {

// A place for an object of the application, which several threads may call at once. Declare it
// [[clang::no_destroy]] where it is static, since a process may end during a call.
template <class T>
class ApplicationHook {
  struct Call {
    T* object;
    std::thread::id thread;
    bool operator==(const Call&) const = default;
  };

 public:
  // The object, for one call; false when there is none.
  class Held {
   public:
    explicit Held(ApplicationHook& hook) : hook_(hook) {
      std::scoped_lock hold(hook_.lock_);
      call_ = {hook_.object_, std::this_thread::get_id()};
      if (call_.object) hook_.calls_.push_back(call_);
    }
    ~Held() {
      if (!call_.object) return;
      std::scoped_lock hold(hook_.lock_);
      hook_.calls_.erase(std::ranges::find(hook_.calls_, call_));
      hook_.returned_.notify_all();
    }
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

    explicit operator bool() const { return call_.object != nullptr; }
    T& operator*() const { return *call_.object; }
    T* operator->() const { return call_.object; }

   private:
    ApplicationHook& hook_;
    Call call_;
  };

  Held Hold() { return Held(*this); }

  // Null takes the object away. Waits until the previous object's calls have returned, but only for a second,
  // since they may want a lock that the caller holds. Inside a call it doesn't wait: two calls that did would
  // wait for each other.
  void Set(T* object) {
    std::unique_lock hold(lock_);
    object_ = object;
    const auto is_own = [](const Call& call) { return call.thread == std::this_thread::get_id(); };
    if (std::ranges::any_of(calls_, is_own)) return;
    const auto is_current = [this](const Call& call) { return call.object == object_; };
    returned_.wait_for(hold, std::chrono::seconds(1),
                       [&] { return std::ranges::all_of(calls_, is_current); });
  }

 private:
  std::mutex lock_;
  std::condition_variable returned_;
  T* object_ = nullptr;
  std::vector<Call> calls_;  // that run
};

}  // namespace VoctaRTC
