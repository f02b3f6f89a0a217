/*
 * Feeds the statistics classes with made-up playback and packet histories and checks the reports
 * against values worked out by hand. Play() imitates the jitter buffer's calls for each output
 * block, and Report() ends the period, so a second report shows what was reset. All sizes are for
 * 16 kHz, with blocks of 10 ms and packets of 20 ms.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "modules/audio_coding/neteq/control/delay_manager.h"
#include "modules/audio_coding/neteq/statistics/rtcp.h"
#include "modules/audio_coding/neteq/statistics/statistics_calculator.h"
#include "modules/audio_coding/neteq/test_clock.h"

namespace VoctaRTC {
namespace {

constexpr int kRate = 16'000;

class StatisticsCalculatorTest : public testing::Test {
 protected:
  StatisticsCalculatorTest() {
    statistics_.SetFrameSize(160);
    statistics_.SetPackSize(320);
  }

  void Play(int blocks, Operations operation) {
    for (int i = 0; i < blocks; ++i) {
      // The step has to be advanced first, as the two calls after it mark the current one.
      statistics_.IncreaseCounter(160, kRate);
      statistics_.SetCurrOperation(operation);
      statistics_.CorrectCurrOperation(operation);
    }
  }
  NetEqNetworkStatistics Report() {
    NetEqNetworkStatistics report;
    statistics_.GetNetworkStatistics(kRate, 800, 320, delay_, &report);
    return report;
  }

  // Declared before `delay_`, which is constructed with it.
  TestClock clock_;
  DelayManager delay_{300, clock_};
  StatisticsCalculator statistics_;
};

TEST_F(StatisticsCalculatorTest, CountsLossesInBursts) {
  Play(50, kOperationNormal);
  Play(10, kOperationExpand);
  Play(20, kOperationNormal);
  Play(25, kOperationExpand);
  Play(20, kOperationNormal);
  // The loss rate comes from this count and not from the concealed blocks, so both have to be
  // given. 125 blocks were played, of which 35 were lost, and 80 of every 160 samples accelerated
  // make one half, or 8192.
  statistics_.LostSamples(35 * 160);
  statistics_.AcceleratedSamples(125 * 80);
  NetEqNetworkStatistics report = Report();
  EXPECT_EQ(report.lost_frames, 18);
  EXPECT_EQ(report.longest_loss_burst, 13);
  EXPECT_EQ(report.long_bursts, 1);
  EXPECT_EQ(report.long_burst_time_ms, 250);
  EXPECT_EQ(report.packet_loss_rate, 35 * 16384 / 125);
  EXPECT_EQ(report.accelerate_rate, 8192);
  EXPECT_EQ(report.current_buffer_size_ms, 50);
  EXPECT_EQ(report.preferred_buffer_size_ms, 80);

  report = Report();  // all starts again
  EXPECT_EQ(report.lost_frames, 0);
  EXPECT_EQ(report.packet_loss_rate, 0);
}

// Between two packets 200 ms were concealed, of which the sender had left out all but one packet's.
TEST_F(StatisticsCalculatorTest, SkippedSilenceIsNoLoss) {
  statistics_.SetOrigPackSize(320, 0);
  Play(1, kOperationNormal);
  statistics_.InsertStatHeader(10, 1000);
  Play(20, kOperationExpand);
  Play(1, kOperationNormal);
  // One packet is missing, so the first two concealed blocks, steps 1 and 2, stay marked as its
  // 320 samples. The excess of 2880 samples clears the other 18, and the two left make one frame.
  statistics_.InsertStatHeader(12, 1000 + 11 * 320);
  Play(5, kOperationNormal);
  EXPECT_EQ(Report().lost_frames, 1);
}

TEST_F(StatisticsCalculatorTest, CountsPackets) {
  for (const uint16_t number : {1, 2, 2, 3}) {
    statistics_.RecordSeqNumber(number, false, false);
    // The repeated number 2 counts as an arrival too, so three of four are in time.
    statistics_.PacketExpired(number == 3);
    statistics_.IncFrameNumber(number == 3);
  }
  statistics_.IncDecodedFrameNumber(true);
  statistics_.IncDecodedFrameNumber(false);
  const NetEqNetworkStatistics report = Report();
  EXPECT_EQ(report.distinct_packets_received, 3);
  EXPECT_EQ(report.in_time_packet_share, 75);
  EXPECT_EQ(report.packets_inserted, 4);
  EXPECT_EQ(report.late_packets_inserted, 1);
  EXPECT_EQ(report.decode_calls, 2);
  EXPECT_EQ(report.decode_calls_with_output, 1);
  EXPECT_EQ(Report().in_time_packet_share, 0);
}

TEST_F(StatisticsCalculatorTest, WaitingTimesAreTheLastHundred) {
  // The ring overwrites 0 to 49, which leaves 50 as the smallest.
  for (int i = 0; i < 150; ++i) statistics_.StoreWaitingTime(i);
  std::vector<int> times;
  statistics_.WaitingTimes(&times);
  EXPECT_EQ(times.size(), 100u);
  EXPECT_EQ(*std::ranges::min_element(times), 50);
  statistics_.WaitingTimes(&times);
  EXPECT_TRUE(times.empty());
}

TEST(RtcpTest, CountsAcrossTheWrapAround) {
  Rtcp rtcp;
  rtcp.Init(65'534);
  uint32_t timestamp = 0;
  for (const uint16_t number : {65'534, 65'535, 0, 1}) {
    // The transit time is the same for each packet, so no jitter builds up.
    rtcp.Update(number, timestamp, timestamp + 100);
    timestamp += 320;
  }
  RtcpStatistics report;
  rtcp.GetStatistics(false, &report);
  EXPECT_EQ(report.extended_highest_sequence_number, 65'537u);
  EXPECT_EQ(report.cumulative_lost, 0u);
  EXPECT_EQ(report.jitter, 0u);

  // Four numbers, 2 to 5, were expected since the last report and one came, which gives 3 * 256 /
  // 4 = 192. The first change of transit adds a sixteenth of 320 to the jitter, which is 20.
  rtcp.Update(5, timestamp, timestamp + 420);  // three are lost, and it's 320 late
  for (int i = 0; i < 2; ++i) {
    rtcp.GetStatistics(true, &report);
    EXPECT_EQ(report.cumulative_lost, 3u);
    EXPECT_EQ(report.fraction_lost, 192);
    EXPECT_EQ(report.jitter, 20u);
  }
  // The first call closes the period with the losses. The second covers one without packets, where
  // the fraction is 0.
  rtcp.GetStatistics(false, &report);
  rtcp.GetStatistics(false, &report);
  EXPECT_EQ(report.fraction_lost, 0);
}

}  // namespace
}  // namespace VoctaRTC
