// The small calls beside the audio hardware: time, semaphores, keys, the machine's model.
#include <CoreGraphics/CoreGraphics.h>
#include <mach/mach.h>
#include <sys/sysctl.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "platform/simulated_audio.h"

namespace {

std::mutex modelLock;
std::string model;
std::atomic<bool> keys[128];

}  // namespace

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

bool CGEventSourceKeyState(CGEventSourceStateID, CGKeyCode key) { return key < std::size(keys) && keys[key]; }

int sysctlbyname(const char* name, void* value, size_t* size, void*, size_t) {
  std::lock_guard hold(modelLock);
  if (std::string_view(name) != "hw.model" || *size <= model.size()) {
    errno = ENOMEM;
    return -1;
  }
  *size = model.size() + 1;
  std::memcpy(value, model.c_str(), *size);
  return 0;
}

namespace simulated_audio {

void setModel(std::string text) {
  std::lock_guard hold(modelLock);
  model = std::move(text);
}

void pressKey(uint16_t key, bool isDown) {
  if (key < std::size(keys)) keys[key] = isDown;
}

}  // namespace simulated_audio
