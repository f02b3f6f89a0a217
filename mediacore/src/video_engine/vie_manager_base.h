#pragma once

#include <memory>
#include <mutex>
#include <shared_mutex>

#include "system_wrappers/threads/rw_lock_wrapper.h"

namespace VoctaRTC {

// The base of a registry whose items several threads use: users hold its lock shared, and whoever removes an
// item holds it alone.
class ViEManagerBase {
 private:
  friend class ViEManagerScopedBase;
  friend class ViEManagerWriteScoped;

  const std::unique_ptr<RWLockWrapper> instance_lock_ = RWLockWrapper::CreateRWLock();
};

// No item of the manager is removed while this lives. Don't remove one on the same thread meanwhile.
class ViEManagerScopedBase {
 public:
  explicit ViEManagerScopedBase(const ViEManagerBase& manager) : hold_(*manager.instance_lock_) {}

 private:
  std::shared_lock<RWLockWrapper> hold_;
};

// Waits until nobody uses an item of the manager, and keeps it so.
class ViEManagerWriteScoped {
 public:
  explicit ViEManagerWriteScoped(ViEManagerBase& manager) : hold_(*manager.instance_lock_) {}

 private:
  std::scoped_lock<RWLockWrapper> hold_;
};

}  // namespace VoctaRTC
