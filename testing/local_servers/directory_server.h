#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "local_servers/endpoint.h"

namespace vocta::rtc::testing {

// The ticket with which the directory sends a user to the relay.
std::string ticketFor(uint32_t cid, uint32_t uid);

// Tells a client which media server carries its channel. Knows one: the relay beside it.
class DirectoryServer {
 public:
  DirectoryServer(SocketAddress relay, SendDatagram send) : m_relay(relay), m_send(std::move(send)) {}

  void receive(std::span<const uint8_t> datagram, const Endpoint& from);

  // Every question is refused with this code; 0 answers again.
  void refuseWith(uint32_t code) { m_refusal = code; }

 private:
  void createChannel(Unpacker& question, const Endpoint& from);
  void listServers(Unpacker& question, const Endpoint& from);

  SocketAddress m_relay;
  SendDatagram m_send;
  std::map<std::string, uint32_t> m_channels;
  uint32_t m_nextUid = 100000;
  uint32_t m_refusal = 0;
};

}  // namespace vocta::rtc::testing
