#include "modules/audio_processing/echo_canceller/echo_metrics.h"

#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

namespace VoctaRTC::aec {
namespace {

// Returns nothing where there is nothing to compare, as in silence.
std::optional<float> RatioDb(float power, float reference) {
  const float ratio = power / reference;
  if (!std::isfinite(ratio) || ratio <= 0) return std::nullopt;
  return 10 * std::log10(ratio + 1e-10f);
}

}  // namespace

void EchoStatistic::Add(float instant_db, float db) {
  instant = instant_db;
  maximum = std::max(maximum, db);
  minimum = std::min(minimum, db);
  ++count;
  sum += db;
  average = average == kUnknown ? sum / static_cast<float>(count) : 0.1f * instant + 0.9f * average;
  if (db <= average) return;
  ++upper_count;
  upper_sum += db;
  upper_mean = upper_sum / static_cast<float>(upper_count);
}

void PowerLevel::UpdateLevel(const Bins& power) {
  constexpr int kBlocksPerFrame = 5;
  constexpr int kFramesPerAverage = 51;
  block_sum_ += (Sum(power) - (power.front() + power.back()) / 2) / 128;
  if (++blocks_ < kBlocksPerFrame) return;
  blocks_ = 0;

  const float level = std::exchange(block_sum_, 0) / 256;
  if (level > 0) minimum_ = level < minimum_ ? level : minimum_ * 1.001f;
  frame_sum_ += level;
  if (++frames_ < kFramesPerAverage) return;
  frames_ = 0;
  average_ = std::exchange(frame_sum_, 0) / 50;
}

void EchoMetrics::Update(bool has_echo, bool only_far_end_talks, bool routing_changed) {
  constexpr int kMinEchoBlocks = 101;
  echo_blocks += has_echo;
  if (routing_changed) erl = erle = a_nlp = {};
  if (far.has_new_average() && echo_blocks >= kMinEchoBlocks && only_far_end_talks) {
    // The two outputs' spectra hold half of their energy.
    const float echo = near.above_floor();
    if (const auto db = RatioDb(far.average(), echo)) erl.Add(*db, *db);
    if (const auto db = RatioDb(echo, 2 * nlp_output.above_floor())) erle.Add(*db, *db);
    const auto instant_db = RatioDb(echo, 2 * linear_output.above_floor());
    const auto db = RatioDb(near.average(), 2 * linear_output.average());
    if (instant_db && db) a_nlp.Add(*instant_db, *db);
  }
  if (far.is_in_first_frame()) echo_blocks = 0;
}

DelayStatistics::DelayStatistics()
    : farend_(Vrtc_CreateDelayEstimatorFarend(kBins, kHistory)),
      estimator_(Vrtc_CreateDelayEstimator(farend_.get(), kHistory - 1)) {}

bool DelayStatistics::Reset(int rate_factor) {
  ms_per_block_ = kBlockLength / (8 * rate_factor);
  ClearHistogram();
  summary_ = {};
  updates_itself_ = false;
  in_range_ = true;
  Vrtc_set_lookahead(estimator_.get(), kLookahead);
  return Vrtc_InitDelayEstimatorFarend(farend_.get()) == 0 && Vrtc_InitDelayEstimator(estimator_.get()) == 0;
}

void DelayStatistics::ClearHistogram() {
  histogram_ = {};
  count_ = 0;
}

void DelayStatistics::set_partitions(int partitions) {
  partitions_ = partitions;
  Vrtc_set_allowed_offset(estimator_.get(), partitions / 2);
}

void DelayStatistics::Update(const Bins& far_power, const Bins& near_power, int peak_partition) {
  constexpr int kEstimatesPerSummary = 1250;
  if (Vrtc_AddFarSpectrumFloat(farend_.get(), Roots(far_power).data(), kBins) != 0) return;
  const int delay = Vrtc_DelayEstimatorProcessFloat(estimator_.get(), Roots(near_power).data(), kBins);
  if (delay >= 0) {
    ++histogram_[delay];
    ++count_;
  }
  if (!updates_itself_ || count_ < kEstimatesPerSummary) return;
  UpdateDelayMetrics();
  in_range_ = partitions_ == kMaxPartitions ? peak_partition < 9 || summary_.median_ms < 65
                                            : peak_partition < 7 || summary_.median_ms < 25;
}

DelayStatistics::Summary DelayStatistics::GetSummary() {
  if (!std::exchange(updates_itself_, true)) UpdateDelayMetrics();
  return summary_;
}

void DelayStatistics::Shift(int ms) {
  const int shift = Vrtc_SoftResetDelayEstimator(estimator_.get(), -ms / ms_per_block_);
  Vrtc_SoftResetDelayEstimatorFarend(farend_.get(), shift);
}

int DelayStatistics::last_delay_ms() const {
  return (Vrtc_last_delay(estimator_.get()) - lookahead()) * ms_per_block_;
}

void DelayStatistics::UpdateDelayMetrics() {
  summary_ = {};
  if (count_ == 0) return;
  int median = 0;
  for (int below = histogram_[0]; below <= count_ / 2; below += histogram_[median]) ++median;
  int64_t distance = 0;
  for (int i = 0; i < kHistory; ++i) distance += int64_t{std::abs(i - median)} * histogram_[i];
  const int end = std::min(lookahead() + partitions_, kHistory);
  const int covered = std::reduce(histogram_.begin() + lookahead(), histogram_.begin() + end);

  summary_ = {.median_ms = (median - lookahead()) * ms_per_block_,
              .deviation_ms = static_cast<int>((distance + count_ / 2) / count_) * ms_per_block_,
              .poor_fraction = static_cast<float>(count_ - covered) / static_cast<float>(count_)};
  ClearHistogram();
}

}  // namespace VoctaRTC::aec
