#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "common/signal.h"
#include "context/host_lookup.h"
#include "context/rtc_context.h"
#include "network/udp_server.h"
#include "protocol/report_messages.h"

namespace vocta::rtc {

// Where quality reports go.
struct ReportServers {
  std::string host = {};                    // may be empty
  std::vector<std::string> addresses = {};  // the first serves until the host's own is known
  uint16_t port = kReportPort;

  // Returns the servers that the build was configured with.
  static ReportServers builtIn();
};

// Sends each report as one datagram. One that is worth retries is numbered, kept and sent again every five
// seconds, until the server has acknowledged it, its retries are used up, or it is an hour old. Lives as long
// as the engine, so reports outlive their call.
class ReportService : public IReportService, public SlotOwner {
 public:
  explicit ReportService(RtcContext& context, ReportServers servers = ReportServers::builtIn());
  ~ReportService() override;

  // Negative `retries` have no limit. Returns 0; -2 for an empty report; -4 without a server that this
  // network reaches; -13 without a socket; or a SendResult. A report that couldn't be sent is tried again
  // like a lost one, and waits for the host's address.
  int sendReport(std::span<const uint8_t> report, int retries) override;
  void logStats() override;
  // Both count the headers below ours, too.
  uint32_t sentBytes() const override { return m_txBytes; }
  uint32_t receivedBytes() const { return m_rxBytes; }

  size_t pendingCount() const { return m_pendingReports.size(); }

 private:
  struct PendingReport {
    int32_t retries;
    uint64_t sentAtMs;  // wall clock, of the first transmission
    std::vector<uint8_t> payload;
  };

  bool mayKeep(int retries) const;
  int sendDatagram(const ReportDatagramHeader& header, std::span<const uint8_t> payload);
  int openSocket();
  void onResendTimer();
  void resendPending();
  // Answers whether the report is still to be kept.
  bool resendItem(uint32_t sequence, PendingReport& report, uint64_t nowMs);
  void onAck(const SocketAddress& sender, Unpacker& unpacker);
  void onServerResolved(const std::vector<std::string>& addresses);
  void onNetworkChanged(bool ipv6OnlyChanged, int32_t oldType, int32_t newType);

  RtcContext& m_context;
  udp_server m_socket;
  std::unique_ptr<Timer> m_resendTimer;  // while reports are kept
  ReportServers m_servers;
  SocketAddress m_serverAddress;  // as the network reached it when the socket was opened
  uint32_t m_lastSequence = 0;
  std::unordered_map<uint32_t, PendingReport> m_pendingReports;  // by sequence
  uint32_t m_txBytes = 0;
  uint32_t m_rxBytes = 0;
  HostLookup m_hostLookup;
};

}  // namespace vocta::rtc
