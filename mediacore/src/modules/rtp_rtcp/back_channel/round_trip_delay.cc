#include "modules/rtp_rtcp/back_channel/round_trip_delay.h"

#include <algorithm>
#include <numeric>

namespace VoctaRTC {
namespace {

constexpr int64_t kFarMs = 500;
constexpr int64_t kSteadyMs = 30;
constexpr int64_t kBacklogMs = 150;  // a picture of VP8 may take 130 longer without a queue
constexpr int64_t kOverdueMs = 170;
constexpr int64_t kSilenceMs = 1000;  // after which nothing is known of the line
// Less, and lines that are always narrow lose pictures: reports wait there behind the other side's.
constexpr int64_t kLateReportMs = 400;
// Then a frame goes out all the same: the reports themselves may have been lost.
constexpr int64_t kLongestPauseMs = 500;

}  // namespace

void RoundTripDelay::OnEncoded(uint32_t frame_number, int64_t now_ms) {
  encode_times_[frame_number % encode_times_.size()] = static_cast<uint32_t>(now_ms);
  if (encoded_frame_ == newest_frame_) lone_frame_ = frame_number;
  encoded_frame_ = frame_number;
}

bool RoundTripDelay::OnConfirmed(uint32_t frame_number, int64_t report_time_ms) {
  const uint32_t encoded = encode_times_[frame_number % encode_times_.size()];
  if (encoded == 0) return false;
  const int32_t sample = std::max(static_cast<int32_t>(report_time_ms - encoded), 0);
  latest_ = sample;
  LearnUsual(frame_number);
  if (sample_count_ == 0) first_frame_ = frame_number;
  newest_frame_ = frame_number;
  newest_encode_time_ = encoded;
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

bool RoundTripDelay::HasBacklog(int64_t now_ms) const {
  if (newest_frame_ == encoded_frame_) return false;
  const int64_t overdue_ms = static_cast<uint32_t>(now_ms) - newest_encode_time_ - usual_;
  const int64_t tolerance_ms = 4 * Jitter();
  return overdue_ms > kOverdueMs + tolerance_ms && overdue_ms < kSilenceMs &&
         latest_ > usual_ + kBacklogMs + tolerance_ms;
}

bool RoundTripDelay::LacksReports(uint32_t reported_frame, int64_t now_ms) const {
  return sample_count_ > 0 && reported_frame != encoded_frame_ &&
         SinceEncoding(reported_frame, now_ms) > usual_ + kLateReportMs + 4 * Jitter() &&
         SinceEncoding(encoded_frame_, now_ms) < kLongestPauseMs;
}

int64_t RoundTripDelay::SinceEncoding(uint32_t frame_number, int64_t now_ms) const {
  return static_cast<uint32_t>(now_ms) - encode_times_[frame_number % encode_times_.size()];
}

// Where a frame that had the line to itself takes longer, the way has become longer. It may also be the first
// to meet a queue, so that takes a few.
void RoundTripDelay::LearnUsual(uint32_t frame_number) {
  if (sample_count_ == 0 || latest_ < usual_) {
    usual_ = latest_;
  } else if (frame_number == lone_frame_) {
    usual_ += (latest_ - usual_) / 2;
  }
}

int64_t RoundTripDelay::Jitter() const {
  int64_t falls = 0;
  int64_t largest = 0;
  for (int i = 1; i < kSamples; ++i) {
    const int later = (sample_index_ + i) % kSamples;
    const int64_t fall = std::max(samples_[(later + kSamples - 1) % kSamples] - samples_[later], 0);
    falls += fall;
    largest = std::max(largest, fall);
  }
  return 2 * (falls - largest) / (kSamples - 2);  // it goes up as much as down
}

void RoundTripDelay::Rebase() { SetMinimum(latest_ + 20); }

void RoundTripDelay::RaiseMinimum() {
  if (average_ > minimum_) SetMinimum(RaisedTo(average_, minimum_));
}

void RoundTripDelay::SetMinimum(int64_t ms) { minimum_ = std::clamp<int64_t>(ms, 50, 800); }

}  // namespace VoctaRTC
