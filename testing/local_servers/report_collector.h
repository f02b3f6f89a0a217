#pragma once

#include <vector>

#include "protocol/report_messages.h"
#include "report_records_types.h"
#include "testing/local_servers/server_thread.h"

namespace vocta::rtc::testing {

// Its `uri` is 0 when the bytes are no record.
ReportItem decodeReport(std::span<const uint8_t> payload);

// A report server on loopback that keeps all it gets. Every method may be called from any thread.
class ReportCollector {
 public:
  struct Report {
    ReportDatagramHeader header;
    ReportItem item;
    std::vector<uint8_t> datagram;
  };

  // Throws std::system_error when the address can't be had.
  explicit ReportCollector(const SocketAddress& address = SocketAddress::fromText("127.0.0.1", 0));

  // Where the engines of this build send their reports.
  static SocketAddress builtInAddress();

  const SocketAddress& address() const { return m_address; }
  // A silent collector still keeps reports, but acknowledges none.
  void silence(bool silent);

  // Returns the reports in the order in which they came, repeated ones too.
  std::vector<Report> reports() const;
  size_t count() const;
  // The records of one kind, and the kinds of all, without those that were sent again.
  std::vector<ReportItem> items(int32_t uri) const;
  std::vector<int32_t> uris() const;

  // See ServerThread.
  void settle() { m_thread.settle(); }

 private:
  void receive(std::span<const uint8_t> datagram, const Endpoint& from);

  SocketAddress m_address;
  bool m_isSilent = false;
  std::vector<Report> m_reports;
  ServerThread m_thread;
};

}  // namespace vocta::rtc::testing
