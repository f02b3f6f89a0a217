#pragma once

#include <memory>

namespace VoctaRTC {

// One writer or many readers. Serves std::scoped_lock and std::shared_lock.
class RWLockWrapper {
 public:
  static std::unique_ptr<RWLockWrapper> CreateRWLock();

  virtual ~RWLockWrapper() = default;
  virtual void AcquireLockExclusive() = 0;
  virtual void ReleaseLockExclusive() = 0;
  virtual void AcquireLockShared() = 0;
  virtual void ReleaseLockShared() = 0;

  void lock() { AcquireLockExclusive(); }
  void unlock() { ReleaseLockExclusive(); }
  void lock_shared() { AcquireLockShared(); }
  void unlock_shared() { ReleaseLockShared(); }
};

}  // namespace VoctaRTC
