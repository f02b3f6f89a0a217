/*
 * Runs a GET under a timer that the first start creates and later ones share. An answer leaves
 * both client and timer in place until finish, while a timeout drops both before it reports.
 */
#include "web_services/timed_get.h"

#include "common/log.h"
#include "network/network_engine.h"

namespace vocta::rtc {

void TimedGet::start(const std::string& url, const std::string& host, Callback onResult) {
  constexpr uint32_t kTimeoutMs = 10'000;
  constexpr size_t kMaxBodySize = 64 * 1024;
  m_onResult = std::move(onResult);
  // A start made while an answer is handled keeps the running timer, so a chain shares ten
  // seconds.
  if (!m_timer) {
    m_timer = m_engine.createTimer([this] { onTimeout(); }, kTimeoutMs, false);
    m_timer->restart(kTimeoutMs);
  }
  m_client = std::make_unique<HttpClient>(m_engine, url, host);
  m_client->setResponseCallback([this](int result) { onResponse(result); }, kMaxBodySize);
  if (m_client->start()) {
    log(kLogError, "[rec-s] http failed to init");
    m_client.reset();
  }
}

void TimedGet::finish() {
  m_client.reset();
  m_timer.reset();
}

void TimedGet::onResponse(int result) { m_onResult(result, m_client->readBody()); }

void TimedGet::onTimeout() {
  finish();
  m_onResult(kTimedOut, {});
}

}  // namespace vocta::rtc
