#include "call_engine/statistics/receive_stat.h"

#include <gtest/gtest.h>

#include "call_engine/streams/seq_history.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kDeferMs = 500;

// A packet every 20 ms, sent and received; `lost` and `late` say what goes wrong with one.
template <class Lost, class LateMs>
void receive(ReceiveStat& stat, uint16_t firstSeq, int count, Lost lost, LateMs lateMs) {
  for (int i = 0; i < count; ++i) {
    if (lost(i)) continue;
    const auto sentMs = static_cast<uint16_t>(60000 + i * 20);
    stat.addPacket(static_cast<uint16_t>(firstSeq + i), sentMs, 10000u + i * 20 + lateMs(i), 100);
  }
}
constexpr auto never = [](int) { return false; };
constexpr auto inTime = [](int) { return 0; };

TEST(ReceiveStatTest, CountsLossJitterAndRatesAcrossTheWrapOfSequenceAndClock) {
  ReceiveStat stat(kDeferMs);
  receive(
      stat, 65500, 100, [](int i) { return i % 20 == 5; }, [](int i) { return i == 50 ? 450 : i % 10; });
  const auto result = stat.calculate(10000 + 2000 + kDeferMs, 1000);
  ASSERT_TRUE(result);
  EXPECT_EQ(result->window.firstSeq, 65500u);
  EXPECT_EQ(result->window.expected, 100);
  EXPECT_EQ(result->loss, 5);
  EXPECT_EQ(result->lossOver800Ms, 5);
  EXPECT_EQ(result->lossOver400Ms, 6);
  EXPECT_EQ(result->jitter100, 450);
  EXPECT_EQ(result->jitter95, 9);
  EXPECT_NEAR(result->bitrateKbps, 95 * 128 * 8 / 1980, 1);
  EXPECT_NEAR(result->packetRate, 48, 1);
}

TEST(ReceiveStatTest, WindowClosesOnlyAfterItsDurationAndDefer) {
  ReceiveStat stat(kDeferMs);
  receive(stat, 1, 200, never, inTime);
  EXPECT_FALSE(stat.calculate(9999 + 1000 + kDeferMs - 1, 1000));
  ASSERT_TRUE(stat.calculate(9999 + 1000 + kDeferMs + 10, 1000));
  // The next window begins where this one ended.
  const auto next = stat.calculate(10000 + 2200 + kDeferMs, 1000);
  ASSERT_TRUE(next);
  EXPECT_GT(next->window.firstSeq, 50u);
  EXPECT_EQ(next->loss, 0);
}

TEST(ReceiveStatTest, TooShortAWindowGivesNothing) {
  ReceiveStat stat(kDeferMs);
  receive(stat, 1, 45, never, inTime);  // 880 ms
  EXPECT_FALSE(stat.calculate(20000, 1000));
}

// Numbers and clocks have wrapped in the meantime.
TEST(ReceiveStatTest, BeginsAnewAfterALongPause) {
  ReceiveStat stat(kDeferMs);
  receive(stat, 1, 5, never, inTime);
  uint64_t nowMs = 10'000 + 3 * 65'536;
  for (uint16_t seq = 30'000; seq < 30'100; ++seq, nowMs += 20) {
    stat.addPacket(seq, static_cast<uint16_t>(nowMs), nowMs, 100);
  }
  const auto result = stat.calculate(nowMs + kDeferMs, 1000);
  ASSERT_TRUE(result);
  EXPECT_EQ(result->loss, 0);
  EXPECT_EQ(result->jitter100, 0);
}

TEST(SeqHistoryTest, NamesWhatAShortGapLeavesOut) {
  SeqHistory history;
  EXPECT_FALSE(history.insert(10, 100));
  EXPECT_TRUE(history.insert(10, 200));
  history.insert(12, 100);
  EXPECT_EQ(history.detectLoss(0, 10, 14), (std::vector<uint16_t>{11, 13}));
  EXPECT_EQ(history.detectLoss(0, 100, 149).size(), 48u);
  EXPECT_TRUE(history.detectLoss(0, 100, 150).empty());
  EXPECT_TRUE(history.detectLoss(0, SeqHistory::kNone, 5).empty());
  EXPECT_TRUE(history.detectLoss(0, 14, 10).empty());

  history.houseKeep(100, true);
  EXPECT_FALSE(history.insert(12, 300));
}

}  // namespace
}  // namespace vocta::rtc
