#pragma once

#include <cstdint>
#include <memory>

namespace VoctaRTC {

enum EventResult : int32_t { kEventSignalled = 1, kEventError = 2, kEventTimeout = 3 };

// Wakes all threads that wait for it. Set with nobody waiting, it lets the next Wait return at once. Every
// Wait that returns clears it.
class EventWrapper {
 public:
  static constexpr uint32_t kNoTimeLimit = 0xFFFFFFFF;

  static std::unique_ptr<EventWrapper> Create();

  virtual ~EventWrapper() = default;
  virtual bool Set() = 0;
  virtual bool Reset() = 0;
  virtual EventResult Wait(uint32_t max_ms) = 0;

  // Sets the event every `ms`, counted from the start without drift, or once. A one-shot timer may be started
  // again, which restarts its time; for a periodic one that returns false and changes nothing.
  virtual bool StartTimer(bool periodic, uint32_t ms) = 0;
  virtual bool StopTimer() = 0;
};

class EventFactory {
 public:
  virtual ~EventFactory() = default;
  virtual std::unique_ptr<EventWrapper> CreateEvent() = 0;
};

class EventFactoryImpl final : public EventFactory {
 public:
  std::unique_ptr<EventWrapper> CreateEvent() override { return EventWrapper::Create(); }
};

}  // namespace VoctaRTC
