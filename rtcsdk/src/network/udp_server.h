#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "common/packet.h"
#include "common/socket_address.h"
#include "network/network_engine.h"

namespace vocta::rtc {

// A UDP socket that carries signalling messages: what arrives is handed on only when its framing is sound.
class udp_server {
 public:
  // The unpacker reads the server's own buffer and stands before the service, ready for `unmarshal`; it is
  // valid during the call. The callback may close and delete the server.
  using PacketCallback = std::function<void(udp_server& server, const SocketAddress& sender,
                                            Unpacker& unpacker, uint16_t service, uint16_t uri)>;
  using ErrorCallback = std::function<void(udp_server& server, int error)>;

  static constexpr size_t kMaxDatagramSize = 1500;

  // Without an error callback a socket that can't receive is closed.
  explicit udp_server(NetworkEngine& engine, ErrorCallback onError = {});
  udp_server(const udp_server&) = delete;
  udp_server& operator=(const udp_server&) = delete;

  // False, with errno set, when no socket could be bound. The socket is always bound to every local address;
  // the ports tried are `port` and the `tries` - 1 behind it, and 0 lets the system choose.
  bool open(PacketCallback onPacket, int family = AF_INET, std::string_view localAddress = {},
            uint16_t port = 0, int tries = 1);
  void close();
  bool isOpen() const { return m_socket != nullptr; }

  // A SendResult. `length` receives the packed size.
  int send_message(const SocketAddress& to, const Packet& packet, size_t* length = nullptr);
  int send_buffer(const SocketAddress& to, std::span<const uint8_t> data);

  // Both directions; 0, or the negated errno of the first that was refused.
  int set_socket_buffer_size(int bytes);

  // Where the socket is bound; without a family when that is every address.
  const SocketAddress& localAddress() const { return m_localAddress; }
  uint16_t localPort() const { return m_localPort; }

 private:
  void receive();
  void onReceiveError(int error);
  // The message inside a datagram, or nothing when the datagram must be dropped.
  void onDatagram(const SocketAddress& sender, std::span<const uint8_t> datagram);

  NetworkEngine& m_engine;
  std::unique_ptr<UdpSocket> m_socket;
  std::array<uint8_t, 65536> m_buffer{};
  // Shared with a running call, which may close or delete the server.
  std::shared_ptr<const PacketCallback> m_onPacket;
  std::shared_ptr<const ErrorCallback> m_onError;
  SocketAddress m_localAddress;
  uint16_t m_localPort = 0;
};

}  // namespace vocta::rtc
