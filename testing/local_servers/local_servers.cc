/*
 * Runs a directory and a media relay on loopback sockets and carries their traffic over lines
 * whose conditions can be spoiled. A datagram for the relay enters at sendToRelay; the relay's
 * answers come back through the callback given to its constructor and leave by sendFromRelay.
 * Logins seen on the way tie a client's port to its uid, which lets lineOf prefer a user's own
 * line to that of the door. The public methods here take the thread's lock before they touch this
 * state, the private helpers don't.
 */
#include "testing/local_servers/local_servers.h"

#include <algorithm>

namespace vocta::rtc::testing {
namespace {

constexpr const char* kLoopback = "127.0.0.1";

}  // namespace

LocalServers::LocalServers(Ports ports)
    : m_relay(
          [this](const Endpoint& to, std::span<const uint8_t> datagram) { sendFromRelay(to, datagram); }) {
  const auto held = m_thread.lock();
  const ServerThread::Receive toRelay = std::bind_front(&LocalServers::sendToRelay, this);
  // The last-mile socket feeds the relay too but isn't put into m_doors, so doorOf finds no match
  // for it and answers 0.
  const std::string ip = ports.lastmile ? m_thread.openAtOwnAddress({ports.lastmile}, toRelay) : kLoopback;
  std::vector<SocketAddress> listed;
  for (int door = 0; door < ports.doors; ++door) {
    // With relay 7000 and three doors, the first door gets 7000 and the others 0, which means a
    // free port. The directory must therefore list the address of the opened socket, not the one
    // asked for.
    m_doors.push_back(m_thread.open(SocketAddress::fromText(ip, door ? 0 : ports.relay), toRelay));
    listed.push_back(m_doors.back().address);
  }

  m_directory.emplace(listed, [this](const Endpoint& to, std::span<const uint8_t> datagram) {
    m_thread.carry(m_lines[{Way::kFromDirectory, 0}], to, datagram);
  });
  // Comes after the emplace, because the socket's handler uses m_directory.
  m_directoryPort = openDirectory(SocketAddress::fromText(kLoopback, ports.directory)).address.port();
}

void LocalServers::openDirectoryAt(const SocketAddress& address) {
  const auto held = m_thread.lock();
  openDirectory(address);
}

void LocalServers::setConditions(NetworkConditions conditions, Way way, int door) {
  const auto held = m_thread.lock();
  m_lines[{way, door}].conditions = conditions;
}

void LocalServers::setLine(uint32_t uid, Way way, NetworkConditions conditions) {
  const auto held = m_thread.lock();
  ServerThread::Line& line = m_userLines[{way, uid}];
  line.conditions = conditions;
  line.isShared = true;
}

void LocalServers::silenceRelay(bool silent) {
  const auto held = m_thread.lock();
  m_relaySilent = silent;
}

void LocalServers::refuseChannels(uint32_t code) {
  const auto held = m_thread.lock();
  m_directory->refuseWith(code);
}

void LocalServers::answerLoginsWith(VosLoginResponse::Result result) {
  const auto held = m_thread.lock();
  m_relay.answerLoginsWith(result);
}

void LocalServers::restartRelay() {
  const auto held = m_thread.lock();
  m_relay.forgetMembers();
}

void LocalServers::watchRelay(Watcher watcher) {
  const auto held = m_thread.lock();
  m_watcher = std::move(watcher);
}

size_t LocalServers::memberCount() const {
  const auto held = m_thread.lock();
  return m_relay.memberCount();
}

int LocalServers::received(uint16_t service, uint16_t uri) const {
  const auto held = m_thread.lock();
  const auto count = m_received.find({service, uri});
  return count == m_received.end() ? 0 : count->second;
}

Endpoint LocalServers::openDirectory(const SocketAddress& address) {
  return m_thread.open(address, [this](std::span<const uint8_t> datagram, const Endpoint& from) {
    count(datagram);
    m_directory->receive(datagram, from);
  });
}

int LocalServers::doorOf(const Endpoint& client) const {
  const auto door = std::ranges::find(m_doors, client.socket, &Endpoint::socket);
  return door == m_doors.end() ? 0 : static_cast<int>(door - m_doors.begin());
}

ServerThread::Line& LocalServers::lineOf(Way way, const Endpoint& client) {
  // Own lines are kept per way: a user with one to the relay still shares the door's line on the
  // way back. Before a login the port is unknown, and the door's line holds.
  const auto user = m_users.find(client.address.port());
  const auto own = user == m_users.end() ? m_userLines.end() : m_userLines.find({way, user->second});
  return own == m_userLines.end() ? m_lines[{way, doorOf(client)}] : own->second;
}

void LocalServers::noteLogin(std::span<const uint8_t> datagram, const Endpoint& from) {
  Unpacker unpacker(datagram);
  uint16_t service = 0, uri = 0;
  if (!unpacker.checkHeader(service, uri) || service != kMediaService) return;
  if (uri != VosLoginRequest::kMessageUri) return;
  if (const auto login = readMessage<VosLoginRequest>(unpacker)) m_users[from.address.port()] = login->uid;
}

void LocalServers::count(std::span<const uint8_t> datagram) {
  // Skips the two bytes before the service; the minimum keeps the offset inside a datagram shorter
  // than that.
  Unpacker header(datagram, std::min(datagram.size(), sizeof(uint16_t)));
  const auto service = header.read<uint16_t>();
  ++m_received[{service, header.read<uint16_t>()}];
}

void LocalServers::sendToRelay(std::span<const uint8_t> datagram, const Endpoint& from) {
  // Counted and shown before silence or loss can strike, so tests can tell that a datagram came
  // even when the relay never gets it.
  count(datagram);
  if (m_watcher) m_watcher(datagram, doorOf(from));
  if (m_relaySilent) return;
  // Must precede lineOf, so that the login itself already takes its user's own line.
  noteLogin(datagram, from);
  m_thread.carry(lineOf(Way::kToRelay, from), from, datagram,
                 [this](const Endpoint& client, std::span<const uint8_t> arrived) {
                   // Asked again on arrival, as the relay may have been silenced while the
                   // datagram was under way.
                   if (!m_relaySilent) m_relay.receive(arrived, client);
                 });
}

void LocalServers::sendFromRelay(const Endpoint& to, std::span<const uint8_t> datagram) {
  m_thread.carry(lineOf(Way::kFromRelay, to), to, datagram,
                 [this](const Endpoint& client, std::span<const uint8_t> arrived) {
                   if (!m_relaySilent) ServerThread::send(client, arrived);
                 });
}

}  // namespace vocta::rtc::testing
