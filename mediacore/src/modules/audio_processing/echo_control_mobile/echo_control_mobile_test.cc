/*
 * Runs the mobile echo controller on recorded speech and room echo, and checks its far history,
 * echo detector and processing stage by themselves. The signal tests share a fixture that feeds
 * played and captured sound in pieces of 160 samples, in place, and keeps the high band and each
 * piece's echo status for the checks.
 */
#include <gtest/gtest.h>

#include "modules/audio_processing/echo_control_mobile/aecm_core.h"
#include "modules/audio_processing/echo_control_mobile/aecm_detectors.h"
#include "modules/audio_processing/echo_control_mobile/vrtc_aecm.h"
#include "modules/audio_processing/testing/streams.h"
#include "testing/sounds/room.h"

namespace VoctaRTC {
namespace {

using namespace streams;

constexpr int kRate = 16000;  // of a band

class EchoControlMobileTest : public testing::Test {
 protected:
  // The high band is steady noise; `high` is what becomes of it.
  Signal Run(const Signal& far, const Signal& near, MobileEchoConfig config = {}, int delay_ms = 0) {
    // Init restores the default configuration and the start phase, so it must come before
    // set_config; thus one instance can serve several runs.
    VrtcAecm_Init(aecm.get(), 32000);
    VrtcAecm_set_config(aecm.get(), config);
    high = NoiseAt(-40, near.size());
    states.clear();
    return InPieces(near, 160, [&](int16_t* piece, size_t at) {
      VrtcAecm_BufferFarend(aecm.get(), &far[at], 160, nullptr, 0);
      EXPECT_EQ(VrtcAecm_Process(aecm.get(), piece, nullptr, piece, 160, delay_ms, &high[at], &high[at], 0),
                0);
      VrtcAecm_get_echo_status(aecm.get(), &states.emplace_back());
    });
  }

  decltype(Own(VrtcAecm_Create, VrtcAecm_Free)) aecm = Own(VrtcAecm_Create, VrtcAecm_Free);
  Signal high;
  std::vector<int> states;
};

TEST_F(EchoControlMobileTest, TheNearVoicePassesAndItsHighBandAfterAThousandBlocks) {
  const Signal near = RecordedSpeech(1, 7);
  const Signal out = Run(Signal(near.size()), near, {}, 40);
  // The 40 ms count as 50 and are steady from the first call, so the sixth call of 160 samples
  // completes the 60 ms and still passes. The core takes over with the seventh.
  constexpr int kStart = 6 * 160;
  EXPECT_TRUE(std::equal(near.begin(), near.begin() + kStart, out.begin()));
  EXPECT_NEAR(Dbfs(std::span(high).first(kStart)), -40, 1);
  EXPECT_EQ(std::ranges::count(std::span(high).subspan(kStart, 999 * 64), 0), 999 * 64);
  // The silence ends at sample 960 + 63936 = 64896, before the five seconds given here.
  EXPECT_NEAR(Dbfs(high, 5 * kRate), -41, 2);
  EXPECT_NEAR(GainDb(near, out, kRate), 0, 0.2);
}

TEST_F(EchoControlMobileTest, TakesTheEchoOnEachRouting) {
  const Signal far = RecordedSpeech(0, 6);
  const Signal echo = sounds::InRoom({.microphone_rate = kRate, .echo_loss_db = 10}, far, Signal(far.size()));
  for (const int16_t routing : {1, 3}) {
    EXPECT_LT(GainDb(echo, Run(far, echo, {.echo_mode = routing, .magic_id = 12}), 2 * kRate), -15)
        << routing;
    EXPECT_GT(std::ranges::count(states, 1), 200);
    EXPECT_LT(Dbfs(high, 5 * kRate), -55) << "the high band is for the near end alone";
  }
}

TEST(MobileFarHistoryTest, FollowsTheKnownDelayAroundItsEnd) {
  MobileFarHistory history;
  int16_t next = 1;
  for (const int delay : {0, 100, 100, 176, 30, 0}) {
    Signal in(80), out(80);
    for (int16_t& sample : in) sample = next++;
    VrtcAecm_BufferFarFrame(history, in);
    VrtcAecm_FetchFarFrame(history, out, delay);
    // The input is a ramp, so a delay shows as a difference: the second frame, 81 to 160, delayed
    // by 100 gives 20 zeros and then 1 to 60.
    for (size_t i = 0; i < in.size(); ++i) ASSERT_EQ(out[i], std::max(in[i] - delay, 0)) << delay;
  }
}

TEST(EchoPresenceDetectorTest, FollowsTheDelaysQualityUntilItIsSureOfAnEcho) {
  aecm::EchoPresenceDetector detector;
  const auto is_absent_after = [&](int decisions, int quality) {
    for (int block = 0; block < 512 * decisions; ++block) detector.DetectEchoPresence(true, quality);
    return detector.is_absent();
  };
  EXPECT_TRUE(is_absent_after(1, 5000));
  EXPECT_FALSE(is_absent_after(1, 12000));
  EXPECT_TRUE(is_absent_after(1, 5000));
  // Four decisions in a row for an echo settle it: the three against it that follow change
  // nothing, while a single one did above.
  EXPECT_FALSE(is_absent_after(4, 12000));
  EXPECT_FALSE(is_absent_after(3, 5000));
}

TEST(EchoControlMobileStageTest, KeepsAGivenEchoPathAcrossARestart) {
  const auto apm = AudioProcessing::Create(0);
  EchoControlMobile& stage = apm->echo_control_mobile();
  Signal path(65);
  EXPECT_EQ(stage.GetEchoPath(path.data(), 130), -12);
  stage.Enable(true);
  ASSERT_EQ(stage.GetEchoPath(path.data(), 130), 0);
  EXPECT_EQ(path[1], 1590);
  EXPECT_EQ(stage.SetEchoPath(path.data(), 129), -6);
  EXPECT_EQ(stage.set_routing_mode(static_cast<RoutingMode>(5)), -6);

  // This differs from the core's own path, so finding it after the change of rate shows that the
  // stage gave it back.
  const Signal given(65, 777);
  stage.SetEchoPath(given.data(), 130);
  apm->set_sample_rate_hz(8000);
  stage.GetEchoPath(path.data(), 130);
  EXPECT_EQ(path, given);
}

}  // namespace
}  // namespace VoctaRTC
