#include "media_bridge/video_spreader.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "common/clock.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

constexpr double kHeaders = 100;  // our own and the network's
// These limit what may go at once: even a short queue holds two packets, and as much as its line carries in
// this time.
constexpr double kBurst = 2500;
constexpr double kBurstMs = 50;
constexpr double kHeadroom = 1.5;   // over the rate of the last second
constexpr double kLeastPerMs = 15;  // bytes; hardly a line with video carries less
constexpr double kMaxSpreadMs = 250;
constexpr double kMeasuredMs = 1000;

double sizeOf(const VideoLinkPacket& packet) { return static_cast<double>(packet.payload.size()) + kHeaders; }

}  // namespace

VideoSpreader::VideoSpreader(NetworkEngine& engine, Send send)
    : m_send(std::move(send)), m_timer(engine.createTimer([this] { sendDue(); }, 0, false)) {}

void VideoSpreader::add(std::shared_ptr<VideoLinkPacket> packet) {
  const uint64_t now = steadyMs();
  const auto pauseMs = static_cast<double>(now - std::exchange(m_addedMs, now));
  const double size = sizeOf(*packet);
  m_recentBytes = m_recentBytes * std::exp(-pauseMs / kMeasuredMs) + size;
  m_waitingBytes += size;
  m_waiting.push_back(std::move(packet));
  m_bytesPerMs =
      std::max({kHeadroom * m_recentBytes / kMeasuredMs, m_waitingBytes / kMaxSpreadMs, kLeastPerMs});
  sendDue();
}

void VideoSpreader::clear() {
  m_waiting.clear();
  m_waitingBytes = 0;
  m_isLossy = true;
  m_budget = kFirstBytes;
}

void VideoSpreader::sendDue() {
  const uint64_t now = steadyMs();
  const auto elapsedMs = static_cast<double>(now - std::exchange(m_budgetMs, now));
  const double burst = std::max(kBurst, kBurstMs * m_recentBytes / kMeasuredMs);
  m_budget =
      m_isLossy ? std::max(m_budget, std::min(m_budget + elapsedMs * m_bytesPerMs, burst)) : m_waitingBytes;
  while (!m_waiting.empty() && m_budget > 0) {
    const std::shared_ptr<VideoLinkPacket> packet = std::move(m_waiting.front());
    m_waiting.pop_front();
    const double size = sizeOf(*packet);
    m_waitingBytes -= size;
    m_budget -= size;
    m_send(*packet);
  }
  if (!m_waiting.empty()) m_timer->restart(1 + static_cast<uint32_t>(-m_budget / m_bytesPerMs));
}

}  // namespace vocta::rtc
