#include "network/udp_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <ctime>

#include "common/clock.h"
#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Greeting : Message<Greeting, 3, 7> {
  std::string text;
  static auto fields(auto& m) { return std::tie(m.text); }
};

class UdpServerTest : public ::testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(m_sender.open([](auto&&...) {}));
    ASSERT_TRUE(m_server.open([this](udp_server&, const SocketAddress&, Unpacker& unpacker, uint16_t,
                                     uint16_t) { m_sizes.push_back(unpacker.size()); }));
  }

  SocketAddress address(const udp_server& server) const {
    return SocketAddress::fromText("127.0.0.1", server.localPort());
  }

  bool deliver(std::span<const uint8_t> datagram) {
    const uint64_t before = m_engine.traffic().rxPackets;
    return m_sender.send_buffer(address(m_server), datagram) == kSendOk &&
           runUntil(m_engine, [&] { return m_engine.traffic().rxPackets > before; });
  }

  NetworkEngine m_engine;
  udp_server m_sender{m_engine};
  udp_server m_server{m_engine};
  std::vector<size_t> m_sizes;
};

TEST_F(UdpServerTest, HandsOnWhatIsSoundlyFramed) {
  struct {
    size_t size;
    uint16_t claimedLength;
    bool delivered;
  } const datagrams[] = {
      {1, 0, false},      {5, 5, false},       {6, 6, true},    {6, 7, false},
      {1500, 1500, true}, {1501, 1501, false}, {20, 21, false}, {20, 8, true},
  };
  for (const auto& [size, claimedLength, delivered] : datagrams) {
    std::vector<uint8_t> datagram(size);
    datagram[0] = static_cast<uint8_t>(claimedLength);
    if (size > 1) datagram[1] = static_cast<uint8_t>(claimedLength >> 8);
    m_sizes.clear();
    ASSERT_TRUE(deliver(datagram));
    EXPECT_EQ(m_engine.traffic().lastRxSize, size + 28);
    EXPECT_EQ(m_sizes, delivered ? std::vector{size} : std::vector<size_t>{}) << size << ' ' << claimedLength;
  }
}

TEST_F(UdpServerTest, ThrowsAwayWhatWaitedWhileTheProcessStoodStill) {
  const std::vector<uint8_t> datagram = {6, 0, 0, 0, 0, 0};
  setWallClock([] { return static_cast<uint64_t>(std::time(nullptr) + 3) * 1000; });
  EXPECT_TRUE(deliver(datagram));
  setWallClock(nullptr);
  EXPECT_THAT(m_sizes, IsEmpty());
  EXPECT_TRUE(deliver(datagram));
  EXPECT_THAT(m_sizes, ElementsAre(6));
}

TEST_F(UdpServerTest, CarriesMessagesToTheirHandler) {
  std::string received;
  PacketDispatcher dispatcher;
  dispatcher.registerHandler<Greeting>(
      [&](const Greeting& greeting, const SocketAddress&, uint8_t) { received = greeting.text; });
  udp_server receiver(m_engine);
  ASSERT_TRUE(
      receiver.open([&](udp_server&, const SocketAddress& sender, Unpacker& unpacker, uint16_t service,
                        uint16_t uri) { dispatcher.dispatch(sender, unpacker, service, uri, 1); }));

  Greeting greeting;
  greeting.text = "hello";
  size_t length = 0;
  EXPECT_EQ(m_sender.send_message(address(receiver), greeting, &length), kSendOk);
  EXPECT_EQ(length, 13u);
  EXPECT_EQ(m_engine.traffic().txBytes, 13u + 28u);
  EXPECT_TRUE(runUntil(m_engine, [&] { return received == "hello"; }));
}

TEST_F(UdpServerTest, TriesTheNextPorts) {
  const uint16_t taken = m_server.localPort();
  udp_server other(m_engine);
  EXPECT_FALSE(other.open([](auto&&...) {}, AF_INET, taken, 1));
  EXPECT_EQ(errno, EADDRINUSE);
  EXPECT_FALSE(other.isOpen());
  ASSERT_TRUE(other.open([](auto&&...) {}, AF_INET, taken, 100));
  EXPECT_GT(other.localPort(), taken);
}

TEST_F(UdpServerTest, TellsWhySendingFailed) {
  const uint8_t datagram[6] = {6};
  // Port 0 can't be sent to; a socket of IPv4 has no way to an IPv6 address.
  EXPECT_EQ(m_sender.send_buffer(SocketAddress::fromText("127.0.0.1", 0), datagram), kSendFailed);
  EXPECT_EQ(m_sender.send_buffer({}, datagram), kSendFailed);
  m_sender.close();
  EXPECT_EQ(m_sender.send_buffer(address(m_server), datagram), kSendFailed);
  EXPECT_EQ(m_sender.set_socket_buffer_size(65536), -EBADF);
  EXPECT_EQ(m_engine.traffic().txPackets, 0u);
}

TEST_F(UdpServerTest, CallbackMayDeleteTheServer) {
  auto server = std::make_unique<udp_server>(m_engine);
  const std::string held = "a text that the callback holds on the heap";
  std::string seen;
  ASSERT_TRUE(server->open([&server, &seen, held](auto&&...) {
    server.reset();
    seen = held;
  }));
  const uint8_t datagram[6] = {6};
  const SocketAddress to = address(*server);
  for (int i = 0; i < 2; ++i) m_sender.send_buffer(to, datagram);  // the second finds nobody
  EXPECT_TRUE(runUntil(m_engine, [&] { return !seen.empty(); }));
  EXPECT_EQ(seen, held);
}

}  // namespace
}  // namespace vocta::rtc
