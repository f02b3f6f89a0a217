#include "orvex/report_service.h"

#include <algorithm>
#include <cerrno>

#include "common/clock.h"
#include "common/errors.h"
#include "common/formats/split_string.h"
#include "common/log.h"
#include "network/nat64.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr size_t kMaxPending = 100;
constexpr uint32_t kResendPeriodMs = 5000;
constexpr uint64_t kAckPatienceMs = 4000;
constexpr uint64_t kLifeMs = 3'600'000;

uint32_t toSeconds(uint64_t ms) { return static_cast<uint32_t>(ms / 1000); }
uint32_t wireSize(size_t datagramSize) {
  return static_cast<uint32_t>(datagramSize + TrafficCounters::kUdpHeaders);
}

}  // namespace

ReportServers ReportServers::builtIn() {
  return {.host = RTC_REPORT_HOST, .addresses = splitString(RTC_REPORT_ADDRESSES, ',')};
}

ReportService::ReportService(RtcContext& context, ReportServers servers)
    : m_context(context),
      m_socket(context.networkEngine()),
      m_servers(std::move(servers)),
      m_hostLookup(context, m_servers.host, m_servers.addresses.empty(),
                   [this](const auto& addresses) { onServerResolved(addresses); }) {
  context.networkMonitor().networkChanged.connect(this, &ReportService::onNetworkChanged);
  context.networkMonitor().nat64PrefixLearned.connect(this, [this] { m_socket.close(); });
}

ReportService::~ReportService() { ReportService::logStats(); }

void ReportService::logStats() {
  log(kLogInfo, "[rs] report stats: TX %d N/A %d", static_cast<int>(m_lastSequence),
      static_cast<int>(m_pendingReports.size()));
}

void ReportService::onServerResolved(const std::vector<std::string>& addresses) {
  std::erase_if(m_servers.addresses,
                [&](const std::string& known) { return std::ranges::count(addresses, known) > 0; });
  m_servers.addresses.insert(m_servers.addresses.begin(), addresses.begin(), addresses.end());
  m_socket.close();
}

void ReportService::onNetworkChanged(bool ipv6OnlyChanged, int32_t, int32_t) {
  if (ipv6OnlyChanged) m_socket.close();
}

int ReportService::sendReport(std::span<const uint8_t> report, int retries) {
  if (report.empty()) return -kErrorInvalidArgument;
  if (m_servers.addresses.empty() && m_servers.host.empty()) return -kErrorNotSupported;

  const uint64_t nowMs = wallClockMs();
  ReportDatagramHeader header{.sendKind = ReportDatagramHeader::kFirstSend, .seconds = toSeconds(nowMs)};
  if (mayKeep(retries)) {
    header.ackRequested = true;
    header.sequence = ++m_lastSequence;
    m_pendingReports[header.sequence] = {retries, nowMs, {report.begin(), report.end()}};
  }
  const int result = sendDatagram(header, report);
  if (!m_pendingReports.empty() && !m_resendTimer)
    m_resendTimer = m_context.networkEngine().createTimer([this] { onResendTimer(); }, kResendPeriodMs, true);
  return result;
}

bool ReportService::mayKeep(int retries) const {
  if (!retries || m_context.networkMonitor().info().type == kNetwork2G) return false;
  if (m_pendingReports.size() < kMaxPending) return true;
  log(kLogWarning, "[rs] too many report items: %u", static_cast<unsigned>(m_pendingReports.size()));
  return false;
}

int ReportService::sendDatagram(const ReportDatagramHeader& header, std::span<const uint8_t> payload) {
  if (const int error = m_socket.isOpen() ? 0 : openSocket()) return error;
  Packer packer;
  packer.put(header);
  packer.putRaw(payload.data(), payload.size());
  const std::span<const uint8_t> datagram = packer.finish();
  if (datagram.empty()) return kSendFailed;
  m_txBytes += wireSize(datagram.size());
  return m_socket.send_buffer(m_serverAddress, datagram);
}

int ReportService::openSocket() {
  const bool isIpv6Only = m_context.networkMonitor().info().isIpv6Only();
  std::optional<SocketAddress> server;
  for (const std::string& address : m_servers.addresses) {
    server = reachableInFamily(SocketAddress::fromText(address, m_servers.port), isIpv6Only);
    if (server) break;
  }
  if (!server) return -kErrorNotSupported;
  m_serverAddress = *server;
  const auto onPacket = [this](udp_server&, const SocketAddress& sender, Unpacker& unpacker, uint16_t,
                               uint16_t) { onAck(sender, unpacker); };
  if (m_socket.open(onPacket, server->family())) return 0;
  log(kLogError, "[rs] cannot bind to socket, err=%d", errno);
  return -kErrorBindSocket;
}

void ReportService::onResendTimer() {
  resendPending();
  if (m_pendingReports.empty()) m_resendTimer.reset();
}

void ReportService::resendPending() {
  const uint64_t nowMs = wallClockMs();
  for (auto kept = m_pendingReports.begin(); kept != m_pendingReports.end();) {
    auto& [sequence, report] = *kept;
    const uint64_t ageMs = nowMs - report.sentAtMs;  // huge when the clock was set back
    const bool stays = ageMs <= kAckPatienceMs || (ageMs < kLifeMs && resendItem(sequence, report, nowMs));
    kept = stays ? std::next(kept) : m_pendingReports.erase(kept);
  }
}

bool ReportService::resendItem(uint32_t sequence, PendingReport& report, uint64_t nowMs) {
  if (m_servers.addresses.empty()) return true;
  sendDatagram({.sendKind = ReportDatagramHeader::kResend,
                .ackRequested = true,
                .sequence = sequence,
                .seconds = toSeconds(nowMs)},
               report.payload);
  return report.retries < 0 || --report.retries > 0;
}

void ReportService::onAck(const SocketAddress& sender, Unpacker& unpacker) {
  if (sender != m_serverAddress) return;
  const auto ack = unpacker.read<ReportAck>();
  if (!unpacker.ok()) {
    log(kLogWarning, "[rs] acknowledgement of %u bytes, too short", static_cast<unsigned>(unpacker.size()));
    return;
  }
  m_pendingReports.erase(ack.sequence);
  m_rxBytes += wireSize(unpacker.size());
}

}  // namespace vocta::rtc
