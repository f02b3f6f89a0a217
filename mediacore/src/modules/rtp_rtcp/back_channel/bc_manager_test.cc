/*
 * Drives a manager with crafted datagrams and a fake clock, and checks what it decides about
 * rates, parity, freezes and key frames. The fixture plays both ends: MeasureRoundTrips encodes,
 * waits and confirms frames, while Decide delivers a network report and at once asks for a
 * decision. Rates are in kbps, and a delay that has grown is a negative delay_trend_ms. Rows of a
 * table that are not parted by a Reset build on the state that the rows before them left.
 */
#include "modules/rtp_rtcp/back_channel/bc_manager.h"

#include <gmock/gmock.h>

#include <cmath>

#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "testing/transport/transport_tools.h"

namespace VoctaRTC::test {
namespace {

namespace profile = vocta::profile;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int k360p = 640 * 360;

class BcManagerTest : public testing::Test {
 protected:
  // The whole process shares these settings, so they are put back; otherwise a result would depend
  // on which tests ran before.
  ~BcManagerTest() override {
    profile::SetProfile("{}");
    gApplicationMode = 0;
    g_tv_fec = true;
    gLocalNetworkType = 2;
    BcManager::SetCodingScheme(kSingleStreamCoding);
  }

  void Receive(std::string_view hex) { EXPECT_TRUE(manager_.OnIncomingMessage(FromHex(hex))); }
  // The default 0x80 sets just the top bit, which reports this frame as good; lower bits tell of
  // the frames before it.
  void ReceiveFrame(uint32_t frame, uint8_t bits = 0x80) {
    char hex[32];
    std::snprintf(hex, sizeof hex, "aaaa08060001%08x%02x", frame, bits);
    Receive(hex);
  }
  BandwidthDecision Decide(const NetworkReport& report, int pixels = k360p) {
    manager_.OnIncomingMessage(NetworkDatagram(report));
    return manager_.check_bandwidth(pixels, true);
  }
  // Returns whether the last one was a spike.
  bool MeasureRoundTrips(int count, int delay_ms) {
    bool spike = false;
    for (; count > 0; --count, ++frame_) {
      // The clock moves only between encoding and confirmation, so the round trip is exactly
      // delay_ms. Consuming the frame empties the store, and frame_ rises across calls, so no
      // confirmation looks late.
      manager_.UpdateInfoAfterEncodeAFrame(frame_);
      clock_.Advance(delay_ms);
      ReceiveFrame(frame_);
      manager_.UpdateRoundTripDelay({&frame_, 1}, &spike, nullptr);
      manager_.ResetPositionInGoodBadInfoSend(frame_);
    }
    return spike;
  }
  Bytes Store() const { return Copy(manager_.GoodBadInfoSend().statuses()); }

  FakeClock clock_;
  BcManager manager_{7};
  uint32_t frame_ = 1;
};

TEST_F(BcManagerTest, FollowsBandwidthAndLoss) {
  // Level 0 sends no parity; at the other levels here, level n leaves n parts of n + 1 for video.
  // So 490 at level 3 leaves 367, and 531 at level 1 leaves 265, rounded down.
  const struct {
    uint16_t kbps;
    int loss_q15;
    uint32_t send_rate;
    int level;
    uint32_t video_rate;
  } steps[] = {{1000, 0, 450, 0, 450},    {500, 0, 469, 0, 469},     {500, 3277, 490, 3, 367},
               {500, 16384, 511, 2, 340}, {500, 16384, 531, 1, 265}, {200, 16384, 360, 1, 180}};
  for (const auto& step : steps) {
    EXPECT_EQ(Decide({.bandwidth_kbps = step.kbps, .loss = step.loss_q15 / 32768.0}).fec_level, step.level);
    EXPECT_EQ(manager_.fec_ratio_level(), step.level);
    EXPECT_EQ(manager_.GetTargetSendRate(), step.send_rate);
    EXPECT_EQ(manager_.GetTargetBitrate(), step.video_rate);
  }
}

// The send rate is 90% of the estimate, rounded down: 199 gives 179. On network 3 a report of 199
// is believed whole, 200 is halved, and 50 is raised to 80.
TEST_F(BcManagerTest, BelievesTheFirstReportWithinBounds) {
  const struct {
    int network;
    uint16_t reported;
    uint32_t estimate;
    uint32_t send_rate;
  } cases[] = {
      {2, 100, 200, 180}, {2, 400, 300, 270}, {3, 50, 80, 72}, {3, 199, 199, 179}, {3, 200, 100, 90}};
  for (const auto& row : cases) {
    manager_.Reset();
    gLocalNetworkType = row.network;
    Decide({.bandwidth_kbps = row.reported});
    EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), row.estimate);
    EXPECT_EQ(manager_.GetTargetSendRate(), row.send_rate);
  }
  // What came more slowly than it was sent measures the line.
  manager_.Reset();
  // The network is still 3 from the last row, yet the estimate may go below the 80 used there as a
  // floor: it is the reported 115 less 45.
  MeasureRoundTrips(1, 101);
  Decide({.bandwidth_kbps = 115, .rate_deviation_percent = -70});
  EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), 70u);
}

// The rows sit on thresholds. At a round trip of 300 ms, growth of 100 holds 512, 101 takes off 4,
// 201 takes off 8, and 251 drops the estimate to the reported 300.
TEST_F(BcManagerTest, SteersByTheDelay) {
  // The path's own round trip is 50 ms, the estimate 512, the reported bandwidth 300.
  const struct {
    int round_trip_ms;
    int grown_ms;
    uint32_t estimate;
  } cases[] = {{50, 19, 535},   {50, 29, 525},   {50, 49, 522},   {50, 50, 512},
               {200, 300, 512}, {300, 100, 512}, {300, 101, 508}, {300, 201, 504},
               {300, 251, 300}, {499, 101, 504}, {499, 151, 496}, {499, 201, 300}};
  for (const auto& row : cases) {
    manager_.Reset();
    Decide({.bandwidth_kbps = 600});
    MeasureRoundTrips(16, 20);
    MeasureRoundTrips(16, row.round_trip_ms);
    manager_.SetEstMaxVideoBandwidth(512);
    Decide({.bandwidth_kbps = 300, .delay_trend_ms = -row.grown_ms});
    EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), row.estimate) << row.round_trip_ms << " " << row.grown_ms;
  }
}

TEST_F(BcManagerTest, TellsAFarReceiverFromAFullLine) {
  // One long round trip proves nothing. A second of 550 ms after 600 shows a far receiver, but 700
  // is still rising, as with a filling queue.
  const struct {
    int first_ms;
    int next_ms;
    bool far;
  } cases[] = {{600, 600, true}, {600, 550, true}, {600, 700, false}, {400, 400, false}};
  for (const auto& row : cases) {
    manager_.Reset();
    MeasureRoundTrips(1, row.first_ms);
    EXPECT_FALSE(manager_.IsFar());
    MeasureRoundTrips(1, row.next_ms);
    EXPECT_EQ(manager_.IsFar(), row.far) << row.first_ms << " " << row.next_ms;
  }
}

TEST_F(BcManagerTest, LeavesRoomForTheVoiceWhenAQueueOverflows) {
  // When the overflow is recognised, the estimate becomes the reported 300 less 45, so 255. The
  // last two rows just miss it, with a deviation of -15 instead of -16 or a round trip of 100
  // instead of 101.
  const struct {
    double loss;
    int grown_ms;
    int round_trip_ms;
    uint32_t estimate;
    int deviation_percent = 0;
  } cases[] = {
      {0.1, 200, 201, 400}, {0, 100, 101, 255, -16}, {0, 100, 101, 400, -15}, {0, 100, 100, 400, -16}};
  for (const auto& row : cases) {
    manager_.Reset();
    Decide({.bandwidth_kbps = 600});
    MeasureRoundTrips(1, row.round_trip_ms);
    manager_.SetEstMaxVideoBandwidth(400);
    Decide({.bandwidth_kbps = 300,
            .loss = row.loss,
            .rate_deviation_percent = row.deviation_percent,
            .delay_trend_ms = -row.grown_ms});
    EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), row.estimate)
        << row.loss << " " << row.grown_ms << " " << row.round_trip_ms;
  }
  // On a narrow line a grown delay is enough.
  for (const auto& [before, after] : {std::pair{299u, 105u}, {300u, 300u}}) {
    // Without a Reset both pairs go on with one manager. An estimate of 299 counts as narrow and
    // falls to 150 less 45; 300 does not.
    manager_.SetEstMaxVideoBandwidth(before);
    MeasureRoundTrips(1, 201);
    Decide({.bandwidth_kbps = 150, .delay_trend_ms = -201});
    EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), after);
  }
}

TEST_F(BcManagerTest, TellsAFullLineWithoutAQueueFromALossyOne) {
  const auto estimate_on = [&](auto lost_share) {
    manager_.Reset();
    for (const int sent : {250, 200, 230, 210, 260, 300, 280, 320, 350}) {
      const double loss = lost_share(sent);
      // Rounding matters, since 250 * (180 / 250) may come out just under 180, which a plain cast
      // would cut to 179.
      Decide({.bandwidth_kbps = static_cast<uint16_t>(std::lround(sent * (1 - loss))), .loss = loss});
    }
    return manager_.GetEstMaxVideoBandwidth();
  };
  // This line carries 180 whatever is sent, so the loss is 0.1 at 200 but about 0.49 at 350, and
  // the estimate ends at 180 less 45. The other line's loss does not grow with the rate.
  EXPECT_EQ(estimate_on([](int sent) { return 1 - 180.0 / sent; }), 135u);
  EXPECT_GT(estimate_on([](int sent) { return sent % 20 ? 0.25 : 0.15; }), 300u);
}

TEST_F(BcManagerTest, GrowsAgainWhenOthersFillTheLine) {
  // What arrives while the queue stands: what is sent, or what a narrow line carries.
  for (const bool is_ours : {false, true}) {
    manager_.Reset();
    Decide({.bandwidth_kbps = 600});
    MeasureRoundTrips(16, 50);
    manager_.SetEstMaxVideoBandwidth(250);
    Decide({.bandwidth_kbps = 200});
    for (int report = 0; report < 10; ++report) {
      MeasureRoundTrips(4, report % 2 ? 300 : 400);  // TCP's queue goes up and down
      // Read before the report, this is the rate in force while it is made, so everything sent has
      // arrived. The fixed 150 stands for a line that carries no more.
      const auto sent = static_cast<uint16_t>(manager_.GetTargetSendRate());
      Decide({.bandwidth_kbps = is_ours ? uint16_t{150} : sent, .delay_trend_ms = report % 2 ? -250 : -350});
      // Both cases are cut at first; only later reports tell them apart.
      if (report == 2) EXPECT_LT(manager_.GetEstMaxVideoBandwidth(), 150u);
    }
    EXPECT_EQ(manager_.GetEstMaxVideoBandwidth() > 105, !is_ours);
  }
}

TEST_F(BcManagerTest, GrowsAgainThoughTheQueueOfOthersStillRises) {
  Decide({.bandwidth_kbps = 600});
  MeasureRoundTrips(16, 50);
  manager_.SetEstMaxVideoBandwidth(250);
  for (int report = 0; report < 24; ++report) {
    const int delay = report < 5 ? 400 + 300 * report : 1500 + report % 2 * 100;
    // The encoder takes a frame's confirmation after the network report that comes with it.
    manager_.OnIncomingMessage(NetworkDatagram({.bandwidth_kbps = 40, .delay_trend_ms = 50 - delay}));
    // Decide would deliver the report after the round trip, so its two halves are written out
    // around the confirmation.
    MeasureRoundTrips(1, delay);
    manager_.check_bandwidth(k360p, true);
  }
  EXPECT_GT(manager_.GetEstMaxVideoBandwidth(), 300u);
}

TEST_F(BcManagerTest, GrowsWhenOnlyPausesShowThatTheWayIsLonger) {
  Decide({.bandwidth_kbps = 600});
  MeasureRoundTrips(16, 50);
  manager_.SetEstMaxVideoBandwidth(300);
  for (int report = 0; report < 6; ++report) {
    MeasureRoundTrips(1, 1500);
    Decide({.bandwidth_kbps = 50});
  }
  EXPECT_GT(manager_.GetEstMaxVideoBandwidth(), 350u);
}

TEST_F(BcManagerTest, SeesItsOwnQueueOnAWayThatHasBecomeLonger) {
  Decide({.bandwidth_kbps = 600});
  MeasureRoundTrips(16, 50);
  manager_.SetEstMaxVideoBandwidth(100);
  // Each estimate starts from the one before. Growth adds 16, and a queue of its own cuts to the
  // reported 100 less 45. In the third row the round trip and the reported delay both rise by 300
  // ms; in the second only the round trip does.
  const struct {
    int round_trip_ms;
    int grown_ms;
    uint32_t estimate;
  } reports[] = {
      {800, 400, 116},   // the way is longer
      {1100, 400, 132},  // only the confirmations wait
      {1400, 700, 55},   // a queue of its own
      {800, 400, 100},   // has emptied
      {600, 200, 116},   // what falls, as others' queue does,
      {1000, 600, 132},  // may rise as far
  };
  for (const auto& report : reports) {
    MeasureRoundTrips(4, report.round_trip_ms);
    Decide({.bandwidth_kbps = 100, .delay_trend_ms = -report.grown_ms});
    EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), report.estimate)
        << report.round_trip_ms << " " << report.grown_ms;
  }
}

TEST_F(BcManagerTest, SeesItsOwnQueueThoughTheRoundTripJumpsBeforeTheReport) {
  Decide({.bandwidth_kbps = 600});
  MeasureRoundTrips(16, 50);
  MeasureRoundTrips(4, 500);
  Decide({.bandwidth_kbps = 100, .delay_trend_ms = -225});  // the way is longer
  manager_.SetEstMaxVideoBandwidth(250);
  EXPECT_TRUE(MeasureRoundTrips(1, 2600));
  // This decision knows the 2600 ms round trip but has no new report. It must not take the jump
  // for a longer way, or the next report's growth would not cut the estimate.
  manager_.check_bandwidth(k360p, true);
  Decide({.bandwidth_kbps = 100, .delay_trend_ms = -1200});
  EXPECT_LT(manager_.GetEstMaxVideoBandwidth(), 100u);
}

TEST_F(BcManagerTest, GrowsAgainWhenTheWayHasBecomeLonger) {
  Decide({.bandwidth_kbps = 600});
  MeasureRoundTrips(16, 50);
  manager_.SetEstMaxVideoBandwidth(300);
  for (int report = 0; report < 40; ++report) {
    MeasureRoundTrips(16, 180);
    Decide({.bandwidth_kbps = 250, .delay_trend_ms = -80});
  }
  EXPECT_GT(manager_.GetEstMaxVideoBandwidth(), 450u);
}

TEST_F(BcManagerTest, CapsByPictureSizeOrMaximum) {
  Decide({});
  // The pairs sit on both sides of each limit: 76800 pixels already get 666, and 307200 still do.
  // The Decide above uses up the first report, which has bounds of its own.
  for (const auto& [pixels, cap] : {std::pair{76799, 444u}, {76800, 666u}, {307200, 666u}, {307201, 1111u}}) {
    Decide({.bandwidth_kbps = 5000}, pixels);
    EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), cap);
  }
  manager_.SetMaxBandwidthSend(810);
  // Unlike the rates, the headroom is in bits per second, so this is 40 kbps.
  manager_.SetAudioBitRateHeadroom(40000);
  BcManager::SetCodingScheme(kDualStreamCoding);
  Decide({.bandwidth_kbps = 5000});
  EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), 1000u);
  EXPECT_EQ(manager_.GetTargetSendRate(), 810u);
}

TEST_F(BcManagerTest, SendsNoParityOrNothingWhenLittleIsLeft) {
  manager_.SetAudioBitRateHeadroom(100000);
  EXPECT_EQ(Decide({.loss = 0.2}).fec_level, 0);
  EXPECT_EQ(manager_.GetTargetBitrate(), 80u);
  manager_.Reset();
  // Headroom above the whole rate gives 0 and not a wrapped unsigned number.
  manager_.SetAudioBitRateHeadroom(900000);
  Decide({});
  EXPECT_EQ(manager_.GetTargetSendRate(), 0u);
}

TEST_F(BcManagerTest, CountsFreezesOfABroadcast) {
  gApplicationMode = kApplicationModeLive;
  Decide({.bandwidth_kbps = 100}, 1280 * 720);
  EXPECT_EQ(manager_.GetEstMaxVideoBandwidth(), 444u);
  clock_.Advance(35001);
  EXPECT_EQ(manager_.GetUplinkFreezeTime(), 0);
  // This loss begins a freeze of 1000 ms. Reading the time starts it anew, so it is told as 700
  // and then 300; reading the count clears that too.
  Decide({.loss = 0.25});
  clock_.Advance(700);
  EXPECT_EQ(manager_.GetUplinkFreezeTime(), 700);
  clock_.Advance(300);
  Decide({.bandwidth_kbps = 600});
  EXPECT_EQ(manager_.GetUplinkFreezeTime(), 300);
  EXPECT_EQ(manager_.GetUplinkFreezeCount(), 2u);
  EXPECT_EQ(manager_.GetUplinkFreezeCount(), 0u);
}

TEST_F(BcManagerTest, ABroadcastFitsIntoALineTooNarrowForIt) {
  gApplicationMode = kApplicationModeLive;
  Decide({.bandwidth_kbps = 300});
  EXPECT_EQ(manager_.GetTargetSendRate(), 199u);
  // In the second row 130 less 45 is 85, and 90% of it is 76. Two steps of 16 then give 101 and
  // 117, so 90 and 105. The last row reaches the cap of 666, so 599.
  const struct {
    NetworkReport report;
    uint32_t send_rate;
  } steps[] = {{{.bandwidth_kbps = 190}, 216},  // others lose packets, behind the relay
               {{.bandwidth_kbps = 130, .loss = 0.1, .delay_trend_ms = -200}, 76},
               {{.bandwidth_kbps = 70}, 90},
               {{.bandwidth_kbps = 80}, 105},
               {{.bandwidth_kbps = 800}, 599}};  // it has become wide
  for (const auto& step : steps) {
    MeasureRoundTrips(1, step.report.delay_trend_ms ? 250 : 50);
    Decide(step.report);
    EXPECT_EQ(manager_.GetTargetSendRate(), step.send_rate);
  }
}

TEST_F(BcManagerTest, ABroadcastGivesWayToHeavyLossesWithoutADelay) {
  gApplicationMode = kApplicationModeLive;
  Decide({.bandwidth_kbps = 300});
  // After one heavy loss the rate still rises to 216, as it does without loss in the test above.
  // The second in a row brings it below even the reported 60.
  Decide({.bandwidth_kbps = 80, .loss = 0.4});
  EXPECT_EQ(manager_.GetTargetSendRate(), 216u) << "one report may be chance";
  Decide({.bandwidth_kbps = 60, .loss = 0.26});
  EXPECT_EQ(manager_.GetTargetSendRate(), 44u);
}

TEST_F(BcManagerTest, HoldsPicturesBackWhileTheLineIsBusy) {
  const auto holds_back_after = [&](int ms) {
    // frame_ moves on only with a confirmation, so waits for one frame add up: 400 ms holds
    // nothing back, but 400 + 100 does, and for the next frame 300 + 130 does.
    manager_.UpdateInfoAfterEncodeAFrame(frame_);
    clock_.Advance(ms);
    return manager_.HoldsPictureBack();
  };
  EXPECT_FALSE(holds_back_after(450)) << "no report has come yet";
  MeasureRoundTrips(1, 20);
  EXPECT_FALSE(holds_back_after(400));
  EXPECT_TRUE(holds_back_after(100));
  ReceiveFrame(frame_++, 0);
  EXPECT_FALSE(holds_back_after(300)) << "a broken frame has also come through";
  EXPECT_TRUE(holds_back_after(130));
  EXPECT_FALSE(holds_back_after(500)) << "only another frame can tell";
  EXPECT_TRUE(holds_back_after(100));
}

TEST_F(BcManagerTest, RestoresItsRateAfterAResetOutsideTheFecMode) {
  g_tv_fec = false;
  manager_.SetTargetSendRate(640);
  manager_.SetFecCfgLevel(4);
  manager_.Reset();
  // The configured rate and level outlast Reset for the first decision; by the second, the rate
  // moves again.
  EXPECT_EQ(Decide({}).fec_level, 4);
  EXPECT_EQ(manager_.GetTargetSendRate(), 640u);
  Decide({});
  EXPECT_EQ(manager_.GetTargetSendRate(), 598u);
}

TEST_F(BcManagerTest, MendsTheStoreFromRedundancyBits) {
  Receive("aaaa080600010000000580");
  // 0xd0 is 1101 0000: frame 9 is good, as are 8 and 6, but 7 is bad. Frame 5 keeps the 1 from its
  // own report.
  Receive("aaaa0806000100000009d0");
  EXPECT_THAT(Store(), ElementsAre(1, 1, 0, 1, 1));
  EXPECT_EQ(manager_.StartFrameNumberSend(), 5u);
  ReceiveFrame(8, 0xff);
  ReceiveFrame(2000);
  manager_.ResetPositionInGoodBadInfoSend(6);
  EXPECT_THAT(Store(), ElementsAre(0, 1, 1));

  // It widens at its front, but not into what was consumed.
  manager_.ResetPositionInGoodBadInfoSend(100);
  // 0x5f is 0101 1111: frame 13 is bad, 12 good, 11 bad and 10 good. The bits beyond speak of
  // consumed frames and are dropped.
  ReceiveFrame(13, 0x5f);
  EXPECT_THAT(Store(), ElementsAre(1, 0, 1, 0));
  EXPECT_EQ(manager_.StartFrameNumberSend(), 10u);
}

TEST_F(BcManagerTest, ResetsWhenTheNumberingBeginsAgain) {
  ReceiveFrame(500);
  manager_.ResetPositionInGoodBadInfoSend(500);
  manager_.ResetInitialBandwidthSendFlag();
  // Frame 400 is merely late, being above 99. Frame 10 is small and 490 behind, so the manager
  // resets, which sets the flag again and drops this report too.
  ReceiveFrame(400);
  EXPECT_FALSE(manager_.GetInitialBandwidthSendFlag());
  ReceiveFrame(10);
  EXPECT_TRUE(manager_.GetInitialBandwidthSendFlag());
  EXPECT_THAT(Store(), IsEmpty());
}

TEST_F(BcManagerTest, BelievesTheReportsOfANewEncodersFrames) {
  ReceiveFrame(30);
  manager_.ResetPositionInGoodBadInfoSend(30);
  // Frame 1 is only 29 behind the consumed 30, which the store alone would call late. The
  // encoder's return to 0 has to end the old numbering, and the straggler 31 must not revive it.
  manager_.UpdateInfoAfterEncodeAFrame(0);
  ReceiveFrame(31);  // of the old one
  manager_.UpdateInfoAfterEncodeAFrame(1);
  ReceiveFrame(1);
  EXPECT_THAT(Store(), ElementsAre(1));
  EXPECT_EQ(manager_.StartFrameNumberSend(), 1u);
}

TEST_F(BcManagerTest, AsksForAKeyFrameOnRequestOrSilence) {
  // Silence counts only once a report has come. After that 5000 ms pass without a request, and
  // 5001 do not.
  clock_.Advance(9000);
  manager_.OnOutgoingMessage();
  ReceiveFrame(1);
  clock_.Advance(5000);
  manager_.OnOutgoingMessage();
  EXPECT_EQ(manager_.GetIntraRequestSend(), 0);
  clock_.Advance(1);
  manager_.OnOutgoingMessage();
  EXPECT_EQ(manager_.GetIntraRequestSend(), 1);

  BcManager copy(manager_);
  EXPECT_EQ(copy.PositionInGoodBadInfoSend(), 1u);
  copy.OnIncomingMessage(FromHex("aaaa030000"));
  EXPECT_EQ(copy.GetIntraRequestSend(), 2);
  EXPECT_EQ(manager_.GetIntraRequestSend(), 1);
}

TEST_F(BcManagerTest, SeesASpikeAcrossTheWrapOfItsTimes) {
  // The clock stands 850 ms before 2^32, so the ninth trip begins 50 ms before the wrap and ends
  // 50 ms after it, and must still measure 100.
  clock_.Advance((int64_t{1} << 32) - clock_.TimeInMilliseconds() - 850);
  EXPECT_FALSE(MeasureRoundTrips(16, 100));
  int32_t delay;
  manager_.GetRttAndLoss(&delay, nullptr);
  EXPECT_EQ(delay, 100);
  EXPECT_FALSE(MeasureRoundTrips(1, 600));
  EXPECT_TRUE(MeasureRoundTrips(1, 900));
}

TEST_F(BcManagerTest, ConsumesReportsForABroadcast) {
  Receive("aaaa08060004 00000001 40");
  manager_.OnIncomingMessage(NetworkDatagram({.bandwidth_kbps = 400, .loss = 0.5}));
  int32_t loss = 0;
  // As a first report 400 is taken as 300, of which 90% is 270. The call also consumes the
  // pictures and clears both flags.
  manager_.UpdateBweForBroadcast(k360p, nullptr, &loss);
  EXPECT_EQ(manager_.GetBadPictureCountSend(), 2u);
  EXPECT_EQ(loss, 18);
  EXPECT_EQ(manager_.GetTargetSendRate(), 270u);
  EXPECT_THAT(Store(), IsEmpty());
  EXPECT_FALSE(manager_.GetGoodBadInfSend() || manager_.GetBandwidthSendFlag());
}

TEST_F(BcManagerTest, ProtectsOneFrameInEachIntervalInItsFecMode) {
  manager_.SetFecMode(1);
  // An unconnected frame gets the level as given. At 99 ms the interval is still open; at 100 a
  // frame of state 1 is passed over, and the turn waits for the next one, of state 2.
  const struct {
    int after_ms;
    int frame_state;
    bool connected;
    int level;
  } frames[] = {{0, 0, false, 3}, {0, 0, true, 1}, {99, 0, true, 0}, {1, 1, true, 0}, {0, 2, true, 1}};
  for (const auto& frame : frames) {
    clock_.Advance(frame.after_ms);
    manager_.set_encoder_frame_state(frame.frame_state);
    manager_.set_fec_ratio_level(3, frame.connected, 100);
    EXPECT_EQ(manager_.fec_ratio_level(), frame.level);
  }
}

TEST_F(BcManagerTest, RefusesDatagramsThatAreCutOrUnknown) {
  const std::unique_ptr<MessageDispatcher> dispatcher = MessageDispatcher::Create(&manager_);
  for (const int type : {3, 4, 8, 9}) dispatcher->RegHandler(static_cast<MessageTypes>(type), &manager_);
  // Some entries are one byte short of an accepted datagram, as aaaa0300 is of aaaa030000; others
  // have a wrong start or a type without a handler.
  for (const char* hex : {"aa", "aaaa0300", "abaa030000", "aaaa0c0000", "aaaa090100", "aaaa080000",
                          "aaaa841200 11df0b00000d0000000e80000000800000", "aaaa080700 01 00000005 80",
                          "aaaa080600 09 00000005 80"}) {
    EXPECT_EQ(dispatcher->OnUdpMessage(FromHex(hex)), -1) << hex;
  }
  EXPECT_FALSE(manager_.GetGoodBadInfSend() || manager_.GetBandwidthSendFlag() ||
               manager_.GetIntraRequestSend());
  // The type byte may have its top bit set: 0x88 is handled like 0x08.
  EXPECT_EQ(dispatcher->OnUdpMessage(FromHex("aaaa880600 01 00000005 80")), 0);
  EXPECT_THAT(Store(), ElementsAre(1));
  EXPECT_FALSE(manager_.OnIncomingMessage(FromHex("80c80000")));
}

}  // namespace
}  // namespace VoctaRTC::test
