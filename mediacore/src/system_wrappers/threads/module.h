#pragma once

#include <cstdint>

namespace VoctaRTC {

// Periodic work that a ProcessThread drives.
class Module {
 public:
  virtual int32_t ChangeUniqueId(int32_t id) { return 0; }
  // Milliseconds until Process wants to be called; 0 or less is now.
  virtual int32_t TimeUntilNextProcess() = 0;
  virtual int32_t Process() = 0;
  virtual ~Module() = default;
};

// Modules that are really shared override both; each returns the new count.
class RefCountedModule : public Module {
 public:
  virtual int32_t AddRef() { return 1; }
  virtual int32_t Release() { return 1; }
};

}  // namespace VoctaRTC
