/*
 * Answers two questions of a client: createChannel() gives a channel and a user number with a
 * ticket for each door, listServers() only the doors. receive() reads the header and leaves the
 * unpacker at the body for the method that matches. Questions that can't be read get no answer,
 * while a refusal is answered with its code and no servers.
 */
#include "testing/local_servers/directory_server.h"

#include <cstring>

#include "common/clock.h"
#include "protocol/vocs_messages.h"

namespace vocta::rtc::testing {
namespace {

// The bytes are copied in network order, so the first number of the written address comes first.
Ipv4Octets octets(const SocketAddress& address) {
  Ipv4Octets ip;
  std::memcpy(ip.data(), &address.v4().sin_addr, ip.size());
  return ip;
}

}  // namespace

uint32_t cidOf(std::string_view channelName) {
  // FNV-1a, then folded into 1 to 0xfffffffe: a hash of 0 gives 1, and so does 0xfffffffe.
  // Different names can share a number.
  uint32_t hash = 2166136261;
  for (const char each : channelName) hash = (hash ^ static_cast<uint8_t>(each)) * 16777619;
  // 0 stands for no channel yet, and the highest number for the echo test.
  return hash % 0xfffffffe + 1;
}

std::string ticketFor(uint32_t cid, uint32_t uid) {
  return "ticket " + std::to_string(cid) + " " + std::to_string(uid);
}

void DirectoryServer::receive(std::span<const uint8_t> datagram, const Endpoint& from) {
  Unpacker unpacker(datagram);
  uint16_t service = 0, uri = 0;
  if (!unpacker.checkHeader(service, uri) || service != kDirectoryService) return;
  if (uri == VocsCreateChannelRequest::kMessageUri) createChannel(unpacker, from);
  if (uri == VocsVosListRequest::kMessageUri) listServers(unpacker, from);
}

void DirectoryServer::createChannel(Unpacker& unpacker, const Endpoint& from) {
  VocsCreateChannelRequest question;
  question.unmarshal(unpacker);
  if (!unpacker.ok() || question.channelName.empty() || question.key.empty()) return;

  VocsCreateChannelResponse answer;
  answer.code = m_refusal;
  answer.serverTs = wallClockMs();
  if (!m_refusal) {
    answer.cid = cidOf(question.channelName);
    // A client that brings its own uid keeps it; 0 asks for the next one from the counter.
    answer.uid = question.uid ? question.uid : m_nextUid++;
    for (const SocketAddress& door : m_doors)
      answer.servers.push_back({0, octets(door), door.port(), ticketFor(answer.cid, answer.uid)});
  }
  sendMessage(m_send, from, answer);
}

void DirectoryServer::listServers(Unpacker& unpacker, const Endpoint& from) {
  VocsVosListRequest question;
  question.unmarshal(unpacker);
  if (!unpacker.ok()) return;

  VocsVosListResponse answer;
  answer.code = m_refusal;
  for (const SocketAddress& door : m_doors) {
    if (!m_refusal) answer.servers.push_back({octets(door), door.port()});
  }
  sendMessage(m_send, from, answer);
}

}  // namespace vocta::rtc::testing
