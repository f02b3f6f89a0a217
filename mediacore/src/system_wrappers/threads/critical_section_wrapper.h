#pragma once

#include <memory>
#include <mutex>

namespace VoctaRTC {

// A recursive lock: its owner may enter again and leaves as often. Serves std::scoped_lock.
class CriticalSectionWrapper {
 public:
  static std::unique_ptr<CriticalSectionWrapper> CreateCriticalSection();

  virtual ~CriticalSectionWrapper() = default;
  virtual void Enter() = 0;
  virtual void Leave() = 0;

  void lock() { Enter(); }
  void unlock() { Leave(); }
};

// The same as a plain member or static object.
class CriticalSection {
 public:
  void Enter() { mutex_.lock(); }
  void Leave() { mutex_.unlock(); }

  void lock() { Enter(); }
  void unlock() { Leave(); }

 private:
  std::recursive_mutex mutex_;
};

}  // namespace VoctaRTC
