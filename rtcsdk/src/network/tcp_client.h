#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "common/formats/packet.h"
#include "common/socket_address.h"
#include "network/network_engine.h"

struct evbuffer;

namespace vocta::rtc {

class tcp_client;

// The observer may close and delete the client in every call but `onKeepAlive`.
class TcpClientObserver {
 public:
  virtual ~TcpClientObserver() = default;
  // `connected` is true for a new connection, and false when a connect failed or a silent connection was
  // closed.
  virtual void onConnection(tcp_client& client, bool connected) = 0;
  // The unpacker stands before the service, ready for `unmarshal`, and is valid during the call.
  virtual void onPacket(tcp_client& client, Unpacker& unpacker, uint16_t service, uint16_t uri) = 0;
  virtual void onKeepAlive(tcp_client& client) = 0;
  // An established connection ended.
  virtual void onSocketError(tcp_client& client) = 0;
};

// One connection to one server, carrying the same framed messages as a udp_server. A connection that stays
// silent is opened anew until `close`.
class tcp_client : private TcpConnectHandler, private TcpConnectionHandler {
 public:
  tcp_client(NetworkEngine& engine, const SocketAddress& server, TcpClientObserver& observer,
             bool timeoutEnabled);
  ~tcp_client() override;
  tcp_client(const tcp_client&) = delete;
  tcp_client& operator=(const tcp_client&) = delete;

  // Returns false when the connect could not even start; the client is of no use then.
  bool connect();
  // Returns a SendResult.
  int send_message(const Packet& packet);
  // Closes the connection. The observer hears nothing of it.
  void close();

  // Returns whether the client is neither connected nor connecting.
  bool is_idle() const { return !m_connection; }
  const SocketAddress& address() const { return m_server; }
  std::string address_text() const { return m_server.text(); }

 private:
  enum class State : uint32_t { kIdle, kConnecting, kConnected };

  void onConnect(bufferevent* connection, short events) override;
  void onRead(bufferevent* connection) override;
  void onWrite(bufferevent* connection) override {}
  void onEvent(bufferevent* connection, short events) override;

  void readMessage(evbuffer* input, size_t length);
  void maintain();
  void reconnect();
  void forgetConnection();

  NetworkEngine& m_engine;
  std::array<uint8_t, 65536> m_buffer{};  // one message at a time
  std::unique_ptr<Timer> m_maintenanceTimer;
  SocketAddress m_server;
  bufferevent* m_connection = nullptr;
  State m_state = State::kIdle;
  TcpClientObserver& m_observer;
  // Both are whole seconds of the steady clock.
  uint32_t m_lastActivity = 0;
  uint32_t m_lastKeepAlive = 0;
  bool m_stopped = true;
  const bool m_timeoutEnabled;
  // Expires with the client, which tells a running callback that the observer deleted it.
  std::shared_ptr<void> m_alive = std::make_shared<char>();
};

}  // namespace vocta::rtc
