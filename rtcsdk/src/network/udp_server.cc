#include "network/udp_server.h"

#include <cerrno>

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
  for (int i = 0; i < kMaxDatagrams && receiveOne(); ++i) {
    if (opened.expired() || !m_socket) return;
  }
}

// False when nothing waits, or nothing can be received any more.
bool udp_server::receiveOne() {
  SocketAddress sender;
  socklen_t length = SocketAddress::capacity();
  const ssize_t size =
      recvfrom(m_socket->descriptor(), m_buffer.data(), m_buffer.size(), 0, sender.data(), &length);
  if (size >= 0) {
    onDatagram(sender, std::span(m_buffer.data(), static_cast<size_t>(size)));
    return true;
  }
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
