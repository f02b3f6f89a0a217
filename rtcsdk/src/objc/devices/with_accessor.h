#pragma once

#include <functional>

#include "rtc/parameter_accessor.h"

namespace vocta::rtc {

// Runs one operation on an accessor of its own, or answers why the engine gives none:
//
//   withAccessor(engine, &ParameterAccessor::setBool, "rtc.audio.mute_peers", true);
int withAccessor(IRtcEngine* engine, auto operation, auto&&... arguments) {
  if (!engine) return -kErrorNotInitialized;
  void* found = nullptr;
  if (const int error = engine->queryInterface(kParameterAccessor, &found)) return error;
  const AutoPtr<ParameterAccessor> accessor(static_cast<ParameterAccessor*>(found));
  return accessor ? std::invoke(operation, *accessor, arguments...) : -kErrorNotInitialized;
}

}  // namespace vocta::rtc
