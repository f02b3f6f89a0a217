/*
 * Drives the local servers over real UDP sockets with clients that pack and unpack single
 * messages, and so checks the relay's rules without an engine. A test usually joins its clients
 * through the directory, sends messages to the relay's port and reads what comes out at the other
 * clients. Reading skips messages of other types for good, so the order of the receive calls
 * matters. Absence is shown either by a short timeout or by a later packet that arrives first.
 */
#include "testing/local_servers/local_servers.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <unistd.h>

#include <array>
#include <map>
#include <optional>
#include <set>
#include <thread>

namespace vocta::rtc::testing {
namespace {

// A client without an engine: what it says is written out by hand.
class BareClient {
 public:
  // The socket isn't bound; the system gives it a port at the first send. The relay knows members
  // by their endpoint, so each client is a stranger to the others' logins.
  BareClient() : m_fd(socket(AF_INET, SOCK_DGRAM, 0)) {}
  ~BareClient() { close(m_fd); }

  void send(uint16_t port, const Packet& message) {
    Packer packer;
    const auto bytes = message.pack(packer);
    const SocketAddress to = SocketAddress::fromText("127.0.0.1", port);
    sendto(m_fd, bytes.data(), bytes.size(), 0, to.data(), to.length());
  }

  // Waits for the next message of type M and drops those of other types before it. The timeout
  // starts anew after each dropped message. Null means that nothing fitting came in time.
  template <class M>
  std::optional<M> receive(int timeoutMs = 10'000) {
    pollfd polled{m_fd, POLLIN, 0};
    while (poll(&polled, 1, timeoutMs) > 0) {
      const ssize_t size = recv(m_fd, m_buffer.data(), m_buffer.size(), 0);
      Unpacker unpacker(m_buffer.data(), static_cast<size_t>(size));
      uint16_t service = 0, uri = 0;
      if (!unpacker.checkHeader(service, uri) || uri != M::kMessageUri) continue;
      M message;
      message.unmarshal(unpacker);
      return message;
    }
    return std::nullopt;
  }

  // Asks the directory and logs in; answers the channel.
  uint32_t join(const LocalServers& servers, uint32_t uid,
                const std::map<uint32_t, std::string>& properties = {}) {
    // The ticket and the port for the login come from the directory's answer, so the two steps
    // can't be swapped. A missing answer, an empty server list or a refused login all give 0.
    VocsCreateChannelRequest question;
    question.key = "app";
    question.channelName = "room";
    question.uid = uid;
    send(servers.directoryPort(), question);
    const auto channel = receive<VocsCreateChannelResponse>();
    if (!channel || channel->servers.empty()) return 0;

    VosLoginRequest login;
    login.cid = channel->cid;
    login.uid = uid;
    login.properties = properties;
    login.ticket = channel->servers[0].ticket;
    send(channel->servers[0].port, login);
    const auto response = receive<VosLoginResponse>();
    return response && response->result == VosLoginResponse::kJoined ? channel->cid : 0;
  }

 private:
  int m_fd;
  std::array<uint8_t, 2000> m_buffer{};
};

TEST(LocalServersTest, MembersHearEachOtherAndStrangersHearNothing) {
  LocalServers servers;
  BareClient ann, bob, eve;
  const uint32_t cid = ann.join(servers, 1);
  ASSERT_NE(cid, 0u);
  ASSERT_EQ(bob.join(servers, 2), cid);

  VosAudioPacket audio;
  audio.cid = cid;
  audio.uid = 1;
  audio.seq = 7;
  audio.payload = "hello";
  // Sent before Ann's packet, so it would reach Bob first if it were relayed. That he hears 8
  // first shows that 7 was dropped.
  eve.send(servers.relayPort(), audio);  // not from Ann's address
  audio.seq = 8;
  ann.send(servers.relayPort(), audio);
  const auto heard = bob.receive<VosAudioPacket>();
  ASSERT_TRUE(heard);
  EXPECT_EQ(heard->seq, 8);
  EXPECT_EQ(heard->payload, "hello");

  VosLoginRequest forged;
  forged.cid = cid;
  forged.uid = 3;
  // Must not be empty, since the relay checks a ticket only when there is one.
  forged.ticket = "ticket";
  eve.send(servers.relayPort(), forged);
  EXPECT_EQ(eve.receive<VosLoginResponse>()->result, VosLoginResponse::kTicketRefused);
}

TEST(LocalServersTest, LostPacketsAreAskedOfTheirSenderAndComeToWhoeverAsked) {
  LocalServers servers;
  BareClient ann, bob, eve;
  const uint32_t cid = ann.join(servers, 1);
  bob.join(servers, 2);
  eve.join(servers, 3);

  VosAudioRexferRequest request;
  request.cid = cid;
  request.user = 1;
  const auto ask = [&](BareClient& client, uint32_t uid, const std::set<uint16_t>& seqs) {
    request.uid = uid;
    request.seqs = seqs;
    client.send(servers.relayPort(), request);
    // Waiting for Ann also makes sure that the relay has noted who asked before she answers.
    EXPECT_EQ(ann.receive<VosAudioRexferRequest>()->seqs, seqs);
  };
  ask(bob, 2, {3, 4});
  ask(eve, 3, {4});
  VosAudioRexferPacket answer;
  answer.cid = cid;
  answer.uid = 1;
  // Both asked for 4 but only Bob for 3, so Eve's first packet has to be 4.
  for (answer.seq = 3; answer.seq <= 4; ++answer.seq) ann.send(servers.relayPort(), answer);
  for (const int seq : {3, 4}) EXPECT_EQ(bob.receive<VosAudioRexferPacket>()->seq, seq);
  EXPECT_EQ(eve.receive<VosAudioRexferPacket>()->seq, 4);
}

TEST(LocalServersTest, EachGetsOneVideoStreamAndChangesOverWhenTheOtherComes) {
  LocalServers servers;
  BareClient ann, bob;
  VosVideoPacket video;
  VosVideoStreamRequest wish;
  video.cid = wish.cid = ann.join(servers, 1);
  bob.join(servers, 2);
  video.uid = wish.user = 1;
  wish.uid = 2;
  const auto send = [&](uint16_t seq, uint8_t streamType, uint8_t flags = 0) {
    video.seq = seq;
    video.info = {.kindAndStream = streamType, .flags = flags};
    ann.send(servers.relayPort(), video);
  };

  // Bob has made no wish yet and gets the large stream: 2 but not 1. After his wish, 3 still comes
  // because the small stream hasn't shown up; 4 changes him over and 5 is left out. The flag on 6
  // lets it through although it isn't of his stream.
  send(1, 1);
  send(2, 0);
  wish.streamType = 2;
  bob.send(servers.relayPort(), wish);
  // The wish says 2, but the relay asks for the small stream by its own number, 1. Receiving this
  // also proves that the wish was taken before 3 is sent.
  const auto request = ann.receive<VosKeyFrameRequest>();
  ASSERT_TRUE(request);
  EXPECT_EQ(std::tie(request->requester, request->target, request->streamType), std::tuple(2u, 1u, 1u));
  send(3, 0);
  send(4, 1);
  send(5, 0);
  send(6, 0, /*single stream*/ 1);
  for (const int seq : {2, 3, 4, 6}) EXPECT_EQ(bob.receive<VosVideoPacket>()->seq, seq);
  EXPECT_FALSE(ann.receive<VosKeyFrameRequest>(0));
  bob.send(servers.relayPort(), wish);
  EXPECT_TRUE(ann.receive<VosKeyFrameRequest>()) << "she may have forgotten";
}

TEST(LocalServersTest, ANewcomersKeyFrameIsAskedForUntilItComes) {
  constexpr uint8_t kKeyFrame = 0, kDeltaFrame = 1;
  LocalServers servers;
  BareClient ann, bob;
  VosVideoPacket video;
  video.cid = ann.join(servers, 1);
  video.uid = 1;
  const auto isAskedAfter = [&](uint8_t frameKind) {
    // The codec has to be one that the relay counts as standard, or a newcomer's login asks for
    // nothing.
    video.info = {.kindAndStream = VosVideoInfo::pack(frameKind, 0), .codec = 2};
    ann.send(servers.relayPort(), video);
    return ann.receive<VosKeyFrameRequest>(300).has_value();
  };
  // Nobody has joined since, so nothing is asked. The frame is needed all the same: it marks Ann
  // as a sender of standard video before Bob comes.
  EXPECT_FALSE(isAskedAfter(kDeltaFrame));
  bob.join(servers, 2);
  EXPECT_TRUE(ann.receive<VosKeyFrameRequest>());
  bool isAskedAgain = false;
  // The relay repeats itself only when a frame arrives more than 500 ms after the last request,
  // plus twice the sender's delay. With no delay and 300 ms a round, that is about the third
  // frame; thirty leave room for slow machines.
  for (int i = 0; i < 30 && !isAskedAgain; ++i) isAskedAgain = isAskedAfter(kDeltaFrame);
  EXPECT_TRUE(isAskedAgain);
  while (isAskedAfter(kKeyFrame)) continue;  // what was on its way
  // The key frame has ended the wait, so further delta frames ask for nothing.
  EXPECT_FALSE(isAskedAfter(kDeltaFrame));
}

TEST(LocalServersTest, ConditionsSpoilTheWay) {
  LocalServers servers;
  BareClient ann;
  const uint32_t cid = ann.join(servers, 1);
  VosPing1 ping;
  ping.cid = cid;
  ping.uid = 1;

  // The way defaults to the one from the relay, so the ping arrives and is counted while its
  // answer is lost.
  servers.setConditions({.lossPercent = 100});
  ann.send(servers.relayPort(), ping);
  while (!servers.received(kMediaService, VosPing1::kMessageUri)) std::this_thread::yield();
  EXPECT_FALSE(ann.receive<VosPing1Response>(100));

  // Replaces the conditions as a whole, which ends the loss as well.
  servers.setConditions({.delayMs = 50});
  const auto start = std::chrono::steady_clock::now();
  ann.send(servers.relayPort(), ping);
  EXPECT_TRUE(ann.receive<VosPing1Response>());
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));

  // Two answers of 0.7 kilobits each, on a line that carries ten in a second.
  servers.setConditions({.duplicatePercent = 100}, Way::kToRelay);
  // The doubled ping is answered twice. One answer takes 0.7 / 10 s = 70 ms and both take 140, so
  // the bound of 100 ms fails if the second doesn't queue behind the first.
  servers.setConditions({.kbitPerSecond = 10});
  const auto narrow = std::chrono::steady_clock::now();
  ann.send(servers.relayPort(), ping);
  EXPECT_TRUE(ann.receive<VosPing1Response>());
  EXPECT_TRUE(ann.receive<VosPing1Response>());
  EXPECT_GE(std::chrono::steady_clock::now() - narrow, std::chrono::milliseconds(100));
}

TEST(LocalServersTest, AUserMayHaveALineOfTheirOwn) {
  LocalServers servers;
  BareClient ann, bob;
  const uint32_t cid = ann.join(servers, 1);
  ASSERT_EQ(bob.join(servers, 2), cid);
  const auto ping = [&](BareClient& client, uint32_t uid, int patienceMs = 10'000) {
    VosPing1 message;
    message.cid = cid;
    message.uid = uid;
    client.send(servers.relayPort(), message);
    return client.receive<VosPing1Response>(patienceMs).has_value();
  };
  servers.setLine(1, Way::kToRelay, {.lossPercent = 100});
  EXPECT_TRUE(ping(bob, 2));
  EXPECT_FALSE(ping(ann, 1, 100));
  // Ann keeps a line of her own, now with default conditions; she doesn't go back to the door's.
  servers.setLine(1, Way::kToRelay, {});
  EXPECT_TRUE(ping(ann, 1));
}

TEST(LocalServersTest, BroadcastersHearWhatTheirLineCarries) {
  constexpr uint8_t kPictureReport = 8, kNetworkReport = 4;
  LocalServers servers;
  BareClient ann;
  VosVideoPacket packet;
  // Property 12 makes this a live login, without which the relay measures no uplink and sends no
  // reports.
  packet.cid = ann.join(servers, 1, {{12, "1"}});
  packet.uid = 1;
  packet.payload = "picture";
  packet.info = {.frameNumber = 1, .framePackets = 2};
  std::set<int> kinds;
  while (kinds.size() < 2) {
    ann.send(servers.relayPort(), packet);
    ++packet.seq;
    packet.senderClock += 10;
    // Two packets share a frame number, to match framePackets: counted from 0, packets 0 and 1
    // make frame 1, packets 2 and 3 frame 2.
    packet.info.frameNumber = 1 + packet.seq / 2;
    // Reads a report only after the second packet of a frame.
    if (packet.seq % 2) continue;
    const auto report = ann.receive<VosRtcpFromVos>();
    ASSERT_TRUE(report);
    ASSERT_EQ(report->user, 1u);
    kinds.insert(report->rtcp.at(2) & 0x7f);
  }
  EXPECT_EQ(kinds, (std::set<int>{kPictureReport, kNetworkReport}));
}

}  // namespace
}  // namespace vocta::rtc::testing
