/*
 * Groups packets into frames by timestamp and compares each finished frame with the one before.
 * The difference runs through the filter in a fixed order: process noise, residual, measurement
 * noise, correction, then the decision. Each step reads state that the previous ones left, and the
 * first two still see the hypothesis and offsets of the last frame. SetRateControlRegion feeds the
 * rate control's view back by moving the threshold.
 */
#include "modules/rtp_rtcp/bitrate/overuse_detector.h"

#include <algorithm>
#include <cmath>

namespace VoctaRTC {
namespace {

constexpr int kMaxDeltas = 1000;
constexpr int kDeltasInTrend = 60;
constexpr int kDeltasOfStartUp = 300;
constexpr double kOverUsingTimeMs = 100;

// The filter's constants are made for 30 frames a second.
double InNominalFrames(double period_ms) { return period_ms * 30 / 1000; }

}  // namespace

void OveruseDetector::Update(uint32_t packet_size, uint32_t rtp_timestamp, int64_t arrival_time_ms) {
  last_packet_time_ms_ = arrival_time_ms;
  if (!current_frame_) current_frame_ = FrameSample{.timestamp = rtp_timestamp};
  // The signed difference survives the wrap of the timestamp: from 4294967280 to 16 is +32.
  // Packets of an older frame are skipped, though their arrival still counts as a sign of life.
  if (static_cast<int32_t>(rtp_timestamp - current_frame_->timestamp) < 0) return;
  // A frame is known to be complete only once a newer one begins, so the filter runs one frame
  // behind. The first difference needs a third timestamp.
  if (rtp_timestamp != current_frame_->timestamp) {
    if (previous_frame_) UpdateKalman(*current_frame_, *previous_frame_);
    previous_frame_ = current_frame_;
    current_frame_ = FrameSample{.timestamp = rtp_timestamp};
  }
  current_frame_->size += packet_size;
  current_frame_->complete_time_ms = arrival_time_ms;
}

void OveruseDetector::SetRateControlRegion(RateControlRegion region) {
  threshold_ = region == kRcMaxUnknown ? options_.initial_threshold : options_.initial_threshold / 2;
}

void OveruseDetector::UpdateKalman(const FrameSample& frame, const FrameSample& previous) {
  num_of_deltas_ = std::min(num_of_deltas_ + 1, kMaxDeltas);
  // 3600 ticks are 40 ms. The unsigned subtraction also holds across a wrap.
  const double period_ms = (frame.timestamp - previous.timestamp) / 90.0;
  const double late_ms = static_cast<double>(frame.complete_time_ms - previous.complete_time_ms) - period_ms;
  const double min_period_ms = UpdateMinFramePeriod(period_ms);
  AddProcessNoise(min_period_ms);

  const Vector h = {static_cast<double>(frame.size) - previous.size, 1};
  const double residual = late_ms - slope_ * h[0] - offset_;
  // The noise is learned only while the trend is within the threshold; otherwise a growing queue
  // would pass for noise and hide itself.
  if (std::fabs(static_cast<float>(Trend())) < threshold_) {
    // An outlier, such as a key frame, counts as three deviations.
    const double limit = 3 * std::sqrt(var_noise_);
    UpdateNoiseEstimate(std::fabs(static_cast<float>(residual)) < limit ? residual : limit, min_period_ms);
  }
  Correct(h, residual);
  Detect(period_ms);
}

double OveruseDetector::UpdateMinFramePeriod(double period_ms) {
  periods_ms_[periods_seen_++ % periods_ms_.size()] = period_ms;
  const auto first = periods_ms_.begin();
  // Until the ring is full, only the slots already written count; the zeros in the others would
  // win.
  return *std::min_element(first, first + std::min(periods_seen_, periods_ms_.size()));
}

void OveruseDetector::AddProcessNoise(double min_period_ms) {
  const double scale = InNominalFrames(min_period_ms);
  const Vector& noise = options_.initial_process_noise;
  e_[0][0] += noise[0] * scale;
  e_[1][1] += noise[1] * scale;
  // Once the offset turns, it is followed more quickly.
  if ((hypothesis_ == kBwOverusing && offset_ < previous_offset_) ||
      (hypothesis_ == kBwUnderusing && offset_ > previous_offset_)) {
    // Together with the line above, the offset gets 11 times its usual noise.
    e_[1][1] += 10 * noise[1] * scale;
  }
}

void OveruseDetector::UpdateNoiseEstimate(double residual, double min_period_ms) {
  const double beta =
      std::pow(num_of_deltas_ <= kDeltasOfStartUp ? 0.99 : 0.998, InNominalFrames(min_period_ms));
  avg_noise_ = beta * avg_noise_ + (1 - beta) * residual;
  const double deviation = avg_noise_ - residual;
  // The floor keeps the variance, and with it the denominator in Correct, above zero.
  var_noise_ = std::max(beta * var_noise_ + (1 - beta) * deviation * deviation, 1e-7);
}

void OveruseDetector::Correct(const Vector& h, double residual) {
  const Vector eh = {e_[0][0] * h[0] + e_[0][1] * h[1], e_[1][0] * h[0] + e_[1][1] * h[1]};
  // Both products must be taken before the loop below changes the matrix.
  const Vector he = {h[0] * e_[0][0] + h[1] * e_[1][0], h[0] * e_[0][1] + h[1] * e_[1][1]};
  const double denominator = var_noise_ + h[0] * eh[0] + h[1] * eh[1];
  const Vector gain = {eh[0] / denominator, eh[1] / denominator};
  for (int row = 0; row < 2; ++row) {
    for (int column = 0; column < 2; ++column) e_[row][column] -= gain[row] * he[column];
  }
  slope_ += gain[0] * residual;
  previous_offset_ = offset_;
  offset_ += gain[1] * residual;
}

// Few deltas count for less: an offset of 0.5 ms gives 5 after 10 deltas and 30 from 60 on, which
// is over a threshold of 25.
double OveruseDetector::Trend() const { return std::min(num_of_deltas_, kDeltasInTrend) * offset_; }

void OveruseDetector::Detect(double period_ms) {
  if (num_of_deltas_ < 2) return;
  if (Trend() <= threshold_) {
    hypothesis_ = Trend() < -threshold_ ? kBwUnderusing : kBwNormal;
    time_over_using_ms_.reset();
    over_use_counter_ = 0;
    return;
  }
  // The over-use began at some time within the first period.
  time_over_using_ms_ = time_over_using_ms_ ? *time_over_using_ms_ + period_ms : period_ms / 2;
  ++over_use_counter_;
  // With periods of 40 ms the time goes 20, 60, 100, 140, so the fourth delta in a row decides.
  // Until then the former hypothesis stands. A falling offset means that the queue growth is
  // already easing, so it doesn't count as over-use.
  if (*time_over_using_ms_ > kOverUsingTimeMs && over_use_counter_ >= 2 && offset_ >= previous_offset_) {
    hypothesis_ = kBwOverusing;
    time_over_using_ms_ = 0;
    over_use_counter_ = 0;
  }
}

}  // namespace VoctaRTC
