#include "modules/rtp_rtcp/back_channel/round_trip_delay.h"

#include <algorithm>
#include <numeric>

namespace VoctaRTC {
namespace {

constexpr int64_t kFarMs = 500;
constexpr int64_t kSteadyMs = 30;

}  // namespace

void RoundTripDelay::OnEncoded(uint32_t frame_number, int64_t now_ms) {
  encode_times_[frame_number % encode_times_.size()] = static_cast<uint32_t>(now_ms);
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

void RoundTripDelay::Rebase() { SetMinimum(latest_ + 20); }

void RoundTripDelay::SetMinimum(int64_t ms) { minimum_ = std::clamp<int64_t>(ms, 50, 800); }

}  // namespace VoctaRTC
