// One client, with an ICE server, a peer and a stranger that the tests play by hand.

#include "p2p/direct/p2p_transport.h"

#include <event2/event.h>
#include <gmock/gmock.h>

#include "common/errors.h"
#include "common/formats/test_hex.h"
#include "common/test_log.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "network/test_loop.h"
#include "protocol/call_events.h"
#include "testing/local_servers/local_ice_server.h"

namespace vocta::rtc {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::NiceMock;
using ::testing::Not;
using ::testing::SizeIs;

constexpr uint32_t kUser = 7, kPeer = 8;

TEST(IceMessagesTest, HaveTheseBytes) {
  IcePing ping;
  ping.client = {"a-b", "peer-1", 7};
  ping.sequence = 1;
  EXPECT_EQ(toHex(ping.packed()), "1900c8000c000300612d620600706565722d31070000000100");
  IceStartStun order;
  order.client = ping.client;
  order.stunId = "s1";
  order.remote = {"peer-2", 8};
  order.remoteAddresses = {{"127.0.0.1", {5001}}};
  order.rtt = 20;
  order.options = {{IceStartStun::kMode, "3"}};
  EXPECT_EQ(
      toHex(order.packed()),
      "4500c80015000300612d620600706565722d31020073310600706565722d32010009003132372e302e302e31010089130700"
      "00000800000014000000010001000000010033");
  IceStunRequest request;
  request.client = ping.client;
  request.remote = order.remote;
  EXPECT_EQ(toHex(request.packed()),
            "2500c80014000300612d620600706565722d310600706565722d3207000000080000000000");
  PeerPong pong;
  pong.sender = order.remote;
  pong.target = ping.client;
  pong.timestampMs = 5;
  EXPECT_EQ(toHex(pong.packed()),
            "2b00c90011000300612d620600706565722d320600706565722d3108000000070000000500000000000000");

  const std::string repeated = fromHex("0200010000000100330100000001003500");
  EXPECT_EQ(Unpacker(repeated.data(), repeated.size()).read<IceOptions>(), (IceOptions{{1, "3"}}));
}

TEST(IceTextsTest, AddressesAndResources) {
  EXPECT_EQ(
      joinAddressList(
          {{"127.0.0.1", {}}, {"0.0.0.0", {1}}, {"0:0::1", {2, 3}}, {"a.name", {4}}, {"x:y", {5}}}, ";"),
      "127.0.0.1:0;;::1:2;;");
  EXPECT_EQ(maskResource("01234567-room-1"), "0123****-room-1");
  EXPECT_EQ(maskResource("ab-channel"), "ab-channel");
  EXPECT_EQ(maskResource("0123456789"), "0123******");
}

TEST(IceServerListTest, TheChannelChoosesServersAndPort) {
  const JsonValue setting(R"({"ice8": "127.0.0.2, 127.0.0.3,127.0.0.4,", "ice1": "127.0.0.5"})");
  const auto addresses = [&](uint32_t cid) {
    IceServerList servers;
    servers.load(setting, cid);
    std::vector<std::string> texts;
    for (const IceServer& server : servers) texts.push_back(server.address.text());
    return texts;
  };
  EXPECT_THAT(addresses(107), ElementsAre("127.0.0.2:3003", ":0", "127.0.0.4:3003"));
  EXPECT_THAT(addresses(100), ElementsAre("127.0.0.5:3000"));
}

TEST(DelayWindowTest, IsTheLeastOfTheLastFour) {
  DelayWindow window;
  for (uint16_t sample : {20, 25, 40, 35, 50}) window.addSample(sample);
  EXPECT_EQ(window.least(), 25);
}

class P2pTransportTest : public ::testing::Test {
 protected:
  // A socket that keeps what it gets.
  struct Actor {
    const testing::ServerThread* thread = nullptr;
    testing::Endpoint socket;
    std::vector<std::string> heard;

    template <class M>
    std::vector<M> all() const {
      const auto held = thread->lock();
      std::vector<M> messages;
      for (const std::string& datagram : heard) {
        const auto message = testing::readMessage<M>(
            Unpacker({reinterpret_cast<const uint8_t*>(datagram.data()), datagram.size()}, 2));
        if (message && message->uri == M::kMessageUri) messages.push_back(*message);
      }
      return messages;
    }
  };

  P2pTransportTest() {
    // The address of a server that has just ended is free.
    const std::string iceAddress = testing::LocalIceServer().address();
    open(server, iceAddress, 3000);
    open(peer, "127.0.0.1", 0);
    open(stranger, "127.0.0.1", 0);
    call.parameters().video.enabled.set(true);
    call.parameters().network.iceList2.set(JsonValue(("{\"ice1\": \"" + iceAddress + "\"}").c_str()));
    JoinChannelCommand request;
    request.channelKey = request.channelName = "room";
    request.uid = kUser;
    call.joinChannel(request);
    call.signals().vocsResult({.cid = 0xffffffff, .error = kErrorLookupChannelTimedOut});
    call.signals().vocsResult({.cid = 100, .servers = {{}}});
    wait(0);
    self = server.all<IceJoinRequest>().at(0).client;
    letIn();
  }

  CallServices services() {
    CallServices services;
    services.callManager = [this](CallContext&) {
      auto mock = std::make_unique<NiceMock<MockCallManager>>();
      manager = mock.get();
      return mock;
    };
    services.peerManager = [this](CallContext&) {
      auto mock = std::make_unique<NiceMock<MockPeerManager>>();
      ON_CALL(*mock, hasPeer).WillByDefault([this](uint32_t uid) { return uid == knownUid; });
      return mock;
    };
    return services;
  }
  void open(Actor& actor, const std::string& ip, uint16_t port) {
    const auto held = thread.lock();
    actor.thread = &thread;
    actor.socket =
        thread.open(SocketAddress::fromText(ip, port), [&](auto datagram, const testing::Endpoint& from) {
          actor.heard.emplace_back(datagram.begin(), datagram.end());
          if (client.family() == AF_UNSPEC) client = from.address;
        });
  }
  void wait(uint32_t ms) {
    advance(context->networkEngine(), ms);
    event_base_loop(context->networkEngine().eventBase(), EVLOOP_NONBLOCK);
    thread.settle();
  }
  void say(const Actor& actor, const Packet& message) {
    testing::sendMessage(testing::ServerThread::send, {actor.socket.socket, client}, message);
    wait(0);
  }
  void letIn() {
    IceJoinResponse response;
    response.client = self;
    response.peers = {{self.peerId, kUser}, {"peer-2", kPeer}};
    say(server, response);
  }
  IceStartStun order() {
    IceStartStun order;
    order.client = self;
    order.remote = {"peer-2", kPeer};
    order.remoteAddresses = {AddressEntry::fromSocketAddress(peer.socket.address)};
    return order;
  }
  template <class Probe>
  Probe probe(const std::string& peerId, int64_t ageMs = 0) {
    Probe probe;
    probe.sender = {peerId, kPeer};
    probe.target = self;
    probe.timestampMs = steadyMs() - ageMs;
    return probe;
  }
  void connect() {
    say(server, order());
    say(peer, probe<PeerPong>("peer-2", 41));
  }
  template <class M>
  M from(uint32_t uid) {
    M message;
    message.uid = uid;
    return message;
  }

  TestLog log;
  Actor server, peer, stranger;
  SocketAddress client;
  testing::ServerThread thread;
  IceIdentity self;
  uint32_t knownUid = kPeer;
  MockCallManager* manager = nullptr;
  TestContext context{services(), "0123456789"};
  CallContext call{*context, ""};
  P2pTransport path{call};
};

TEST_F(P2pTransportTest, OnlyAnIceServerGivesOrdersAndOnlyToUs) {
  IceQuitResponse quit;
  IcePeerAddressChanged change;
  quit.client = change.client = self;
  say(stranger, order());
  say(stranger, quit);
  say(stranger, change);
  EXPECT_THAT(log.take("no ice server"), SizeIs(3));
  quit.client.resource = "9876543210-room";
  say(server, quit);
  EXPECT_THAT(log.take("mismatch"),
              ElementsAre("[ch9] resource '0123******-room' mismatch '9876******-room'"));
  EXPECT_THAT(peer.all<PeerPing>(), IsEmpty());

  say(server, order());
  wait(1000);
  EXPECT_THAT(peer.all<PeerPing>(), SizeIs(2));
  quit.client = self;
  say(server, quit);
  wait(2000);
  EXPECT_THAT(peer.all<PeerPing>(), SizeIs(2));
  say(server, change);
  EXPECT_THAT(log.take("onPeerChangeAddr"), ElementsAre(HasSubstr(" 0123******-room peer-")));
}

TEST_F(P2pTransportTest, AServerThatLetsUsInAgainIsNotSilent) {
  wait(36'000);
  EXPECT_THAT(log.take("ice connection timeout"), Not(IsEmpty()));
  letIn();
  wait(5000);
  EXPECT_THAT(log.take("ice connection timeout"), IsEmpty());
}

TEST_F(P2pTransportTest, AProbeCountsOnlyFromWhomTheServerNamed) {
  say(peer, probe<PeerPing>("peer-2"));
  say(server, order());
  say(stranger, probe<PeerPing>("peer-3"));
  say(stranger, probe<PeerPong>("peer-3"));
  EXPECT_THAT(log.take("peer not found"), SizeIs(3));
  EXPECT_THAT(stranger.all<PeerPong>(), IsEmpty());

  EXPECT_CALL(*manager, onLinkJoined(9));
  say(peer, probe<PeerPing>("peer-2"));
  EXPECT_THAT(peer.all<PeerPong>(), SizeIs(1));
  say(peer, probe<PeerPong>("peer-2", -1));
  EXPECT_EQ(path.getPeerDelay(kPeer), 0);
  EXPECT_FALSE(path.isUsable());
  say(peer, probe<PeerPong>("peer-2", 41));
  EXPECT_EQ(path.peerDelay(), 21);
  EXPECT_TRUE(path.isUsable());
  knownUid = 9;
  EXPECT_FALSE(path.isUsable());
}

TEST_F(P2pTransportTest, MediaCountOnlyFromThePeerInItsOwnNameWhileItIsInTheCall) {
  connect();
  EXPECT_CALL(*manager, onVideoPacket).Times(0);
  say(stranger, from<VosVideoPacket>(kPeer));
  say(peer, from<VosVideoPacket>(9));
  knownUid = 9;
  say(peer, from<VosVideoPacket>(9));
  say(peer, from<VosVideoPacket>(kPeer));

  knownUid = kPeer;
  auto audio = from<P2pAudioPacket>(kPeer);
  audio.flags = 0xfe;
  audio.payload = "sound";
  EXPECT_CALL(*manager, onAudioPacket(AllOf(Field(&AudioLinkPacket::kind, 0), Field(&LinkPacket::linkId, 9),
                                            Field(&LinkPacket::payload, "sound"))));
  say(peer, audio);
}

// Behind one router the two have two ways to each other, and each may settle on another.
TEST_F(P2pTransportTest, MediaCountFromEachAddressOfThePeer) {
  Actor otherWay;
  open(otherWay, "127.0.0.1", 0);
  IceStartStun twoWays = order();
  twoWays.remoteAddresses.push_back(AddressEntry::fromSocketAddress(otherWay.socket.address));
  say(server, twoWays);
  say(peer, probe<PeerPong>("peer-2", 41));
  EXPECT_CALL(*manager, onVideoPacket).Times(2);
  for (const Actor* way : {&peer, &otherWay, &stranger}) say(*way, from<VosVideoPacket>(kPeer));
}

TEST_F(P2pTransportTest, TheServersAreNeededUntilThePeerIsHeardHere) {
  connect();
  ASSERT_TRUE(path.isUsable());
  EXPECT_FALSE(path.sendStreamMessage({}));
  EXPECT_FALSE(path.sendVideoPacket({}));
  say(peer, from<VosPeerMessage>(kPeer));
  EXPECT_TRUE(path.sendStreamMessage({}));
  EXPECT_TRUE(path.sendVideoPacket({}));
}

TEST_F(P2pTransportTest, VideoGoesInTheFormInWhichItCameAndTheSmallStreamNowhere) {
  VideoLinkPacket packet;
  packet.payload = "picture";
  packet.frameKind = 2;
  packet.codec = 1;
  EXPECT_FALSE(path.sendVideoPacket(packet));
  connect();
  say(peer, from<VosVideoPacketStream0>(kPeer));
  EXPECT_TRUE(path.sendVideoPacket(packet));
  EXPECT_EQ(path.transferredBytes(), 32u + 28);
  say(peer, from<VosVideoPacket>(kPeer));
  EXPECT_TRUE(path.sendVideoPacket(packet));
  packet.streamType = 1;
  EXPECT_TRUE(path.sendVideoPacket(packet));
  wait(0);
  EXPECT_THAT(peer.all<VosVideoPacketStream0>(), ElementsAre(Field(&VosVideoPacketStream0::flags, 0x18)));
  EXPECT_THAT(peer.all<VosVideoPacket>(), SizeIs(1));
  EXPECT_THAT(log.take("[p2p] switch"), ElementsAre("[p2p] switch to the direct path"));
}

TEST_F(P2pTransportTest, CarriesNoVideoWhileVideoIsOff) {
  connect();
  call.parameters().video.enabled.set(false);
  VideoLinkPacket packet;
  packet.payload = "picture";
  EXPECT_FALSE(path.sendVideoPacket(packet));
  EXPECT_CALL(*manager, onVideoPacket).Times(0);
  say(peer, from<VosVideoPacket>(kPeer));
}

}  // namespace
}  // namespace vocta::rtc
