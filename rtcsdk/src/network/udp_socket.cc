#include "network/udp_socket.h"

#include <unistd.h>

#include <cerrno>

#include "common/log.h"
#include "common/system_info.h"

namespace vocta::rtc {
namespace {

SocketAddress wildcard(int family, uint16_t port) {
  SocketAddress address;
  address.data()->sa_family = static_cast<sa_family_t>(family);
  address.setPort(port);
  return address;
}

}  // namespace

UdpSocket::UdpSocket(ReadableCallback onReadable, event_base* loop, int family, uint16_t port, int tries)
    : m_onReadable(std::make_shared<const ReadableCallback>(std::move(onReadable))) {
  m_descriptor = socket(family, SOCK_DGRAM, IPPROTO_UDP);
  if (m_descriptor < 0) {
    const int error = errno;
    log(kLogError, "create socket failed, err=%d '%s'", error, getErrorString(error).c_str());
    errno = error;
    return;
  }
  evutil_make_socket_nonblocking(m_descriptor);
  evutil_make_socket_closeonexec(m_descriptor);
  if (bindFirstFree(family, port, tries)) watch(loop);
}

UdpSocket::~UdpSocket() {
  m_event.reset();
  if (m_descriptor >= 0) close(m_descriptor);
}

bool UdpSocket::bindFirstFree(int family, uint16_t port, int tries) {
  int error = EINVAL;
  for (; tries > 0; --tries, ++port) {
    const SocketAddress address = wildcard(family, port);
    if (bind(m_descriptor, address.data(), address.length()) == 0) {
      socklen_t length = SocketAddress::capacity();
      getsockname(m_descriptor, m_localAddress.data(), &length);
      return true;
    }
    error = errno;
    log(kLogWarning, "try %u to bind on port %u failed, err=%d '%s'", tries, port, error,
        getErrorString(error).c_str());
  }
  close(m_descriptor);
  m_descriptor = -1;
  errno = error;
  return false;
}

void UdpSocket::watch(event_base* loop) {
  const auto onEvent = [](evutil_socket_t descriptor, short events, void* self) {
    if (events != EV_READ) {
      log(kLogWarning, "udp_event_callback, unexpected event %x", events);
      return;
    }
    const auto onReadable = static_cast<UdpSocket*>(self)->m_onReadable;
    (*onReadable)(descriptor);
  };
  m_event.reset(event_new(loop, m_descriptor, EV_READ | EV_PERSIST, onEvent, this));
  event_add(m_event.get(), nullptr);
}

SocketAddress sourceAddressTo(const SocketAddress& server, uint16_t port) {
  SocketAddress source;
  const SocketAddress any = wildcard(server.family(), port);
  const int descriptor = socket(server.family(), SOCK_DGRAM, IPPROTO_UDP);
  if (descriptor < 0) return source;
  socklen_t length = SocketAddress::capacity();
  bind(descriptor, any.data(), any.length());  // if somebody else has the port by now, any other has to do
  if (connect(descriptor, server.data(), server.length()) == 0 &&
      getsockname(descriptor, source.data(), &length) == 0 && port)
    source.setPort(port);
  close(descriptor);
  return source;
}

}  // namespace vocta::rtc
