#pragma once

#include <future>
#include <stdexcept>
#include <string>
#include <string_view>

#include "rtc/rtc_engine.h"

// Setters only hand their values over. What comes of them is told later, in the order of the calls.
class Answers {
 public:
  // Called from one thread.
  void onApiCallExecuted(std::string_view api, int error) {
    if (m_isSettled || (!error && api != "rtc.api.join_channel")) return;
    m_isSettled = true;
    m_refusal.set_value(error ? std::string(api) + ": " + getVoctaRtcEngineErrorDescription(error) : "");
  }

  // Waits until the engine has taken all up to `joinChannel`, and throws the first thing that it refused.
  void check() {
    const std::string refusal = m_refusal.get_future().get();
    if (!refusal.empty()) throw std::runtime_error(refusal);
  }

 private:
  bool m_isSettled = false;
  std::promise<std::string> m_refusal;
};
