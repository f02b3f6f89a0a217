#include "testing/local_servers/directory_server.h"

#include <cstring>

#include "common/clock.h"
#include "protocol/vocs_messages.h"

namespace vocta::rtc::testing {
namespace {

Ipv4Octets octets(const SocketAddress& address) {
  Ipv4Octets ip;
  std::memcpy(ip.data(), &address.v4().sin_addr, ip.size());
  return ip;
}

}  // namespace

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
    const uint32_t nextCid = kFirstCid + static_cast<uint32_t>(m_channels.size());
    answer.cid = m_channels.try_emplace(question.channelName, nextCid).first->second;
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
