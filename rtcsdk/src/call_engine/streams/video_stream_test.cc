// How a live broadcast treats video on a bad network.

#include "call_engine/streams/video_stream.h"

#include <gmock/gmock.h>

#include "call_engine/streams/bitrate_adjuster.h"
#include "common/clock.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "mediacore/i_video_engine.h"
#include "network/test_loop.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

using testing::_;
using testing::ElementsAre;
using testing::NiceMock;

constexpr uint32_t kUser = 7;
constexpr int kStreamType = media::kLargeStream;

class LiveVideoTest : public testing::Test {
 protected:
  LiveVideoTest() {
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    call.joinChannel(request);
    ON_CALL(*manager, sendVideoRexferRequest(kUser, _, _, _))
        .WillByDefault([this](uint32_t, uint32_t timeMs, const std::set<uint16_t>& seqs, uint8_t) {
          requests.push_back(seqs);
          requestMs = timeMs;
        });
    ON_CALL(*media, setVideoMinimumPlayout(kUser, _)).WillByDefault([this](uint32_t, int32_t delayMs) {
      delays.push_back(delayMs);
      return 0;
    });
    ON_CALL(*media, setVideoSettings(_)).WillByDefault([this](const VideoSettings& settings) {
      bitrates.push_back(settings.bitrateKbps);
      return 0;
    });
  }

  CallServices services() {
    CallServices services;
    services.callManager = [this](CallContext&) {
      auto service = std::make_unique<NiceMock<MockCallManager>>();
      manager = service.get();
      return service;
    };
    services.mediaEngine = [this](CallContext&) {
      auto service = std::make_unique<NiceMock<MockMediaEngine>>();
      media = service.get();
      return service;
    };
    return services;
  }
  void run(uint32_t ms) { advance(context->networkEngine(), ms); }

  NiceMock<MockCallManager>* manager = nullptr;
  NiceMock<MockMediaEngine>* media = nullptr;
  std::vector<std::set<uint16_t>> requests;
  uint32_t requestMs = 0;
  std::vector<int32_t> delays;
  std::vector<int32_t> bitrates;
  TestContext context{services()};
  CallContext call{*context, ""};
};

VideoLinkPacket packet(uint16_t seq, int streamType = kStreamType) {
  VideoLinkPacket packet;
  packet.seq = seq;
  packet.streamType = static_cast<uint8_t>(streamType);
  return packet;
}

TEST_F(LiveVideoTest, FollowsASenderWhoCountsAnew) {
  VideoStream stream(call, kStreamType, kUser);
  ASSERT_TRUE(stream.onPacket(packet(500)));
  EXPECT_FALSE(stream.onPacket(packet(0)));
  run(1001);
  VideoLinkPacket resent = packet(499);
  resent.receiveFlags = VideoLinkPacket::kResent;
  EXPECT_FALSE(stream.onPacket(resent));
  EXPECT_TRUE(stream.onPacket(packet(20)));
  EXPECT_FALSE(stream.onPacket(resent));  // it was still on its way
  EXPECT_TRUE(stream.onPacket(packet(22)));
  EXPECT_FALSE(stream.onPacket(packet(22)));
  run(50);
  EXPECT_THAT(requests, ElementsAre(ElementsAre(21)));
}

TEST_F(LiveVideoTest, TakesEachPacketOnce) {
  struct Case {
    std::vector<uint16_t> before;
    uint16_t seq;
    bool isTaken;
  };
  const Case cases[] = {
      {{65534, 65535}, 0, true}, {{65535, 0}, 65535, false},  {{10, 12}, 11, true},
      {{10}, 9, false},          {{10, 500}, 11, false},      {{10, 500}, 300, true},
      {{3000}, 1000, true},      {{3000, 1000}, 1000, false},
  };
  for (const Case& each : cases) {
    VideoStream stream(call, kStreamType, kUser);
    for (uint16_t seq : each.before) EXPECT_TRUE(stream.onPacket(packet(seq)));
    EXPECT_EQ(stream.onPacket(packet(each.seq)), each.isTaken) << each.before.back() << " " << each.seq;
  }
  EXPECT_FALSE(VideoStream(call, kStreamType, kUser).onPacket(packet(1, media::kSmallStream)));
}

// Without these packets the key frame would be lost, and nothing be seen up to the next one.
TEST_F(LiveVideoTest, AsksForTheFirstPacketsOfTheFirstFrame) {
  VideoStream stream(call, kStreamType, kUser);
  VideoLinkPacket third = packet(1);
  third.packetIndex = 2;
  EXPECT_TRUE(stream.onPacket(third));
  EXPECT_FALSE(stream.onPacket(packet(65534)));
  EXPECT_TRUE(stream.onPacket(packet(0)));
  run(60);
  EXPECT_THAT(requests, ElementsAre(ElementsAre(65535)));
}

TEST_F(LiveVideoTest, AsksAgainAsSoonAsAnAnswerCouldHaveCome) {
  VideoStream stream(call, kStreamType, kUser);
  stream.onPacket(packet(10));
  stream.onPacket(packet(13));
  run(60);
  EXPECT_THAT(requests, ElementsAre(std::set<uint16_t>{11, 12}));
  // An answer tells how soon to ask again.
  VideoLinkPacket answer = packet(11);
  answer.receiveFlags = VideoLinkPacket::kResent | VideoLinkPacket::kRequestTimeKnown;
  answer.requestTimeMs = requestMs;
  EXPECT_TRUE(stream.onPacket(answer));
  run(100);
  EXPECT_EQ(requests.size(), 1u);
  // It goes on for as long as the media engine waits for the frame.
  const auto answerMs = static_cast<uint32_t>(steadyMs());
  run(5000);
  EXPECT_NEAR(requestMs - answerMs, 1250, 150);
  EXPECT_THAT(requests.back(), ElementsAre(12));
  requests.clear();
  stream.onPacket(packet(14));
  stream.setBaseDelay(2001);
  stream.onPacket(packet(16));
  run(1000);
  EXPECT_TRUE(requests.empty());
}

TEST_F(LiveVideoTest, AsksForALongGapAtOnce) {
  VideoStream stream(call, kStreamType, kUser);
  stream.onPacket(packet(100));
  stream.onPacket(packet(200));
  run(60);
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(requests[0].size(), 64u);
  EXPECT_EQ(requests[1].size(), 35u);
}

// Answers that fill a narrow line together get through it one by one. Those of the small stream fill none,
// and among much that isn't its own they would be asked for too late. A line on which no packets wait
// may get several at once.
TEST_F(LiveVideoTest, AsksForFewPacketsAtATimeWhileTheLineIsFull) {
  struct Case {
    media::VideoStreamType streamType;
    uint64_t queueMs;
    size_t requests;
  };
  for (const Case& each :
       {Case{media::kLargeStream, 1000, 2}, {media::kLargeStream, 20, 8}, {media::kSmallStream, 1000, 8}}) {
    VideoStream stream(call, each.streamType, kUser);
    const auto receive = [&](uint16_t seq, uint64_t waitMs) {
      VideoLinkPacket next = packet(seq, each.streamType);
      next.senderClock = static_cast<uint16_t>(steadyMs() - waitMs);
      stream.onPacket(next);
    };
    receive(10, 0);
    receive(12, each.queueMs);
    run(400);
    ASSERT_GT(requests.size(), 1u);
    requests.clear();
    receive(20, each.queueMs);
    run(60);
    ASSERT_FALSE(requests.empty());
    EXPECT_THAT(requests[0], testing::SizeIs(each.requests));
    requests.clear();
  }
}

// The media engine gives up a frame after a while, and can show nothing more up to the next key frame.
TEST_F(LiveVideoTest, AsksForNothingThatCanNoLongerBeShown) {
  VideoStream stream(call, kStreamType, kUser);
  const auto receive = [&](uint16_t seq, uint8_t kind, uint8_t index = 0) {
    VideoLinkPacket part = packet(seq);
    part.frameKind = kind;
    part.packetIndex = index;
    EXPECT_TRUE(stream.onPacket(part));
  };
  constexpr uint8_t kKey = 0, kDelta = 1;
  receive(10, kKey);
  receive(12, kDelta);
  run(900);
  receive(13, kDelta);
  run(900);
  requests.clear();
  receive(15, kDelta);
  run(60);
  EXPECT_TRUE(requests.empty());
  receive(18, kKey, 1);
  run(60);
  EXPECT_THAT(requests, ElementsAre(ElementsAre(17)));
}

TEST_F(LiveVideoTest, DoesNotMissThePacketsOfTheOtherStream) {
  VideoStream stream(call, kStreamType, kUser);
  const auto receive = [&](uint16_t seq, uint32_t frame, uint8_t index) {
    VideoLinkPacket part = packet(seq);
    part.frameNumber = frame;
    part.framePackets = 2;
    part.packetIndex = index;
    EXPECT_TRUE(stream.onPacket(part));
  };
  receive(10, 1, 0);
  receive(11, 1, 1);
  receive(20, 2, 0);  // 21 is lost
  receive(23, 3, 0);
  receive(24, 3, 1);
  receive(27, 4, 1);  // and so is 26
  receive(30, 6, 0);  // of the fifth frame nothing is known
  run(50);
  EXPECT_THAT(requests, ElementsAre(std::set<uint16_t>{21, 26, 28, 29}));
  receive(21, 2, 1);
  receive(26, 4, 0);
  run(3000);
  EXPECT_THAT(requests.back(), ElementsAre(28, 29));
}

TEST_F(LiveVideoTest, KnowsLatePacketsOfTheStreamBefore) {
  VideoStream stream(call, kStreamType, kUser);
  EXPECT_TRUE(stream.onPacket(packet(10)));
  VideoLinkPacket other = packet(9);
  other.framePackets = 2;
  EXPECT_FALSE(stream.hasReplaced(other));
  other.streamType = kStreamType + 1;
  EXPECT_TRUE(stream.hasReplaced(other));
  other.seq = 11;
  EXPECT_FALSE(stream.hasReplaced(other));
  run(1500);
  other.seq = 9;  // the sender has begun anew
  EXPECT_FALSE(stream.hasReplaced(other));
}

TEST_F(LiveVideoTest, AsksForWhatASlowStreamLostUnlessAKeyFrameComes) {
  using enum media::IVideoListener::PacketInfo::FrameKind;
  for (const auto kind : {kDeltaFrame, kKeyFrame}) {
    VideoStream stream(call, kStreamType, kUser);
    EXPECT_TRUE(stream.onPacket(packet(10)));
    run(1500);
    VideoLinkPacket next = packet(12);
    next.frameKind = kind;
    EXPECT_TRUE(stream.onPacket(next));
    requests.clear();
    run(60);
    EXPECT_EQ(requests.empty(), kind == kKeyFrame);
  }
}

TEST_F(LiveVideoTest, HoldsPlayoutBackStepByStep) {
  {
    VideoStream stream(call, kStreamType, kUser);
    stream.onPacket(packet(1));
    run(3010);
    EXPECT_THAT(delays, ElementsAre(0, 100));
  }
  delays.clear();
  call.parameters().audio.minPlayoutDelay.set(1000);
  VideoStream stream(call, kStreamType, kUser);
  uint16_t seq = 0;
  // Each second has twenty packets, the given number of them in answer to a request.
  for (int resent : {0, 1, 2, 0, 0}) {
    for (int i = 0; i < 20; ++i) {
      VideoLinkPacket next = packet(++seq);
      if (i < resent) next.receiveFlags = VideoLinkPacket::kResent;
      stream.onPacket(next);
    }
    run(1000);
  }
  EXPECT_THAT(delays, ElementsAre(0, 120, 370, 970, 1000));
}

TEST_F(LiveVideoTest, ANegativeDelayDoesNotWidenTheWindow) {
  call.parameters().audio.minPlayoutDelay.set(INT32_MIN);
  VideoStream stream(call, kStreamType, kUser);
  stream.onPacket(packet(10));
  run(1010);
  stream.onPacket(packet(500));
  EXPECT_FALSE(stream.onPacket(packet(11)));
}

TEST_F(LiveVideoTest, BitrateFollowsWhatTheServersReceive) {
  call.parameters().video.profile.set({40, false});  // 500 kbps
  BitrateAdjuster adjuster(call);
  const auto told = [&](uint8_t loss, uint16_t received, uint16_t sustainable) {
    VosStreamStatList stats;
    stats.streams.resize(2);
    stats.streams.back().loss = loss;
    stats.streams.back().receivedKbps = received;
    stats.streams.back().sustainableKbps = sustainable;
    bitrates.clear();
    call.signals().vosQualityGrade(0, stats);
    return bitrates.empty() ? 0 : bitrates.back();
  };
  struct Case {
    uint8_t loss;
    uint16_t received, sustainable;
    int bitrate;  // 0 stays
  };
  const Case cases[] = {
      {0, 500, 500, 0},  {20, 0, 286, 300}, {10, 400, 100, 0},  {4, 290, 0, 0},
      {4, 400, 0, 330},  {15, 0, 200, 210}, {15, 0, 1000, 220}, {5, 1000, 1000, 0},
      {15, 0, 100, 105}, {15, 0, 0, 0},     {4, 500, 0, 115},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(told(each.loss, each.received, each.sustainable), each.bitrate) << int{each.loss};
  }
  call.signals().vosQualityGrade(0, {});

  // However low it was, it rises to the profile's again, also when the encoder doesn't use all of a low rate.
  int kbps = told(15, 0, 10);
  EXPECT_EQ(kbps, 10);
  for (int i = 0; i < 60; ++i) kbps = std::max(kbps, told(0, kbps < 210 ? kbps * 3 / 4 : kbps, 0));
  EXPECT_GE(told(20, 0, 1000), 475);
  call.signals().videoProfileApplied({.bitrateKbps = 1000});
  EXPECT_EQ(told(0, 1000, 0), 0);
  EXPECT_EQ(told(20, 0, 800), 840);
}

TEST_F(LiveVideoTest, ABadSpellCountsNeitherForAnotherSourceNorForTheNextCall) {
  const VideoSettings profile = {.bitrateKbps = 500};
  VosStreamStatList bad;
  bad.streams.push_back({.loss = 40, .sustainableKbps = 100});
  call.parameters().video.profile.set({40, false});
  {
    BitrateAdjuster adjuster(call);
    bitrates.clear();
    call.signals().videoProfileApplied(profile);  // leaves a limit of the application's own alone
    call.signals().vosQualityGrade(0, bad);
    call.signals().videoProfileApplied(profile);
    call.signals().vosQualityGrade(0, bad);
  }
  EXPECT_THAT(bitrates, ElementsAre(105, 500, 105, 500));
}

}  // namespace
}  // namespace vocta::rtc
