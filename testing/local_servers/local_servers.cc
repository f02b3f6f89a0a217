#include "local_servers/local_servers.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <system_error>

namespace vocta::rtc::testing {

struct LocalServers::Socket {
  enum Server { kDirectory, kRelay };

  Server server;
  int fd;
};

namespace {

[[noreturn]] void fail(const char* what) { throw std::system_error(errno, std::generic_category(), what); }

int openSocket(uint16_t port, SocketAddress* bound) {
  const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (fd < 0) fail("socket");
  const SocketAddress address = SocketAddress::fromText("127.0.0.1", port);
  socklen_t length = SocketAddress::capacity();
  if (bind(fd, address.data(), address.length()) || getsockname(fd, bound->data(), &length)) {
    close(fd);
    fail("cannot bind a local server");
  }
  return fd;
}

}  // namespace

LocalServers::LocalServers(Ports ports)
    : m_relay([this](const Endpoint& to, std::span<const uint8_t> bytes) { sendOverNetwork(to, bytes); }) {
  SocketAddress directory, relay, lastmile;
  m_sockets.push_back({Socket::kDirectory, openSocket(ports.directory, &directory)});
  m_sockets.push_back({Socket::kRelay, openSocket(ports.relay, &relay)});
  if (ports.lastmile) m_sockets.push_back({Socket::kRelay, openSocket(ports.lastmile, &lastmile)});
  m_directoryPort = directory.port();
  m_relayPort = relay.port();
  m_directory =
      std::make_unique<DirectoryServer>(relay, [](const Endpoint& to, std::span<const uint8_t> bytes) {
        sendto(to.socket, bytes.data(), bytes.size(), 0, to.address.data(), to.address.length());
      });
  if (pipe(m_stopPipe)) fail("pipe");
  m_thread = std::thread([this] { run(); });
}

LocalServers::~LocalServers() {
  close(m_stopPipe[1]);
  m_thread.join();
  close(m_stopPipe[0]);
  for (const Socket& socket : m_sockets) close(socket.fd);
}

void LocalServers::setConditions(NetworkConditions conditions) {
  std::scoped_lock lock(m_mutex);
  m_conditions = conditions;
}

void LocalServers::silenceDirectory(bool silent) {
  std::scoped_lock lock(m_mutex);
  m_directorySilent = silent;
}

void LocalServers::silenceRelay(bool silent) {
  std::scoped_lock lock(m_mutex);
  m_relaySilent = silent;
}

void LocalServers::refuseChannels(uint32_t code) {
  std::scoped_lock lock(m_mutex);
  m_directory->refuseWith(code);
}

void LocalServers::answerLoginsWith(VosLoginResponse::Result result) {
  std::scoped_lock lock(m_mutex);
  m_relay.answerLoginsWith(result);
}

void LocalServers::restartRelay() {
  std::scoped_lock lock(m_mutex);
  m_relay.forgetMembers();
}

size_t LocalServers::memberCount() const {
  std::scoped_lock lock(m_mutex);
  return m_relay.memberCount();
}

int LocalServers::received(uint16_t service, uint16_t uri) const {
  std::scoped_lock lock(m_mutex);
  const auto count = m_received.find({service, uri});
  return count == m_received.end() ? 0 : count->second;
}

void LocalServers::run() {
  std::vector<pollfd> polled;
  for (const Socket& socket : m_sockets) polled.push_back({socket.fd, POLLIN, 0});
  polled.push_back({m_stopPipe[0], POLLIN, 0});
  while (!polled.back().revents) {
    poll(polled.data(), polled.size(), msToNextDue());
    std::scoped_lock lock(m_mutex);
    for (size_t i = 0; i < m_sockets.size(); ++i) {
      if (polled[i].revents) receive(m_sockets[i]);
    }
    sendDue();
  }
}

void LocalServers::receive(const Socket& socket) {
  std::array<uint8_t, 65536> buffer;
  Endpoint from{.socket = socket.fd, .address = {}};
  socklen_t length = SocketAddress::capacity();
  const ssize_t size =
      recvfrom(socket.fd, buffer.data(), buffer.size(), MSG_DONTWAIT, from.address.data(), &length);
  if (size < 0) return;
  const std::span datagram(buffer.data(), static_cast<size_t>(size));

  Unpacker header(datagram, sizeof(uint16_t));
  const auto service = header.read<uint16_t>();
  ++m_received[{service, header.read<uint16_t>()}];
  if (socket.server == Socket::kDirectory) {
    if (!m_directorySilent) m_directory->receive(datagram, from);
  } else if (!m_relaySilent) {
    m_relay.receive(datagram, from);
  }
}

void LocalServers::sendOverNetwork(const Endpoint& to, std::span<const uint8_t> datagram) {
  if (std::uniform_real_distribution(0.0, 100.0)(m_random) < m_conditions.lossPercent) return;
  const int delayMs =
      m_conditions.delayMs + std::uniform_int_distribution(0, m_conditions.jitterMs)(m_random);
  m_delayed.push({Clock::now() + std::chrono::milliseconds(delayMs), to, {datagram.begin(), datagram.end()}});
}

void LocalServers::sendDue() {
  const Clock::time_point now = Clock::now();
  while (!m_delayed.empty() && m_delayed.top().due <= now) {
    const Delayed& next = m_delayed.top();
    if (!m_relaySilent) {
      sendto(next.to.socket, next.datagram.data(), next.datagram.size(), 0, next.to.address.data(),
             next.to.address.length());
    }
    m_delayed.pop();
  }
}

int LocalServers::msToNextDue() const {
  std::scoped_lock lock(m_mutex);
  if (m_delayed.empty()) return -1;
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(m_delayed.top().due - Clock::now());
  return std::max(0, static_cast<int>(left.count()));
}

}  // namespace vocta::rtc::testing
