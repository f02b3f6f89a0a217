#include "modules/audio_coding/neteq/control/delay_manager.h"

#include <gtest/gtest.h>

#include <numeric>

#include "modules/audio_coding/codecs/audio_profile.h"
#include "modules/audio_coding/neteq/control/buffer_level_filter.h"
#include "modules/audio_coding/neteq/control/external_jitter.h"
#include "modules/audio_coding/neteq/test_clock.h"

namespace VoctaRTC {
namespace {

constexpr int kRate = 16'000;
constexpr int kPacketMs = 20;

class DelayManagerTest : public testing::Test {
 protected:
  DelayManagerTest() { delay_.SetPacketAudioLength(kPacketMs); }

  // The packet after `lost` others, `gap_ms` after the last one.
  void Arrive(int gap_ms, int lost = 0) {
    for (int ms = 0; ms < gap_ms; ms += 10) {
      clock_.now += 10;
      delay_.UpdateCounters(10);
    }
    packet_ += 1 + lost;
    delay_.Update(static_cast<uint16_t>(packet_), packet_ * 320, kRate, false);
  }
  void ArriveRegularly(int packets) {
    for (int i = 0; i < packets; ++i) Arrive(kPacketMs);
  }

  TestClock clock_;
  DelayManager delay_{300, clock_};
  uint32_t packet_ = 65'500;  // soon to wrap around
};

TEST_F(DelayManagerTest, StartsWithFourPackets) {
  EXPECT_EQ(delay_.TargetLevel(), 4 << 8);
  const auto& histogram = delay_.iat_vector();
  EXPECT_EQ(std::accumulate(histogram.begin(), histogram.end(), int64_t{0}), 1 << 30);
}

TEST_F(DelayManagerTest, LevelCoversUsualDelays) {
  ArriveRegularly(500);
  EXPECT_EQ(delay_.TargetLevel(), 1 << 8);
  EXPECT_NEAR(delay_.AverageIAT(), 0, 1000);
  const auto [lower, higher] = delay_.BufferLimits();
  EXPECT_EQ(lower, 1 << 8);
  EXPECT_EQ(higher, 2 << 8);

  // Packets that are lost aren't late.
  for (int i = 0; i < 100; ++i) Arrive(4 * kPacketMs, 3);
  EXPECT_EQ(delay_.TargetLevel(), 1 << 8);

  // Every fifth comes 40 ms late.
  for (int i = 0; i < 100; ++i) {
    Arrive(3 * kPacketMs);
    Arrive(0);
    Arrive(0);
    ArriveRegularly(2);
  }
  EXPECT_EQ(delay_.TargetLevel(), 3 << 8);
  EXPECT_EQ(delay_.least_required_delay_ms(), 60);
  ArriveRegularly(60'000 / kPacketMs);
  EXPECT_EQ(delay_.TargetLevel(), 1 << 8);
}

TEST_F(DelayManagerTest, AStandstillIsNoPeak) {
  ArriveRegularly(500);
  for (const int gap_ms : {200, 200, 3000, 200}) {
    Arrive(gap_ms);
    ArriveRegularly(100);
  }
  EXPECT_EQ(delay_.TargetLevel(), 10 << 8);
}

TEST_F(DelayManagerTest, RecurringPeaksAreCovered) {
  ArriveRegularly(500);
  for (int peak = 0; peak < 3; ++peak) {
    Arrive(200);
    for (int i = 0; i < 9; ++i) Arrive(0);
    EXPECT_EQ(delay_.PeakFound(), peak == 2);  // periods are known from the second on
    ArriveRegularly(250);
  }
  EXPECT_EQ(delay_.TargetLevel(), 10 << 8);
  ArriveRegularly(500);
  EXPECT_EQ(delay_.TargetLevel(), 1 << 8);
}

TEST_F(DelayManagerTest, EpisodeThatRecursAfter20SecondsIsForeseen) {
  ArriveRegularly(500);
  for (int episode = 0; episode < 3; ++episode) {
    Arrive(400);
    for (int i = 0; i < 19; ++i) Arrive(0);
    if (episode < 2) ArriveRegularly((20'000 - 400) / kPacketMs);
  }
  ArriveRegularly(15'000 / kPacketMs);
  EXPECT_EQ(delay_.TargetLevel(), 1 << 8);
  ArriveRegularly(2'000 / kPacketMs);
  EXPECT_EQ(delay_.TargetLevel(), (500 / kPacketMs) << 8);
  ArriveRegularly(5'000 / kPacketMs);
  EXPECT_EQ(delay_.TargetLevel(), 1 << 8);
}

TEST_F(DelayManagerTest, KeepsTheLimits) {
  EXPECT_TRUE(delay_.SetMaximumDelay(0));
  EXPECT_FALSE(delay_.SetMinimumDelay(5000));  // more than 3/4 of the buffer
  EXPECT_TRUE(delay_.SetMinimumDelay(4500));
  EXPECT_TRUE(delay_.SetMinimumDelay(200));
  EXPECT_FALSE(delay_.SetMaximumDelay(100));
  ArriveRegularly(100);
  EXPECT_EQ(delay_.TargetLevel(), 10 << 8);

  EXPECT_TRUE(delay_.SetMinimumDelay(0));
  EXPECT_TRUE(delay_.SetDerivedMinimumDelay(120));
  delay_.AdjustMinDelayForMultiFrame(60);
  Arrive(kPacketMs);
  EXPECT_EQ(delay_.TargetLevel(), 6 << 8);
  EXPECT_TRUE(delay_.SetMaximumDelay(100));
  Arrive(kPacketMs);
  EXPECT_EQ(delay_.TargetLevel(), 5 << 8);
}

TEST_F(DelayManagerTest, AnotherCodecsNumbersAreNoDelay) {
  ArriveRegularly(500);
  delay_.Reset();
  // They change again once a packet has been decoded and its length is known.
  for (int i = 0; i < 2; ++i) {
    packet_ -= 300;
    ArriveRegularly(2);
    EXPECT_LE(delay_.TargetLevel(), 4 << 8) << i;
    delay_.SetPacketAudioLength(kPacketMs);
  }
}

TEST_F(DelayManagerTest, JumpsBackDoNotAddUpWithoutEnd) {
  delay_.set_streaming_mode(true);
  for (int i = 0; i < 1000; ++i) Arrive(kPacketMs, 0x7fff);  // half a turn of the numbers
  delay_.SetPacketAudioLength(300);
  for (int i = 0; i < 2; ++i) Arrive(kPacketMs, 0x7fff);
  EXPECT_EQ(delay_.least_required_delay_ms(), 0x8000 * 300);
}

TEST(BufferLevelFilterTest, FollowsTheBufferAndCountsStretchesAtOnce) {
  BufferLevelFilter filter;
  filter.SetTargetBufferLevel(1);
  for (int i = 0; i < 1000; ++i) filter.Update(5, 0, 320);
  EXPECT_NEAR(filter.filtered_current_level(), 5 << 8, 60);
  const int before = filter.filtered_current_level();
  filter.Update(5, 640, 320);
  EXPECT_NEAR(filter.filtered_current_level(), before - 512, 10);
  filter.Update(5, 1 << 30, 320);  // timestamps jumped
  EXPECT_EQ(filter.filtered_current_level(), 0);
}

TEST(ExternalJitterTest, IsSmoothedAndCapped) {
  TestClock clock;
  ExternalJitter jitter(clock);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(jitter.Update(50, false, 0), 100);
  EXPECT_EQ(jitter.Update(-1, false, 0), std::nullopt);
  EXPECT_EQ(jitter.Update(3000, false, 0), 218);  // 0.2 * 900 + 0.8 * 48
  EXPECT_EQ(jitter.Update(3000, true, 0), 1359);  // 0.5 * 2500 + 0.5 * 218
}

class AudienceProfile : public AudioProfile {
 public:
  AudienceProfile() { Install(this); }
  ~AudienceProfile() override { Install(nullptr); }
  int32_t GetInt(const char* key, int32_t absent) const override { return 1; }
  bool GetBool(const char* key, bool absent) const override { return true; }
};

TEST(ExternalJitterTest, AudiencesDelayGrowsAtOnceAndShrinksLater) {
  const AudienceProfile profile;
  TestClock clock;
  clock.now = 1;
  ExternalJitter jitter(clock);
  EXPECT_EQ(jitter.Update(500, true, 0), 600);
  EXPECT_EQ(jitter.Update(1900, true, 0), 1200);
  for (int i = 0; i < 20; ++i) jitter.Update(0, true, 0);
  clock.now += 79'000;
  EXPECT_EQ(jitter.Update(0, true, 0), 1200);
  clock.now += 2000;
  EXPECT_EQ(jitter.Update(0, true, 0), 900);
}

}  // namespace
}  // namespace VoctaRTC
