#include "modules/video_coding/media_optimization/rate_meters.h"

namespace VoctaRTC::media_optimization {
namespace {

constexpr size_t kMaxIncomingIntervals = 88;
constexpr int64_t kIncomingWindowMs = 2000;
constexpr int64_t kSentWindowMs = 1000;

}  // namespace

void IncomingFrameRate::AddFrame(int64_t now_ms) {
  times_ms_.push_front(now_ms);
  if (times_ms_.size() > kMaxIncomingIntervals + 1) times_ms_.pop_back();
  Update(now_ms);
}

float IncomingFrameRate::Update(int64_t now_ms) {
  size_t intervals = 0;
  while (intervals + 1 < times_ms_.size() && now_ms - times_ms_[intervals + 1] <= kIncomingWindowMs) {
    ++intervals;
  }
  if (intervals > 0) {
    const int64_t span_ms = now_ms - times_ms_[intervals];
    rate_ = span_ms > 0 ? intervals * 1000.0f / span_ms : 1;
  }
  return rate_;
}

void IncomingFrameRate::Restart(float rate) {
  times_ms_.clear();
  rate_ = rate;
}

void SentRates::AddPicture(uint32_t bytes, uint32_t timestamp, int64_t now_ms) {
  ForgetOldFrames(now_ms);
  if (frames_.empty() || frames_.back().timestamp != timestamp) frames_.push_back({.timestamp = timestamp});
  frames_.back().bytes += bytes;
  frames_.back().completed_ms = now_ms;
}

uint32_t SentRates::FrameRate(int64_t now_ms) {
  ForgetOldFrames(now_ms);
  if (frames_.empty()) return 0;
  const auto span = static_cast<int32_t>(frames_.back().timestamp - frames_.front().timestamp);
  return span > 0 ? ((frames_.size() - 1) * 90000 + span / 2) / span : frames_.size();
}

uint32_t SentRates::BitrateBps(int64_t now_ms) {
  ForgetOldFrames(now_ms);
  if (frames_.empty()) return 0;
  int64_t bits = 0;
  for (const Frame& frame : frames_) bits += int64_t{8} * frame.bytes;
  const int64_t span_ms = now_ms - frames_.front().completed_ms;
  return span_ms > 0 ? (bits * 1000 + span_ms / 2) / span_ms : bits;
}

void SentRates::ForgetOldFrames(int64_t now_ms) {
  while (!frames_.empty() && now_ms - frames_.front().completed_ms > kSentWindowMs) frames_.pop_front();
}

}  // namespace VoctaRTC::media_optimization
