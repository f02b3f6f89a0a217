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
    : m_relay([this](const Endpoint& to, std::span<const uint8_t> bytes) {
        sendOverNetwork(Way::kFromRelay, to, bytes);
      }) {
  SocketAddress directory, relay, lastmile;
  m_sockets.push_back({Socket::kDirectory, openSocket(ports.directory, &directory)});
  m_sockets.push_back({Socket::kRelay, openSocket(ports.relay, &relay)});
  if (ports.lastmile) m_sockets.push_back({Socket::kRelay, openSocket(ports.lastmile, &lastmile)});
  m_directoryPort = directory.port();
  m_relayPort = relay.port();
  m_directory =
      std::make_unique<DirectoryServer>(relay, [this](const Endpoint& to, std::span<const uint8_t> bytes) {
        sendOverNetwork(Way::kFromDirectory, to, bytes);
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

void LocalServers::setConditions(NetworkConditions conditions, Way way) {
  std::scoped_lock lock(m_mutex);
  m_conditions[way] = conditions;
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
    deliverDue();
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
    m_directory->receive(datagram, from);
  } else if (!m_relaySilent) {
    sendOverNetwork(Way::kToRelay, from, datagram);
  }
}

void LocalServers::sendOverNetwork(Way way, const Endpoint& client, std::span<const uint8_t> datagram) {
  const NetworkConditions& conditions = m_conditions[way];
  const auto happens = [this](double percent) {
    return std::uniform_real_distribution(0.0, 100.0)(m_random) < percent;
  };
  if (happens(conditions.lossPercent)) return;
  for (int copies = happens(conditions.duplicatePercent) ? 2 : 1; copies > 0; --copies) {
    const auto carried = lineCarries(way, client, datagram.size());
    if (!carried) return;
    const int delayMs = conditions.delayMs + std::uniform_int_distribution(0, conditions.jitterMs)(m_random);
    m_delayed.push(
        {*carried + std::chrono::milliseconds(delayMs), way, client, {datagram.begin(), datagram.end()}});
  }
}

std::optional<LocalServers::Clock::time_point> LocalServers::lineCarries(Way way, const Endpoint& client,
                                                                         size_t size) {
  constexpr auto kLongestQueue = std::chrono::milliseconds(500);
  constexpr size_t kIpAndUdpHeaders = 28;
  const Clock::time_point now = Clock::now();
  const int kbitPerSecond = m_conditions[way].kbitPerSecond;
  if (!kbitPerSecond) return now;
  Clock::time_point& busyUntil = m_lineBusyUntil[{way, client.address.port()}];
  if (busyUntil > now + kLongestQueue) return std::nullopt;
  const auto bits = static_cast<int64_t>(size + kIpAndUdpHeaders) * 8;
  busyUntil = std::max(busyUntil, now) + std::chrono::microseconds(bits * 1000 / kbitPerSecond);
  return busyUntil;
}

void LocalServers::deliverDue() {
  const Clock::time_point now = Clock::now();
  while (!m_delayed.empty() && m_delayed.top().due <= now) {
    const Delayed next = m_delayed.top();
    m_delayed.pop();
    deliver(next);
  }
}

void LocalServers::deliver(const Delayed& delayed) {
  const auto& [due, way, client, datagram] = delayed;
  if (way != Way::kFromDirectory && m_relaySilent) return;
  if (way == Way::kToRelay) return m_relay.receive(datagram, client);
  sendto(client.socket, datagram.data(), datagram.size(), 0, client.address.data(), client.address.length());
}

int LocalServers::msToNextDue() const {
  std::scoped_lock lock(m_mutex);
  if (m_delayed.empty()) return -1;
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(m_delayed.top().due - Clock::now());
  return std::max(0, static_cast<int>(left.count()));
}

}  // namespace vocta::rtc::testing
