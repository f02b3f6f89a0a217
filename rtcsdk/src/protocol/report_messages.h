#pragma once

#include <cstdint>
#include <tuple>

// What a client and the report servers say to each other. Behind the length these datagrams have no service
// and no uri.
namespace vocta::rtc {

constexpr uint16_t kReportPort = 8000;

// The bytes of a report follow this header.
struct ReportDatagramHeader {
  enum SendKind : uint8_t { kResend = 0, kFirstSend = 2 };

  SendKind sendKind = kResend;
  bool ackRequested = false;
  uint32_t sequence = 0;  // 0 unless an acknowledgement is requested
  uint32_t seconds = 0;   // since 1970, at this transmission

  static auto fields(auto& m) { return std::tie(m.sendKind, m.ackRequested, m.sequence, m.seconds); }
};

struct ReportAck {
  uint16_t reserved = 0;
  uint32_t sequence = 0;
  uint32_t reservedEnd = 0;

  static auto fields(auto& m) { return std::tie(m.reserved, m.sequence, m.reservedEnd); }
};

}  // namespace vocta::rtc
