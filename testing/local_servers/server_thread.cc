#include "testing/local_servers/server_thread.h"

#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <optional>
#include <system_error>
#include <vector>

namespace vocta::rtc::testing {
namespace {

using Clock = ServerThread::Clock;

[[noreturn]] void fail(const char* what, int error) {
  throw std::system_error(error, std::generic_category(), what);
}

// Gives another address each time, and others in each process. The lowest of each block are left to tests
// that bind by hand.
std::string nextAddress() {
  static std::atomic<unsigned> count = 0;
  const auto process = static_cast<unsigned>(getpid());
  return "127." + std::to_string(100 + process / 256 % 100) + "." + std::to_string(process % 256) + "." +
         std::to_string(10 + count++ % 240);
}

// Answers when the client's line has carried the datagram, or nothing when too many wait for it.
std::optional<Clock::time_point> lineCarries(ServerThread::Line& line, const Endpoint& client, size_t size) {
  constexpr size_t kIpAndUdpHeaders = 28;
  const Clock::time_point now = Clock::now();
  const int kbitPerSecond = line.conditions.kbitPerSecond;
  if (!kbitPerSecond) return now;
  Clock::time_point& busyUntil = line.busyUntil[line.isShared ? 0 : client.address.port()];
  const std::chrono::milliseconds queue(line.conditions.queueMs);
  if (line.conditions.hasUpload) {
    // It sends a little more all the time, until something is lost. Then it takes back a third.
    constexpr int kPace = 15;
    if (now - line.uploadBegan > kPace * queue) line.uploadBegan = now - kPace * queue * 2 / 3;
    busyUntil = std::max(busyUntil, now + (now - line.uploadBegan) / kPace);
  }
  if (busyUntil > now + queue) return std::nullopt;
  const auto bits = static_cast<int64_t>(size + kIpAndUdpHeaders) * 8;
  busyUntil = std::max(busyUntil, now) + std::chrono::microseconds(bits * 1000 / kbitPerSecond);
  return busyUntil;
}

}  // namespace

ServerThread::ServerThread() {
  if (pipe2(m_wakePipe, O_CLOEXEC | O_NONBLOCK)) fail("pipe", errno);
  m_thread = std::thread([this] { run(); });
}

ServerThread::~ServerThread() {
  {
    const auto held = lock();
    m_isStopping = true;
  }
  wake();
  m_thread.join();
  for (int fd : m_wakePipe) close(fd);
  for (const Socket& socket : m_sockets) close(socket.fd);
}

Endpoint ServerThread::open(const SocketAddress& address, Receive receive) {
  Endpoint bound{.socket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)};
  if (bound.socket < 0) fail("socket", errno);
  socklen_t length = SocketAddress::capacity();
  if (bind(bound.socket, address.data(), address.length()) ||
      getsockname(bound.socket, bound.address.data(), &length)) {
    const int error = errno;
    close(bound.socket);
    fail("cannot bind a local server", error);
  }
  m_sockets.push_back({bound.socket, std::move(receive)});
  wake();
  return bound;
}

std::string ServerThread::openAtOwnAddress(std::initializer_list<uint16_t> ports, const Receive& receive) {
  for (int triesLeft = 20;; --triesLeft) {
    const std::string address = nextAddress();
    try {
      for (uint16_t port : ports) open(SocketAddress::fromText(address, port), receive);
      return address;
    } catch (const std::system_error&) {
      if (!triesLeft) throw;
    }
  }
}

void ServerThread::send(const Endpoint& to, std::span<const uint8_t> datagram) {
  sendto(to.socket, datagram.data(), datagram.size(), 0, to.address.data(), to.address.length());
}

void ServerThread::carry(Line& line, const Endpoint& client, std::span<const uint8_t> datagram,
                         SendDatagram deliver) {
  const NetworkConditions& conditions = line.conditions;
  const auto happens = [this](double percent) {
    return std::uniform_real_distribution(0.0, 100.0)(m_random) < percent;
  };
  if (happens(conditions.lossPercent)) return;
  for (int copies = happens(conditions.duplicatePercent) ? 2 : 1; copies > 0; --copies) {
    const auto carried = lineCarries(line, client, datagram.size());
    if (!carried) return;
    const int delayMs = conditions.delayMs + std::uniform_int_distribution(0, conditions.jitterMs)(m_random);
    m_delayed.emplace(
        *carried + std::chrono::milliseconds(delayMs),
        [deliver, client, bytes = std::vector(datagram.begin(), datagram.end())] { deliver(client, bytes); });
  }
  if (std::this_thread::get_id() != m_thread.get_id()) wake();
}

void ServerThread::wake() const { [[maybe_unused]] const ssize_t written = write(m_wakePipe[1], "", 1); }

void ServerThread::run() {
  // A network doesn't wait for its clients' media threads. Where they have the privilege, so has this.
  const sched_param scheduling{sched_get_priority_max(SCHED_RR) - 1};
  pthread_setschedparam(pthread_self(), SCHED_RR, &scheduling);
  auto held = lock();
  while (!m_isStopping) {
    std::vector<pollfd> polled = {{m_wakePipe[0], POLLIN, 0}};
    for (const Socket& socket : m_sockets) polled.push_back({socket.fd, POLLIN, 0});
    const int timeoutMs = msToNextDue();
    held.unlock();
    poll(polled.data(), polled.size(), timeoutMs);
    char wakeUps[64];
    if (polled.front().revents && read(m_wakePipe[0], wakeUps, sizeof wakeUps) < 0) fail("read", errno);
    held.lock();
    serve();
  }
}

void ServerThread::settle() {
  const auto held = lock();
  while (serve()) {
  }
}

// One datagram of each socket, so that none starves the others. Answers whether there was any.
bool ServerThread::serve() {
  bool hasReceived = false;
  for (const Socket& socket : m_sockets) hasReceived |= receive(socket);
  deliverDue();
  return hasReceived;
}

bool ServerThread::receive(const Socket& socket) {
  Endpoint from{.socket = socket.fd};
  socklen_t length = SocketAddress::capacity();
  const ssize_t size =
      recvfrom(socket.fd, m_buffer.data(), m_buffer.size(), MSG_DONTWAIT, from.address.data(), &length);
  if (size >= 0) socket.receive({m_buffer.data(), static_cast<size_t>(size)}, from);
  return size >= 0;
}

// What a delivery sends in turn may be due at once.
void ServerThread::deliverDue() {
  while (!m_delayed.empty() && m_delayed.begin()->first <= Clock::now())
    m_delayed.extract(m_delayed.begin()).mapped()();
}

int ServerThread::msToNextDue() const {
  if (m_delayed.empty()) return -1;
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(m_delayed.begin()->first - Clock::now());
  return std::max(0, static_cast<int>(left.count()));
}

}  // namespace vocta::rtc::testing
