#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace VoctaRTC {

enum ThreadPriority : int32_t {
  kLowPriority = 1,
  kNormalPriority = 2,
  kHighPriority = 3,
  kHighestPriority = 4,
  kRealtimePriority = 5,
};

// A named thread that calls one function again and again until that returns false or the thread is told to
// stop. The wrapper's own end waits for the thread, however late that gets to run: what the function uses has
// to live until then.
class ThreadWrapper {
 public:
  using RunFunction = std::function<bool()>;
  using ExitFunction = std::function<void()>;

  // At most 63 bytes of `name` are kept; null is no name.
  static std::unique_ptr<ThreadWrapper> CreateThread(RunFunction run,
                                                     ThreadPriority priority = kNormalPriority,
                                                     const char* name = nullptr);
  // Does the same, with a function that the thread calls once at its end.
  static std::unique_ptr<ThreadWrapper> CreateThreadEx(RunFunction run, ExitFunction exit,
                                                       ThreadPriority priority, const char* name);
  // The calling thread's number in the operating system.
  static uint32_t GetThreadId();

  virtual ~ThreadWrapper() = default;
  // Lets the thread end after the current run, without waiting for it.
  virtual void SetNotAlive() = 0;
  // Returns once the thread runs; false when it can't be created.
  virtual bool Start() = 0;
  // Not supported: threads run on any processor.
  virtual bool SetAffinity(const int* processors, uint32_t count) = 0;
  // Ends the thread and waits for it, at most 10 seconds: false when it still runs. Call it from another
  // thread.
  virtual bool Stop() = 0;
};

// The round-robin priority for a system that offers `min` to `max`.
int ConvertToSystemPriority(ThreadPriority priority, int min, int max);

// A signal may end it early.
void SleepMs(int32_t ms);

}  // namespace VoctaRTC
