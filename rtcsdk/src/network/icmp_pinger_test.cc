/*
 * Drives the pinger through a fake socket whose descriptor is one end of a socket pair. Requests
 * are recorded instead of sent, and a test writes its answer into the other end, so the pinger's
 * own read event picks it up from the engine's loop. The last test uses a real ICMP socket on the
 * loopback address.
 */
#include "network/icmp_pinger.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::Pair;

constexpr size_t kIpHeaderSize = 20;

// Keeps each request, and gives the pinger whatever the test answers.
class FakeIcmpSocket : public host::IcmpSocket {
 public:
  FakeIcmpSocket(std::vector<std::vector<uint8_t>>& requests, int descriptor)
      : m_requests(requests), m_descriptor(descriptor) {}
  ~FakeIcmpSocket() override { close(m_descriptor); }

  int descriptor() const override { return m_descriptor; }
  ssize_t send(std::span<const uint8_t> echo, const sockaddr_in& to) override {
    if (to.sin_family != AF_INET) return -1;
    m_requests.emplace_back(echo.begin(), echo.end());
    return static_cast<ssize_t>(echo.size());
  }
  ssize_t receive(std::span<uint8_t> datagram, sockaddr_in& from) override {
    // Every datagram seems to come from this address, so only a target of this name can be
    // matched.
    from = SocketAddress::fromText("192.0.2.1", 0).v4();
    return recv(m_descriptor, datagram.data(), datagram.size(), 0);
  }

 private:
  std::vector<std::vector<uint8_t>>& m_requests;
  const int m_descriptor;
};

class IcmpPingerTest : public ::testing::Test {
 protected:
  void SetUp() override {
    int pair[2];
    // Datagram sockets keep message boundaries, so each send in deliver() arrives as one datagram.
    // The fake socket takes over and closes pair[1]; the fixture keeps pair[0].
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, pair), 0);
    m_host = pair[0];
    ASSERT_EQ(m_pinger.open(std::make_unique<FakeIcmpSocket>(m_requests, pair[1])), 0);
  }
  void TearDown() override { close(m_host); }

  // Puts a 20-byte IP header before the request, of which only the length is filled in (0x45: five
  // words of four bytes), and turns the ICMP type into 0, an echo reply. Identifier and send time
  // stay those of the request.
  std::vector<uint8_t> replyTo(const std::vector<uint8_t>& request) const {
    std::vector<uint8_t> reply(kIpHeaderSize);
    reply[0] = 0x45;
    reply.insert(reply.end(), request.begin(), request.end());
    reply[kIpHeaderSize] = 0;
    return reply;
  }
  void deliver(const std::vector<uint8_t>& datagram) {
    const uint64_t before = m_pinger.counters().received;
    ASSERT_EQ(send(m_host, datagram.data(), datagram.size(), 0), static_cast<ssize_t>(datagram.size()));
    // The counter also rises for datagrams that are then rejected, so the wait ends for those too.
    ASSERT_TRUE(runUntil(m_engine, [&] { return m_pinger.counters().received > before; }));
  }

  // Declared before the pinger and so destroyed after it, as the pinger's timers and read event
  // must go before the engine.
  NetworkEngine m_engine;
  std::vector<std::pair<IcmpPinger::Status, int32_t>> m_results;
  IcmpPinger m_pinger{m_engine,
                      [this](const IcmpPinger::Target&, IcmpPinger::Status status, int32_t value) {
                        m_results.emplace_back(status, value);
                      },
                      2000};
  std::vector<std::vector<uint8_t>> m_requests;
  int m_host = -1;
};

TEST_F(IcmpPingerTest, PingsAgainAnIntervalAfterTheReply) {
  ASSERT_EQ(m_pinger.addTarget("192.0.2.1"), 0);
  EXPECT_EQ(m_pinger.addTarget("192.0.2.1"), 0);
  ASSERT_EQ(m_requests.size(), 1u);
  ASSERT_EQ(m_requests[0].size(), 24u);

  advance(m_engine, 300);
  deliver(replyTo(m_requests[0]));
  ASSERT_EQ(m_results.size(), 1u);
  EXPECT_EQ(m_results[0].first, IcmpPinger::kReply);
  EXPECT_NEAR(m_results[0].second, 300, 50);

  // The interval of 2000 ms runs from the reply: nothing is sent after 1900 ms, and the second
  // request is out after 2100 ms.
  advance(m_engine, 1900);
  EXPECT_EQ(m_requests.size(), 1u);
  advance(m_engine, 200);
  EXPECT_EQ(m_requests.size(), 2u);
}

TEST_F(IcmpPingerTest, LosesWhatIsNotAnsweredInTime) {
  m_pinger.addTarget("192.0.2.1");
  // Requests go out at 0, 7000 and 14000 ms, each 2000 ms after a loss at 5000 and 12000 ms. The
  // third would be lost only at 19000 ms.
  advance(m_engine, 14'500);
  EXPECT_THAT(m_results, ElementsAre(Pair(IcmpPinger::kLoss, 5000), Pair(IcmpPinger::kLoss, 5000)));
  EXPECT_EQ(m_requests.size(), 3u);
}

TEST_F(IcmpPingerTest, IgnoresForeignDatagrams) {
  m_pinger.addTarget("192.0.2.1");
  const std::vector<uint8_t> reply = replyTo(m_requests[0]);

  std::vector<uint8_t> otherIdentifier = reply;
  // The identifier lies behind type, code and checksum, which take four bytes.
  otherIdentifier[kIpHeaderSize + 4] ^= 1;
  deliver(otherIdentifier);
  std::vector<uint8_t> longer = reply;
  longer.push_back(0);
  deliver(longer);
  // The first has a valid header length of 20 but only 3 bytes; the second claims 15 * 4 = 60
  // bytes of header.
  deliver({0x45, 0, 0});
  deliver({0x4F, 0, 0});
  EXPECT_EQ(m_pinger.counters().foreign, 2u);
  EXPECT_EQ(m_pinger.counters().tooShort, 2u);

  m_pinger.removeTarget("192.0.2.1");
  // Size and identifier still fit, so only the search for the sender fails.
  deliver(reply);
  EXPECT_EQ(m_pinger.counters().unknownSender, 1u);
  EXPECT_TRUE(m_results.empty());
}

TEST_F(IcmpPingerTest, ChecksItsTargets) {
  EXPECT_EQ(m_pinger.addTarget("0.0.0.0"), IcmpPinger::kInvalidAddress);
  EXPECT_EQ(m_pinger.addTarget("gateway.test"), IcmpPinger::kInvalidAddress);
  EXPECT_EQ(m_pinger.removeTarget("192.0.2.1"), IcmpPinger::kUnknownTarget);
  // The socket has no way to IPv6 addresses.
  EXPECT_EQ(m_pinger.addTarget("2001:db8::1"), IcmpPinger::kOk);
  EXPECT_EQ(m_pinger.counters().sendFailures, 1u);

  // The empty callback is never called, because without a socket no target gets in.
  IcmpPinger closed(m_engine, {}, 2000);
  EXPECT_EQ(closed.open(nullptr), IcmpPinger::kOpenFailed);
  EXPECT_EQ(closed.addTarget("192.0.2.1"), IcmpPinger::kNoSocket);
}

TEST(IcmpSocketTest, PingsThisHost) {
  auto socket = host::IcmpSocket::open();
  if (!socket) GTEST_SKIP() << "no right to an ICMP socket";
  NetworkEngine engine;
  int replies = 0;
  IcmpPinger pinger(
      engine, [&](const IcmpPinger::Target&, IcmpPinger::Status status, int32_t) { replies += status == 0; },
      10);
  ASSERT_EQ(pinger.open(std::move(socket)), 0);
  ASSERT_EQ(pinger.addTarget("127.0.0.1"), 0);
  EXPECT_TRUE(runUntil(engine, [&] { return replies == 3; }));
  // Raw sockets also see what other programs on this machine are answered.
  EXPECT_EQ(pinger.counters().received - pinger.counters().foreign, 3u);
}

}  // namespace
}  // namespace vocta::rtc
