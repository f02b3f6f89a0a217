#include "modules/video_coding/media_optimization/media_optimization.h"

#include <gmock/gmock.h>

#include "modules/video_coding/media_optimization/fec_tables.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC::media_optimization {
namespace {

using testing::ElementsAre;

class MediaOptimizationTest : public testing::Test,
                              public VCMProtectionCallback,
                              public VCMQMSettingsCallback {
 protected:
  MediaOptimizationTest() {
    optimization_.SetEncodingData(
        {.max_bps = 1'000'000, .frame_rate = 15, .start_bps = 500'000, .width = 640, .height = 360});
    optimization_.RegisterProtectionCallback(this);
  }

  // Offers 15 frames a second. Returns how many were not dropped.
  int Offer(int frames, uint32_t bytes, const VideoContentMetrics* metrics = nullptr) {
    int kept = 0;
    for (int i = 0; i < frames; ++i) {
      TickTime::AdvanceFakeClock(i % 3 == 0 ? 66 : 67);
      timestamp_ += 6000;
      optimization_.UpdateIncomingFrameRate();
      if (optimization_.DropFrame()) continue;
      optimization_.UpdateContentData(metrics);
      optimization_.UpdateWithEncodedData(bytes, timestamp_, kVideoFrameDelta);
      ++kept;
    }
    return kept;
  }

  int32_t ProtectionRequest(const FecProtectionParams* delta, const FecProtectionParams* key, uint32_t* video,
                            uint32_t* nack, uint32_t* fec) override {
    delta_ = *delta;
    key_ = *key;
    *video = sent_video_;
    *nack = *fec = sent_protection_ / 2;
    return 0;
  }
  int32_t SetVideoQMSettings(uint32_t frame_rate, uint32_t width, uint32_t height) override {
    settings_.push_back(std::to_string(width) + "x" + std::to_string(height) + "@" +
                        std::to_string(frame_rate));
    return 0;
  }

  ScopedFakeClock clock_{50'000};
  MediaOptimization optimization_{0, *Clock::GetRealTimeClock()};
  uint32_t timestamp_ = 0;
  FecProtectionParams delta_;
  FecProtectionParams key_;
  uint32_t sent_video_ = 0;
  uint32_t sent_protection_ = 0;
  std::vector<std::string> settings_;
};

TEST_F(MediaOptimizationTest, FecFollowsTheWorstLossOfTenSeconds) {
  optimization_.EnableProtectionMethod(true, kFec);
  for (int second = 0; second < 12; ++second) {
    Offer(15, 4000);
    optimization_.SetTargetRates(500'000, second == 0 ? 25 : 0, 50);
    EXPECT_EQ(delta_.protection_factor, second < 10 ? 64 : 0) << second;
    EXPECT_EQ(key_.protection_factor, second < 10 ? 170 : 0);
  }
}

TEST_F(MediaOptimizationTest, ProtectionTakesItsShareButAtMostHalf) {
  sent_video_ = 400'000;
  sent_protection_ = 100'000;
  EXPECT_EQ(optimization_.SetTargetRates(1'800'000, 0, 50), 1'000'000);
  optimization_.EnableProtectionMethod(true, kNack);
  EXPECT_EQ(optimization_.SetTargetRates(1'000'000, 0, 50), 800'000);
  sent_video_ = 0;
  EXPECT_EQ(optimization_.SetTargetRates(1'000'000, 0, 50), 500'000);
  optimization_.EnableProtectionMethod(false, kFec);
  EXPECT_TRUE(optimization_.IsProtectionMethodEnabled(kNack));
}

TEST_F(MediaOptimizationTest, DropsWhatExceedsTheRate) {
  EXPECT_EQ(Offer(150, 4000), 150);
  EXPECT_EQ(optimization_.InputFrameRate(), 15);
  EXPECT_EQ(optimization_.SentFrameRate(), 15);
  EXPECT_NEAR(optimization_.SentBitRate(), 500'000, 20'000);
  EXPECT_NEAR(Offer(600, 5555), 450, 15);
  EXPECT_NEAR(Offer(600, 12500), 200, 15);
  optimization_.EnableFrameDropper(false);
  EXPECT_EQ(Offer(30, 12500), 30);
}

TEST_F(MediaOptimizationTest, MutesWithHysteresis) {
  optimization_.EnableAutoMuting(100'000, 10'000);
  for (const auto& [bps, muted] :
       {std::pair(100'000, false), {99'999, true}, {110'000, true}, {110'001, false}}) {
    optimization_.SetTargetRates(bps, 0, 50);
    EXPECT_EQ(Offer(1, 100), !muted) << bps;
  }
}

TEST_F(MediaOptimizationTest, AsksForASmallerPictureAndLaterForTheOldOne) {
  optimization_.EnableFrameDropper(false);
  optimization_.EnableProtectionMethod(true, kNack);
  optimization_.RegisterVideoQMCallback(this);
  const VideoContentMetrics fast_and_plain = {0.3f, 0.01f, 0.01f, 0.01f};
  for (const uint32_t bps : {70'000, 600'000}) {
    optimization_.SetTargetRates(sent_video_ = bps, 0, 50);
    for (int second = 0; second < 10; ++second) {
      Offer(15, bps / 8 / 15, &fast_and_plain);
      optimization_.SetTargetRates(bps, 0, 50);
    }
  }
  EXPECT_THAT(settings_, ElementsAre("480x270@15", "640x360@15"));
}

TEST(HybridMethodTest, LeavesShortRoundTripsAndLowRatesToRetransmission) {
  struct Case {
    uint16_t width, height;
    float kbps, frame_rate;
    uint32_t rtt_ms;
    bool delta_fec, key_fec;
    int max_frames;
  };
  constexpr Case kCases[] = {{640, 360, 500, 15, 10, false, true, 1},
                             {640, 480, 100, 15, 50, true, true, 2},
                             {640, 480, 80, 15, 50, false, false, 2},
                             {320, 240, 120, 15, 50, true, true, 2},
                             {640, 360, 500, 30, 150, true, true, 6}};
  for (const Case& c : kCases) {
    VCMNackFecMethod method(20, VCMNackFecMethod::kNoThreshold);
    method.UpdateParameters({.rtt_ms = c.rtt_ms,
                             .loss_probability = 0.1f,
                             .bitrate_kbps = c.kbps,
                             .frame_rate = c.frame_rate,
                             .width = c.width,
                             .height = c.height});
    EXPECT_EQ(method.RequiredProtectionFactorD() > 0, c.delta_fec) << c.kbps;
    EXPECT_EQ(method.RequiredProtectionFactorK() > 0, c.key_fec) << c.kbps;
    EXPECT_EQ(method.MaxFramesFec(), c.max_frames);
  }
}

TEST(FecTablesTest, Entries) {
  EXPECT_EQ(CodeRateXor(0, 128), 0);
  EXPECT_EQ(CodeRateXor(6, 25), 17);
  EXPECT_EQ(CodeRateXor(49, 128), 127);
  EXPECT_EQ(AvgFecRecoveryXor(1, 1, 51), 41);   // 51 x 0.8
  EXPECT_EQ(AvgFecRecoveryXor(2, 3, 51), 35);   // 51 x (2 x 0.64 + 0.8) / 3
  EXPECT_EQ(AvgFecRecoveryXor(1, 24, 128), 4);  // that of a loss of 10
}

class QmResolutionTest : public testing::Test {
 protected:
  // One period in which the encoder meets its target.
  std::string Select(float kbps) {
    selector_.UpdateRates(kbps, kbps, frame_rate_, 0);
    selector_.ResetRates();
    selector_.UpdateRates(kbps, kbps, frame_rate_, 0);
    selector_.UpdateContent(&content_);
    VCMResolutionScale decision;
    EXPECT_EQ(selector_.SelectResolution(&decision), 0);
    frame_rate_ = static_cast<int>(decision.frame_rate);
    selector_.UpdateCodecParameters(frame_rate_, decision.codec_width, decision.codec_height);
    return std::to_string(decision.codec_width) + "@" + std::to_string(frame_rate_);
  }

  VCMQmResolution selector_;
  int frame_rate_ = 30;
  VideoContentMetrics content_ = {0.1f, 0.01f, 0.01f, 0.01f};
};

TEST_F(QmResolutionTest, TwoStepsToAHalfBecomeOneToAQuarter) {
  selector_.Initialize(200, 30, 640, 480, 1);
  EXPECT_THAT((std::vector{Select(200), Select(150), Select(900), Select(900), Select(900)}),
              ElementsAre("480@30", "320@30", "480@30", "640@30", "640@30"));
}

TEST_F(QmResolutionTest, TakesAStepToExactlyTheLimitAlsoAfterOthersWereUndone) {
  selector_.Initialize(50, 30, 640, 480, 1);
  EXPECT_THAT((std::vector{Select(50), Select(900), Select(900), Select(50)}),
              ElementsAre("320@30", "480@30", "640@30", "320@30"));
  // A ninth: a quarter of the pixels, and two thirds of two thirds of the frames.
  content_ = {0.1f, 0.1f, 0.1f, 0.1f};
  EXPECT_THAT((std::vector{Select(20), Select(20), Select(20)}), ElementsAre("320@20", "320@13", "320@13"));
}

TEST_F(QmResolutionTest, StillDetailedContentLosesFramesUnlessItHasThreeLayers) {
  content_ = {0.01f, 0.1f, 0.1f, 0.1f};
  selector_.Initialize(50, 30, 640, 480, 1);
  EXPECT_THAT((std::vector{Select(50), Select(50), Select(900)}), ElementsAre("640@15", "640@15", "640@30"));
  selector_.Initialize(50, 30, 640, 480, 3);
  EXPECT_EQ(Select(50), "480@30");
  // The next size would have 135 rows.
  selector_.Initialize(10, 30, 320, 180, 3);
  EXPECT_EQ(Select(10), "320@30");
}

}  // namespace
}  // namespace VoctaRTC::media_optimization
