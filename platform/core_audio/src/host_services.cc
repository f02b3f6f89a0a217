// The small calls beside the audio hardware: time, semaphores, the machine's model.
#include <CoreAudio/CoreAudio.h>
#include <mach/mach.h>
#include <sys/sysctl.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/host.h"

struct mach_semaphore {
  std::mutex lock;
  std::condition_variable woken;
  unsigned signals = 0;
};

task_t mach_task_self() { return 0; }

kern_return_t semaphore_create(task_t, semaphore_t* semaphore, int, int) {
  *semaphore = new mach_semaphore;
  return KERN_SUCCESS;
}

kern_return_t semaphore_destroy(task_t, semaphore_t semaphore) {
  delete semaphore;
  return KERN_SUCCESS;
}

kern_return_t semaphore_signal_all(semaphore_t semaphore) {
  std::lock_guard hold(semaphore->lock);
  ++semaphore->signals;
  semaphore->woken.notify_all();
  return KERN_SUCCESS;
}

kern_return_t semaphore_timedwait(semaphore_t semaphore, mach_timespec_t time) {
  const auto limit = std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
  std::unique_lock hold(semaphore->lock);
  const auto isWoken = [&, seen = semaphore->signals] { return semaphore->signals != seen; };
  const bool woken = semaphore->woken.wait_until(hold, std::chrono::steady_clock::now() + limit, isWoken);
  return woken ? KERN_SUCCESS : KERN_OPERATION_TIMED_OUT;
}

UInt64 AudioGetCurrentHostTime() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return static_cast<UInt64>(std::chrono::nanoseconds(now).count());
}

UInt64 AudioConvertHostTimeToNanos(UInt64 host_time) { return host_time; }

int sysctlbyname(const char* name, void* value, size_t* size, void*, size_t) {
  const std::string model = host::hardwareModel();
  if (std::string_view(name) != "hw.model" || *size <= model.size()) {
    errno = ENOMEM;
    return -1;
  }
  *size = model.size() + 1;
  std::memcpy(value, model.c_str(), *size);
  return 0;
}
