/*
 * Checks the delay and render-time arithmetic, the timestamp map and the frame-delay, round-trip
 * and jitter estimators against numbers worked out by hand. The VCMTiming tests share a fixture
 * with a fake clock that they advance themselves, which makes the expected times predictable. The
 * other tests build their object directly and pass in the values it needs.
 */
#include "modules/video_coding/timing/timing.h"

#include <gmock/gmock.h>

#include <random>

#include "modules/video_coding/timing/inter_frame_delay.h"
#include "modules/video_coding/timing/jitter_estimator.h"
#include "modules/video_coding/timing/timestamp_map.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

class TimingTest : public testing::Test {
 protected:
  static int64_t Now() { return TickTime::Milliseconds(); }
  void DecodeFor(int ms, int frames) {
    for (int i = 0; i < frames; ++i) timing_.StopDecodeTimer(0, Now() - ms, Now());
  }

  // Has to stand before timing_, whose extrapolator reads the clock while it is constructed.
  ScopedFakeClock clock_{50'000};
  VCMTiming timing_{*Clock::GetRealTimeClock(), 0};
};

TEST_F(TimingTest, TargetIsJitterDecodingAndRenderingWithinThePlayoutDelays) {
  timing_.SetJitterDelay(50);
  DecodeFor(20, 5);
  // Five decodes do not count yet; the sixth makes 20 ms the required time.
  EXPECT_TRUE(timing_.EnoughTimeToDecode(5));
  DecodeFor(20, 1);
  EXPECT_FALSE(timing_.EnoughTimeToDecode(20));
  // This is 50 for jitter, 20 for decoding and 10 for rendering.
  EXPECT_EQ(timing_.TargetVideoDelay(), 80);
  EXPECT_EQ(timing_.MaxWaitingTime(Now() + 100, Now()), 70);
  timing_.set_min_playout_delay(200);
  EXPECT_EQ(timing_.TargetVideoDelay(), 200);
  // No timestamp has arrived, so now is the base, and the minimum of 200 outweighs the 50 in use.
  EXPECT_EQ(timing_.RenderTimeMs(1234, Now()), Now() + 200);
  timing_.set_max_playout_delay(100);
  EXPECT_EQ(timing_.TargetVideoDelay(), 100);
}

TEST_F(TimingTest, SlowDecodeIsForgottenAfterTenSeconds) {
  DecodeFor(40, 6);
  for (int second = 1; second <= 11; ++second) {
    TickTime::AdvanceFakeClock(1000);
    DecodeFor(4, 1);
    // The 40 ms still rule after nine seconds and are gone at the tenth.
    EXPECT_EQ(timing_.GetTimings().max_decode, second < 10 ? 40 : 4) << second;
  }
}

TEST_F(TimingTest, DelayCreepsAcrossTheWrapAndJumpsForALateFrame) {
  timing_.set_min_playout_delay(80);
  uint32_t timestamp = -4000;
  timing_.UpdateCurrentDelay(timestamp);
  timing_.set_min_playout_delay(200);
  for (const int expected : {83, 86, 89}) {
    timing_.UpdateCurrentDelay(timestamp += 3000);
    // The repeated timestamp allows no change, so each round adds just the 3 ms of its 3000 ticks.
    // The second round crosses the wrap.
    timing_.UpdateCurrentDelay(timestamp);
    EXPECT_EQ(timing_.GetTimings().current_delay, expected);
  }
  // With no decode time and 10 for rendering the frame is 30 late, and 89 + 30 = 119. The next
  // one, 510 late, stops at the target.
  timing_.UpdateCurrentDelay(Now(), Now() + 20);
  EXPECT_EQ(timing_.GetTimings().current_delay, 119);
  timing_.UpdateCurrentDelay(Now(), Now() + 500);
  EXPECT_EQ(timing_.GetTimings().current_delay, 200);
}

TEST_F(TimingTest, DelayFollowsAfterAPauseAcrossTheWrap) {
  timing_.set_min_playout_delay(80);
  timing_.UpdateCurrentDelay(-90'000);
  timing_.set_min_playout_delay(200);
  timing_.UpdateCurrentDelay(0);
  // The 90000 ticks are one second, which allows 100 ms on top of the 80.
  EXPECT_EQ(timing_.GetTimings().current_delay, 180);
}

TEST_F(TimingTest, RenderTimesSeeThroughJitterAndFollowALastingChangeOfDelay) {
  const VCMTiming dual(*Clock::GetRealTimeClock(), 1, &timing_);
  std::minstd_rand random(1);
  uint32_t timestamp = -500'000;
  for (const int delay : {0, 400}) {
    // A shift of 400 ms is 36000 ticks, far beyond the clamp, so 200 frames leave room for the 151
    // that an alarm needs at least.
    TickTime::AdvanceFakeClock(delay);
    for (int i = 0; i < (delay == 0 ? 10000 : 200); ++i) {
      TickTime::AdvanceFakeClock(40);
      timing_.IncomingTimestamp(timestamp += 3600, Now() + random() % 31);
    }
    // The timestamp lies 100 ms ahead and the jitter of 0 to 30 averages 15, hence 115. The dual
    // instance was given no arrivals; it reads the shared extrapolator.
    EXPECT_NEAR(dual.RenderTimeMs(timestamp + 9000, 0), Now() + 115, 10) << delay;
  }
  // Jitter may have put the last arrival up to 30 ms ahead, so the silence is at least 10070 ms,
  // still above the limit.
  TickTime::AdvanceFakeClock(10'100);
  timing_.IncomingTimestamp(77, Now());
  EXPECT_EQ(timing_.RenderTimeMs(977, 0), Now() + 10);
}

TEST(TimestampMapTest, DropsTheOldestAndKeepsLaterOnes) {
  VCMTimestampMap map(0);
  // Length 0 becomes ten slots that hold nine entries, so the tenth and eleventh push out 10 and
  // 20.
  for (int i = 1; i <= 11; ++i) EXPECT_EQ(map.Add(10 * i, {.render_time_ms = i}), i < 10 ? 0 : -1);
  EXPECT_FALSE(map.Pop(20));
  EXPECT_EQ(map.Pop(50).value().render_time_ms, 5);
  EXPECT_FALSE(map.Pop(30));
  // The search drops 60 to 100 on its way, which leaves the map empty.
  EXPECT_TRUE(map.Pop(110));
  EXPECT_TRUE(map.IsEmpty());
}

TEST(InterFrameDelayTest, CountsAcrossTheWrapAndRefusesOlderFrames) {
  VCMInterFrameDelay delay;
  EXPECT_EQ(delay.CalculateDelay(-1800, 1000), 0);
  // The timestamps are 3600 ticks or 40 ms apart and the arrivals 55, so the frame is 15 late.
  EXPECT_EQ(delay.CalculateDelay(1800, 1055), 15);
  EXPECT_EQ(delay.CalculateDelay(-900, 1060), std::nullopt);
}

TEST(RttFilterTest, BelievesAJumpAtTheFifthSample) {
  VCMRttFilter filter(0);
  filter.Update(0);
  for (int i = 0; i < 40; ++i) filter.Update(5000);
  for (int i = 1; i <= 5; ++i) {
    filter.Update(100 + i);
    // Samples are capped at 3000. Four low ones change nothing; the fifth makes 105, the largest
    // of them, the new result.
    EXPECT_EQ(filter.RttMs(), i < 5 ? 3000 : 105);
  }
}

TEST(JitterEstimatorTest, LearnsHowLongAKeyFrameTakesAndAddsRetransmissions) {
  VCMJitterEstimator estimator(0);
  EXPECT_EQ(estimator.GetJitterEstimate(1), 11);
  // 100 bytes in a ms: a key frame takes 180 ms longer.
  int previous = 2000;
  for (int i = 1; i <= 600; ++i) {
    const int bytes = i % 30 == 0 ? 20000 : 2000;
    estimator.UpdateEstimate((bytes - previous) / 100, bytes, false);
    previous = bytes;
  }
  const uint32_t estimate = estimator.GetJitterEstimate(1);
  EXPECT_NEAR(estimate, 191, 15);

  estimator.UpdateRtt(120);
  for (int nacks = 1; nacks <= 3; ++nacks) {
    estimator.FrameNacked();
    // Two nacks leave the estimate alone; the third adds the round trip of 120.
    EXPECT_EQ(estimator.GetJitterEstimate(1), nacks < 3 ? estimate : estimate + 120);
  }
}

}  // namespace
}  // namespace VoctaRTC
