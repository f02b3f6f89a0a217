/*
 * Runs tcp_client against a real listener on loopback that shares the engine's event loop. The
 * fixture is the observer and writes its calls as short texts into m_events, which the tests
 * compare in order. Each test starts connected and with an empty list. Bytes and events move while
 * the loop is turned, so a test first acts and then waits.
 */
#include "network/tcp_client.h"

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/listener.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Accepts connections on loopback and keeps what they bring.
class TcpServer {
 public:
  explicit TcpServer(event_base* loop) {
    // Port 0 lets the system choose a free port, which getsockname reads back for the client.
    const SocketAddress any = SocketAddress::fromText("127.0.0.1", 0);
    // A C callback can't capture, so the server arrives as the `self` pointer.
    const auto onAccept = [](evconnlistener* listener, evutil_socket_t descriptor, sockaddr*, int,
                             void* self) {
      bufferevent* connection =
          bufferevent_socket_new(evconnlistener_get_base(listener), descriptor, BEV_OPT_CLOSE_ON_FREE);
      // A new bufferevent has writing enabled but not reading.
      bufferevent_enable(connection, EV_READ);
      static_cast<TcpServer*>(self)->connections.push_back(connection);
    };
    m_listener = evconnlistener_new_bind(loop, onAccept, this, LEV_OPT_CLOSE_ON_FREE, -1, any.data(),
                                         static_cast<int>(any.length()));
    socklen_t length = SocketAddress::capacity();
    getsockname(evconnlistener_get_fd(m_listener), address.data(), &length);
  }
  ~TcpServer() {
    for (bufferevent* connection : connections) bufferevent_free(connection);
    if (m_listener) evconnlistener_free(m_listener);
  }

  // Leaves null behind, so that the destructor doesn't free the listener twice.
  void stopListening() { evconnlistener_free(std::exchange(m_listener, nullptr)); }
  void send(const std::vector<uint8_t>& bytes) {
    bufferevent_write(connections.back(), bytes.data(), bytes.size());
  }
  void disconnect() {
    bufferevent_free(connections.back());
    connections.pop_back();
  }
  size_t received() const { return evbuffer_get_length(bufferevent_get_input(connections.back())); }

  SocketAddress address;
  std::deque<bufferevent*> connections;

 private:
  evconnlistener* m_listener;
};

class TcpClientTest : public ::testing::Test, public TcpClientObserver {
 protected:
  void SetUp() override {
    ASSERT_TRUE(m_client->connect());
    ASSERT_TRUE(waitFor("connected"));
    // The client can learn of the connection before the server has accepted it, and the tests use
    // connections.back().
    ASSERT_TRUE(runUntil(m_engine, [&] { return !m_server.connections.empty(); }));
    m_events.clear();
  }

  void onConnection(tcp_client&, bool connected) override {
    m_events.push_back(connected ? "connected" : "disconnected");
  }
  void onPacket(tcp_client&, Unpacker& unpacker, uint16_t service, uint16_t uri) override {
    // Written as service/uri and size, header included: "1/2 7" is a message of 7 bytes.
    m_events.push_back(std::to_string(service) + "/" + std::to_string(uri) + " " +
                       std::to_string(unpacker.size()));
    if (m_deleteOnPacket) m_client.reset();
  }
  void onKeepAlive(tcp_client&) override { m_events.push_back("keep-alive"); }
  void onSocketError(tcp_client&) override { m_events.push_back("error"); }

  bool waitFor(const std::string& event) {
    // Looks at the latest event alone.
    return runUntil(m_engine, [&] { return !m_events.empty() && m_events.back() == event; });
  }

  // Destroyed in reverse order: the client closes while the engine still exists, and the server
  // frees its events before their loop goes.
  NetworkEngine m_engine;
  TcpServer m_server{m_engine.eventBase()};
  std::unique_ptr<tcp_client> m_client =
      std::make_unique<tcp_client>(m_engine, m_server.address, *this, true);
  std::vector<std::string> m_events;
  bool m_deleteOnPacket = false;
};

TEST_F(TcpClientTest, SplitsTheStreamIntoMessages) {
  // Holds a message of 7 bytes, one of 6, and the first two bytes of a third that claims 8.
  m_server.send({7, 0, 1, 0, 2, 0, 99, 6, 0, 3, 0, 4, 0, 8, 0});
  ASSERT_TRUE(waitFor("3/4 6"));
  EXPECT_THAT(m_events, ElementsAre("1/2 7", "3/4 6"));
  // Each pass counts all that is still buffered, and the last one an incomplete message.
  EXPECT_EQ(m_engine.traffic().rxBytes, 15u + 8u + 2u + 40u);
  // Three passes over the buffer and the headers are counted separately, which makes four.
  EXPECT_EQ(m_engine.traffic().rxPackets, 4u);

  // These six bytes complete the 8 announced before, with service 5 and uri 6.
  m_server.send({5, 0, 6, 0, 1, 1});
  EXPECT_TRUE(waitFor("5/6 8"));
}

TEST_F(TcpClientTest, SendsFramedMessages) {
  EXPECT_EQ(m_client->send_message(Packet(1, 2)), kSendOk);
  // A packet without a body is just the 6 bytes of its header.
  EXPECT_EQ(m_engine.traffic().txBytes, 6u + 40u);
  EXPECT_TRUE(runUntil(m_engine, [&] { return m_server.received() == 6; }));
}

TEST_F(TcpClientTest, EndsAStreamThatCannotBeFramed) {
  // Six bytes are there, but the claimed length of 5 is less than a header.
  m_server.send({5, 0, 0, 0, 0, 0});
  EXPECT_TRUE(waitFor("error"));
  EXPECT_TRUE(m_client->is_idle());
  EXPECT_EQ(m_client->send_message(Packet(1, 2)), kSendFailed);
}

TEST_F(TcpClientTest, ReportsALostConnection) {
  m_server.disconnect();
  EXPECT_TRUE(waitFor("error"));
  EXPECT_TRUE(m_client->is_idle());
}

// Reset while there is still something to write, which raises a signal.
TEST_F(TcpClientTest, SurvivesABrokenConnection) {
  bufferevent* const connection = m_server.connections.back();
  // The message then stays unread in the kernel, and closing a socket with unread data resets the
  // connection.
  bufferevent_disable(connection, EV_READ);
  EXPECT_EQ(m_client->send_message(Packet(1, 2)), kSendOk);
  advance(m_engine, 10);
  shutdown(bufferevent_getfd(connection), SHUT_WR);
  m_server.disconnect();  // with an unread message
  // Still accepted, because the client learns of the loss when the loop next runs.
  EXPECT_EQ(m_client->send_message(Packet(1, 2)), kSendOk);
  EXPECT_TRUE(waitFor("error"));
}

TEST_F(TcpClientTest, ReportsARefusedConnection) {
  m_client->close();
  m_server.stopListening();
  // True means that the attempt has started; the refusal follows as an event.
  ASSERT_TRUE(m_client->connect());
  // Sending needs an established connection, and this one is still being opened.
  EXPECT_EQ(m_client->send_message(Packet(1, 2)), kSendFailed);
  EXPECT_TRUE(waitFor("disconnected"));
  EXPECT_TRUE(m_client->is_idle());
}

TEST_F(TcpClientTest, MaintenanceReopensASilentConnectionUntilClosed) {
  constexpr uint32_t kTickMs = 500'000;
  advance(m_engine, kTickMs, 1000);
  ASSERT_TRUE(waitFor("connected"));
  // One tick does all three: it asks for the keep-alive, then finds the silence too long, closes
  // and connects again.
  EXPECT_THAT(m_events, ElementsAre("keep-alive", "disconnected", "connected"));

  m_client->close();
  m_events.clear();
  advance(m_engine, kTickMs, 1000);
  // A closed client is idle, so not even a keep-alive is asked for.
  EXPECT_THAT(m_events, IsEmpty());
}

TEST_F(TcpClientTest, ObserverMayDeleteTheClient) {
  m_deleteOnPacket = true;
  // Both messages can arrive in one read. The first deletes the client, so the loop must stop
  // before the second.
  m_server.send({6, 0, 1, 0, 2, 0, 6, 0, 3, 0, 4, 0});
  ASSERT_TRUE(runUntil(m_engine, [&] { return !m_client; }));
  EXPECT_THAT(m_events, ElementsAre("1/2 6"));
}

}  // namespace
}  // namespace vocta::rtc
