/*
 * Evens out the beat that mains lighting leaves in a video's brightness. ProcessFrame first
 * records the frame's mean luma and timestamp, from which it estimates the frame rate and the
 * length of the window to look at. It then counts how often the means swing about their average,
 * and checks whether that frequency can be an alias of the lamps' flicker. Only then does it
 * change the picture, by bending its luma so that the quantiles land on targets drawn from the
 * recent history. Frames without a beat add nothing to the quantile history.
 */
#include "modules/video_processing/deflickering.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <span>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/video_processing/luma_rows.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/sort.h"

namespace VoctaRTC {
namespace {

// All are in Q4.
constexpr uint32_t kTicksPerSecond = 90000 << 4;
// Ten luma levels; smaller swings about the middle don't count as crossings.
constexpr int32_t kDeadZone = 10 << 4;
constexpr int64_t kMinFrequency = 2 << 4;
constexpr int64_t kFrequencyDeviation = 39;
constexpr int64_t kFlickerAt50Hz = 100 << 4;
constexpr int64_t kFlickerAt60Hz = 120 << 4;

constexpr int kRowStep = 8;
constexpr size_t kMaxSamples = 1 << 21;  // times a probability, it must fit 32 bits

// The probabilities of the quantiles between black and white, in Q11.
constexpr uint16_t prob_uw16_[] = {102, 205, 410, 614, 819, 1024, 1229, 1434, 1638, 1843, 1946, 1987};
// The weight of a quantile's recent maximum against its minimum, in Q15. The brighter quantiles take the
// maximum alone.
constexpr uint16_t weight_uw16_[] = {16384, 18432, 20480, 22528, 24576, 26624, 28672, 30720, 32768};

template <typename T, size_t kSize>
void PushFront(std::array<T, kSize>& history, const T& value) {
  std::shift_right(history.begin(), history.end(), 1);
  history[0] = value;
}

// Whether lamps seen at `frame_rate` can beat with `frequency`: goes through its aliases from below.
bool IsAliasOfMains(int64_t frequency, int64_t frame_rate) {
  int64_t alias = frequency;
  // The aliases of f at rate r are r - f, r + f, 2r - f and so on. A beat of 5 at 25 frames a
  // second gives 20, 30, 45, 55, 70, 80, 95, 105 and 120, which matches. Two steps together add
  // the frame rate, so a rate of 0 would never end the loop; DetectFlicker rules it out.
  for (bool mirrored = true;; mirrored = !mirrored) {
    alias += mirrored ? frame_rate - 2 * frequency : 2 * frequency;
    if (std::abs(alias - kFlickerAt50Hz) <= kFrequencyDeviation ||
        std::abs(alias - kFlickerAt60Hz) <= kFrequencyDeviation) {
      return true;
    }
    if (alias > kFlickerAt60Hz + kFrequencyDeviation) return false;
  }
}

size_t SampleCount(const I420VideoFrame& frame) {
  // Rows 0, 8, 16 and so on, counting the first: a height of 480 gives 479 / 8 + 1 = 60 rows. It
  // must agree with the loop in MeasureQuantiles, which fills a buffer of this size.
  return static_cast<size_t>(frame.width()) * ((frame.height() - 1) / kRowStep + 1);
}

}  // namespace

void VPMDeflickering::Reset() {
  means_ = {};
  timestamps_ = {};
  length_ = 0;
  frame_rate_ = 0;

  // Starts from the quantiles of an evenly spread picture, rounded: 1024 in Q11 becomes 128. The
  // first entry stays 0.
  Quantiles uniform = {};
  std::ranges::transform(prob_uw16_, uniform.begin() + 1, [](int prob) { return (prob * 255 + 1024) >> 11; });
  uniform.back() = 255;
  quantile_history_.fill(uniform);
}

int32_t VPMDeflickering::ProcessFrame(I420VideoFrame* frame, FrameStats* stats) {
  if (frame->IsZeroSize()) return Fail("Null frame pointer");
  if (frame->height() < 2) return Fail("Invalid frame size");
  if (stats->pixelCount == 0) return Fail("Invalid frame stats");

  // Runs before the decision and for each valid frame, so that the means and timestamps have no
  // gaps.
  PreDetection(frame->timestamp(), *stats);
  if (!DetectFlicker()) return kVpmOk;
  const int32_t result = Correct(frame);
  // The luma has been remapped, so the old stats no longer describe it.
  if (result == kVpmOk) *stats = {};
  return result;
}

void VPMDeflickering::PreDetection(uint32_t timestamp, const FrameStats& stats) {
  PushFront(means_, static_cast<int32_t>(uint64_t{stats.sum} * 16 / stats.pixelCount));
  PushFront(timestamps_, timestamp);

  const auto estimate = [&](int intervals, uint32_t otherwise) {
    // A timestamp of 0 stands for a slot not yet filled. Until the history is long enough, the
    // latest interval alone gives the rate.
    if (intervals > 0 && timestamps_[intervals] != 0) return FrameRateOver(intervals);
    return timestamps_[1] != 0 ? FrameRateOver(1) : otherwise;
  };
  const uint32_t first_estimate = estimate(kMeanBufferLength - 1, 0);
  // At 25 frames a second, 31 intervals of 3600 ticks give 400 in Q4, hence a window of 25 means.
  // The rate is then measured again over that window's 24 intervals.
  const uint32_t length = first_estimate == 0 ? 1 : first_estimate >> 4;
  // A second of frames doesn't fit the history at 32 a second or more; a length of 0 turns
  // detection off.
  if (length >= kMeanBufferLength) {
    length_ = 0;
    return;
  }
  length_ = static_cast<int>(length);
  frame_rate_ = estimate(length_ - 1, first_estimate);
}

// Returns 0 when no time has passed.
uint32_t VPMDeflickering::FrameRateOver(int intervals) const {
  // Unsigned subtraction gives the right distance even when the timestamp wraps around.
  const uint32_t ticks = timestamps_[0] - timestamps_[intervals];
  return ticks == 0 ? 0 : kTicksPerSecond * intervals / ticks;
}

bool VPMDeflickering::DetectFlicker() const {
  if (length_ < 2 || frame_rate_ == 0) return false;
  const uint32_t ticks = timestamps_[0] - timestamps_[length_ - 1];
  if (ticks == 0) return false;

  // A period has two crossings, hence half the ticks: 10 crossings in 86400 ticks give 83, about
  // 5.2 a second.
  const int64_t frequency = CountZeroCrossings() * (kTicksPerSecond / 2) / ticks;
  return frequency > kMinFrequency && IsAliasOfMains(frequency, frame_rate_);
}

int VPMDeflickering::CountZeroCrossings() const {
  const auto means = std::span(means_).first(length_);
  const int32_t middle = (std::reduce(means.begin(), means.end()) + length_ / 2) / length_;
  const auto side_of = [&](int32_t mean) {
    return (mean >= middle + kDeadZone) - (mean <= middle - kDeadZone);
  };

  int crossings = 0;
  int last_side = side_of(means[0]);
  for (const int32_t mean : means.subspan(1)) {
    const int side = side_of(mean);
    // If the window opens in the dead zone, the first mean to leave it counts as a crossing: the
    // sides 0, 1, 0, -1 make two.
    if (last_side == 0) last_side = -side;
    if (side != 0 && side == -last_side) {
      ++crossings;
      last_side = side;
    }
  }
  return crossings;
}

int32_t VPMDeflickering::Correct(I420VideoFrame* frame) {
  if (SampleCount(*frame) >= kMaxSamples) return Fail("Subsampled number of pixels too large");
  // The new quantiles go in first, since the targets take in the current frame too.
  PushFront(quantile_history_, MeasureQuantiles(*frame));
  MapLuma(*frame, MappingTable(quantile_history_[0], Targets()));
  return kVpmOk;
}

VPMDeflickering::Quantiles VPMDeflickering::MeasureQuantiles(const I420VideoFrame& frame) {
  samples_.resize(SampleCount(frame));
  auto next = samples_.begin();
  for (int y = 0; y < frame.height(); y += kRowStep) next = std::ranges::copy(LumaRow(frame, y), next).out;
  Sort(samples_.data(), samples_.size(), kUint8);

  Quantiles quantiles = {};
  std::ranges::transform(prob_uw16_, quantiles.begin() + 1,
                         [&](size_t prob) { return samples_[samples_.size() * prob >> 11]; });
  quantiles.back() = 255;
  return quantiles;
}

VPMDeflickering::TargetQuantiles VPMDeflickering::Targets() const {
  // Half a second: one period of the slowest beat that counts.
  const size_t memory = std::min<size_t>((frame_rate_ + 32) >> 5, kFrameHistorySize);
  TargetQuantiles targets;
  for (size_t i = 0; i < kQuantiles; ++i) {
    uint32_t max = 0;
    uint32_t min = 255;
    for (const Quantiles& quantiles : std::span(quantile_history_).first(memory)) {
      max = std::max<uint32_t>(max, quantiles[i]);
      min = std::min<uint32_t>(min, quantiles[i]);
    }
    const uint32_t weight = i < std::size(weight_uw16_) ? weight_uw16_[i] : 32768;
    // Q15 shifted down by 8 leaves Q7. With a weight of 18432, a maximum of 120 and a minimum of
    // 80 give 13120, which is 102.5.
    targets[i] = (weight * max + (32768 - weight) * min) >> 8;
  }
  return targets;
}

std::array<uint8_t, 256> VPMDeflickering::MappingTable(const Quantiles& from, const TargetQuantiles& to) {
  std::array<uint8_t, 256> table;
  // Draws a straight line between neighbouring quantiles. Mapping 100..110 to 100..120 adds 256 a
  // step, so 105 becomes 110. The outer quantiles are 0 and 255, so all entries of the table get
  // written.
  for (size_t i = 1; i < kQuantiles; ++i) {
    const uint16_t steps = from[i] - from[i - 1];
    const uint32_t increment = steps == 0 ? 0 : VrtcSpl_DivU32U16(to[i] - to[i - 1], steps);
    uint32_t mapped = to[i - 1];
    // Both ends are included, so a shared end is written twice. The later piece starts from its
    // exact target and drops what the division lost.
    for (int value = from[i - 1]; value <= from[i]; ++value, mapped += increment) {
      table[value] = (mapped + 64) >> 7;
    }
  }
  return table;
}

int32_t VPMDeflickering::Fail(const char* text) const {
  Trace::Add(kTraceError, kTraceVideoProcessing, id_, "%s", text);
  return kVpmGeneralError;
}

}  // namespace VoctaRTC
