/*
 * Feeds two receivers' managers with made-up reports and checks what ReceiverFeedback makes of
 * them. It uses the VP8 rules, so at most 16 good frames are kept and reports without a common
 * frame are consumed.
 */
#include "modules/video_coding/codecs/receiver_feedback.h"

#include <gmock/gmock.h>

#include "modules/video_coding/codecs/h264/testing/streams.h"

namespace VoctaRTC::h264_testing {
namespace {

using ::testing::ElementsAre;

// The feedback object holds plain pointers to the two managers, which the fixture owns.
class ReceiverFeedbackTest : public ::testing::Test {
 protected:
  ReceiverFeedbackTest() {
    feedback_.Register(1, &first_);
    feedback_.Register(2, &second_);
  }

  // One character for each frame, counting up from `from`: '+' is decoded, anything else is not.
  static void Report(BcManager& manager, uint32_t from, std::string_view outcomes) {
    for (char outcome : outcomes) ReportPicture(manager, from++, outcome == '+');
  }

  ScopedFakeClock clock_;
  BcManager first_{1};
  BcManager second_{2};
  ReceiverFeedback feedback_{ReceiverFeedback::kVp8Rules};
};

TEST_F(ReceiverFeedbackTest, AFrameIsGoodOnceAllHaveDecodedIt) {
  Report(first_, 0, "++-+++");
  // The second receiver has no report yet, so the first's stays pending.
  EXPECT_EQ(feedback_.TakePictureReports().frames, 0);
  Report(second_, 0, "+-++");
  const auto reports = feedback_.TakePictureReports();
  // Both have reported on frames 0 to 3. The second missed 1 and the first missed 2, which leaves
  // 0 and 3.
  EXPECT_EQ(reports.frames, 4);
  EXPECT_EQ(reports.round_trip_ms, std::nullopt);
  EXPECT_THAT(feedback_.good_frames(), ElementsAre(0, 3));

  // What only the first had reported has waited.
  Report(first_, 6, "+");
  Report(second_, 4, "++");
  feedback_.TakePictureReports();
  EXPECT_THAT(feedback_.good_frames(), ElementsAre(0, 3, 4, 5));
}

TEST_F(ReceiverFeedbackTest, ALongReportKeepsItsNewestFrame) {
  for (BcManager* manager : {&first_, &second_}) Report(*manager, 0, std::string(40, '+'));
  EXPECT_EQ(feedback_.TakePictureReports().good_frames, 40);
  const auto good = feedback_.good_frames();
  ASSERT_EQ(good.size(), 16u);
  // Of the 32 places, the first 31 hold frames 0 to 30 and the last one ends up with 39. The final
  // 16 places are then 16 to 30 and 39.
  EXPECT_THAT((std::array{good[0], good[14], good[15]}), ElementsAre(16, 30, 39));
}

TEST_F(ReceiverFeedbackTest, ATimeoutOutranksAReceiversRequest) {
  first_.SetIntraRequestSend(kIntraRequestByTimeout);
  second_.SetIntraRequestSend(kIntraRequestByReceiver);
  EXPECT_EQ(feedback_.TakeIntraRequest(15), kIntraRequestByTimeout);
  // Taking a request clears it for every receiver.
  EXPECT_EQ(feedback_.TakeIntraRequest(15), kNoIntraRequest);
}

TEST_F(ReceiverFeedbackTest, TakesTheBestRateWithTheStrongestProtection) {
  first_.SetTargetSendRate(600);
  second_.SetTargetSendRate(300);
  second_.SetFecCfgLevel(2);
  // Setting rates is no news; only a network report or a delay spike is.
  EXPECT_FALSE(feedback_.TakeBandwidth(640 * 360, false));
  ReportNetwork(first_, 1000, 0);
  ReportNetwork(second_, 400, 0.3);
  const auto bandwidth = feedback_.TakeBandwidth(640 * 360, false).value();
  EXPECT_GT(first_.GetTargetSendRate(), second_.GetTargetSendRate());
  EXPECT_EQ(bandwidth.send_rate, first_.GetTargetSendRate());
  // The second's level 2 applies to the group, so a third of the first's rate goes to parity.
  EXPECT_EQ(bandwidth.video_rate, bandwidth.send_rate * 2 / 3);
  EXPECT_EQ(bandwidth.loss_class, 0);
  EXPECT_FALSE(feedback_.TakeBandwidth(640 * 360, false));
}

TEST_F(ReceiverFeedbackTest, AReportMovesOnlyItsReceiversRate) {
  for (BcManager* manager : {&first_, &second_}) ReportNetwork(*manager, 300, 0.05);
  EXPECT_EQ(feedback_.TakeBandwidth(640 * 360, false)->fec_level, 0);
  const uint32_t before = second_.GetTargetSendRate();
  for (int report = 0; report < 3; ++report) {
    ReportNetwork(first_, 300, 0);
    // The second has no new report, so its stored decision supplies the loss although the first
    // now reports none.
    EXPECT_EQ(feedback_.TakeBandwidth(640 * 360, false)->loss_percent, 1) << "the second's still counts";
  }
  EXPECT_GT(first_.GetTargetSendRate(), before);
  EXPECT_EQ(second_.GetTargetSendRate(), before);
}

}  // namespace
}  // namespace VoctaRTC::h264_testing
