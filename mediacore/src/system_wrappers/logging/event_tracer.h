#pragma once

#include <cstdint>
#include <initializer_list>

// Hooks for an outside tool that records events with their times. Without one, a traced scope costs the test
// of a byte.
namespace VoctaRTC {

// Returns a pointer to a byte that isn't 0 while the category is recorded.
using GetCategoryEnabledFunction = const uint8_t* (*)(const char* category);
using AddTraceEventFunction = void (*)(char phase, const uint8_t* category_enabled, const char* name,
                                       uint64_t id, int32_t argument_count, const char** argument_names,
                                       const uint8_t* argument_types, const uint64_t* argument_values,
                                       uint8_t flags);

// To be called before any event.
void SetupEventTracer(GetCategoryEnabledFunction get_category_enabled, AddTraceEventFunction add_trace_event);

class EventTracer {
 public:
  static const uint8_t* GetCategoryEnabled(const char* category);
  static void AddTraceEvent(char phase, const uint8_t* category_enabled, const char* name, uint64_t id,
                            int32_t argument_count, const char** argument_names,
                            const uint8_t* argument_types, const uint64_t* argument_values, uint8_t flags);
};

enum class TracePhase : char {
  kInstant = 'I',
  kCounter = 'C',
  kAsyncBegin = 'S',
  kAsyncStep = 'T',
  kAsyncEnd = 'F',
};

// A named number or text of an event; the texts are literals.
struct TraceArgument {
  static constexpr uint8_t kInteger = 3;
  static constexpr uint8_t kText = 6;

  TraceArgument(const char* name, int64_t number) : name(name), type(kInteger), value(number) {}
  TraceArgument(const char* name, const char* text)
      : name(name), type(kText), value(reinterpret_cast<uintptr_t>(text)) {}

  const char* name;
  uint8_t type;
  uint64_t value;
};

// Records one event of the category "vrtc", with at most two arguments. `id` ties together the events of one
// asynchronous task.
void TraceEvent(TracePhase phase, const char* name, std::initializer_list<TraceArgument> arguments = {},
                uint64_t id = 0);

namespace trace_event_internal {

class TraceEndOnScopeClose {
 public:
  TraceEndOnScopeClose(const uint8_t* category_enabled, const char* name)
      : category_enabled_(category_enabled), name_(name) {}
  ~TraceEndOnScopeClose() { AddEventIfEnabled(); }
  TraceEndOnScopeClose(const TraceEndOnScopeClose&) = delete;
  TraceEndOnScopeClose& operator=(const TraceEndOnScopeClose&) = delete;

 private:
  void AddEventIfEnabled() {
    if (*category_enabled_) {
      EventTracer::AddTraceEvent('E', category_enabled_, name_, 0, 0, nullptr, nullptr, nullptr, 0);
    }
  }

  const uint8_t* const category_enabled_;
  const char* const name_;
};

}  // namespace trace_event_internal
}  // namespace VoctaRTC

// Records the enclosing scope, from here to its end. Once in a scope; category and name are literals.
#define VRTC_TRACE_SCOPE(category, name)                                                              \
  static const uint8_t* const trace_category_enabled =                                                \
      ::VoctaRTC::EventTracer::GetCategoryEnabled(category);                                          \
  if (*trace_category_enabled)                                                                        \
    ::VoctaRTC::EventTracer::AddTraceEvent('B', trace_category_enabled, name, 0, 0, nullptr, nullptr, \
                                           nullptr, 0);                                               \
  const ::VoctaRTC::trace_event_internal::TraceEndOnScopeClose trace_end(trace_category_enabled, name)
