#include "system_wrappers/logging/event_tracer.h"

namespace VoctaRTC {
namespace {

GetCategoryEnabledFunction category_test = nullptr;
AddTraceEventFunction event_adder = nullptr;

}  // namespace

void SetupEventTracer(GetCategoryEnabledFunction get_category_enabled,
                      AddTraceEventFunction add_trace_event) {
  category_test = get_category_enabled;
  event_adder = add_trace_event;
}

const uint8_t* EventTracer::GetCategoryEnabled(const char* category) {
  static constexpr uint8_t kDisabled = 0;
  return category_test ? category_test(category) : &kDisabled;
}

void EventTracer::AddTraceEvent(char phase, const uint8_t* category_enabled, const char* name, uint64_t id,
                                int32_t argument_count, const char** argument_names,
                                const uint8_t* argument_types, const uint64_t* argument_values,
                                uint8_t flags) {
  if (event_adder) {
    event_adder(phase, category_enabled, name, id, argument_count, argument_names, argument_types,
                argument_values, flags);
  }
}

void TraceEvent(TracePhase phase, const char* name, std::initializer_list<TraceArgument> arguments,
                uint64_t id) {
  const uint8_t* const enabled = EventTracer::GetCategoryEnabled("vrtc");
  if (!*enabled) return;

  constexpr int32_t kMaxArguments = 2;
  const char* names[kMaxArguments];
  uint8_t types[kMaxArguments];
  uint64_t values[kMaxArguments];
  int32_t count = 0;
  for (const TraceArgument& argument : arguments) {
    if (count == kMaxArguments) break;
    names[count] = argument.name;
    types[count] = argument.type;
    values[count++] = argument.value;
  }
  EventTracer::AddTraceEvent(static_cast<char>(phase), enabled, name, id, count, names, types, values, 0);
}

}  // namespace VoctaRTC
