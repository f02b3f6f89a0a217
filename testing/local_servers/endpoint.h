#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>

#include "common/formats/packet.h"
#include "common/socket_address.h"

namespace vocta::rtc::testing {

// Whom a server talks to, and from which of its own sockets: clients drop what comes from another port.
struct Endpoint {
  int socket = -1;
  SocketAddress address = {};

  bool operator==(const Endpoint&) const = default;
};

using SendDatagram = std::function<void(const Endpoint& to, std::span<const uint8_t> datagram)>;

// The unpacker stands behind the length.
template <class M>
std::optional<M> readMessage(Unpacker unpacker) {
  M message;
  message.unmarshal(unpacker);
  return unpacker.ok() ? std::optional(std::move(message)) : std::nullopt;
}

inline void sendMessage(const SendDatagram& send, const Endpoint& to, const Packet& message) {
  Packer packer;
  send(to, message.pack(packer));
}

}  // namespace vocta::rtc::testing
