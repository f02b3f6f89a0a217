#include "network/udp_server.h"

#include <sys/time.h>
#include <sys/uio.h>

#include <cerrno>
#include <cstring>

#include "common/clock.h"
#include "common/log.h"
#include "common/system_info.h"

namespace vocta::rtc {
namespace {

SendResult classifySendError(int error) {
  switch (error) {
    case EADDRNOTAVAIL:
    case ENETUNREACH:
    case EHOSTUNREACH:
      return kSendUnreachable;
    case ENOBUFS:
      return kSendNoBuffers;
    default:
      return kSendFailed;
  }
}

// While the process or the machine stood still, datagrams went on to arrive. Whoever plays them afterwards
// stays behind by as much, so all that waits is thrown away.
bool isTooOld(const msghdr& message) {
  constexpr int64_t kStandstillMs = 1500;
  const cmsghdr* stamp = CMSG_FIRSTHDR(&message);
  if (!stamp || stamp->cmsg_level != SOL_SOCKET || stamp->cmsg_type != SCM_TIMESTAMP) return false;
  timeval arrival;
  std::memcpy(&arrival, CMSG_DATA(stamp), sizeof arrival);
  const int64_t waitedMs =
      static_cast<int64_t>(wallClockMs()) - (int64_t{arrival.tv_sec} * 1000 + arrival.tv_usec / 1000);
  return waitedMs > kStandstillMs;
}

}  // namespace

udp_server::udp_server(NetworkEngine& engine, ErrorCallback onError)
    : m_engine(engine), m_onError(std::make_shared<const ErrorCallback>(std::move(onError))) {}

bool udp_server::open(PacketCallback onPacket, int family, uint16_t port, int tries) {
  m_socket = m_engine.createUdpSocket([this](int) { receive(); }, family, port, tries);
  if (!m_socket->isOpen()) {
    const int error = errno;
    close();
    errno = error;
    return false;
  }
  const int on = 1;
  setsockopt(m_socket->descriptor(), SOL_SOCKET, SO_TIMESTAMP, &on, sizeof on);
  m_onPacket = std::make_shared<const PacketCallback>(std::move(onPacket));
  return true;
}

void udp_server::close() { m_socket.reset(); }

int udp_server::send_message(const SocketAddress& to, const Packet& packet, size_t* length) {
  Packer packer;
  const std::span<const uint8_t> message = packet.pack(packer);
  if (length) *length = message.size();
  return message.empty() ? kSendFailed : send_buffer(to, message);
}

int udp_server::send_buffer(const SocketAddress& to, std::span<const uint8_t> data) {
  const int descriptor = m_socket ? m_socket->descriptor() : -1;
  if (m_engine.sendDatagram(descriptor, to, data) < 0) return classifySendError(errno);
  m_engine.traffic().countSent(data.size() + TrafficCounters::kUdpHeaders);
  return kSendOk;
}

int udp_server::set_socket_buffer_size(int bytes) {
  constexpr struct {
    int option;
    const char* name;
  } kBuffers[] = {{SO_RCVBUF, "rx"}, {SO_SNDBUF, "tx"}};

  for (const auto& buffer : kBuffers) {
    const int descriptor = m_socket ? m_socket->descriptor() : -1;
    if (setsockopt(descriptor, SOL_SOCKET, buffer.option, &bytes, sizeof bytes) == 0) continue;
    const int error = errno;
    log(kLogError, "set_socket_buffer_size error: setsockopt %s buffer to %d, err=%d '%s'", buffer.name,
        bytes, error, getErrorString(error).c_str());
    return -error;
  }
  return 0;
}

// A datagram's callback may close, open or delete the server: its callback is another then, or gone.
void udp_server::receive() {
  constexpr int kMaxDatagrams = 32;  // then others have their turn
  const std::weak_ptr<const PacketCallback> opened = m_onPacket;
  for (int handled = 0; handled < kMaxDatagrams && receiveOne();) {
    if (opened.expired() || !m_socket) return;
    if (!m_isCatchingUp) ++handled;
  }
}

// Returns false when nothing waits, or nothing can be received any more.
bool udp_server::receiveOne() {
  SocketAddress sender;
  iovec buffer = {.iov_base = m_buffer.data(), .iov_len = m_buffer.size()};
  alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(timeval))> arrival;
  msghdr message{};
  message.msg_name = sender.data();
  message.msg_namelen = SocketAddress::capacity();
  message.msg_iov = &buffer;
  message.msg_iovlen = 1;
  message.msg_control = arrival.data();
  message.msg_controllen = arrival.size();
  const ssize_t size = recvmsg(m_socket->descriptor(), &message, 0);
  if (size >= 0) {
    m_isCatchingUp = m_isCatchingUp || isTooOld(message);
    onDatagram(sender, std::span(m_buffer.data(), static_cast<size_t>(size)));
    return true;
  }
  m_isCatchingUp = false;
  if (errno != EAGAIN && errno != EINTR) onReceiveError(errno);
  return false;
}

void udp_server::onReceiveError(int error) {
  log(kLogWarning, "failed to receive data on udp %p, err=%d '%s'. socket closed", static_cast<void*>(this),
      error, getErrorString(error).c_str());
  if (const auto onError = m_onError; *onError) {
    (*onError)(*this, error);
  } else {
    close();
  }
}

void udp_server::onDatagram(const SocketAddress& sender, std::span<const uint8_t> datagram) {
  const auto size = static_cast<unsigned>(datagram.size());
  m_engine.traffic().countReceived(size + TrafficCounters::kUdpHeaders);
  if (m_isCatchingUp) return;
  if (size < kFrameHeaderSize) {
    log(kLogWarning, "udp server received %u bytes, too short", size);
    return;
  }
  if (size > kMaxDatagramSize) {
    log(kLogWarning, "udp_server receive %u packet > MTU, dismiss", size);
    return;
  }
  Unpacker header(datagram);
  const auto length = header.read<uint16_t>();
  if (length > size) {
    log(kLogWarning, "on_datagram damaged packet from %s, packet length %u exceeded data length %u!",
        sender.text().c_str(), length, size);
    return;
  }
  Unpacker message(datagram, header.position());
  const auto service = header.read<uint16_t>();
  const auto uri = header.read<uint16_t>();
  const auto onPacket = m_onPacket;
  (*onPacket)(*this, sender, message, service, uri);
}

}  // namespace vocta::rtc
