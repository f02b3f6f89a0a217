#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "context/event_notifier.h"
#include "context/rtc_context.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {

// For tests: an engine context without an engine, which keeps what the application would hear of errors and
// API results.
class TestContext {
 public:
  explicit TestContext(CallServices services = {}) : m_context(nullptr, settings(), std::move(services)) {}

  RtcContext& operator*() { return m_context; }
  RtcContext* operator->() { return &m_context; }

  // "error CODE" and "api NAME CODE", in order, since the last time.
  std::vector<std::string> takeEvents() {
    m_context.eventNotifier().onWarning(kFence, nullptr);
    return m_handler.take();
  }

 private:
  static constexpr int kFence = 12345;

  class Handler : public IRtcEngineEventHandler {
   public:
    void onError(int code, const char*) override { add("error " + std::to_string(code)); }
    void onApiCallExecuted(const char* api, int error) override {
      add("api " + std::string(api) + " " + std::to_string(error));
    }
    void onWarning(int code, const char*) override {
      if (code != kFence) return;
      std::lock_guard lock(m_lock);
      m_complete = true;
      m_signal.notify_all();
    }

    std::vector<std::string> take() {
      std::unique_lock lock(m_lock);
      m_signal.wait(lock, [this] { return m_complete; });
      m_complete = false;
      return std::exchange(m_events, {});
    }

   private:
    void add(std::string event) {
      std::lock_guard lock(m_lock);
      m_events.push_back(std::move(event));
    }

    std::mutex m_lock;
    std::condition_variable m_signal;
    bool m_complete = false;
    std::vector<std::string> m_events;
  };

  RtcEngineContextEx settings() {
    RtcEngineContextEx settings;
    settings.eventHandler = &m_handler;
    settings.appId = "0123456789abcdef";
    return settings;
  }

  Handler m_handler;
  RtcContext m_context;
};

}  // namespace vocta::rtc
