#include "tactics/link_stats.h"

#include <gtest/gtest.h>

#include <vector>

#include "common/clock.h"

namespace vocta::rtc::netob {
namespace {

uint64_t g_nowMs = 0;

class LinkStatsTest : public ::testing::Test {
 protected:
  LinkStatsTest() {
    g_nowMs = 1'000'000;
    setSteadyClock([] { return g_nowMs; });
  }
  ~LinkStatsTest() override { setSteadyClock(nullptr); }
};

LinkStats withLosses(const std::vector<uint32_t>& losses) {
  LinkStats link;
  for (uint32_t loss : losses) link.addSample(loss, loss, 2 * loss);
  return link;
}

TEST_F(LinkStatsTest, TheAverageNeedsSixteenSamplesAndFavoursTheNewest) {
  LinkStats link = withLosses({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 101});
  EXPECT_EQ(link.avgTxLoss(), 0u);
  link.addSample(16, 0, 32);
  EXPECT_EQ(link.avgTxLoss(), 13u);
  EXPECT_EQ(link.avgRxLoss(), 5u);
  EXPECT_EQ(link.avgRtt(), 27u);
}

TEST_F(LinkStatsTest, JudgesByTheLastFourOrEight) {
  const struct {
    std::vector<uint32_t> losses;
    bool isTxBad, isRxBad, isGood;
  } kCases[] = {
      {{100, 100, 100}, false, false, false},
      {{40, 40, 40, 40}, true, true, false},
      {{40, 40, 40, 39}, false, false, false},
      {{41, 41, 41, 41, 0, 0, 0}, false, false, false},
      {{41, 41, 41, 41, 0, 0, 0, 0}, false, true, false},
      {{41, 41, 41, 41, 41, 0, 0, 0}, true, true, false},
      {{0, 0, 0, 0, 0, 0, 0}, false, false, false},
      {{20, 19, 0, 0, 0, 0, 0, 0}, false, false, true},
      {{20, 20, 0, 0, 0, 0, 0, 0}, false, false, false},
  };
  for (const auto& [losses, isTxBad, isRxBad, isGood] : kCases) {
    const LinkStats link = withLosses(losses);
    EXPECT_EQ(std::tuple(link.isTxLossBad(40), link.isRxLossBad(40), link.isRxLossGood(20)),
              std::tuple(isTxBad, isRxBad, isGood))
        << ::testing::PrintToString(losses);
  }
}

TEST_F(LinkStatsTest, ForgetsAfter320Seconds) {
  LinkStats byNewest, byOldest(LinkStats::Expiry::kByOldest);
  for (int sample = 1; sample <= 12; ++sample, g_nowMs += 30'000) {
    byNewest.addSample(0, 0, 0);
    byOldest.addSample(0, 0, 0);
    byNewest.addBandwidthSample(500);
  }
  EXPECT_EQ(byNewest.txLoss().size(), 12u);
  EXPECT_EQ(byOldest.txLoss().size(), 1u);
  byNewest.addBandwidthSample(9);
  byNewest.addBandwidthSample(9);
  EXPECT_TRUE(byNewest.bandwidthExceeds(499));
  g_nowMs += 320'001;
  byNewest.addSample(0, 0, 0);
  byNewest.addBandwidthSample(500);
  EXPECT_EQ(byNewest.txLoss().size(), 1u);
  EXPECT_FALSE(byNewest.bandwidthExceeds(499));
}

}  // namespace
}  // namespace vocta::rtc::netob
