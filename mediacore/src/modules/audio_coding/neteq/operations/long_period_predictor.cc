/*
 * Foresees delay peaks that return at a steady interval and asks for more delay ahead of them.
 * Update gathers late arrivals into episodes; when one closes, its distances to earlier ones are
 * matched with known periods, and a confirmed period can queue a prediction. GetMinimumDelay turns
 * the predictions now due into a number of packets. SetPacketAudioLength must come first, as
 * without a length nothing is learnt and the delay is 0.
 */
#include "modules/audio_coding/neteq/operations/long_period_predictor.h"

#include <algorithm>
#include <cstdlib>

namespace VoctaRTC {
namespace {

constexpr int kMinPeakMs = 100;  // above the usual delay
constexpr int kMaxEpisodeGapMs = 1499;
constexpr size_t kMaxEpisodes = 3;

constexpr int kMinPeriodMs = 12'001;
constexpr int kMaxPeriodMs = 34'999;
constexpr int kMaxPeriodAgeMs = 99'999;
constexpr int kMaxPeriodDifferenceMs = 10'000;
constexpr float kMaxRelativeDifference = 0.15f;
constexpr int kMinCount = 2;  // of the same period, to count on the next
constexpr int kMaxDeviationMs = 2499;

constexpr int kLeadMs = 4000;
// Counted from the start, so a prediction ends 1000 ms after the expected peak.
constexpr int kPredictionMs = 5000;
constexpr int kMaxHeightMs = 700;
constexpr size_t kMaxPredictions = 10;

int32_t Blend(int32_t known, int32_t latest) { return static_cast<int32_t>(0.7 * known + 0.3 * latest); }

}  // namespace

int LongPeriodPredictor::SetPacketAudioLength(int length_ms) {
  if (length_ms <= 0) return -1;
  packet_length_ms_ = length_ms;
  return 0;
}

void LongPeriodPredictor::Update(int inter_arrival_time, int base_level) {
  if (packet_length_ms_ <= 0) return;
  const int64_t now = clock_.TimeInMilliseconds();
  // Both times are in packets. With 20 ms packets and a base level of 3, an arrival time of 8 is a
  // peak, since 5 * 20 reaches 100 ms, but 7 is not.
  const bool peak = inter_arrival_time >= 2 * base_level &&
                    (inter_arrival_time - base_level) * packet_length_ms_ >= kMinPeakMs;
  const bool episode_over = open_episode_ && now - open_episode_->last_peak_ms > kMaxEpisodeGapMs;
  // The old episode must close before this peak is recorded, or the peak would stretch it across
  // the gap.
  if (episode_over) CloseEpisode();
  if (peak) {
    const int32_t height = inter_arrival_time * packet_length_ms_;
    if (!open_episode_) open_episode_ = {now, now, 0};
    open_episode_->last_peak_ms = now;
    open_episode_->height_ms = std::max(open_episode_->height_ms, height);
  }
  if (episode_over) UpdatePeriodList();
}

void LongPeriodPredictor::CloseEpisode() {
  // The midpoint between the first and last peak stands for the episode's time. The newest goes in
  // front, where UpdatePeriodList expects it.
  episodes_.push_front(
      {(open_episode_->start_ms + open_episode_->last_peak_ms) / 2, open_episode_->height_ms});
  if (episodes_.size() > kMaxEpisodes) episodes_.pop_back();
  open_episode_.reset();
}

void LongPeriodPredictor::UpdatePeriodList() {
  if (episodes_.size() < 2) return;
  const Episode& newest = episodes_.front();
  // Holds values rather than pointers, so it outlasts the removal of expired periods.
  std::vector<int32_t> confirmed;
  for (size_t i = 1; i < episodes_.size(); ++i) {
    const int64_t distance = newest.time_ms - episodes_[i].time_ms;
    if (distance < kMinPeriodMs || distance > kMaxPeriodMs) continue;
    const auto period = static_cast<int32_t>(distance);
    // A match moves the known period by three tenths of the way: 20000 ms and a new 21000 ms give
    // about 20300.
    if (Period* known = FindPeriod(period)) {
      *known = {Blend(known->period_ms, period), Blend(known->height_ms, newest.height_ms), known->count + 1,
                newest.time_ms};
      confirmed.push_back(known->period_ms);
    } else {
      const int32_t height =
          periods_.empty() ? (episodes_[i].height_ms + newest.height_ms) / 2 : newest.height_ms;
      periods_.push_back({period, height, 1, newest.time_ms});
    }
  }
  CleanExpiredPeriod();
  if (!confirmed.empty()) Predict(confirmed);
}

// Returns null for an empty list or when the nearest is too far off. For a known 20000 ms, 22900
// matches at 14.5 percent, and 23100 does not.
LongPeriodPredictor::Period* LongPeriodPredictor::FindPeriod(int32_t period_ms) {
  const auto difference = [period_ms](const Period& known) { return std::abs(known.period_ms - period_ms); };
  const auto closest = std::ranges::min_element(periods_, {}, difference);
  if (closest == periods_.end() || difference(*closest) >= kMaxPeriodDifferenceMs) return nullptr;
  const float relative = static_cast<float>(difference(*closest)) / static_cast<float>(closest->period_ms);
  return relative < kMaxRelativeDifference ? &*closest : nullptr;
}

void LongPeriodPredictor::CleanExpiredPeriod() {
  const int64_t now = clock_.TimeInMilliseconds();
  std::erase_if(periods_, [now](const Period& known) {
    const int64_t age = now - known.last_time_ms;
    // A 20 s period lapses after 60 s unseen. The fixed limit cuts in first for periods above 33.3
    // s.
    return age > kMaxPeriodAgeMs || age >= 3 * known.period_ms;
  });
}

void LongPeriodPredictor::Predict(std::span<const int32_t> confirmed_periods) {
  const auto most_frequent = std::ranges::max_element(periods_, [](const Period& a, const Period& b) {
    return a.count != b.count ? a.count < b.count : a.last_time_ms < b.last_time_ms;
  });
  if (most_frequent == periods_.end() || most_frequent->count < kMinCount) return;
  const Period& period = *most_frequent;
  // The newest episode must bear out the chosen period itself; a match with some other period
  // predicts nothing.
  const bool confirmed = std::ranges::any_of(confirmed_periods, [&period](int32_t confirmed_ms) {
    return std::abs(confirmed_ms - period.period_ms) <= kMaxDeviationMs;
  });
  if (!confirmed) return;
  // The height is capped before the quarter is added, so a delay is at most 875 ms.
  predictions_.push_back(
      {period.last_time_ms + period.period_ms - kLeadMs, std::min(period.height_ms, kMaxHeightMs) * 5 / 4});
}

int LongPeriodPredictor::GetMinimumDelay() {
  if (predictions_.empty() || packet_length_ms_ <= 0) return 0;
  const int64_t now = clock_.TimeInMilliseconds();
  std::erase_if(predictions_,
                [now](const Prediction& prediction) { return now >= prediction.start_ms + kPredictionMs; });
  int32_t delay = 0;
  for (const Prediction& prediction : predictions_) {
    if (now >= prediction.start_ms) delay = std::max(delay, prediction.delay_ms);
  }
  if (predictions_.size() > kMaxPredictions) predictions_.pop_front();
  // Where predictions overlap the largest wins, and whole packets are rounded down: 210 ms in 20
  // ms packets gives 10.
  return delay / packet_length_ms_;
}

}  // namespace VoctaRTC
