#pragma once

#include <cstdint>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "testing/local_servers/endpoint.h"

namespace vocta::rtc::testing {

// A channel's number follows from its name, so that calls go on after a restart of the servers.
uint32_t cidOf(std::string_view channelName);

// The ticket with which the directory sends a user to the relay.
std::string ticketFor(uint32_t cid, uint32_t uid);

// Tells a client which media server carries its channel. Knows one: the relay beside it, with its doors.
class DirectoryServer {
 public:
  DirectoryServer(std::vector<SocketAddress> doors, SendDatagram send)
      : m_doors(std::move(doors)), m_send(std::move(send)) {}

  void receive(std::span<const uint8_t> datagram, const Endpoint& from);

  // Every question is refused with this code; 0 answers again.
  void refuseWith(uint32_t code) { m_refusal = code; }

 private:
  void createChannel(Unpacker& question, const Endpoint& from);
  void listServers(Unpacker& question, const Endpoint& from);

  std::vector<SocketAddress> m_doors;
  SendDatagram m_send;
  // After a restart nobody may get the uid of a user who is still there.
  uint32_t m_nextUid = 100'000 + std::random_device{}() % 1'000'000'000;
  uint32_t m_refusal = 0;
};

}  // namespace vocta::rtc::testing
