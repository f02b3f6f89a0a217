/*
 * Drives the rate counter, the estimator, the rate control and the controller with made-up times,
 * so that the expected rates can be worked out by hand. The estimator test runs the whole chain
 * from packet arrival to observer, while the rate control test feeds in detector states directly.
 * A change to a constant in those classes will show up here as a changed number.
 */
#include "modules/rtp_rtcp/bitrate/bitrate.h"

#include <gmock/gmock.h>

#include "modules/rtp_rtcp/bitrate/bitrate_controller.h"
#include "modules/rtp_rtcp/bitrate/remote_bitrate_estimator.h"
#include "modules/rtp_rtcp/bitrate/remote_rate_control.h"
#include "testing/transport/transport_tools.h"

namespace VoctaRTC::test {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pair;

TEST(Bitrate, AveragesItsIntervalsByTheirLength) {
  FakeClock clock;
  Bitrate counter(&clock);
  counter.Process();
  for (const int interval_ms : {250, 750}) {
    counter.Update(1000);
    clock.Advance(interval_ms);
    counter.Process();
  }
  // The intervals give 32000 and 10664 bit/s, as bytes per second are cut to 1333 before the
  // factor 8. Weighted, that is (32000 * 250 + 10664 * 750) / 1000.
  EXPECT_EQ(counter.BitrateLast(), 15998u);
  counter.Update(4000);
  clock.Advance(1000);
  EXPECT_EQ(counter.BitrateNow(), 23999u);
  clock.Advance(10000);
  // The open interval is now 11 s long, beyond the limit, so only the mean is left.
  EXPECT_EQ(counter.BitrateNow(), 15998u);
}

TEST(RemoteBitrateEstimator, BacksOffWhenFramesComeEverLater) {
  struct : RemoteBitrateObserver {
    void OnReceiveBitrateChanged(const std::vector<uint32_t>&, uint32_t bitrate) override {
      said[frame] = bitrate;
    }
    int frame = 0;
    std::map<int, double> said;
  } observer;
  FakeClock clock;
  const auto estimator =
      AbsoluteSendTimeRemoteBitrateEstimatorFactory().Create(&observer, &clock, kMimdControl, 0);
  for (int& frame = observer.frame; frame <= 110; ++frame) {
    // The timestamps stay 40 ms apart, so from frame 101 on each frame comes 10 ms later than due.
    clock.Advance(frame > 100 ? 50 : 40);
    estimator->IncomingPacket(clock.TimeInMilliseconds(), 1000, {.timestamp = frame * 3600u, .ssrc = 1});
    if (frame % 25 == 0) estimator->Process();
  }
  // At frame 106 the window holds 12 packets, or 192000 bit/s, and 90 % is 172800. At frame 110,
  // 200 ms later, it holds 11, or 176000; near the maximum the factor is 95 %, which gives 167200.
  EXPECT_THAT(observer.said,
              ElementsAre(Pair(25, DoubleNear(216486, 216)), testing::Key(50), testing::Key(75),
                          testing::Key(100), Pair(106, 172800), Pair(110, 167200)));

  std::vector<uint32_t> ssrcs;
  uint32_t bitrate;
  EXPECT_TRUE(estimator->LatestEstimate(&ssrcs, &bitrate));
  // Just over the time-out of a stream, so Process drops the only one and the estimate with it.
  clock.Advance(2001);
  estimator->Process();
  EXPECT_FALSE(estimator->LatestEstimate(&ssrcs, &bitrate));
}

TEST(RemoteRateControl, RisesToWhatCameInWhileTheQueueDrained) {
  RemoteRateControl control;
  int64_t now = 0;
  const auto update = [&](BandwidthUsage state, uint32_t incoming) {
    control.Update({state, incoming, 1}, now += 1000);
    return control.UpdateBandwidthEstimate(now);
  };
  update(kBwUnderusing, 200'000);
  EXPECT_EQ(update(kBwOverusing, 200'000), 180'000u);
  EXPECT_EQ(update(kBwUnderusing, 400'000), 180'000u);
  // Far above the maximum that it knew, so it takes 90 %.
  EXPECT_EQ(update(kBwNormal, 400'000), 360'000u);
  // A further rise would pass 1.5 * 200000 = 300000, so the rate stays.
  EXPECT_EQ(update(kBwNormal, 200'000), 360'000u);
  EXPECT_EQ(update(kBwOverusing, 10'000), 30'000u);
}

TEST(BitrateController, TakesTheStartRateOfASoleObserver) {
  struct : BitrateObserver {
    void OnNetworkChanged(uint32_t, uint8_t, uint32_t) override { FAIL(); }
  } first, second;
  FakeClock clock;
  const auto controller = BitrateController::CreateBitrateController(&clock, false);
  uint32_t bps;
  EXPECT_FALSE(controller->AvailableBandwidth(&bps));
  controller->SetBitrateObserver(&first, 500'000, 100'000, 3'000'000);
  // Still the sole observer, so 800000 replaces 500000; the second observer's start rate doesn't.
  controller->SetBitrateObserver(&first, 800'000, 100'000, 3'000'000);
  controller->SetBitrateObserver(&second, 300'000, 100'000, 3'000'000);
  controller->RemoveBitrateObserver(&first);
  controller->Process();
  ASSERT_TRUE(controller->AvailableBandwidth(&bps));
  EXPECT_EQ(bps, 800'000u);
}

}  // namespace
}  // namespace VoctaRTC::test
