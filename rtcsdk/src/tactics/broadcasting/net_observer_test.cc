#include "tactics/broadcasting/net_observer.h"

#include "protocol/vos_messages.h"
#include "tactics/test_tactics.h"

namespace vocta::rtc::netob::broadcasting {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

class BroadcastingTest : public TacticsTest {
 protected:
  BroadcastingTest() {
    set(R"({"rtc.channel_profile": 1, "rtc.client_role": [1, ""], "rtc.video.profile": [33, false]})");
    join();
  }

  // The frame rates that these reports bring. Without `sentKbps`, nothing was sent.
  std::vector<int32_t> videoReports(int count, uint32_t sentKbps, int32_t targetKbps = 0) {
    videoSettings.clear();
    const auto report = std::make_shared<VideoStatsReport>();
    report->sentKbps = sentKbps;
    report->raw.targetKbps = targetKbps;
    for (; count > 0; --count) {
      VideoLinkPacket packet;
      packet.payload.assign(sentKbps ? 1000 : 0, 'v');
      observer->onOutgoingVideo(packet);
      signals.videoStats(report);
    }
    std::vector<int32_t> rates;
    for (const VideoSettings& settings : videoSettings) rates.push_back(settings.frameRate);
    return rates;
  }
};

// The profile has 30 frames and 600 kbit/s.
TEST_F(BroadcastingTest, BeginsWithFiveFramesAndThenFollowsTheLine) {
  constexpr LinkQuality kLossy = {.videoTxLoss = 5};
  ASSERT_THAT(videoSettings, SizeIs(2));
  EXPECT_EQ(videoSettings[0].autoResize, 0);
  EXPECT_EQ(videoSettings[1].frameRate, 5);
  EXPECT_THAT(reporter.texts, ElementsAre(HasSubstr(" poor:30 chanMode:0 fps:30 resolution:640X360")));

  signals.videoProfileApplied({.width = 640, .height = 360, .bitrateKbps = 600, .frameRate = 30});
  ASSERT_THAT(videoSettings, SizeIs(3)) << "the camera starts";
  EXPECT_EQ(videoSettings[2].frameRate, 5);

  EXPECT_THAT(videoReports(14, 900), IsEmpty());
  linkSamples(1, kLossy);
  EXPECT_THAT(videoReports(1, 900), IsEmpty());
  linkSamples(15, kLossy);
  EXPECT_THAT(videoReports(1, 900), ElementsAre(30));
  wait(10'000);
  EXPECT_THAT(videoReports(2, 300), ElementsAre(8));
  wait(59'900);
  EXPECT_THAT(videoReports(8, 900), IsEmpty());
  wait(100);
  EXPECT_THAT(videoReports(3, 900), ElementsAre(30));

  wait(10'000);
  EXPECT_THAT(videoReports(8, 0), IsEmpty()) << "a pause tells nothing of the line";
  EXPECT_THAT(videoReports(15, 300), IsEmpty());
  EXPECT_THAT(videoReports(1, 300), ElementsAre(8));
}

TEST_F(BroadcastingTest, KeepsTheProfilesFrameRateWhereTheLineBearsThat) {
  EXPECT_THAT(videoReports(1, 599, 599), IsEmpty()) << "nothing is known of the line";
  linkSamples(1, {.videoTxLoss = 1});
  EXPECT_THAT(videoReports(13, 300, 200), IsEmpty()) << "every estimate begins with that";
  EXPECT_THAT(videoReports(1, 300, 201), ElementsAre(30)) << "the start is over";
  linkSamples(15, {});
  EXPECT_THAT(videoReports(1, 300, 300), ElementsAre(8));
  EXPECT_THAT(videoReports(8, 599, 599), ElementsAre(30)) << "there is room again";
  linkSamples(1, {.videoTxLoss = 1});
  EXPECT_THAT(videoReports(1, 599, 599), ElementsAre(15));

  set(R"({"rtc.video.profile": [23, false]})");
  linkSamples(1, {});
  wait(20'000);
  EXPECT_THAT(videoReports(8, 219, 219), IsEmpty()) << "15 is that profile's own";
}

TEST_F(BroadcastingTest, UnusualSizesAreLeftAloneAndListenersHaveNoEngine) {
  set(R"({"rtc.video.profile": [60, false]})");
  videoSettings.clear();
  join();
  ASSERT_THAT(videoSettings, SizeIs(2)) << "from the end of the call before";
  EXPECT_EQ(videoSettings[0].autoResize, 1);
  EXPECT_EQ(videoSettings[1].frameRate, 15);
  linkSamples(16, {});
  EXPECT_THAT(videoReports(9, 300), IsEmpty());
  call.setClientRole(kRoleAudience);
  EXPECT_EQ(createNetObserver(call), nullptr);
}

TEST(FrameRateControlTest, EachSizeHasItsTiers) {
  const struct {
    int32_t width, height, profileRate;
    std::vector<uint32_t> kbps;
    std::vector<int32_t> applied;  // 0 for nothing
  } kCases[] = {
      {320, 240, 31, {501, 361, 251, 361, 80, 80, 251, 81}, {30, 24, 0, 0, 31, 31, 0, 6}},
      {320, 240, 30, {900, 900, 151}, {24, 0, 12}},
      {320, 240, 24, {900}, {15}},
      {640, 360, 30, {600, 181, 180}, {15, 5, 3}},
      {848, 480, 24, {900, 381, 281, 280}, {24, 11, 7, 5}},
      {1280, 720, 30, {981, 980, 621, 380}, {30, 24, 15, 5}},
  };
  for (const auto& [width, height, profileRate, kbps, applied] : kCases) {
    const VideoSettings profile = {
        .width = width, .height = height, .bitrateKbps = 2000, .frameRate = profileRate};
    FrameRateControl control(profile);
    LinkStats link;
    for (int i = 0; i < 15; ++i) control.update(link, 0, 0);
    for (int i = 0; i < 16; ++i) link.addSample(5, 0, 0);
    std::vector<int32_t> rates;
    for (uint32_t sample : kbps) {
      for (int i = 0; i < 8; ++i) link.addBandwidthSample(sample);
      rates.push_back(control.update(link, 0, 100'000 * (rates.size() + 1)).value_or(0));
    }
    EXPECT_EQ(rates, applied) << width << " at " << profileRate;
  }
}

TEST(FrameRateControlTest, GivesAnotherProfileTimeToGrow) {
  const VideoSettings small = {.width = 424, .height = 240, .bitrateKbps = 220, .frameRate = 15};
  const VideoSettings large = {.width = 640, .height = 360, .bitrateKbps = 600, .frameRate = 30};
  for (const int samples : {1, 16}) {
    FrameRateControl control(small);
    LinkStats link;
    for (int i = 0; i < 8; ++i) link.addBandwidthSample(219);
    for (int i = 0; i < samples; ++i) link.addSample(0, 0, 0);
    EXPECT_EQ(control.update(link, 219, 1000), 15);
    control.begin(large, 2000);
    EXPECT_EQ(control.frameRate(), 30);
    for (int i = 0; i < 16; ++i) link.addSample(0, 0, 0);
    for (int i = 0; i < 15; ++i) EXPECT_EQ(control.update(link, 219, 3000), std::nullopt) << samples;
    EXPECT_EQ(control.update(link, 219, 3000), 5) << samples;
  }
}

// The profile stays, and so does the line.
TEST(FrameRateControlTest, AnotherSourceGoesOnWithTheFrameRateThatTheLineBore) {
  const VideoSettings profile = {.width = 640, .height = 360, .bitrateKbps = 800, .frameRate = 15};
  for (const auto& [kbps, frameRate] : {std::pair(150, 3), {799, 15}}) {
    FrameRateControl control(profile);
    LinkStats link;
    for (int i = 0; i < 16; ++i) link.addSample(0, 0, 0);
    for (int i = 0; i < 16; ++i) link.addBandwidthSample(kbps);
    for (int i = 0; i < 16; ++i) control.update(link, kbps, 1000);
    control.begin(profile, 2000);
    for (int i = 0; i < 16; ++i) link.addBandwidthSample(150);
    for (int i = 0; i < 15; ++i) EXPECT_EQ(control.update(link, 150, 3000), std::nullopt) << kbps;
    EXPECT_EQ(control.frameRate(), frameRate) << kbps;
  }
}

TEST_F(BroadcastingTest, GradesItselfByItsAudioAndThePeersByItsVideo) {
  VosAudioReceiveReport heard;
  heard.user = kPeer;
  signals.audioStats(heard);
  EXPECT_THAT(grades(), ElementsAre("network 0 1 1", "network 2002 1 1"));
  linkSamples(1, {.txLoss = 90, .audioTxLoss = 21, .audioRxLoss = 6, .videoTxLoss = 10, .videoRxLoss = 16});
  EXPECT_THAT(grades(), ElementsAre("network 0 5 2", "network 2002 2 4"));
  videoReports(8, 350);
  EXPECT_THAT(grades(), Contains("network 2002 3 4"));
  signals.peerOffline(kPeer, 0);
  EXPECT_THAT(grades(), SizeIs(1));
}

TEST_F(BroadcastingTest, AlwaysTellsThePeersButNeverActsOnTheAudio) {
  EXPECT_CALL(*manager, setLinkCount).Times(0);
  for (const auto& [loss, copies] : {std::pair(0, 1), {1, 2}, {29, 3}, {30, 1}, {61, 2}}) {
    linkSamples(8, {.rxLoss = 60, .audioTxLoss = loss, .audioRxLoss = 60});
    EXPECT_THAT(tick(), SizeIs(2 * copies)) << loss;
  }
  EXPECT_THAT(log.take("video local uid(send)"), Contains(HasSubstr(" bwe:0 kbps:")));
  peerSays(losing(50), kNetworkWifi, 1);
  signals.endpointQuality({.cpu = 4});
  EXPECT_THAT(codecs, IsEmpty());
  EXPECT_THAT(reporter.audio, IsEmpty());
  EXPECT_THAT(reporter.video, IsEmpty());
}

TEST_F(BroadcastingTest, LogsWhatWasSentWithEachSequenceNumberOnce) {
  AudioLinkPacket packet;
  for (const auto& [seq, size] : {std::pair(1, 500), {2, 1000}, {1, 250}}) {
    packet.seq = static_cast<uint16_t>(seq);
    packet.payload.assign(size, 'a');
    observer->onOutgoingAudio(packet);
  }
  videoReports(2, 300);
  EXPECT_THAT(log.take("onVideoStat"),
              ElementsAre(HasSubstr("audio:5 video:4"), HasSubstr("audio:0 video:4")));
}

}  // namespace
}  // namespace vocta::rtc::netob::broadcasting
