#include "modules/rtp_rtcp/pacing/paced_sender.h"

#include <gmock/gmock.h>

#include "testing/transport/transport_tools.h"

namespace VoctaRTC::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class PacedSenderTest : public testing::Test, public PacedSender::Callback {
 protected:
  PacedSenderTest() { pacer_.SetStatus(true); }

  bool TimeToSendPacket(uint32_t, uint16_t number, int64_t) override {
    numbers_.push_back(number);
    times_.push_back(now_);
    return accepts_;
  }
  int32_t TimeToSendPadding(int32_t bytes) override { return padding_.emplace_back(bytes); }

  bool Queue(uint16_t number, int bytes, PacedSender::Priority priority = PacedSender::kNormalPriority) {
    return pacer_.SendPacket(priority, 1, number, -1, bytes);
  }
  void RunUntil(int end_ms) {
    while (now_ < end_ms) {
      now_ += pacer_.TimeUntilNextProcess();
      clock_.Advance(pacer_.TimeUntilNextProcess());
      pacer_.Process();
    }
  }

  FakeClock clock_;
  PacedSender pacer_{this, 800, 1};
  int now_ = 0;
  bool accepts_ = true;
  std::vector<int> numbers_;
  std::vector<int> times_;
  std::vector<int> padding_;
};

TEST_F(PacedSenderTest, SpreadsPacketsAtItsRate) {
  for (const uint16_t number : {1, 2, 2, 3, 4, 5}) EXPECT_FALSE(Queue(number, 1200));
  RunUntil(20);
  EXPECT_EQ(pacer_.QueueInMs(), 20);
  RunUntil(100);
  EXPECT_THAT(times_, ElementsAre(5, 15, 25, 40, 50));
  pacer_.SetStatus(false);
  EXPECT_TRUE(Queue(6, 1200));
}

TEST_F(PacedSenderTest, LetsUrgentPacketsTrickleWhileInDebt) {
  Queue(1, 100, PacedSender::kLowPriority);
  Queue(2, 100);
  Queue(3, 50000, PacedSender::kHighPriority);
  RunUntil(200);
  EXPECT_THAT(numbers_, ElementsAre(3, 2, 1));
  EXPECT_THAT(times_, ElementsAre(5, 40, 110));
}

TEST_F(PacedSenderTest, PadsOnlyWhenNothingWaits) {
  pacer_.UpdateBitrate(800, 160, 400);
  Queue(1, 200);
  pacer_.Pause();
  RunUntil(5);
  pacer_.Resume();
  accepts_ = false;
  RunUntil(10);
  EXPECT_THAT(padding_, IsEmpty());
  accepts_ = true;
  RunUntil(20);
  EXPECT_THAT(times_, ElementsAre(10, 15));
  EXPECT_THAT(padding_, ElementsAre(50, 100));
}

}  // namespace
}  // namespace VoctaRTC::test
