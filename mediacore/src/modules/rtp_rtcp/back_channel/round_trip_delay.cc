#include "modules/rtp_rtcp/back_channel/round_trip_delay.h"

#include <algorithm>
#include <numeric>

namespace VoctaRTC {
namespace {

constexpr int64_t kFarMs = 500;
constexpr int64_t kSteadyMs = 30;
// A report that is later than this shows a busy line. With less, lines that are always narrow lose pictures:
// reports wait there behind the other side's.
constexpr int64_t kLateMs = 400;
// After such a pause a frame goes out all the same: the reports themselves may have been lost.
constexpr int64_t kLongestPauseMs = 500;

}  // namespace

void RoundTripDelay::OnEncoded(uint32_t frame_number, int64_t now_ms) {
  encode_times_[frame_number % encode_times_.size()] = static_cast<uint32_t>(now_ms);
  encoded_frame_ = frame_number;
}

bool RoundTripDelay::OnConfirmed(uint32_t frame_number, int64_t report_time_ms) {
  const uint32_t encoded = encode_times_[frame_number % encode_times_.size()];
  if (encoded == 0) return false;
  const int32_t sample = std::max(static_cast<int32_t>(report_time_ms - encoded), 0);
  latest_ = sample;
  if (sample_count_ == 0) first_frame_ = frame_number;
  newest_frame_ = frame_number;
  samples_[sample_index_] = sample;
  sample_index_ = (sample_index_ + 1) % kSamples;

  const uint32_t previous = encode_times_[(frame_number - 1) % encode_times_.size()];
  const bool had_pause = HasAverage() && encoded - previous >= kLongestPauseMs;
  late_after_pauses_ = had_pause && IsLate(latest_) ? late_after_pauses_ + 1 : 0;

  const bool had_average = HasAverage();
  if (!had_average && ++sample_count_ < kSamples) return true;
  average_ = std::accumulate(samples_.begin(), samples_.end(), int64_t{0}) / kSamples;
  SetMinimum(had_average ? std::min(minimum_, average_) : average_);
  long_term_ = had_average ? (average_ + long_term_) / 2 : average_;
  return true;
}

bool RoundTripDelay::IsFar() const {
  const int64_t first = samples_.front();
  return newest_frame_ != first_frame_ && !HasAverage() && first > kFarMs && latest_ <= first + kSteadyMs;
}

bool RoundTripDelay::LacksReports(uint32_t reported_frame, int64_t now_ms) const {
  return sample_count_ > 0 && reported_frame != encoded_frame_ &&
         IsLate(SinceEncoding(reported_frame, now_ms)) &&
         SinceEncoding(encoded_frame_, now_ms) < kLongestPauseMs;
}

bool RoundTripDelay::IsLate(int64_t delay_ms) const {
  return delay_ms > (HasAverage() ? minimum_ : samples_.front()) + kLateMs;
}

int64_t RoundTripDelay::SinceEncoding(uint32_t frame_number, int64_t now_ms) const {
  return static_cast<uint32_t>(now_ms) - encode_times_[frame_number % encode_times_.size()];
}

void RoundTripDelay::Rebase() {
  samples_.fill(static_cast<int32_t>(latest_));
  sample_count_ = kSamples;
  average_ = long_term_ = latest_;
  SetMinimum(latest_ + 20);
}

void RoundTripDelay::RaiseMinimum() {
  if (average_ > minimum_) SetMinimum(RaisedTo(average_, minimum_));
}

void RoundTripDelay::SetMinimum(int64_t ms) { minimum_ = std::max<int64_t>(ms, 50); }

}  // namespace VoctaRTC
