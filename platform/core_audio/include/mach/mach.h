#pragma once

using kern_return_t = int;
using semaphore_t = struct mach_semaphore*;
using task_t = int;

enum : kern_return_t { KERN_SUCCESS = 0, KERN_OPERATION_TIMED_OUT };
enum { SYNC_POLICY_FIFO = 0 };

struct mach_timespec_t {
  unsigned int tv_sec;
  int tv_nsec;
};

task_t mach_task_self();
kern_return_t semaphore_create(task_t task, semaphore_t* semaphore, int policy, int value);
kern_return_t semaphore_destroy(task_t task, semaphore_t semaphore);
// Wakes those who wait now. It isn't kept for those who come later.
kern_return_t semaphore_signal_all(semaphore_t semaphore);
kern_return_t semaphore_timedwait(semaphore_t semaphore, mach_timespec_t time);
