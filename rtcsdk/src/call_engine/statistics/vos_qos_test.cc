#include "call_engine/statistics/vos_qos.h"

#include <gtest/gtest.h>

namespace vocta::rtc {
namespace {

TEST(VosQosTest, GradesEachDirectionOnceItsWindowIsLongEnough) {
  struct Case {
    uint32_t sent, received;
    int loss, level, count;
  };
  constexpr Case kCases[] = {
      {90, 50, 0, kQualityUnknown, 0},   {91, 91, 0, kQualityExcellent, 1},
      {100, 95, 5, kQualityGood, 1},     {100, 101, 0, kQualityExcellent, 1},
      {100, 102, 0, kQualityUnknown, 0}, {100, 50, 50, kQualityVeryBad, 1},
  };
  for (const Case& c : kCases) {
    VosQos qos(0);
    for (uint32_t i = 0; i < c.received; ++i) qos.countAudioReceived();
    VosPing1Response report;
    report.audio.serverSent = c.sent;
    EXPECT_EQ(qos.calculate(report).audioRxLoss, c.loss) << c.sent << "/" << c.received;
    bool isTx = true;
    const QualityLevelTracker& worse = qos.worseQuality(isTx);
    EXPECT_EQ(worse.level, c.level) << c.sent << "/" << c.received;
    EXPECT_EQ(isTx, c.level == kQualityUnknown);
  }
}

TEST(VosQosTest, BadAndVeryBadAreOneRun) {
  QualityLevelTracker tracker;
  for (NetworkQuality grade : {kQualityBad, kQualityVeryBad, kQualityBad}) tracker.update(grade, 40);
  EXPECT_EQ(tracker.count, 3);
  tracker.update(kQualityPoor, 20);
  EXPECT_EQ(tracker.count, 1);
}

TEST(VosQosTest, RttIsTheMeanOfTheSmallestFour) {
  VosQos qos(0);
  for (uint16_t rtt : {100, 20, 30, 40, 50}) qos.onRtt(rtt);
  EXPECT_EQ(qos.rtt(), 35);
}

}  // namespace
}  // namespace vocta::rtc
