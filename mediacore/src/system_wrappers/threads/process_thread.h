#pragma once

#include <cstdint>
#include <memory>

#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

// A thread that calls its modules when they are due. It sleeps until the most urgent one, at most 100 ms.
// Operations return 0, or -1 on failure. Modules must not call them.
class ProcessThread {
 public:
  // `name` is kept by pointer: pass a literal. Call Stop before the end.
  static std::unique_ptr<ProcessThread> CreateProcessThread(const char* name = nullptr);

  virtual int32_t Start() = 0;
  virtual int32_t Stop() = 0;
  virtual int32_t RegisterModule(Module* module) = 0;
  // Waits for the current cycle: the module isn't called afterwards.
  virtual int32_t DeRegisterModule(Module* module) = 0;
  virtual ~ProcessThread() = default;
};

}  // namespace VoctaRTC
