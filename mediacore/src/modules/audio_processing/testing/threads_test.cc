/*
 * Runs one processing module from three threads at once: one plays, one changes settings, and the
 * test's own thread captures 100 frames of 10 ms. The test asks only that each captured frame is
 * processed without an error.
 */
#include <gtest/gtest.h>

#include <thread>

#include "modules/audio_processing/testing/streams.h"

namespace VoctaRTC {
namespace {

using namespace streams;

TEST(AudioProcessingThreadsTest, AThirdThreadMayChangeTheSettings) {
  const auto apm = AsInDefaultCall();
  const Signal noise = NoiseAt(-20, 320);
  // Both threads are declared after `apm`, so they are joined before it is destroyed.
  std::jthread playing([&] {
    for (int i = 0; i < 300; ++i) {
      AudioFrame frame = FrameOf(noise, 32000);
      apm->AnalyzeReverseStream(&frame);
      apm->ScaleReverseStream(&frame);
      apm->PerformFarendVolumeCalculation(frame);
      apm->PushAudioPacket(frame.data_, 320, 1, 32000, kFileMixes);
    }
  });
  std::jthread setting([&] {
    for (int i = 0; i < 100; ++i) {
      // The remainders by 2, 4, 5 and 8 differ in period, so the same mix of switches returns only
      // after 40 rounds.
      apm->set_magicId_routing(i, static_cast<RoutingMode>(i % 5));
      apm->echo_cancellation().SetAECSpecialConfig(i, 0, 0);
      apm->echo_cancellation().enable_nlp(i % 2 == 0);
      apm->echo_cancellation().Enable(i % 8 != 0);
      apm->exception_detection().Enable(i % 4 != 0);
      apm->exception_detection().set_howling_control(true);
      apm->noise_suppression().Enable(i % 2 == 0);
      apm->level_estimator().setRecordSignalMultiplier(i);
      apm->LoudnessOfSignal(kLoudnessPlayed);
      apm->noise_suppression2().background_noise();
    }
  });
  EXPECT_FALSE(Capture(*apm, NoiseAt(-20, 32000)).empty());
}

}  // namespace
}  // namespace VoctaRTC
