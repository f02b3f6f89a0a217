#include "system_wrappers/threads/rw_lock_wrapper.h"

#include <shared_mutex>

namespace VoctaRTC {
namespace {

class RWLockPosix final : public RWLockWrapper {
 public:
  void AcquireLockExclusive() override { mutex_.lock(); }
  void ReleaseLockExclusive() override { mutex_.unlock(); }
  void AcquireLockShared() override { mutex_.lock_shared(); }
  void ReleaseLockShared() override { mutex_.unlock_shared(); }

 private:
  std::shared_mutex mutex_;
};

}  // namespace

std::unique_ptr<RWLockWrapper> RWLockWrapper::CreateRWLock() { return std::make_unique<RWLockPosix>(); }

}  // namespace VoctaRTC
