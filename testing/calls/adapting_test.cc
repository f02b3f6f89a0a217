// How a call adapts to its network, through the public interface and in real time.

#include <gmock/gmock.h>

#include <atomic>

#include "protocol/peer_messages.h"
#include "tactics/tactics_messages.h"
#include "testing/calls/party.h"
#include "testing/instruments/voice.h"
#include "testing/local_servers/local_ice_server.h"
#include "testing/sounds/sounds.h"

namespace vocta::rtc::testing {
namespace {

constexpr int kRate = 32000;

// A member of the first channel who only ever complains.
class Complainer {
 public:
  explicit Complainer(const LocalServers& servers) {
    // Held to the end of the constructor, so opening the socket and sending the login happen under
    // the thread's lock.
    const auto held = m_thread.lock();
    m_relay.socket =
        m_thread.open(SocketAddress::fromText("127.0.0.1", 0), [](auto, const Endpoint&) {}).socket;
    m_relay.address = SocketAddress::fromText("127.0.0.1", servers.relayPort());
    send(VosLoginRequest());
  }

  // Packs three layers from the inside out: the statistic goes into a tactics command, and that
  // into the peer message for the relay.
  void complain(uint32_t lostPercent) {
    netob::TacticsAudioStat stat;
    stat.uid = kUid;
    stat.quality.PkLst = lostPercent;
    const std::string packedStat = stat.packed();
    PeerTacticsMessage command;
    command.message = packedStat;
    const std::string packedCommand = command.packed();
    VosPeerMessage message;
    message.message = packedCommand;
    send(message);
  }

 private:
  static constexpr uint32_t kUid = 2;

  // Takes its message by value, since it fills in the channel and the sender that all messages
  // from here share.
  void send(auto message) {
    message.cid = cidOf("room");
    message.uid = kUid;
    sendMessage(ServerThread::send, m_relay, message);
  }

  Endpoint m_relay;
  ServerThread m_thread;
};

class AdaptingTest : public ::testing::Test {
 protected:
  AdaptingTest() {
    voice.plugInDevices();
    voice.startToSpeak();
  }

  Voice voice{{kRate, sounds::Speech(kRate, 1.6)}, kRate};
  // It stays -1 until a voice packet has been read.
  std::atomic<int> framing = -1;  // of the last voice packet
  // Declared after framing and so destroyed before it, because the watcher given to the servers
  // writes there.
  LocalServers servers;
};

TEST_F(AdaptingTest, APeersLossBringsRepeatedFrames) {
  servers.watchRelay([this](std::span<const uint8_t> datagram, int) {
    const auto packet = readMessage<VosAudioPacket>(Unpacker(datagram, 2));
    if (packet && packet->uri == VosAudioPacket::kMessageUri) framing = packet->payload.at(2);
  });
  Party ann(servers);
  ann.join(1);
  ASSERT_TRUE(ann.events.waitFor("network 0 1 1"));
  // The framing without loss has to be seen first, or the later 0x63 would not prove a change.
  ASSERT_TRUE(eventually([&] { return framing == 0x10; })) << framing;
  // The temporary is gone at the end of this statement, so one login and one complaint must be
  // enough.
  Complainer(servers).complain(20);
  EXPECT_TRUE(eventually([&] { return framing == 0x63; })) << framing;
  EXPECT_TRUE(ann.events.waitFor("network 2 1 1"));
}

TEST_F(AdaptingTest, MessagesTakeTheDirectPath) {
  LocalIceServer ice(Nat::kRestricted);
  Party ann(servers), bob(servers);
  ann.set(ice.clientParameters());
  bob.set(ice.clientParameters());
  ann.join(1);
  bob.join(2);
  int stream = 0;
  ASSERT_EQ(ann->createDataStream(&stream, true, true), 0);
  ASSERT_TRUE(eventually([&] {
    std::this_thread::sleep_for(100ms);  // a stream takes only so many messages a second
    ann->sendStreamMessage(stream, "hello", 5);
    // Hearing the message is not enough, as it may have come through the relay. The loop goes on
    // until the ICE server has counted one too.
    return bob.events.waitFor("message hello", 300ms) && ice.received(VosStreamMessage::kMessageUri);
  }));
  ice.setConditions({.lossPercent = 20});
  // Read before the send, so that the messages of the loop above don't count as the direct one.
  const int passed = ice.received(VosStreamMessage::kMessageUri);
  ASSERT_EQ(ann->sendStreamMessage(stream, "direct", 6), 0);
  EXPECT_TRUE(bob.events.waitFor("message direct"));
  EXPECT_GT(ice.received(VosStreamMessage::kMessageUri), passed);
}

}  // namespace
}  // namespace vocta::rtc::testing
