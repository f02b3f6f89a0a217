/*
 * Smooths luma over time with a weighted mean and mean square for each sample, kept between calls
 * in picture order. Both are updated before Filter decides whether the mean may replace the
 * sample. Chroma isn't touched.
 */
#include "modules/video_processing/denoising.h"

#include "modules/video_processing/luma_rows.h"
#include "modules/video_processing/video_processing_defines.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// All are in Q8.
constexpr uint32_t kOldWeight = 179;
constexpr uint32_t kNewWeight = 256 - kOldWeight;
constexpr int64_t kMaxVariance = 19200;

}  // namespace

int32_t VPMDenoising::ProcessFrame(I420VideoFrame* frame) {
  if (frame->IsZeroSize()) {
    Trace::Add(kTraceError, kTraceVideoProcessing, id_, "zero size frame");
    return kVpmGeneralError;
  }
  const size_t size = static_cast<size_t>(frame->width()) * frame->height();
  // New moments start at 0, far below most pictures, so samples pass unchanged until their means
  // have caught up.
  if (size != pixels_.size()) pixels_ = std::vector<Moments>(size);

  int32_t replaced = 0;
  auto moments = pixels_.begin();
  for (int y = 0; y < frame->height(); ++y) {
    for (uint8_t& sample : LumaRow(*frame, y)) replaced += Filter(sample, *moments++);
  }
  return replaced;
}

bool VPMDenoising::Filter(uint8_t& sample, Moments& moments) {
  // 255 * 255 in Q16 just fits 32 bits.
  const uint32_t value = sample;
  moments.mean = (moments.mean * kOldWeight + (value * kNewWeight << 8)) >> 8;
  moments.mean_square = (moments.mean_square * kOldWeight + (value * value * kNewWeight << 8)) >> 8;

  const int64_t mean = moments.mean;
  const int64_t difference = (value << 8) - mean;
  const int64_t variance = moments.mean_square - (mean * mean >> 8);
  // The limit is 75 in plain units, so a sample must lie within about 8.6 of its mean. After a
  // steady 100, a 104 moves the mean to 101.2 and is replaced by 101.
  if (variance >= kMaxVariance || difference * difference >> 8 >= kMaxVariance) return false;
  sample = mean >> 8;
  return true;
}

}  // namespace VoctaRTC
