/*
 * Judges from a frame's luma statistics whether it's too dark or too bright, and turns a run of
 * such verdicts into a warning. ProcessFrame turns away unusable input, has Judge weigh the shares
 * of extreme values, the mean, the spread and the percentiles, and then updates two run counters
 * that live between calls. The statistics must belong to the frame that comes with them, as the
 * spread is summed over its pixels but divided by their count.
 */
#include "modules/video_processing/brightness_detection.h"

#include <cmath>
#include <numeric>

#include "modules/video_processing/luma_rows.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kFramesWithoutWarning = 2;

struct Percentiles {
  int p05 = 0;
  int median = 140;
  int p95 = 255;
};

// A result is the last value at which the running count is still short of the share, so a frame
// with all pixels at 100 gives 99 three times. Where bin 0 alone reaches a share, the default
// stays: a black frame gives 0, 140 and 255, and is found dark by its share of low values.
Percentiles PercentilesOf(const FrameStats& stats) {
  Percentiles result;
  uint64_t count = 0;
  for (int value = 0; value < 256; ++value) {
    count += stats.histogram[value];
    const auto below = [&](uint64_t percent) { return count * 100 < stats.pixelCount * percent; };
    if (!below(95)) break;
    result.p95 = value;
    if (below(50)) result.median = value;
    if (below(5)) result.p05 = value;
  }
  return result;
}

// The part of the samples that lie from `first` to `last`.
double Share(const FrameStats& stats, int first, int last) {
  const auto begin = stats.histogram.begin();
  return std::reduce(begin + first, begin + last + 1, 0.0) / stats.pixelCount;
}

double StandardDeviation(const I420VideoFrame& frame, const FrameStats& stats) {
  int64_t sum = 0;
  // Takes the steps from the stats, so that the number of terms matches pixelCount.
  for (int y = 0; y < frame.height(); y += 1 << stats.stepHeightLog2) {
    const auto row = LumaRow(frame, y);
    for (size_t x = 0; x < row.size(); x += 1 << stats.stepWidthLog2) {
      const int64_t distance = row[x] - int64_t{stats.mean};
      sum += distance * distance;
    }
  }
  return std::sqrt(static_cast<double>(sum) / stats.pixelCount);
}

struct Verdict {
  bool dark = false;
  bool bright = false;
};

Verdict Judge(const I420VideoFrame& frame, const FrameStats& stats) {
  const double low = Share(stats, 0, 19);
  const double high = Share(stats, 230, 255);
  if (high >= 0.4) return {.bright = true};
  // A middling mean settles the matter without another pass over the pixels.
  if (stats.mean >= 90 && stats.mean <= 170) return {};

  const double deviation = StandardDeviation(frame, stats);
  const auto [p05, median, p95] = PercentilesOf(stats);
  return {
      .dark = deviation < 55 && p05 < 50 && (median < 60 || low > 0.2 || p95 < 130 || stats.mean < 80),
      .bright = deviation < 52 && p95 > 200 && median > 160 &&
                (median > 185 || high > 0.25 || p05 > 140 || stats.mean > 185),
  };
}

}  // namespace

int32_t VPMBrightnessDetection::ProcessFrame(const I420VideoFrame& frame, const FrameStats& stats) {
  if (frame.IsZeroSize() || stats.pixelCount == 0) {
    Trace::Add(kTraceError, kTraceVideoProcessing, id_, "%s",
               frame.IsZeroSize() ? "Null frame pointer" : "Invalid frame stats");
    return kVpmParameterError;
  }
  const Verdict verdict = Judge(frame, stats);
  // A frame that isn't dark ends the run, so the warning starts at the third dark frame in a row.
  // Rejected frames return earlier and leave both runs as they are.
  dark_frames_ = verdict.dark ? dark_frames_ + 1 : 0;
  bright_frames_ = verdict.bright ? bright_frames_ + 1 : 0;
  if (dark_frames_ > kFramesWithoutWarning) return kDarkWarning;
  return bright_frames_ > kFramesWithoutWarning ? kBrightWarning : kNoWarning;
}

}  // namespace VoctaRTC
