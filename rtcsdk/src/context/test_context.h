#pragma once

#include <string>
#include <utility>
#include <vector>

#include "context/event_notifier.h"
#include "context/rtc_context.h"
#include "context/test_event_handler.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {

// For tests: an engine context without an engine, which keeps what the application would hear.
class TestContext {
 public:
  explicit TestContext(CallServices services = {}, const char* appId = "0123456789abcdef")
      : m_context(nullptr, {.eventHandler = &m_handler, .appId = appId}, std::move(services)) {}

  RtcContext& operator*() { return m_context; }
  RtcContext* operator->() { return &m_context; }

  // Returns the events since the last time, as NotingHandler notes them.
  std::vector<std::string> takeEvents() {
    m_context.eventNotifier().onWarning(kLastEvent, nullptr);
    std::vector<std::string> events = m_handler.waitFor("warning " + std::to_string(kLastEvent));
    events.pop_back();
    return events;
  }

 private:
  static constexpr int kLastEvent = 12345;

  NotingHandler m_handler;
  RtcContext m_context;
};

}  // namespace vocta::rtc
