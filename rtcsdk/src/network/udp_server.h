#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "common/formats/packet.h"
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

  // Binds to every local address, at `port` or one of the `tries` - 1 ports behind it; 0 lets the system
  // choose. Returns false, with errno set, when that failed.
  bool open(PacketCallback onPacket, int family = AF_INET, uint16_t port = 0, int tries = 1);
  void close();
  bool isOpen() const { return m_socket != nullptr; }

  // Returns a SendResult. `length` receives the packed size.
  int send_message(const SocketAddress& to, const Packet& packet, size_t* length = nullptr);
  int send_buffer(const SocketAddress& to, std::span<const uint8_t> data);

  // Sets the size for both directions. Returns 0, or the negated errno of the first that was refused.
  int set_socket_buffer_size(int bytes);

  // Returns 0 while closed.
  uint16_t localPort() const { return m_socket ? m_socket->localAddress().port() : 0; }

 private:
  void receive();
  bool receiveOne();
  void onReceiveError(int error);
  void onDatagram(const SocketAddress& sender, std::span<const uint8_t> datagram);

  NetworkEngine& m_engine;
  std::unique_ptr<UdpSocket> m_socket;
  std::array<uint8_t, 65536> m_buffer{};
  bool m_isCatchingUp = false;  // after a standstill: throws away what waited
  // Both are shared with a running call, which may close or delete the server.
  std::shared_ptr<const PacketCallback> m_onPacket;
  std::shared_ptr<const ErrorCallback> m_onError;
};

}  // namespace vocta::rtc
