#include "web_services/lastmile_tester.h"

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <optional>

#include "context/call_context.h"
#include "context/test_context.h"
#include "network/event_ptr.h"
#include "network/network_monitor.h"
#include "network/test_loop.h"
#include "testing/local_servers/directory_server.h"
#include "testing/local_servers/media_relay.h"

namespace vocta::rtc {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;

// Frame, sequence number, time and the length of the payload.
constexpr size_t kHeaders = kFrameHeaderSize + 6;

TEST(LastmileGradeTest, TheWorseOfLossAndJitterCounts) {
  const struct {
    int lossPercent, jitterMs, grade;
  } kCases[] = {
      {0, 0, 1},  {10, 600, 1}, {11, 0, 2},   {20, 600, 2}, {21, 0, 3},   {30, 1000, 3}, {31, 0, 4},
      {50, 0, 4}, {51, 0, 5},   {10, 700, 3}, {0, 601, 3},  {0, 1001, 4}, {50, 2000, 4}, {0, 2001, 5},
  };
  for (const auto& row : kCases) {
    EXPECT_EQ(LastmileTester::gradeOf(row.lossPercent, row.jitterMs), row.grade)
        << row.lossPercent << "%, " << row.jitterMs << " ms";
  }
}

// A socket on the engine's loop.
class Server {
 public:
  using Receive = std::function<void(std::span<const uint8_t>, const rtc::testing::Endpoint&)>;

  Server(NetworkEngine& engine, const std::string& ip, uint16_t port, Receive receive)
      : m_socket(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0)),
        m_address(SocketAddress::fromText(ip, port)),
        m_receive(std::move(receive)),
        m_event(event_new(engine.eventBase(), m_socket, EV_READ | EV_PERSIST, onReadable, this)) {
    socklen_t length = m_address.length();
    EXPECT_EQ(bind(m_socket, m_address.data(), length), 0) << m_address.text();
    getsockname(m_socket, m_address.data(), &length);
    event_add(m_event.get(), nullptr);
  }
  ~Server() { close(m_socket); }

  const SocketAddress& address() const { return m_address; }

  rtc::testing::SendDatagram sender() const {
    return [this](const rtc::testing::Endpoint& to, std::span<const uint8_t> datagram) {
      sendto(m_socket, datagram.data(), datagram.size(), 0, to.address.data(), to.address.length());
    };
  }

 private:
  static void onReadable(int socket, short, void* self) {
    uint8_t datagram[1500];
    SocketAddress from;
    socklen_t length = SocketAddress::capacity();
    const ssize_t size = recvfrom(socket, datagram, sizeof datagram, 0, from.data(), &length);
    if (size > 0) static_cast<Server*>(self)->m_receive(std::span(datagram, size), {socket, from});
  }

  const int m_socket;
  SocketAddress m_address;
  Receive m_receive;
  EventPtr m_event;
};

class LastmileTesterTest : public ::testing::Test {
 protected:
  LastmileTesterTest() {
    updateNetwork(kNetworkWifi);
    set(R"({"rtc.vocs_list": ["127.0.0.1"], "rtc.vocs_port": )" +
        std::to_string(directorySocket.address().port()) + "}");
  }

  static CallServices services() {
    CallServices services;
    services.lastmileTester = [](CallContext& call) { return std::make_unique<LastmileTester>(call); };
    return services;
  }

  // The port of relays is given, so each program takes addresses of its own.
  static std::string relayIp(int number) {
    const int pid = getpid();
    return "127." + std::to_string(pid >> 8 & 255) + "." + std::to_string(pid & 255) + "." +
           std::to_string(number);
  }

  void set(const std::string& text) { context->parameterRegistry().setParameters(text.c_str(), true, true); }

  void updateNetwork(int32_t type) {
    NetworkInfo network;
    network.type = type;
    network.localIpv4 = "127.0.0.1";
    network.gatewayIpv4 = "127.0.0.1";
    context->networkMonitor().update(network);
  }

  // What the application hears of the next `ms`.
  std::vector<std::string> eventsWithin(uint32_t ms) {
    advance(context->networkEngine(), ms);
    return context.takeEvents();
  }

  TestContext context{services()};
  CallContext call{*context, ""};

  struct Datagram {
    std::vector<uint8_t> bytes;
    rtc::testing::Endpoint from;
  };

  std::vector<size_t> pings;  // sizes
  size_t droppedOf4 = 0;
  std::vector<Datagram> dropped;
  Server relaySocket{context->networkEngine(), relayIp(1), 5888,
                     [this](std::span<const uint8_t> datagram, const rtc::testing::Endpoint& from) {
                       pings.push_back(datagram.size());
                       if (pings.size() % 4 >= droppedOf4) return relay.receive(datagram, from);
                       dropped.push_back({{datagram.begin(), datagram.end()}, from});
                     }};
  rtc::testing::MediaRelay relay{relaySocket.sender()};
  Datagram question;  // to the directory
  Server directorySocket{context->networkEngine(), "127.0.0.1", 0,
                         [this](std::span<const uint8_t> datagram, const rtc::testing::Endpoint& from) {
                           question = {{datagram.begin(), datagram.end()}, from};
                           directory.receive(datagram, from);
                         }};
  rtc::testing::DirectoryServer directory{{relaySocket.address()}, directorySocket.sender()};
};

TEST_F(LastmileTesterTest, GradesTheWayToTheServerEveryTwoSeconds) {
  set(R"({"rtc.lastmile_test": true})");
  EXPECT_THAT(eventsWithin(2000), ElementsAre("lastmile 1"));
  EXPECT_NEAR(pings.size(), 100, 5);
  EXPECT_THAT(pings, Each(kHeaders + 120));

  droppedOf4 = 1;
  eventsWithin(2000);
  EXPECT_THAT(eventsWithin(2000), ElementsAre("lastmile 3"));

  updateNetwork(kNetworkDisconnected);
  EXPECT_THAT(eventsWithin(2000), ElementsAre("lastmile 6"));

  set(R"({"rtc.lastmile_test": false})");
  EXPECT_EQ(call.previousSession().lastmileQuality.grade, 6);
  EXPECT_THAT(eventsWithin(4000), IsEmpty());
}

TEST_F(LastmileTesterTest, SendsAsMuchAsTheVideoWould) {
  const struct {
    int profile;
    size_t payload;
  } kCases[] = {{30, 1000}, {2, 125}, {40, 1200}};
  for (const auto& [profile, payload] : kCases) {
    set(R"({"rtc.video.enabled": true, "rtc.lastmile_test": true, "rtc.video.profile": [)" +
        std::to_string(profile) + ", false]}");
    pings.clear();
    eventsWithin(100);
    EXPECT_THAT(pings, AllOf(Not(IsEmpty()), Each(kHeaders + payload))) << profile;
  }
}

TEST_F(LastmileTesterTest, SaysNothingOfASilentServer) {
  droppedOf4 = 4;
  set(R"({"rtc.lastmile_test": true})");
  EXPECT_THAT(eventsWithin(6000), IsEmpty());
}

TEST_F(LastmileTesterTest, SpeaksAgainSoonAfterAnOutage) {
  set(R"({"rtc.lastmile_test": true})");
  eventsWithin(4000);
  droppedOf4 = 4;
  eventsWithin(60'000);
  droppedOf4 = 0;
  eventsWithin(2000);
  EXPECT_THAT(eventsWithin(4000), ElementsAre("lastmile 1", "lastmile 1"));
}

TEST_F(LastmileTesterTest, ComesBackWithTheNetwork) {
  updateNetwork(kNetworkDisconnected);
  set(R"({"rtc.lastmile_test": true})");
  EXPECT_THAT(eventsWithin(2000), ElementsAre("lastmile 6"));
  updateNetwork(kNetworkWifi);
  eventsWithin(4000);
  EXPECT_THAT(eventsWithin(2000), ElementsAre("lastmile 1"));
}

// Several directory servers answer, each with a relay of its choice.
TEST_F(LastmileTesterTest, MovesToAnotherServerWithoutLoss) {
  set(R"({"rtc.lastmile_test": true})");
  eventsWithin(100);
  droppedOf4 = 4;
  eventsWithin(300);

  std::optional<rtc::testing::MediaRelay> otherRelay;
  const Server otherSocket{context->networkEngine(), relayIp(2), 5888,
                           [&](std::span<const uint8_t> datagram, const rtc::testing::Endpoint& from) {
                             otherRelay->receive(datagram, from);
                           }};
  otherRelay.emplace(otherSocket.sender());
  rtc::testing::DirectoryServer({otherSocket.address()}, directorySocket.sender())
      .receive(question.bytes, question.from);
  eventsWithin(20);
  for (const Datagram& late : dropped) relay.receive(late.bytes, late.from);
  EXPECT_THAT(eventsWithin(1600), ElementsAre("lastmile 1"));
}

}  // namespace
}  // namespace vocta::rtc
