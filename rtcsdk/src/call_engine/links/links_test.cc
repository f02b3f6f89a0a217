// The way of a call to its servers, over the loopback, on a clock that the tests move.

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <string>
#include <vector>

#include "call_engine/call_manager.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "mediacore/i_video_engine.h"
#include "network/network_monitor.h"
#include "network/test_loop.h"
#include "network/udp_server.h"

static bool g_arePortsTaken = false;
static bool g_areKnownPortsTaken = false;        // those that are asked for by their number
static const char* g_ownAddress = nullptr;       // from which datagrams seem to leave
static const char* g_oddPortsAddress = nullptr;  // from which those of odd ports do

// These two stand before the C library's.
extern "C" int getsockname(int descriptor, sockaddr* address, socklen_t* length) noexcept {
  const int result = static_cast<int>(syscall(SYS_getsockname, descriptor, address, length));
  sockaddr_in& own = *reinterpret_cast<sockaddr_in*>(address);
  const bool isOdd = ntohs(own.sin_port) & 1;
  const char* seeming = isOdd && g_oddPortsAddress ? g_oddPortsAddress : g_ownAddress;
  if (seeming) inet_pton(AF_INET, seeming, &own.sin_addr);
  return result;
}

extern "C" int bind(int descriptor, const sockaddr* address, socklen_t length) noexcept {
  const bool isKnown = reinterpret_cast<const sockaddr_in*>(address)->sin_port != 0;
  if (!g_arePortsTaken && !(isKnown && g_areKnownPortsTaken))
    return static_cast<int>(syscall(SYS_bind, descriptor, address, length));
  errno = EADDRINUSE;
  return -1;
}

namespace vocta::rtc {
namespace {

using testing::_;
using testing::Contains;
using testing::DoAll;
using testing::ElementsAre;
using testing::NiceMock;
using testing::Return;
using testing::SetArgReferee;

// Keeps what clients send, and answers what it has an answer for.
class Server {
 public:
  explicit Server(NetworkEngine& engine) : m_udp(engine) {
    m_udp.open([this](udp_server&, const SocketAddress& sender, Unpacker& message, uint16_t, uint16_t uri) {
      m_client = sender;
      m_received[uri].emplace_back(message.data().begin(), message.data().end());
      if (const auto answer = m_answers.find(uri); answer != m_answers.end()) answer->second();
    });
  }

  template <class M>
  void onMessage(std::function<void(const M&)> answer) {
    m_answers[M::kMessageUri] = [this, answer = std::move(answer)] {
      if (!isSilent) answer(last<M>());
    };
  }
  void send(const Packet& message) { m_udp.send_message(m_client, message); }
  void sendTo(const Server& clientOf, const Packet& message) {
    m_udp.send_message(clientOf.m_client, message);
  }

  template <class M>
  size_t count() const {
    const auto messages = m_received.find(M::kMessageUri);
    return messages == m_received.end() ? 0 : messages->second.size();
  }
  // Its texts and payloads are good until the next message comes.
  template <class M>
  M last() const {
    M message;
    if (!count<M>()) return message;
    Unpacker unpacker(m_received.at(M::kMessageUri).back(), 2);
    message.unmarshal(unpacker);
    EXPECT_TRUE(unpacker.ok());
    return message;
  }
  uint16_t port() const { return m_udp.localPort(); }

  bool isSilent = false;

 private:
  udp_server m_udp;
  SocketAddress m_client;
  std::map<uint16_t, std::function<void()>> m_answers;
  std::map<uint16_t, std::vector<std::vector<uint8_t>>> m_received;
};

class MediaServer : public Server {
 public:
  explicit MediaServer(NetworkEngine& engine) : Server(engine) {
    onMessage<VosLoginRequest>([this](const VosLoginRequest&) {
      VosLoginResponse response;
      response.result = loginResult;
      send(response);
    });
    onMessage<VosPing1>([this](const VosPing1& ping) {
      VosPing1Response response;
      response.clientTimeMs = ping.clientTimeMs;
      send(response);
    });
  }

  VosLoginResponse::Result loginResult = VosLoginResponse::kJoined;
};

class LinksTest : public testing::Test {
 protected:
  static constexpr uint32_t kChannel = 0x11223344;
  static constexpr uint32_t kUser = 1001;
  static constexpr uint32_t kPeer = 2002;

  LinksTest() {
    context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
    call().parameters().session.clientType.set(3);  // leaves without ceremony
    call().parameters().network.vocsList.set({"127.0.0.1"});
    call().parameters().network.vocsPort.set(directory.port());
    // Each answer brings new tickets.
    directory.onMessage<VocsCreateChannelRequest>([this](const VocsCreateChannelRequest& question) {
      VocsCreateChannelResponse answer;
      answer.cid = kChannel;
      answer.uid = question.uid;
      const std::string ticket = "ticket " + std::to_string(directory.count<VocsCreateChannelRequest>());
      for (const MediaServer* server : named)
        answer.servers.push_back({0, {127, 0, 0, 1}, server->port(), ticket});
      directory.send(answer);
    });
  }

  CallServices services() {
    CallServices services;
    services.callManager = [](CallContext& call) {
      return std::make_unique<CallManager>(call, CallCompanions());
    };
    services.peerManager = [this](CallContext&) {
      auto manager = std::make_unique<NiceMock<MockPeerManager>>();
      peers = manager.get();
      return manager;
    };
    return services;
  }

  CallContext& call() { return *context->getTaskContext(); }
  void run(uint32_t ms) { advance(context->networkEngine(), ms); }
  void join() {
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    request.uid = kUser;
    EXPECT_EQ(call().joinChannel(request), 0);
    run(50);
  }
  void changeNetwork(NetworkType type) {
    NetworkInfo network;
    network.type = type;
    context->networkMonitor().update(network);
  }

  TestContext context{services()};
  NiceMock<MockPeerManager>* peers = nullptr;
  Server directory{context->networkEngine()};
  MediaServer relay{context->networkEngine()};
  MediaServer secondRelay{context->networkEngine()};
  std::vector<const MediaServer*> named = {&relay};
};

TEST_F(LinksTest, LogsInWithTheDirectorysTicket) {
  join();
  EXPECT_TRUE(call().isJoined());
  const auto login = relay.last<VosLoginRequest>();
  EXPECT_EQ(login.cid, kChannel);
  EXPECT_EQ(login.uid, kUser);
  EXPECT_EQ(login.ticket, "ticket 1");
  EXPECT_EQ(login.properties.at(3), "0123456789abcdef");
  EXPECT_EQ(login.properties.at(11), "1");
  EXPECT_EQ(login.properties.at(12), "0");
  EXPECT_EQ(login.properties.at(14), "room");
  EXPECT_FALSE(login.properties.contains(10));
  EXPECT_EQ(relay.count<VosPing1>(), 1u);
  EXPECT_EQ(relay.count<VosPing2>(), 1u);
}

// As when a cable is plugged in beside the Wi-Fi: the server is heard all the while, but no longer hears us.
TEST_F(LinksTest, LogsInAgainOnceWhenPacketsLeaveFromAnotherAddress) {
  join();
  g_ownAddress = "10.0.0.2";
  run(3000);
  EXPECT_EQ(relay.count<VosLoginRequest>(), 2u);
  // By now another program has the port from which the way was asked for.
  g_areKnownPortsTaken = true;
  g_ownAddress = "10.0.0.3";
  run(3000);
  g_areKnownPortsTaken = false;
  g_ownAddress = nullptr;
  EXPECT_EQ(relay.count<VosLoginRequest>(), 3u);
  EXPECT_TRUE(call().isJoined());
}

// As when two networks are preferred alike: each port has its own way, and keeps it.
TEST_F(LinksTest, TwoWaysOfEqualWorthAreNoMove) {
  g_oddPortsAddress = "10.0.0.2";
  join();
  run(20'000);
  g_oddPortsAddress = nullptr;
  EXPECT_EQ(relay.count<VosLoginRequest>(), 1u);
}

TEST_F(LinksTest, ASecondAnswerOfTheDirectoryStartsNoSecondLogin) {
  join();
  VocsCreateChannelResponse answer;
  answer.cid = kChannel + 1;
  answer.servers.push_back({0, {127, 0, 0, 1}, secondRelay.port(), "ticket"});
  directory.send(answer);
  run(50);
  EXPECT_EQ(call().session().channelId, kChannel);
  EXPECT_EQ(relay.count<VosLoginRequest>(), 1u);
  EXPECT_EQ(secondRelay.count<VosLoginRequest>(), 0u);
}

TEST_F(LinksTest, SeveralDirectoryServersAreAskedAtOnceAndOthersWhenTheyAreSilent) {
  directory.isSilent = true;
  call().parameters().network.vocsList.set({"127.0.0.1", "127.0.0.2", "127.0.0.3", "127.0.0.4"});
  join();
  EXPECT_EQ(directory.count<VocsCreateChannelRequest>(), 3u);
  run(1900);
  EXPECT_EQ(directory.count<VocsCreateChannelRequest>(), 3u);
  run(1100);
  EXPECT_EQ(directory.count<VocsCreateChannelRequest>(), 6u);
  EXPECT_THAT(context.takeEvents(), Contains("warning 104 null"));
}

TEST_F(LinksTest, ASilentServerIsLostAndAnyWordOfItJoinsAgain) {
  join();
  run(2000);
  relay.send(VosNotice83());
  relay.isSilent = true;
  run(4000);
  EXPECT_TRUE(call().isJoined());
  EXPECT_GE(relay.count<VosPing1>(), 6u);
  EXPECT_EQ(relay.count<VosLoginRequest>(), 1u);
  run(650);
  EXPECT_FALSE(call().isJoined());
  EXPECT_GT(relay.count<VosLoginRequest>(), 1u);

  secondRelay.sendTo(relay, VosNotice83());
  run(20);
  EXPECT_FALSE(call().isJoined());
  relay.send(VosNotice83());
  run(20);
  EXPECT_TRUE(call().isJoined());
}

// As while a sound device hangs.
TEST_F(LinksTest, AStandstillOfTheEngineIsNoSilenceOfTheServer) {
  join();
  run(2000);
  const auto standStill = [this] { advance(context->networkEngine(), 5000, 5000); };
  standStill();
  run(5000);
  relay.isSilent = true;  // as if the way to it were long
  standStill();
  run(1500);
  relay.isSilent = false;
  run(5000);
  EXPECT_EQ(relay.count<VosLoginRequest>(), 1u);

  // A server that has forgotten us meanwhile is asked again soon.
  relay.isSilent = true;
  standStill();
  run(2500);
  EXPECT_GT(relay.count<VosLoginRequest>(), 1u);
}

TEST_F(LinksTest, PacketsFromBeforeAServerWasLostAreNoLosses) {
  join();
  relay.isSilent = true;
  run(4700);
  LinkPacketCounts counts{0, 5000, 9000};
  relay.onMessage<VosPing1>([&](const VosPing1&) {
    VosPing1Response response;
    response.audio = counts;
    relay.send(response);
  });
  LinkQuality quality;
  SlotOwner slots;
  call().signals().vosQualityUpdated.connect(&slots,
                                             [&](uint32_t, const LinkQuality& now) { quality = now; });
  relay.send(VosNotice83());
  relay.isSilent = false;
  run(20);
  ASSERT_TRUE(call().isJoined());
  EXPECT_EQ(quality.audioRxLoss, 0);
  for (int i = 0; i < 95; ++i) relay.send(VosAudioPacket());
  counts = {100, 5090, 9100};
  run(3000);
  EXPECT_EQ(quality.audioTxLoss, 10);
  EXPECT_EQ(quality.audioRxLoss, 5);
}

TEST_F(LinksTest, AServerThatNobodyReachesIsTriedAndThenTheNext) {
  relay.isSilent = true;
  named = {&relay, &secondRelay};
  join();
  run(450);
  EXPECT_EQ(relay.count<VosLoginRequest>(), 3u);  // in case one gets lost
  run(9000);
  EXPECT_EQ(relay.count<VosLoginRequest>(), 9u);
  EXPECT_TRUE(call().isJoined());
  EXPECT_EQ(secondRelay.count<VosLoginRequest>(), 1u);
}

TEST_F(LinksTest, ALinkWithoutASocketUsesUpItsTries) {
  directory.isSilent = true;
  join();
  directory.isSilent = false;
  g_arePortsTaken = true;
  run(20'000);
  g_arePortsTaken = false;
  EXPECT_EQ(relay.count<VosLoginRequest>(), 0u);
  run(10'000);
  EXPECT_TRUE(call().isJoined());
  // The server was given up in between, and named again.
  EXPECT_NE(relay.last<VosLoginRequest>().ticket, "ticket 2");
}

TEST_F(LinksTest, ACallThatAServerEndsComesBackWithANewKey) {
  struct Renewal {
    uint32_t afterMs;
    const char *key, *ticket;
  };
  join();
  for (const Renewal& renewal : {Renewal{500, "second key", "ticket 2"}, {9000, "third key", "ticket 3"}}) {
    const size_t logins = relay.count<VosLoginRequest>();
    VosLoginResponse end;
    end.result = VosLoginResponse::kAborted;
    relay.send(end);
    run(renewal.afterMs);
    EXPECT_FALSE(call().isJoined());
    EXPECT_EQ(relay.count<VosLoginRequest>(), logins);

    const std::string renew = R"({"rtc.renew_channel_key": ")" + std::string(renewal.key) + "\"}";
    context->parameterRegistry().setParameters(renew.c_str(), true, true);
    run(50);
    EXPECT_TRUE(call().isJoined());
    EXPECT_EQ(directory.last<VocsCreateChannelRequest>().key, renewal.key);
    EXPECT_EQ(relay.last<VosLoginRequest>().ticket, renewal.ticket);
  }
}

TEST_F(LinksTest, ARefusedKeyIsNotShownAgain) {
  call().parameters().network.vocsList.set({"127.0.0.1", "127.0.0.2", "127.0.0.3", "127.0.0.4"});
  directory.onMessage<VocsCreateChannelRequest>([this](const VocsCreateChannelRequest&) {
    VocsCreateChannelResponse refusal;
    refusal.code = 9;
    directory.send(refusal);
  });
  join();
  run(5000);
  EXPECT_THAT(context.takeEvents(), Contains("error 110 null"));
  EXPECT_EQ(directory.count<VocsCreateChannelRequest>(), 3u);

  context->parameterRegistry().setParameters(R"({"rtc.renew_channel_key": "new key"})", true, true);
  run(1000);
  EXPECT_EQ(directory.count<VocsCreateChannelRequest>(), 4u);
  EXPECT_EQ(directory.last<VocsCreateChannelRequest>().key, "new key");
}

TEST_F(LinksTest, OfTwoLinksEachMayEnd) {
  named = {&relay, &secondRelay};
  join();
  ICallManager& manager = *call().callManager();
  manager.setLinkCount(2);
  run(50);
  EXPECT_EQ(manager.getJoinedLinkCount(), 2u);
  EXPECT_EQ(manager.shutDownLink(0), 0);
  EXPECT_EQ(manager.shutDownLink(0), -2);
  EXPECT_EQ(manager.getJoinedLinkCount(), 1u);
  EXPECT_TRUE(call().isJoined());
  manager.setLinkCount(2);
  run(50);
  EXPECT_EQ(manager.getJoinedLinkCount(), 2u);
}

TEST_F(LinksTest, AnotherKindOfNetworkNeedsOtherServers) {
  changeNetwork(kNetwork3G);
  named = {&relay, &secondRelay};
  join();
  call().callManager()->setLinkCount(2);
  run(50);
  relay.send(VosNotice83());
  secondRelay.send(VosNotice83());
  run(10);
  changeNetwork(kNetwork4G);
  EXPECT_EQ(call().callManager()->getJoinedLinkCount(), 2u);

  changeNetwork(kNetworkWifi);
  EXPECT_FALSE(call().isJoined());
  EXPECT_EQ(relay.count<VosLogout>() + secondRelay.count<VosLogout>(), 0u);
  run(50);
  EXPECT_EQ(directory.count<VocsCreateChannelRequest>(), 2u);
  EXPECT_EQ(relay.count<VosLogout>() + secondRelay.count<VosLogout>(), 2u);
  EXPECT_EQ(call().callManager()->getJoinedLinkCount(), 2u);
}

TEST_F(LinksTest, SilenceReachesTheServerAsAMessage) {
  join();
  AudioLinkPacket sent;
  sent.payload = "hush";
  call().callManager()->sendAudioPacket(sent);
  run(10);
  EXPECT_EQ(relay.count<VosAudioPacket>(), 0u);
  const std::string_view message = relay.last<VosPeerMessage>().message;
  Unpacker unpacker(message.data(), message.size());
  uint16_t service = 0, uri = 0;
  EXPECT_TRUE(unpacker.checkHeader(service, uri));
  EXPECT_EQ(std::pair(service, uri), std::pair(kMediaService, VosAudioPacket::kMessageUri));
  VosAudioPacket silence;
  silence.unmarshal(unpacker);
  EXPECT_EQ(silence.payload, "hush");
}

TEST_F(LinksTest, ARequestDrawsNoMoreThanAnybodyAsksFor) {
  join();
  AudioLinkPacket voice;
  voice.kind = 1;
  voice.payload = "voice";
  VosAudioRexferRequest voiceRequest;
  VosStreamResendRequest messageRequest;
  messageRequest.streamId = 1;
  for (uint16_t seq = 1; seq <= 60; ++seq) {
    voice.seq = seq;
    call().callManager()->sendAudioPacket(voice);
    voiceRequest.seqs.insert(seq);
    call().callManager()->sendStreamMessage(1, seq, "text");
    messageRequest.seqs.insert(messageRequest.seqs.end(), 5, seq);
  }
  relay.send(voiceRequest);
  relay.send(messageRequest);
  run(10);
  EXPECT_EQ(relay.count<VosAudioRexferPacket>(), 48u);
  EXPECT_EQ(relay.count<VosStreamMessageResend>(), 10u);
  EXPECT_EQ(relay.last<VosStreamMessageResend>().seq, 10u);
}

TEST_F(LinksTest, VoiceIsAskedForAgainAndSentAgain) {
  join();
  AudioLinkPacket voice;
  voice.seq = 5;
  voice.senderClock = 0x1234;
  voice.kind = 1;
  voice.payloadType = 85;
  voice.timestamp = 640;
  voice.payload = "voice";
  call().callManager()->sendAudioPacket(voice);
  run(10);
  VosAudioRexferRequest request;
  request.user = kUser;
  request.seqs = {4, 5};
  relay.send(request);
  run(10);
  EXPECT_EQ(relay.count<VosAudioRexferPacket>(), 1u);
  const auto fresh = relay.last<VosAudioPacket>();
  const auto again = relay.last<VosAudioRexferPacket>();
  EXPECT_EQ(std::tuple(again.seq, again.senderClock, again.length, again.payloadType, again.timestamp,
                       again.payload),
            std::tuple(fresh.seq, fresh.senderClock, fresh.length, fresh.payloadType, fresh.timestamp,
                       fresh.payload));
  EXPECT_EQ(again.length, 12);
  EXPECT_EQ(again.payload, "voice");

  // Each user's packets are counted apart.
  EXPECT_CALL(*peers, collectLostAudioSeqs(_, 0xffff, _)).Times(2);
  EXPECT_CALL(*peers, collectLostAudioSeqs(_, 10, _))
      .WillOnce(DoAll(SetArgReferee<2>(std::set<uint16_t>{11, 12}), Return(true)));
  VosAudioPacket heard;
  for (const auto& [uid, seq] : {std::pair(kPeer, 10), std::pair(kPeer + 1, 40), std::pair(kPeer, 13)}) {
    heard.uid = uid;
    heard.seq = static_cast<uint16_t>(seq);
    relay.send(heard);
  }
  run(10);
  const auto asked = relay.last<VosAudioRexferRequest>();
  EXPECT_EQ(asked.user, kPeer);
  EXPECT_THAT(asked.seqs, ElementsAre(11, 12));
}

TEST_F(LinksTest, TheServerLearnsHowOthersAreReceived) {
  join();
  PeerNetStat stat;
  stat.loss = 7;
  call().signals().peerAudioTransportStats(kPeer, stat);
  run(10);
  const auto envelope = relay.last<VosEnvelope>();
  Unpacker unpacker(envelope.message.data(), envelope.message.size());
  uint16_t service = 0, uri = 0;
  ASSERT_TRUE(unpacker.checkHeader(service, uri));
  EXPECT_EQ(uri, VosPeerAudioNetStat::kMessageUri);
  VosPeerAudioNetStat report;
  report.unmarshal(unpacker);
  EXPECT_EQ(std::tuple(report.cid, report.uid, report.user), std::tuple(kChannel, kUser, kPeer));
  EXPECT_EQ(report.stat.loss, 7);
  ASSERT_EQ(report.links.size(), 1u);
  EXPECT_THAT(report.links[0].ip, ElementsAre(127, 0, 0, 1));
  EXPECT_THAT(report.links[0].port, ElementsAre(relay.port() >> 8, relay.port() & 255));
}

TEST_F(LinksTest, ABroadcastAnswersOnceAndAsksRarely) {
  call().parameters().session.channelProfile.set(kChannelLiveBroadcasting);
  call().parameters().session.clientRole.set({kRoleBroadcaster, ""});
  call().parameters().video.enabled.set(true);
  join();
  EXPECT_EQ(relay.last<VosLoginRequest>().properties.at(11), "5");
  VideoLinkPacket video;
  video.streamType = 1;
  video.flags = 0xff;
  video.payload.assign(1400, 'v');
  VosVideoRexferRequest request;
  request.requestTimeMs = 111;
  request.streamType = 1;
  for (video.seq = 1; video.seq <= 8; ++video.seq) {
    call().callManager()->sendVideoPacket(video);
    request.seqs.insert(video.seq);
  }
  run(100);
  EXPECT_EQ(relay.last<VosVideoPacket>().info.flags, 0xfd);
  relay.send(request);
  run(50);
  // Only some have left; the last still waits when it is asked for again.
  EXPECT_LT(relay.count<VosVideoRexferPacket>(), 8u);
  request.requestTimeMs = 222;
  request.seqs = {8, 9};
  relay.send(request);
  run(1000);
  EXPECT_EQ(relay.count<VosVideoRexferPacket>(), 8u);
  EXPECT_EQ(relay.last<VosVideoRexferPacket>().seq, 8);
  EXPECT_EQ(relay.last<VosVideoRexferPacket>().requestTimeMs, 111u);
  EXPECT_EQ(relay.last<VosVideoRexferPacket>().payload, video.payload);

  AudioLinkPacket voice;
  voice.seq = 5;
  voice.kind = 1;
  voice.payload = "voice";
  call().callManager()->sendAudioPacket(voice);
  VosAudioRexferRequest voiceRequest;
  voiceRequest.seqs = {5};
  for (int listener = 0; listener < 20; ++listener) relay.send(voiceRequest);
  run(1000);
  EXPECT_EQ(relay.count<VosAudioRexferPacket>(), 1u);

  for (uint32_t user : {kPeer, kPeer + 1, kPeer}) call().signals().switchVideoStream(user, 1);
  run(10);
  EXPECT_EQ(relay.count<VosLiveVideoStreamRequest>(), 2u);

  // A request may get lost. VP8 has no other stream.
  ON_CALL(*peers, getRequestedVideoStreamType)
      .WillByDefault(DoAll(SetArgReferee<1>(media::kSmallStream), Return(true)));
  using enum media::IVideoListener::PacketInfo::Codec;
  for (const auto& [codec, requests] : {std::pair(kStandardVp8, 2u), {kStandardH264, 3u}}) {
    run(2000);
    VosVideoPacket video;
    video.uid = kPeer;
    video.info.codec = static_cast<uint8_t>(codec);
    relay.send(video);
    run(10);
    EXPECT_EQ(relay.count<VosLiveVideoStreamRequest>(), requests);
  }
}

TEST_F(LinksTest, VideoThatJoinsABroadcastLaterIsSentAgainToo) {
  call().parameters().session.channelProfile.set(kChannelLiveBroadcasting);
  call().parameters().session.clientRole.set({kRoleBroadcaster, ""});
  join();
  call().signals().videoEnabled(true);
  VideoLinkPacket video;
  video.seq = 1;
  video.payload = "video";
  call().callManager()->sendVideoPacket(video);
  VosVideoRexferRequest request;
  request.seqs = {1};
  relay.send(request);
  run(100);
  EXPECT_EQ(relay.count<VosVideoRexferPacket>(), 1u);
}

TEST_F(LinksTest, ARoleIsTakenWhenTheServerAgrees) {
  call().parameters().session.channelProfile.set(kChannelLiveBroadcasting);
  join();
  call().parameters().session.clientRole.set({kRoleBroadcaster, "permission"});
  call().callManager()->requestClientRoleChange();
  run(9000);
  EXPECT_EQ(relay.count<VosClientRoleRequest>(), 6u);
  EXPECT_EQ(relay.last<VosClientRoleRequest>().permissionKey, "permission");
  EXPECT_THAT(context.takeEvents(), Contains("warning 118 null"));

  VosClientRoleResponse response;
  response.role = kRoleBroadcaster;
  response.seq = 5;
  relay.send(response);
  run(10);
  EXPECT_EQ(call().clientRole(), kRoleAudience);
  response.seq = 6;
  relay.send(response);
  run(10);
  EXPECT_EQ(call().clientRole(), kRoleBroadcaster);
}

}  // namespace
}  // namespace vocta::rtc
