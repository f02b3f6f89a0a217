#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/socket_address.h"

// What the modules of a call tell each other through its signals.
namespace vocta::rtc {

// One media server, as the directory names it.
struct VosEntry {
  std::string address;  // IPv4 or IPv6 text
  uint16_t port = 0;
  std::string ticket;  // what the login must present
};

// One outcome of asking the directory servers.
struct VocsResult {
  uint32_t cid = 0;  // the channel; all bits set in answers without one
  uint32_t uid = 0;
  SocketAddress responder = {};              // without a family after a time-out
  std::vector<SocketAddress> timedOut = {};  // who didn't answer
  std::vector<VosEntry> servers = {};        // empty unless `error` is 0
  uint32_t count = 0;           // of answers that told of a channel, this one included, since the job began
  uint32_t elapsedMs = 0;       // since the job began
  int error = 0;                // 0, 101 to 105, 109 or 110
  uint32_t code = 0;            // the server's own
  std::string wanAddress = {};  // the client's, as the server saw it
};

// What one media-server link tells of its network, after each answer to a ping. Losses in percent.
struct LinkQuality {
  uint16_t rttMs = 0;
  int txLoss = 0;
  int rxLoss = 0;
  int audioTxLoss = 0;
  int audioRxLoss = 0;
  int videoTxLoss = 0;
  int videoRxLoss = 0;
};

// How the device itself copes with the call, each from 1 (excellent) to 6 (down), 0 when unknown.
struct EndpointQuality {
  uint32_t recording = 0;
  uint32_t playout = 0;
  uint32_t throughput = 0;
  uint32_t cpu = 0;
};

}  // namespace vocta::rtc
