#include <gmock/gmock.h>

#include "system_wrappers/clock.h"
#include "system_wrappers/logging/test_trace.h"
#include "video_engine/receive/vie_remb.h"
#include "video_engine/receive/wrapping_bitrate_estimator.h"

namespace VoctaRTC {
namespace {

using namespace testing;

TEST(VieRembTest, ReportsEvery200MsAndAtOnceWhenTheEstimateFalls) {
  const ScopedFakeClock clock;
  const std::unique_ptr<RtpRtcp> module = RtpRtcp::CreateRtpRtcp({});
  TraceCapture trace;
  VieRemb remb;
  const auto reports = [&](int estimates, int interval_ms, uint32_t bitrate_bps) {
    const auto count = [&] {
      return std::ranges::count_if(trace.Lines(), Matches(HasSubstr("SetREMBData")));
    };
    const auto before = count();
    for (int i = 0; i < estimates; ++i) {
      TickTime::AdvanceFakeClock(interval_ms);
      remb.OnReceiveBitrateChanged({1}, bitrate_bps);
    }
    return count() - before;
  };
  remb.AddRembSender(module.get());
  EXPECT_EQ(reports(8, 50, 1'000'000), 0);
  remb.AddReceiveChannel(module.get());
  EXPECT_EQ(reports(8, 50, 1'000'000), 2);
  EXPECT_EQ(reports(1, 1, 960'000), 1);
  EXPECT_EQ(reports(1, 1, 940'000), 0);
}

TEST(WrappingBitrateEstimatorTest, BeginsAnewWhenAbsoluteSendTimesComeOrStayAway) {
  const ScopedFakeClock clock;
  VieRemb remb;
  WrappingBitrateEstimator estimator(remb, *Clock::GetRealTimeClock(), 100'000, kAimdControl);
  const auto has_estimate_after = [&](int packets, uint32_t absolute_send_time) {
    for (int i = 0; i < packets; ++i) {
      TickTime::AdvanceFakeClock(20);
      const int64_t now_ms = TickTime::Milliseconds();
      estimator.IncomingPacket(now_ms, 1000,
                               {.timestamp = static_cast<uint32_t>(now_ms * 90),
                                .ssrc = 1,
                                .extension = {.absolute_send_time = absolute_send_time}});
      estimator.Process();
    }
    std::vector<uint32_t> ssrcs;
    uint32_t bitrate_bps = 0;
    return estimator.LatestEstimate(&ssrcs, &bitrate_bps);
  };
  EXPECT_TRUE(has_estimate_after(150, 0));
  EXPECT_FALSE(has_estimate_after(1, 5));
  EXPECT_TRUE(has_estimate_after(150, 5));
  EXPECT_TRUE(has_estimate_after(29, 0));
  EXPECT_TRUE(has_estimate_after(1, 5));
  EXPECT_TRUE(has_estimate_after(29, 0));
  EXPECT_FALSE(has_estimate_after(1, 0));
}

}  // namespace
}  // namespace VoctaRTC
