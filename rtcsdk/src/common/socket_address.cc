#include "common/socket_address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cstring>

namespace vocta::rtc {

SocketAddress SocketAddress::fromText(std::string_view text, uint16_t port) {
  const std::string terminated(text);
  SocketAddress result;
  if (text.find(':') != std::string_view::npos) {
    result.m_address.v6.sin6_family = AF_INET6;
    inet_pton(AF_INET6, terminated.c_str(), &result.m_address.v6.sin6_addr);
  } else if (text != "0.0.0.0" && text.find_first_not_of("0123456789.") == std::string_view::npos &&
             std::count(text.begin(), text.end(), '.') == 3) {
    result.m_address.v4.sin_family = AF_INET;
    inet_pton(AF_INET, terminated.c_str(), &result.m_address.v4.sin_addr);
  }
  result.setPort(port);
  return result;
}

socklen_t SocketAddress::length() const {
  switch (family()) {
    case AF_INET:
      return sizeof(sockaddr_in);
    case AF_INET6:
      return sizeof(sockaddr_in6);
    default:
      return 0;
  }
}

uint16_t SocketAddress::port() const {
  switch (family()) {
    case AF_INET:
      return ntohs(m_address.v4.sin_port);
    case AF_INET6:
      return ntohs(m_address.v6.sin6_port);
    default:
      return 0;
  }
}

void SocketAddress::setPort(uint16_t port) {
  if (family() == AF_INET) m_address.v4.sin_port = htons(port);
  if (family() == AF_INET6) m_address.v6.sin6_port = htons(port);
}

std::string SocketAddress::addressText() const {
  char text[INET6_ADDRSTRLEN] = "";
  if (family() == AF_INET) inet_ntop(AF_INET, &m_address.v4.sin_addr, text, sizeof text);
  if (family() == AF_INET6) inet_ntop(AF_INET6, &m_address.v6.sin6_addr, text, sizeof text);
  return text;
}

std::string SocketAddress::text() const { return addressText() + ":" + std::to_string(port()); }

bool SocketAddress::operator==(const SocketAddress& other) const {
  if (family() != other.family() || port() != other.port()) return false;
  switch (family()) {
    case AF_INET:
      return m_address.v4.sin_addr.s_addr == other.m_address.v4.sin_addr.s_addr;
    case AF_INET6:
      return !std::memcmp(&m_address.v6.sin6_addr, &other.m_address.v6.sin6_addr, sizeof(in6_addr));
    default:
      return true;
  }
}

}  // namespace vocta::rtc
