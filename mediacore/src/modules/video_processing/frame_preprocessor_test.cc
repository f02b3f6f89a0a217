/*
 * Checks the preprocessor and two of its parts with made-up pictures whose results can be worked
 * out by hand. The decimator runs on a fake clock. The preprocessor tests follow single pixels
 * through turning, cutting and scaling, or watch when the metrics change. The analysis tests
 * compare exact values, and then the plain routines with those for the machine.
 */
#include "modules/video_processing/frame_preprocessor.h"

#include <gmock/gmock.h>

#include <random>
#include <string>

#include "system_wrappers/tick_time.h"
#include "testing/pictures/padded_frames.h"

namespace VoctaRTC {
namespace {

using testing::FieldsAre;

TEST(Decimator, SpreadsTheDropsEvenly) {
  // What is kept of 30 frames a second: for 25, five of six; for 15, every other one; for 10, one
  // of three.
  const std::pair<uint32_t, std::string> kCases[] = {
      {30, "++++++++++++"}, {25, "+++++-+++++-"}, {15, "+-+-+-+-+-+-"}, {10, "+--+--+--+--"}};
  for (const auto& [target, pattern] : kCases) {
    const ScopedFakeClock clock;
    VPMVideoDecimator decimator;
    decimator.SetTargetframe_rate(target);
    std::string kept;
    for (int i = 0; i < 90; ++i) {
      // Three steps make 34 + 33 + 33 = 100 ms, so the input is exactly 30 frames a second on a
      // clock of whole milliseconds.
      TickTime::AdvanceFakeClock(i % 3 == 0 ? 34 : 33);
      decimator.UpdateIncomingframe_rate();
      kept += decimator.DropFrame() ? '-' : '+';
    }
    // Leaves out the first two seconds, in which the rate settles. The pattern may begin anywhere
    // in the 30 frames that remain, so it's searched for twice in a row, not compared from the
    // start.
    EXPECT_THAT(kept.substr(60), testing::HasSubstr(pattern + pattern));
    EXPECT_EQ(decimator.Inputframe_rate(), 30);
    EXPECT_EQ(decimator.Decimatedframe_rate(), target);
  }
}

TEST(Preprocessor, TurnsAndCutsToTheTargetsOrientation) {
  struct Size {
    int width, height;
  };
  // In the third case the middle 360 columns are kept, from 140 on. A clockwise quarter turn then
  // brings their bottom left pixel, 140 and 479, to the top left.
  const struct {
    Size frame;
    int rotation;
    Size target;
    Size result;
    int corner_x, corner_y;  // where the result's top left pixel was
  } kCases[] = {
      {{640, 480}, 0, {360, 640}, {360, 480}, 140, 0},
      {{480, 640}, 0, {640, 360}, {480, 360}, 0, 140},
      {{640, 480}, 90, {640, 360}, {480, 360}, 140, 479},
      {{640, 480}, 450, {360, 640}, {480, 640}, 0, 479},
      {{640, 480}, -90, {360, 640}, {480, 640}, 639, 0},
      {{480, 640}, 270, {360, 640}, {360, 480}, 479, 140},
      {{640, 480}, 180, {640, 360}, {640, 480}, 639, 479},
      {{65, 49}, 90, {49, 65}, {49, 65}, 0, 48},
      {{64, 48}, 45, {64, 48}, {64, 48}, 0, 0},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.frame.width << " turned by " << test.rotation);
    // Luma depends on both coordinates and each chroma plane on one, so a wrong corner, or planes
    // cut differently, shows in the first sample.
    PaddedFrame frame(
        test.frame.width, test.frame.height, [](int x, int y) { return x + 7 * y; },
        [](int x, int) { return x; }, [](int, int y) { return y; });
    frame.set_timestamp(90);
    frame.set_render_time_ms(7);
    VPMFramePreprocessor preprocessor;
    // Without scaling, the size of the result is that of the cut and turned frame.
    preprocessor.SetInputFrameResampleMode(kNoRescaling);
    I420VideoFrame* out = nullptr;
    ASSERT_EQ(preprocessor.PreprocessFrame(frame, &out, test.rotation, test.target.width, test.target.height),
              0);
    ASSERT_NE(out, nullptr);
    EXPECT_THAT(test.result, FieldsAre(out->width(), out->height()));
    EXPECT_EQ(SampleAt(*out, kYPlane, 0, 0), (test.corner_x + 7 * test.corner_y) % 256);
    EXPECT_EQ(SampleAt(*out, kUPlane, 0, 0), test.corner_x / 2 % 256);
    EXPECT_EQ(SampleAt(*out, kVPlane, 0, 0), test.corner_y / 2 % 256);
    EXPECT_EQ(out->timestamp(), 90);
    EXPECT_EQ(out->render_time_ms(), 7);
  }
}

TEST(Preprocessor, ScalesOnlyWhatHasAnotherSize) {
  VPMFramePreprocessor preprocessor;
  preprocessor.EnableTemporalDecimation(false);
  ASSERT_EQ(preprocessor.SetTargetResolution(64, 36, 15), kVpmOk);
  // The refused call must not disturb the target set before, which the next frame relies on.
  EXPECT_EQ(preprocessor.SetTargetResolution(32, 18, 0), kVpmParameterError);
  I420VideoFrame* out = nullptr;

  ASSERT_EQ(preprocessor.PreprocessFrame(PaddedFrame(128, 72, Level(50)), &out, 0, 64, 36), kVpmOk);
  ASSERT_NE(out, nullptr);
  EXPECT_EQ(out->width(), 64);
  EXPECT_EQ(SampleAt(*out, kYPlane, 63, 35), 50);

  ASSERT_EQ(preprocessor.PreprocessFrame(PaddedFrame(64, 36, Level(50)), &out, 0, 64, 36), kVpmOk);
  // Also shows that the pointer from the call before is cleared.
  EXPECT_EQ(out, nullptr);
  // Nothing of it is left after the cut.
  EXPECT_LT(preprocessor.PreprocessFrame(PaddedFrame(1, 1, Level(50)), &out, 0, 64, 36), 0);
}

// Else the text on a large shared screen loses strokes.
TEST(Preprocessor, ShrinksEveryPixelIntoTheResult) {
  VPMFramePreprocessor preprocessor;
  preprocessor.EnableTemporalDecimation(false);
  ASSERT_EQ(preprocessor.SetTargetResolution(64, 36, 15), kVpmOk);
  for (int stroke = 0; stroke < 3; ++stroke) {
    // One column in three is 90, so a mean over all of them is 30. A scaler that skipped columns
    // would give 0 or 90, depending on where the stroke falls.
    const PaddedFrame frame(192, 108, [&](int x, int) { return x % 3 == stroke ? 90 : 0; });
    I420VideoFrame* out = nullptr;
    ASSERT_EQ(preprocessor.PreprocessFrame(frame, &out, 0, 64, 36), kVpmOk);
    EXPECT_NEAR(SampleAt(*out, kYPlane, 30, 20), 30, 1) << stroke;
  }
}

TEST(Preprocessor, AnalysesEverySecondFrameWhenAskedTo) {
  VPMFramePreprocessor preprocessor;
  preprocessor.EnableTemporalDecimation(false);
  preprocessor.SetTargetResolution(64, 48, 15);
  const auto detail_after = [&](int stripes) {
    I420VideoFrame* out = nullptr;
    preprocessor.PreprocessFrame(PaddedFrame(64, 48, [&](int x, int) { return 100 + x % 2 * stripes; }), &out,
                                 0, 64, 48);
    // -1 stands for no metrics yet.
    return preprocessor.ContentMetrics() ? preprocessor.ContentMetrics()->spatialPredErrH : -1;
  };
  EXPECT_EQ(detail_after(50), -1);
  preprocessor.EnableContentAnalysis(true);
  EXPECT_EQ(detail_after(0), 0);
  // This frame is the skipped one, so the value is still that of the flat frame before it.
  EXPECT_EQ(detail_after(50), 0);
  // Columns of 100 and 150 differ from their neighbours by 50, and the mean is 125: 50 / 125 =
  // 0.4.
  EXPECT_FLOAT_EQ(detail_after(50), 0.4f);
}

TEST(ContentAnalysis, MeasuresDetailAndMotion) {
  VPMContentAnalysis analysis(true);
  const auto stripes = [](int shift) {
    return PaddedFrame(64, 48, [=](int x, int) { return (x + shift) % 2 ? 150 : 50; });
  };
  // The fields are motion, then the error against four, two horizontal and two vertical
  // neighbours. Columns of 50 and 150 are 100 from their side neighbours and 0 from those above
  // and below, at a mean of 100.
  EXPECT_THAT(*analysis.ComputeContentMetrics(stripes(0)), FieldsAre(0, 0.5f, 1, 0));
  // Each pixel has changed by 100 and the deviation is 50, hence a motion of 2.
  EXPECT_THAT(*analysis.ComputeContentMetrics(stripes(1)), FieldsAre(2, 0.5f, 1, 0));
  EXPECT_THAT(*analysis.ComputeContentMetrics(PaddedFrame(64, 48, Level(0))), FieldsAre(0, 0, 0, 0));
  EXPECT_EQ(analysis.ComputeContentMetrics(PaddedFrame(32, 32, Level(9))), nullptr);
  // The frame that was too small has also wiped the earlier metrics.
  EXPECT_EQ(analysis.ContentMetrics(), nullptr);
}

TEST(ContentAnalysis, VectorAndPlainRoutinesAgreeOnTheRoughestRows) {
  VPMContentAnalysis plain(false);
  VPMContentAnalysis vector(true);
  // A fixed seed repeats the same picture on each run.
  std::mt19937 random(1);
  // The second round has a previous frame, so it covers the temporal routines too.
  for (int i = 0; i < 2; ++i) {
    // Pure black and white gives the largest differences, which strain the 16-bit steps the most.
    // The width isn't a multiple of 16 between the borders, so the rounding of the row length
    // takes part.
    const PaddedFrame frame(1930, 40, [&](int, int) { return random() % 2 * 255; });
    const auto [motion, error, horizontal, vertical] = *plain.ComputeContentMetrics(frame);
    // Compares without tolerance: equal whole-number sums lead to equal quotients.
    EXPECT_THAT(*vector.ComputeContentMetrics(frame), FieldsAre(motion, error, horizontal, vertical));
  }
}

}  // namespace
}  // namespace VoctaRTC
