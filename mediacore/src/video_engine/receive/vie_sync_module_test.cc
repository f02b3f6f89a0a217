/*
 * Runs the sync module by hand, without a process thread, against a fake voice and a fixture that
 * plays the callback. A round calls Process, which may write a new delay into the very field that
 * the fixture reports as the video's delay, so a round sees what the one before it set. The mode
 * globals choose between smoothed and immediate following.
 */
#include "video_engine/receive/vie_sync_module.h"

#include <gmock/gmock.h>

#include "common_video/video_mode.h"

namespace VoctaRTC {
namespace {

using namespace testing;

struct Voice : VoEVideoSync {
  int GetDelayEstimate(uint32_t, int* jitter, int* playout) override {
    *jitter = jitter_ms;
    *playout = 20;
    return 0;
  }
  int Release() override { return 0; }
  int GetPlayoutBufferSize(int&) override { return -1; }
  int SetMinimumPlayoutDelay(uint32_t, int) override { return -1; }
  int SetInitialPlayoutDelay(uint32_t, int) override { return -1; }
  int GetLeastRequiredDelayMs(uint32_t) override { return -1; }
  int SetInitTimestamp(uint32_t, uint32_t) override { return -1; }
  int SetInitSequenceNumber(uint32_t, int16_t) override { return -1; }
  int GetPlayoutTimestamp(uint32_t, uint32_t&) override { return -1; }
  int GetNTP(uint32_t, uint32_t&, uint32_t&) override { return -1; }
  int GetLastReceivedTimestamp(uint32_t, uint32_t&) override { return -1; }
  int GetLastReceivedTimeMs(uint32_t, int64_t&) override { return -1; }
  void RequestFileRestart() override {}
  bool TakeFileRestartRequest() override { return false; }

  int jitter_ms = 100;
};

class SyncModuleTest : public Test, ViEDelaySyncCallback {
 protected:
  // The first test counts on g_tv_fec being true without setting it, so the globals must be put
  // back.
  ~SyncModuleTest() override {
    g_tv_fec = true;
    gApplicationMode = 0;
  }

  std::vector<int> Rounds(int count) {
    std::vector<int> delays;
    for (int i = 0; i < count; ++i) {
      sync_.Process();
      delays.push_back(video_delay_ms_);
    }
    return delays;
  }

  int video_delay_ms_ = 400;
  Voice voice_;
  ViESyncModule sync_{this, &voice_};

 private:
  int GetVideoDelayInMs(uint32_t) override { return video_delay_ms_; }
  int SetVideoMinimumDelay(uint32_t, int delay_ms) override { return video_delay_ms_ = delay_ms; }
  // Process takes user 7 from this list, so no test needs ConfigureSync.
  std::vector<uint32_t> GetRemoteUserListForSync() override { return {7}; }
};

TEST_F(SyncModuleTest, EvpVideoFollowsTheSmoothedVoice) {
  // The target is 100 + 20 = 120: first 0.3 * 120 = 36, then 0.7 * 36 + 36 = 61.2, cut to 61.
  EXPECT_THAT(Rounds(5), ElementsAre(36, 61, 78, 90, 99));
  voice_.jitter_ms = 0;
  // Two rounds keep 99, two aim at the device's 20 (0.8 * 99 + 4 = 83.2), and then the target is 0
  // (0.8 * 70 = 56).
  EXPECT_THAT(Rounds(6), ElementsAre(99, 99, 83, 70, 56, 44));
  sync_.EnableAvSync(false);
  EXPECT_THAT(Rounds(1), ElementsAre(0));
}

TEST_F(SyncModuleTest, StandardVideoIsAsLateAsTheVoice) {
  g_tv_fec = false;
  video_delay_ms_ = 0;
  EXPECT_THAT(Rounds(1), ElementsAre(0)) << "the first picture doesn't wait";
  video_delay_ms_ = 400;
  EXPECT_THAT(Rounds(2), ElementsAre(120, 120));
}

TEST_F(SyncModuleTest, TheVideoOfABroadcastHasALeastDelayAlsoAfterItWasOff) {
  g_tv_fec = false;
  gApplicationMode = kApplicationModeLive;
  sync_.SetLeastVideoDelay(7, 350);
  // The larger of 350 and 100 counts, plus 20 for playout.
  EXPECT_THAT(Rounds(1), ElementsAre(370));
  voice_.jitter_ms = 1000;
  EXPECT_THAT(Rounds(1), ElementsAre(1020));
  voice_.jitter_ms = 0;
  EXPECT_THAT(Rounds(1), ElementsAre(370));
  sync_.RemoveUser(7);
  // Differs from 370, so the round must set the delay again.
  video_delay_ms_ = 200;
  EXPECT_THAT(Rounds(1), ElementsAre(370));

  gApplicationMode = 0;
  voice_.jitter_ms = 100;
  EXPECT_THAT(Rounds(1), ElementsAre(120));
}

// What the voice has waited is measured after a while; what the device and the codec add is known.
TEST_F(SyncModuleTest, TheSecondPictureOfABroadcastWaitsForItsVoice) {
  g_tv_fec = false;
  gApplicationMode = kApplicationModeLive;
  voice_.jitter_ms = 0;
  EXPECT_THAT(Rounds(1), ElementsAre(400));
  sync_.SetLeastVideoDelay(7, 0);
  // A least delay of 0 still counts as set, so the playout's 20 applies.
  EXPECT_EQ(video_delay_ms_, 20);
  EXPECT_LE(sync_.TimeUntilNextProcess(), 100);
}

}  // namespace
}  // namespace VoctaRTC
