#include "web_services/lastmile_tester.h"

#include <algorithm>
#include <cerrno>
#include <string>

#include "common/clock.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kPingPeriodMs = 20;
constexpr uint32_t kReportPeriodMs = 2000;
constexpr uint32_t kLatePongMs = 850;
constexpr uint32_t kWindowMs = 1000;

}  // namespace

LastmileTester::LastmileTester(CallContext& context)
    : m_context(context), m_udp(context.engineContext().networkEngine()), m_pongs(kLatePongMs) {
  log(kLogInfo, "[nettest] last mile test enabled");
  NetworkMonitor& monitor = context.engineContext().networkMonitor();
  monitor.networkChanged.connect(this, &LastmileTester::onNetworkChanged);
  m_serversFound.connect(this, &LastmileTester::onServers);
  m_directory = std::make_unique<VocsClient>(context, VocsSignals{.result = &m_serversFound,
                                                                  .vosListRequest = &m_serversWanted,
                                                                  .networkChanged = &monitor.networkChanged});
  m_serversWanted.emit();
  m_dispatcher.registerHandler<LastmilePong>(
      [this](const LastmilePong& pong, const SocketAddress& sender, uint8_t) { onPong(pong, sender); });
  m_reportTimer =
      context.engineContext().networkEngine().createTimer([this] { measure(); }, kReportPeriodMs, true);
}

LastmileTester::~LastmileTester() { log(kLogInfo, "[nettest] last mile test disabled"); }

bool LastmileTester::isIpv6Only() const {
  return m_context.engineContext().networkMonitor().info().isIpv6Only();
}

void LastmileTester::onNetworkChanged(bool ipv6OnlyChanged, int, int) {
  if (ipv6OnlyChanged) m_udp.close();
}

void LastmileTester::onServers(const VocsResult& result) {
  const int family = isIpv6Only() ? AF_INET6 : AF_INET;
  for (const VosEntry& server : result.servers) {
    const SocketAddress address = SocketAddress::fromText(server.address, server.port);
    if (address.family() != family) continue;
    std::erase(m_servers, address);
    m_servers.push_back(address);
    if (!m_udp.isOpen() && !openSocket()) return;
    m_pingTimer =
        m_context.engineContext().networkEngine().createTimer([this] { ping(); }, kPingPeriodMs, true);
    return;
  }
}

bool LastmileTester::openSocket() {
  const auto onPacket = [this](udp_server&, const SocketAddress& sender, Unpacker& unpacker, uint16_t service,
                               uint16_t uri) { m_dispatcher.dispatch(sender, unpacker, service, uri); };
  if (m_udp.open(onPacket, isIpv6Only() ? AF_INET6 : AF_INET)) return true;
  log(kLogError, "[nettest] cannot bind to socket, err=%d", errno);
  return false;
}

void LastmileTester::ping() {
  const SocketAddress& server = m_servers.back();
  const std::string payload(payloadSize(), 'a');
  LastmilePing ping;
  ping.seq = m_nextSeq++;
  ping.sendTime = static_cast<uint16_t>(steadyMs());
  ping.payload = payload;
  if (ping.seq % 10 != 0) {
    log(kLogDebug, "[nettest] Ping seq:%u echo test: %s payload_size:%zu", ping.seq, server.text().c_str(),
        payload.size());
  }
  m_udp.send_message(server, ping);
}

// Returns how many bytes the video would take in one period.
size_t LastmileTester::payloadSize() const {
  constexpr int kMin = 120, kMax = 1200;
  VideoSettings video;
  if (!m_context.parameters().video.enabled() || !m_context.getVideoProfile(video)) return kMin;
  return std::clamp<int>(video.bitrateKbps * kPingPeriodMs / 8, kMin, kMax);
}

void LastmileTester::onPong(const LastmilePong& pong, const SocketAddress& sender) {
  if (std::ranges::find(m_servers, sender) == m_servers.end()) return;
  const uint64_t now = steadyMs();
  m_pongs.addPacket(pong.seq, pong.sendTime, now, 0);
  log(kLogDebug, "[nettest] recv pong packet:%u ts:%u now:%llu", pong.seq, pong.sendTime,
      static_cast<unsigned long long>(now));
}

void LastmileTester::measure() {
  constexpr LastmileQuality kDown = {kQualityDown, 100};
  const int networkType = m_context.getNetworkType();
  if (networkType == kNetworkDisconnected || networkType == kNetworkUnknown) return report(kDown);
  if (!m_udp.isOpen()) {
    openSocket();
    return report(kDown);
  }
  const std::optional<PeerNetStat> stat = m_pongs.calculate(steadyMs(), kWindowMs);
  if (!stat) return;
  const NetworkQuality grade = gradeOf(stat->loss, stat->jitter95);
  log(kLogDebug, "ontimer for report quality:%u, lost:%u jitter:%u delay:%u", grade, stat->loss,
      stat->jitter95, stat->delay);
  report({grade, stat->loss});
}

void LastmileTester::report(LastmileQuality quality) {
  m_quality = quality;
  m_context.engineContext().eventNotifier().onLastmileQuality(quality.grade);
}

NetworkQuality LastmileTester::gradeOf(int lossPercent, int jitterMs) {
  struct Step {
    int limit;  // still has this grade
    NetworkQuality grade;
  };
  static constexpr Step kLoss[] = {
      {10, kQualityExcellent}, {20, kQualityGood}, {30, kQualityPoor}, {50, kQualityBad}};
  static constexpr Step kJitter[] = {{600, kQualityExcellent}, {1000, kQualityPoor}, {2000, kQualityBad}};
  const auto grade = [](std::span<const Step> steps, int value) {
    const auto step = std::ranges::find_if(steps, [value](const Step& step) { return value <= step.limit; });
    return step == steps.end() ? kQualityVeryBad : step->grade;
  };
  return std::max(grade(kLoss, lossPercent), grade(kJitter, jitterMs));
}

}  // namespace vocta::rtc
