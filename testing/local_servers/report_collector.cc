#include "testing/local_servers/report_collector.h"

#include <thrift/protocol/TCompactProtocol.h>
#include <thrift/transport/TBufferTransports.h>

namespace vocta::rtc::testing {
namespace {

bool isFirst(const ReportCollector::Report& report) {
  return report.header.sendKind == ReportDatagramHeader::kFirstSend;
}

}  // namespace

ReportItem decodeReport(std::span<const uint8_t> payload) {
  const auto size = static_cast<int32_t>(payload.size());
  const auto buffer = std::make_shared<apache::thrift::transport::TMemoryBuffer>(size);
  buffer->write(payload.data(), size);
  apache::thrift::protocol::TCompactProtocol protocol(buffer, size, size);
  try {
    ReportItem item;
    item.read(&protocol);
    return item;
  } catch (const apache::thrift::TException&) {
    return {};
  }
}

ReportCollector::ReportCollector(const SocketAddress& address) {
  const auto held = m_thread.lock();
  m_address = m_thread.open(address, std::bind_front(&ReportCollector::receive, this)).address;
}

SocketAddress ReportCollector::builtInAddress() {
  const std::string_view addresses = RTC_REPORT_ADDRESSES;
  return SocketAddress::fromText(addresses.substr(0, addresses.find(',')), kReportPort);
}

void ReportCollector::silence(bool silent) {
  const auto held = m_thread.lock();
  m_isSilent = silent;
}

std::vector<ReportCollector::Report> ReportCollector::reports() const {
  const auto held = m_thread.lock();
  return m_reports;
}

size_t ReportCollector::count() const {
  const auto held = m_thread.lock();
  return m_reports.size();
}

std::vector<ReportItem> ReportCollector::items(int32_t uri) const {
  const auto held = m_thread.lock();
  std::vector<ReportItem> items;
  for (const Report& report : m_reports) {
    if (isFirst(report) && report.item.uri == uri) items.push_back(report.item);
  }
  return items;
}

std::vector<int32_t> ReportCollector::uris() const {
  const auto held = m_thread.lock();
  std::vector<int32_t> uris;
  for (const Report& report : m_reports) {
    if (isFirst(report)) uris.push_back(report.item.uri);
  }
  return uris;
}

void ReportCollector::receive(std::span<const uint8_t> datagram, const Endpoint& from) {
  Unpacker unpacker(datagram);
  const auto length = unpacker.read<uint16_t>();
  const auto header = unpacker.read<ReportDatagramHeader>();
  if (!unpacker.ok() || length != datagram.size() || unpacker.rest().empty()) return;
  m_reports.push_back({header, decodeReport(unpacker.rest()), {datagram.begin(), datagram.end()}});
  if (m_isSilent || !header.ackRequested) return;
  Packer ack;
  ack.put(ReportAck{.sequence = header.sequence});
  ServerThread::send(from, ack.finish());
}

}  // namespace vocta::rtc::testing
