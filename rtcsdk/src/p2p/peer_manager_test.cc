#include "p2p/peer_manager.h"

#include <gmock/gmock.h>

#include "common/clock.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "network/test_loop.h"
#include "protocol/peer_messages.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

using testing::_;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Ge;
using testing::IsEmpty;
using testing::Le;
using testing::NiceMock;
using testing::Not;

constexpr uint32_t kPeer = 7;

class PeerManagerTest : public testing::Test {
 protected:
  PeerManagerTest() {
    context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
    CallSignals& signals = call().signals();
    signals.peerOnline.connect(&m_slots, [this](uint32_t uid, int) { note("online", uid); });
    signals.peerOffline.connect(&m_slots, [this](uint32_t uid, int reason) { note("offline", uid, reason); });
    signals.peerAudioMuted.connect(&m_slots, [this](uint32_t uid, bool on) { note("audio muted", uid, on); });
    signals.peerVideoMuted.connect(&m_slots, [this](uint32_t uid, bool on) { note("video muted", uid, on); });
    signals.peerVideoEnabled.connect(&m_slots, [this](uint32_t uid, bool on) { note("video", uid, on); });
  }

  CallServices services() {
    CallServices services;
    services.peerManager = [this](CallContext& call) {
      auto manager = std::make_unique<PeerManager>(call);
      peers = manager.get();
      return manager;
    };
    services.callManager = [this](CallContext&) {
      auto manager = std::make_unique<NiceMock<MockCallManager>>();
      ON_CALL(*manager, sendStreamResendRequest(_)).WillByDefault([this](const std::string& request) {
        resendRequests.push_back(request);
        return 0;
      });
      return manager;
    };
    return services;
  }

  CallContext& call() { return *context->getTaskContext(); }
  void run(uint32_t ms) { advance(context->networkEngine(), ms); }
  void set(const char* parameters) { context->parameterRegistry().setParameters(parameters, true, true); }
  void join(int32_t profile = kChannelCommunication) {
    call().parameters().session.channelProfile.set(profile);
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    call().joinChannel(request);
    call().setJoined(true);
    call().signals().linkJoined(0);
  }

  template <class P>
  static P from(uint32_t uid, uint16_t seq) {
    P packet;
    packet.uid = uid;
    packet.seq = seq;
    packet.receiveTimeMs = steadyMs();
    packet.senderClock = static_cast<uint16_t>(packet.receiveTimeMs);
    return packet;
  }
  int hearAudio(uint16_t seq, uint32_t uid = kPeer, uint32_t ageMs = 0) {
    AudioLinkPacket packet = from<AudioLinkPacket>(uid, seq);
    packet.kind = 1;
    packet.senderClock -= static_cast<uint16_t>(ageMs);
    packet.payload = "voice";
    return peers->onAudioPacket(packet);
  }
  int hearSilence(uint16_t seq) {
    AudioLinkPacket packet = from<AudioLinkPacket>(kPeer, seq);
    return peers->onAudioPacket(packet);
  }
  int seeVideo(uint16_t seq, uint8_t streamType = 0, uint8_t flags = 0) {
    VideoLinkPacket packet = from<VideoLinkPacket>(kPeer, seq);
    packet.streamType = streamType;
    packet.flags = flags;
    return peers->onVideoPacket(packet);
  }
  int readMessage(uint32_t seq, const std::string& text, bool isResent = false, uint16_t streamId = 1) {
    StreamLinkPacket packet = from<StreamLinkPacket>(kPeer, 0);
    packet.streamId = streamId;
    packet.streamSeq = seq;
    packet.sendTimeMs = static_cast<uint32_t>(steadyMs());
    packet.payload = text;
    return isResent ? peers->onStreamMessageResend(packet) : peers->onStreamMessage(packet);
  }
  void synchronise(uint16_t streamId, uint32_t lastSeq) {
    VosStreamSync sync;
    sync.uid = kPeer;
    sync.streamId = streamId;
    sync.lastSeq = lastSeq;
    peers->onStreamSync(sync);
  }
  // What is asked for when the packet `seq` comes right after `last`.
  std::set<uint16_t> lostBetween(uint16_t last, uint16_t seq, uint32_t uid = kPeer) {
    std::set<uint16_t> lost;
    EXPECT_EQ(peers->collectLostAudioSeqs(from<AudioLinkPacket>(uid, seq), last, lost), !lost.empty());
    return lost;
  }
  std::vector<std::string> heard() { return std::exchange(m_events, {}); }

  std::vector<std::string> resendRequests;
  TestContext context{services()};
  PeerManager* peers = nullptr;

 private:
  void note(const std::string& event, auto... values) {
    m_events.push_back((event + ... + (" " + std::to_string(values))));
  }

  std::vector<std::string> m_events;
  SlotOwner m_slots;
};

TEST_F(PeerManagerTest, WhoSendsIsHereUntilItLeaves) {
  join();
  EXPECT_EQ(hearAudio(1), 0);
  EXPECT_EQ(hearAudio(1), 1);
  EXPECT_EQ(hearAudio(1, 0), 1);
  EXPECT_EQ(peers->peerCount(), 1u);
  peers->setPeerAudioMuted(kPeer, true);
  peers->removePeer(kPeer, IPeerManager::kQuit);
  EXPECT_THAT(heard(), ElementsAre("online 7", "audio muted 7 1", "offline 7 0"));

  // Its last packets arrive after the good-bye.
  run(900);
  EXPECT_EQ(hearAudio(2), 1);
  EXPECT_FALSE(peers->hasPeer(kPeer));
  run(100);
  EXPECT_EQ(hearAudio(3), 0);
  // An application forgets a user who leaves, so it hears again what is as before.
  for (int i = 0; i < 2; ++i) peers->setPeerAudioMuted(kPeer, true);
  EXPECT_THAT(heard(), ElementsAre("online 7", "audio muted 7 1"));

  // A packet that was made after the good-bye belongs to the user's next call, which a late copy doesn't end.
  const auto quitClock = static_cast<uint16_t>(steadyMs() + 1010);
  run(1000);
  peers->removePeer(kPeer, IPeerManager::kQuit, quitClock);
  EXPECT_EQ(hearAudio(4), 1);
  run(11);
  EXPECT_EQ(hearAudio(1), 0);
  peers->removePeer(kPeer, IPeerManager::kQuit, quitClock);
  EXPECT_THAT(heard(), ElementsAre("offline 7 0", "online 7"));
}

TEST_F(PeerManagerTest, SilenceHasTheNumberOfTheVoiceBeforeIt) {
  join();
  EXPECT_EQ(hearAudio(1), 0);
  EXPECT_EQ(hearSilence(1), 0);
  EXPECT_EQ(hearSilence(1), 0);
  EXPECT_EQ(hearAudio(2), 0);
  EXPECT_EQ(hearAudio(1), 1);
}

TEST_F(PeerManagerTest, WhoIsSilentForTooLongIsDropped) {
  join();
  hearAudio(1);
  call().setJoined(false);
  run(25'000);
  EXPECT_TRUE(peers->hasPeer(kPeer));
  call().setJoined(true);
  run(19'500);
  EXPECT_TRUE(peers->hasPeer(kPeer));
  run(1600);
  EXPECT_THAT(heard(), ElementsAre("online 7", "offline 7 1"));
  run(1000);
  call().parameters().network.peerOfflinePeriod.set(0);
  hearAudio(2);
  run(60'000);
  EXPECT_TRUE(peers->hasPeer(kPeer));
}

TEST_F(PeerManagerTest, NobodyIsSilentWhileThisMachineSleeps) {
  join();
  hearAudio(1);
  const auto sleep = [&](uint32_t ms) { advance(context->networkEngine(), ms, ms); };
  sleep(60'000);
  run(19'500);
  EXPECT_TRUE(peers->hasPeer(kPeer));
  run(1600);
  EXPECT_FALSE(peers->hasPeer(kPeer));
}

TEST_F(PeerManagerTest, MutesAreKeptForThoseWhoComeLater) {
  join();
  set(R"({"rtc.audio.mute_peer": {"uid": 7, "mute": true}})");
  set(R"({"rtc.video.mute_peer": {"uid": 7, "mute": true}})");
  EXPECT_EQ(hearAudio(1), 1);
  EXPECT_EQ(seeVideo(1), 1);
  set(R"({"rtc.audio.mute_peer": {"uid": 7}})");
  EXPECT_EQ(hearAudio(2), 1);
  set(R"({"rtc.audio.mute_peer": {"uid": 7, "mute": false}})");
  EXPECT_EQ(hearAudio(3), 0);
  EXPECT_THAT(heard(), ElementsAre("online 7", "video 7 1"));

  bool isAudioMuted = true, isVideoMuted = false;
  EXPECT_TRUE(peers->isLocalAudioMuted(kPeer, isAudioMuted));
  EXPECT_TRUE(peers->isLocalVideoMuted(kPeer, isVideoMuted));
  EXPECT_EQ(std::pair(isAudioMuted, isVideoMuted), std::pair(false, true));
  EXPECT_FALSE(peers->setLocalVideoMuted(kPeer, true));
  EXPECT_TRUE(peers->setLocalVideoMuted(kPeer, false));
  EXPECT_EQ(seeVideo(2), 0);
}

TEST_F(PeerManagerTest, MutesFromBeforeTheCallHoldForIt) {
  set(R"({"rtc.audio.mute_peer": {"uid": 7, "mute": true}, "rtc.video.mute_peer": {"uid": 7, "mute": true}})");
  call().startEchoTest();
  set(R"({"rtc.video.mute_peer": {"uid": 7, "mute": false}})");
  call().stopEchoTest();
  join();
  EXPECT_EQ(hearAudio(1), 1);
  EXPECT_EQ(seeVideo(1), 0);
  call().leaveChannel();
  join();
  EXPECT_EQ(hearAudio(1), 0);
}

TEST_F(PeerManagerTest, TellsWhatPeersSayOfThemselves) {
  join();
  peers->setPeerRemoteState(kPeer, PeerStateMessage::kAudioMuted);
  EXPECT_THAT(heard(), IsEmpty());
  hearAudio(1);
  const uint32_t all =
      PeerStateMessage::kAudioMuted | PeerStateMessage::kVideoMuted | PeerStateMessage::kVideoEnabled;
  peers->setPeerRemoteState(kPeer, all);
  peers->setPeerRemoteState(kPeer, all);
  EXPECT_THAT(heard(), ElementsAre("online 7", "audio muted 7 1", "video 7 1"));
  call().parameters().video.enabled.set(true);
  peers->setPeerRemoteState(kPeer, all);
  uint16_t state = 0;
  EXPECT_TRUE(peers->getPeerState(kPeer, state));
  EXPECT_EQ(state, 1 << kRemoteAudioMuted | 1 << kRemoteVideoMuted | 1 << kRemoteVideoEnabled);

  // Pictures that this message has overtaken don't turn the video on again.
  PeerLinkPacket message = from<PeerLinkPacket>(kPeer, 1);
  peers->onPeerMessage(message);
  peers->setPeerRemoteState(kPeer, 0);
  EXPECT_THAT(heard(), ElementsAre("video muted 7 1", "audio muted 7 0", "video 7 0", "video muted 7 0"));
  seeVideo(1);
  EXPECT_THAT(heard(), IsEmpty());
  run(1);
  message = from<PeerLinkPacket>(kPeer, 2);  // which says nothing of it
  peers->onPeerMessage(message);
  seeVideo(2);
  EXPECT_THAT(heard(), ElementsAre("video 7 1"));
}

TEST_F(PeerManagerTest, KnowsWhichVideoComesAndWhichIsWanted) {
  join();
  const uint64_t startMs = steadyMs();
  call().signals().switchVideoStream(kPeer, 1);
  EXPECT_EQ(seeVideo(1), 0);
  EXPECT_EQ(seeVideo(1), 1);
  EXPECT_EQ(seeVideo(1, 1), 0);  // the wanted stream counts afresh
  EXPECT_EQ(seeVideo(5, 2, 2), 0);
  set(R"({"rtc.audio.mute_peer": {"uid": 7, "mute": true}})");
  set(R"({"rtc.video.mute_peer": {"uid": 7, "mute": true}})");
  int wanted = 0, current = 0;
  bool hasMark = false;
  EXPECT_TRUE(peers->getRequestedVideoStreamType(kPeer, wanted));
  EXPECT_TRUE(peers->getVideoStreamType(kPeer, current));
  EXPECT_TRUE(peers->hasVideoMark(kPeer, hasMark));
  EXPECT_FALSE(peers->getVideoStreamType(kPeer + 1, current));
  EXPECT_EQ(std::tuple(wanted, current, hasMark), std::tuple(1, 2, true));
  EXPECT_GE(peers->lastVideoTime(), startMs);

  peers->updatePeerVideoInfo({kPeer, 15, 640, 360, 5});
  peers->updatePeerVideoInfo({kPeer, 15, 640, 360, 3});
  EXPECT_EQ(peers->getPeerLinkValue(kPeer), 38u);
  std::vector<RemoteStreamState> states;
  peers->getUserStates(states);
  ASSERT_EQ(states.size(), 1u);
  EXPECT_EQ(states[0].state, 0x4bu);
  EXPECT_EQ(states[0].width, 640);
}

TEST_F(PeerManagerTest, InABroadcastTheVideoStreamDecides) {
  join(kChannelLiveBroadcasting);
  int wanted = 0;
  EXPECT_EQ(seeVideo(10), 0);
  peers->getRequestedVideoStreamType(kPeer, wanted);
  EXPECT_EQ(wanted, IPeerManager::kNoStreamRequested);
  EXPECT_EQ(seeVideo(10), 1);
  EXPECT_EQ(seeVideo(9), 1);  // from before the first
  EXPECT_EQ(seeVideo(9, 1), 0);
  call().signals().clientRoleChanged(kRoleAudience, kRoleBroadcaster);
  EXPECT_EQ(seeVideo(9, 1), 0);
}

TEST_F(PeerManagerTest, MeasuresWhatArrives) {
  join();
  call().session().linkRttMs = 41;
  std::vector<PeerNetStat> stats;
  std::vector<std::pair<int, int>> jitters;
  SlotOwner slots;
  call().signals().peerAudioTransportStats.connect(
      &slots, [&](uint32_t, const PeerNetStat& stat) { stats.push_back(stat); });
  call().signals().peerNetworkJitter.connect(
      &slots, [&](uint32_t, int audio, int video) { jitters.emplace_back(audio, video); });
  for (uint16_t seq = 0; seq < 400; ++seq) {
    if (seq % 10) hearAudio(seq);
    peers->setPeerDelay(kPeer, 30);
    run(20);
  }
  ASSERT_FALSE(stats.empty());
  EXPECT_NEAR(stats[0].loss, 10, 2);
  uint16_t lateRate = 0;
  EXPECT_TRUE(peers->getAudioLateRate(kPeer, lateRate));
  EXPECT_NEAR(lateRate, 10, 2);
  EXPECT_EQ(peers->getMaxAudioLateRate(), lateRate);
  EXPECT_FALSE(peers->getAudioLateRate(kPeer + 1, lateRate));
  EXPECT_EQ(stats[0].delay, 50);
  ASSERT_FALSE(jitters.empty());
  EXPECT_LT(jitters[0].first, 20);
  EXPECT_EQ(jitters[0].second, -1);
}

// A sender numbers the packets of its two video streams together. Frames are lost whole, and in part.
TEST_F(PeerManagerTest, TheVideoStreamThatDoesNotComeIsNotLost) {
  join();
  std::vector<int> losses;
  SlotOwner slots;
  call().signals().peerVideoTransportStats.connect(
      &slots, [&](uint32_t, const PeerNetStat& stat) { losses.push_back(stat.loss); });
  const auto watch = [&](auto isLost, uint8_t framePackets = 2, uint16_t othersPackets = 5) {
    peers->removePeer(kPeer, IPeerManager::kQuit);
    run(1000);
    losses.clear();
    VideoLinkPacket packet = from<VideoLinkPacket>(kPeer, 60'000);
    packet.framePackets = framePackets;
    for (; packet.frameNumber < 300; ++packet.frameNumber, run(40)) {
      for (packet.packetIndex = 0; packet.packetIndex < 2; ++packet.packetIndex, ++packet.seq) {
        packet.receiveTimeMs = steadyMs();
        packet.senderClock = static_cast<uint16_t>(packet.receiveTimeMs);
        if (!isLost(packet)) peers->onVideoPacket(packet);
      }
      packet.seq += othersPackets;
    }
    return losses;
  };
  const auto isInFifthFrame = [](const VideoLinkPacket& packet) { return packet.frameNumber % 5 == 0; };
  EXPECT_THAT(watch([](const VideoLinkPacket&) { return false; }), AllOf(Not(IsEmpty()), Each(0)));
  EXPECT_THAT(watch(isInFifthFrame), AllOf(Not(IsEmpty()), Each(AllOf(Ge(15), Le(25)))));
  EXPECT_THAT(
      watch([](const VideoLinkPacket& packet) { return packet.frameNumber % 5 == packet.packetIndex; }),
      AllOf(Not(IsEmpty()), Each(AllOf(Ge(15), Le(25)))));
  // An older sender doesn't tell how long its frames are.
  EXPECT_THAT(watch(isInFifthFrame, 0, 0), AllOf(Not(IsEmpty()), Each(AllOf(Ge(15), Le(25)))));
}

TEST_F(PeerManagerTest, NamesLostVoicePackets) {
  join();
  hearAudio(10);
  hearAudio(12);
  EXPECT_THAT(lostBetween(10, 14), ElementsAre(11, 13));
  EXPECT_THAT(lostBetween(10, 14, kPeer + 1), IsEmpty());
  // The answers may be on their way now.
  EXPECT_THAT(lostBetween(10, 15), ElementsAre(14));
  run(100);
  EXPECT_THAT(lostBetween(10, 14), ElementsAre(11, 13));
  call().session().linkRttMs = 100;  // an answer comes over our own line too
  run(100);
  EXPECT_THAT(lostBetween(10, 14), IsEmpty());
  run(50);
  EXPECT_THAT(lostBetween(10, 14), ElementsAre(11, 13));
  run(150);
  peers->setPeerDelay(kPeer, 21846);  // three times as long is more than 16 bits hold
  EXPECT_THAT(lostBetween(10, 14), IsEmpty());
  peers->setPeerDelay(kPeer, 0);
  call().parameters().session.resend.set(false);
  EXPECT_THAT(lostBetween(10, 14), IsEmpty());
}

TEST_F(PeerManagerTest, AsksForVoiceAgainWhenAnAnswerCouldHaveCome) {
  join();
  hearAudio(10);
  EXPECT_THAT(lostBetween(10, 13), ElementsAre(11, 12));
  run(400);
  hearAudio(11);
  EXPECT_THAT(lostBetween(13, 11), IsEmpty());
  EXPECT_THAT(lostBetween(11, 13), ElementsAre(12));
  run(399);
  EXPECT_THAT(lostBetween(11, 13), IsEmpty());
  run(1);
  EXPECT_THAT(lostBetween(11, 13), ElementsAre(12));
}

// An answer can be lost, too. Somebody who only listens hears a broadcast late enough for another one.
TEST_F(PeerManagerTest, OnlyTheAudienceAsksForVoiceUntilItComes) {
  join(kChannelLiveBroadcasting);
  uint16_t seq = 10;
  const auto countRequests = [&] {
    const uint16_t missing = seq + 1;
    hearAudio(seq);
    int requests = 0;
    for (uint16_t last = seq; last < missing + 30; last = seq, run(100)) {
      seq = std::max<uint16_t>(last + 1, missing + 1);
      hearAudio(seq);
      requests += lostBetween(last, seq).contains(missing);
    }
    return requests;
  };
  call().setClientRole(kRoleBroadcaster);
  EXPECT_EQ(countRequests(), 1);
  call().setClientRole(kRoleAudience);
  EXPECT_EQ(countRequests(), 3);
}

TEST_F(PeerManagerTest, VoiceThatCameIsNotAskedForWhenALateAnswerReopensItsGap) {
  join();
  for (const uint16_t seq : {10, 12, 13, 14}) hearAudio(seq);
  run(2000);
  hearAudio(11);
  EXPECT_THAT(lostBetween(11, 15), IsEmpty());
}

// Else the pause would count as jitter, and all that follows would come as late. An audience hears everything
// a second late and can wait longer.
TEST_F(PeerManagerTest, TheLostEndOfAPhraseIsNotHeardInTheNextOne) {
  struct Case {
    int32_t role;
    uint32_t pauseMs;
    bool isHeard;
  };
  const Case cases[] = {
      {kRoleBroadcaster, 800, true}, {kRoleBroadcaster, 900, false}, {kRoleBroadcaster, 65'000, false},
      {kRoleAudience, 1400, true},   {kRoleAudience, 1600, false},
  };
  join(kChannelLiveBroadcasting);
  call().parameters().network.peerOfflinePeriod.set(0);
  uint16_t seq = 10;
  for (const Case& each : cases) {
    call().setClientRole(each.role);
    hearAudio(seq);
    run(each.pauseMs);
    hearAudio(seq + 3);
    EXPECT_THAT(lostBetween(seq, seq + 3), ElementsAre(seq + 1, seq + 2));
    run(200);
    EXPECT_EQ(hearAudio(seq + 1, kPeer, 200 + each.pauseMs), !each.isHeard) << each.role << each.pauseMs;
    EXPECT_EQ(hearAudio(seq + 2, kPeer, 200 + 20), 0);  // the beginning of the next one
    seq += 3;
  }
}

TEST_F(PeerManagerTest, VoiceThatNobodyListensToIsNotAskedFor) {
  join();
  hearAudio(10);
  peers->setLocalAudioMuted(kPeer, true);
  EXPECT_THAT(lostBetween(10, 12), IsEmpty());
  peers->setLocalAudioMuted(kPeer, false);
  call().parameters().audio.mutePeers.set(true);
  EXPECT_THAT(lostBetween(12, 14), IsEmpty());
  call().parameters().audio.mutePeers.set(false);
  EXPECT_THAT(lostBetween(14, 16), ElementsAre(15));
}

// Whoever leaves ends all streams, also those on which nothing was ever said.
TEST_F(PeerManagerTest, TheEndOfAStreamBringsNobody) {
  join();
  EXPECT_EQ(readMessage(1, ""), 1);
  EXPECT_EQ(readMessage(1, "", true), 1);
  EXPECT_THAT(heard(), IsEmpty());
  EXPECT_EQ(readMessage(1, "nobody has so many streams", false, 6), 1);
  run(22'100);
  EXPECT_THAT(heard(), ElementsAre("online 7", "offline 7 1"));
  EXPECT_EQ(readMessage(2, ""), 1);
  EXPECT_THAT(heard(), IsEmpty());
}

TEST_F(PeerManagerTest, ALateCopyBeginsNoStreamAnew) {
  join();
  EXPECT_EQ(readMessage(1, "last"), 0);
  EXPECT_EQ(readMessage(2, ""), 1);
  EXPECT_EQ(readMessage(1, "last"), 1);
  int losses = 0;
  SlotOwner slots;
  call().signals().streamMessageError.connect(&slots, [&](const StreamMessageError&) { ++losses; });
  run(7000);
  EXPECT_EQ(losses, 0);
}

TEST_F(PeerManagerTest, ANewcomerMissesWhatFollowsTheFirstSynchronisation) {
  join();
  hearAudio(10);
  synchronise(1, 9);
  run(60);
  EXPECT_THAT(resendRequests, IsEmpty());
  EXPECT_EQ(readMessage(8, "for somebody else", true), 1);
  context.takeEvents();
  EXPECT_EQ(readMessage(11, "second"), 1);
  run(60);
  EXPECT_EQ(resendRequests.size(), 1u);
  EXPECT_EQ(readMessage(10, "first", true), 1);
  EXPECT_THAT(context.takeEvents(), ElementsAre("stream message 7 1 first", "stream message 7 1 second"));
}

TEST_F(PeerManagerTest, AsksAgainForMissingMessages) {
  join();
  call().session().channelId = 5;
  call().session().uid = 1001;
  EXPECT_EQ(readMessage(1, "one"), 0);
  EXPECT_EQ(readMessage(1, "", false, 2), 1);  // the end of a stream that we don't know
  peers->setPeerDelay(kPeer, 200);
  synchronise(2, 9);
  run(60);
  EXPECT_THAT(resendRequests, IsEmpty());
  synchronise(1, 2);
  run(500);
  ASSERT_EQ(resendRequests.size(), 1u);
  run(200);
  EXPECT_EQ(resendRequests.size(), 2u);

  Unpacker unpacker(resendRequests[0].data(), resendRequests[0].size());
  uint16_t service = 0, uri = 0;
  unpacker.checkHeader(service, uri);
  VosStreamResendRequest request;
  request.unmarshal(unpacker);
  EXPECT_EQ(std::tuple(request.cid, request.uid, request.user, request.streamId),
            std::tuple(5u, 1001u, kPeer, 1));
  EXPECT_THAT(request.seqs, ElementsAre(2));

  context.takeEvents();
  EXPECT_EQ(readMessage(2, "two", true), 1);
  EXPECT_EQ(readMessage(3, ""), 1);
  EXPECT_THAT(context.takeEvents(), ElementsAre("stream message 7 1 two", "stream message 7 1 "));
  run(10);
  EXPECT_EQ(readMessage(1, "another stream"), 0);
}

}  // namespace
}  // namespace vocta::rtc
