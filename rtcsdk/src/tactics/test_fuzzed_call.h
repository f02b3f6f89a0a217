#pragma once

#include "context/call_context.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {

// For fuzzers: the engine of a call that has no services, and so sends nothing.
inline RtcContext& fuzzedEngine() {
  static auto& engine =
      *new RtcContext(nullptr, {.eventHandler = new IRtcEngineEventHandler, .appId = "app1"});
  return engine;
}

}  // namespace vocta::rtc
