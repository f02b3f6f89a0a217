/*
 * Acts as an ICE server and as the NAT in front of its clients. receive() sorts what reaches the
 * server's socket: a join enters a member, a ping returns who is there, a stun request makes both
 * sides probe each other, and a quit marks the member as gone. With a NAT, a joining member gets a
 * socket that stands for its public address, and passNat() decides what goes through. The handlers
 * take no lock, though they share the members with public methods that do, so they rely on the
 * thread to hold it.
 */
#include "testing/local_servers/local_ice_server.h"

#include <algorithm>

namespace vocta::rtc::testing {
namespace {

void send(const Endpoint& to, const Packet& message) { sendMessage(ServerThread::send, to, message); }

}  // namespace

// A NAT socket, once opened, stays the public address even when setNat() later takes the NAT away.
AddressEntry LocalIceServer::Member::publicAddress() const {
  return AddressEntry::fromSocketAddress(natSocket.socket < 0 ? client.address : natSocket.address);
}

LocalIceServer::LocalIceServer(Nat nat) : m_nat(nat) {
  const auto held = m_thread.lock();
  m_address =
      m_thread.openAtOwnAddress({3000, 3001, 3002, 3003}, std::bind_front(&LocalIceServer::receive, this));
}

std::string LocalIceServer::clientParameters() const {
  std::string servers;
  for (int number = 1; number <= 100; ++number)
    servers += (number > 1 ? ", \"ice" : "\"ice") + std::to_string(number) + "\": \"" + m_address + "\"";
  return R"({"rtc.channel_mode": 3, "rtc.ice_list2": {)" + servers + "}}";
}

void LocalIceServer::setNat(Nat nat) {
  const auto held = m_thread.lock();
  m_nat = nat;
}

void LocalIceServer::setConditions(NetworkConditions conditions) {
  const auto held = m_thread.lock();
  m_line.conditions = conditions;
}

void LocalIceServer::setOrder(uint32_t rttMs, IceOptions options) {
  const auto held = m_thread.lock();
  m_rttMs = rttMs;
  m_options = std::move(options);
}

void LocalIceServer::refuseWith(uint32_t code) {
  const auto held = m_thread.lock();
  m_refusal = code;
}

void LocalIceServer::silence(bool silent) {
  const auto held = m_thread.lock();
  m_isSilent = silent;
}

void LocalIceServer::announceAddressChange(uint32_t uid) {
  const auto held = m_thread.lock();
  for (const auto& [key, member] : m_members) {
    if (!member.isJoined || member.identity.uid != uid) continue;
    IcePeerAddressChanged notice;
    notice.client = member.identity;
    send(member.client, notice);
  }
}

size_t LocalIceServer::memberCount() const {
  const auto held = m_thread.lock();
  return std::ranges::count_if(m_members, [](const auto& member) { return member.second.isJoined; });
}

int LocalIceServer::received(uint16_t uri) const {
  const auto held = m_thread.lock();
  const auto count = m_received.find(uri);
  return count == m_received.end() ? 0 : count->second;
}

// --- The server

void LocalIceServer::receive(std::span<const uint8_t> datagram, const Endpoint& from) {
  Unpacker unpacker(datagram);
  uint16_t service = 0, uri = 0;
  if (!unpacker.checkHeader(service, uri) || service != kIceService) return;
  // Counted before the check for silence, so a client's tries can be seen while the server is
  // mute.
  ++m_received[uri];
  if (m_isSilent) return;
  // M follows from the handler's parameter, and a message that can't be read is dropped without an
  // answer.
  const auto offer = [&]<class M>(void (LocalIceServer::*handle)(const M&, const Endpoint&)) {
    if (uri != M::kMessageUri) return;
    if (const auto message = readMessage<M>(unpacker)) (this->*handle)(*message, from);
  };
  offer(&LocalIceServer::onJoin);
  offer(&LocalIceServer::onPing);
  offer(&LocalIceServer::onStunRequest);
  offer(&LocalIceServer::onQuit);
}

// The addresses that a client says it has are never handed on: they may lie outside loopback.
void LocalIceServer::onJoin(const IceJoinRequest& request, const Endpoint& from) {
  IceJoinResponse response;
  response.code = m_refusal;
  response.client = request.client;
  if (!m_refusal) {
    Member& member = m_members[{request.client.resource, request.client.uid}];
    // A client on a new socket has opened no way in yet, so under kRestricted it must send to each
    // peer again.
    if (member.client != from) member.sentTo.clear();
    member.identity = request.client;
    member.client = from;
    member.isJoined = true;
    if (m_nat != Nat::kNone && member.natSocket.socket < 0) {
      // The callback keeps a reference to the member, so the entry must neither move nor be erased
      // while the socket is open.
      member.natSocket = m_thread.open(SocketAddress::fromText(m_address, 0),
                                       std::bind_front(&LocalIceServer::passNat, this, std::cref(member)));
    }
    response.publicAddress = member.publicAddress();
    response.peers = peersOf(request.client.resource);
  }
  send(from, response);
}

void LocalIceServer::onPing(const IcePing& ping, const Endpoint& from) {
  if (!findSender(ping.client, from)) return;
  IcePong pong;
  pong.client = ping.client;
  pong.sequence = ping.sequence;
  pong.peers = peersOf(ping.client.resource);
  send(from, pong);
}

// The first to come hears of the second in no other way.
void LocalIceServer::onStunRequest(const IceStunRequest& request, const Endpoint& from) {
  const Member* asker = findSender(request.client, from);
  const Member* other = findMember({request.client.resource, request.remote.peerId, request.remote.uid});
  if (!asker || !other || asker == other) return;
  // Both sides get the same id, s1 for the first pair.
  const std::string stunId = "s" + std::to_string(++m_stunCount);
  orderProbes(*asker, *other, stunId);
  orderProbes(*other, *asker, stunId);
}

void LocalIceServer::orderProbes(const Member& to, const Member& remote, const std::string& stunId) {
  IceStartStun order;
  order.client = to.identity;
  order.stunId = stunId;
  order.remote = {remote.identity.peerId, remote.identity.uid};
  // Only the public address is offered, so with a NAT the probes have to go through passNat().
  order.remoteAddresses = {remote.publicAddress()};
  order.rtt = m_rttMs;
  order.options = m_options;
  send(to.client, order);
}

void LocalIceServer::onQuit(const IceQuitRequest& request, const Endpoint& from) {
  Member* member = findSender(request.client, from);
  if (!member) return;
  // The entry stays: the callback of its NAT socket still refers to it, and a later join takes it
  // up again.
  member->isJoined = false;
  IceQuitResponse response;
  response.client = request.client;
  send(from, response);
}

LocalIceServer::Member* LocalIceServer::findMember(const IceIdentity& identity) {
  const auto found = m_members.find({identity.resource, identity.uid});
  if (found == m_members.end()) return nullptr;
  Member& member = found->second;
  // After a new join with another peerId, messages with the old one find nobody, so a late quit
  // can't remove the new member.
  return member.isJoined && member.identity.peerId == identity.peerId ? &member : nullptr;
}

LocalIceServer::Member* LocalIceServer::findSender(const IceIdentity& identity, const Endpoint& from) {
  Member* member = findMember(identity);
  return member && member->client == from ? member : nullptr;
}

IcePeerList LocalIceServer::peersOf(const std::string& resource) const {
  IcePeerList peers;
  for (const auto& [key, member] : m_members) {
    if (member.isJoined && key.first == resource)
      peers.push_back({member.identity.peerId, member.identity.uid});
  }
  return peers;
}

// --- The NAT

void LocalIceServer::passNat(const Member& to, std::span<const uint8_t> datagram, const Endpoint& from) {
  Unpacker header(datagram);
  uint16_t service = 0, uri = 0;
  if (header.checkHeader(service, uri)) ++m_received[uri];
  // The sender is looked up by address alone: its datagram came to a NAT socket, not to the
  // server's, so the whole endpoints would differ.
  const auto found = std::ranges::find(m_members, from.address,
                                       [](const auto& member) { return member.second.client.address; });
  if (found == m_members.end()) return;
  Member& sender = found->second;
  // Noted even when the datagram is dropped below, as this opens the way back. If 1 sends to 2
  // first, that is lost under kRestricted, but the answer of 2 passes, and from then on 1 gets
  // through too.
  sender.sentTo.insert(to.identity.uid);
  if (m_nat == Nat::kBlocked || (m_nat == Nat::kRestricted && !to.sentTo.contains(sender.identity.uid)))
    return;
  // Leaves from the sender's own NAT socket, so the receiver sees the public address that it was
  // told to probe.
  m_thread.carry(m_line, {.socket = sender.natSocket.socket, .address = to.client.address}, datagram);
}

}  // namespace vocta::rtc::testing
