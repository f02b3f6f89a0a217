#pragma once

#include <functional>
#include <memory>
#include <string>

#include "network/http_client.h"
#include "network/timer.h"

namespace vocta::rtc {

// Makes one HTTP GET at a time. The limit on the time holds until `finish`, so also for what the answer leads
// to.
class TimedGet {
 public:
  // `result` and `body` are those of HttpClient. With kTimedOut the request is already finished.
  using Callback = std::function<void(int result, const std::string& body)>;
  static constexpr int kTimedOut = -1;

  explicit TimedGet(NetworkEngine& engine) : m_engine(engine) {}

  // A request that can't be made times out like one without an answer.
  void start(const std::string& url, const std::string& host, Callback onResult);
  bool isRunning() const { return m_client != nullptr; }
  void finish();

 private:
  void onResponse(int result);
  void onTimeout();

  NetworkEngine& m_engine;
  Callback m_onResult;
  std::unique_ptr<HttpClient> m_client;
  std::unique_ptr<Timer> m_timer;
};

}  // namespace vocta::rtc
