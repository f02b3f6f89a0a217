#include "modules/audio_coding/neteq/control/delay_peak_detector.h"

#include <algorithm>

namespace VoctaRTC {
namespace {

constexpr int kPeakHeightMs = 78;  // above the usual delay
constexpr size_t kMaxPeaks = 8;
constexpr size_t kMinPeaksToTrigger = 2;
constexpr int kMaxPeakPeriodMs = 10'000;

}  // namespace

void DelayPeakDetector::Reset() {
  since_last_peak_ms_ = kNoPeakYet;
  peak_found_ = false;
  peaks_.clear();
}

void DelayPeakDetector::SetPacketAudioLength(int length_ms) {
  if (length_ms > 0) threshold_ = kPeakHeightMs / length_ms;
}

bool DelayPeakDetector::Update(int inter_arrival_time, int target_level) {
  if (inter_arrival_time > 2 * target_level || inter_arrival_time > target_level + threshold_)
    AddPeak(inter_arrival_time);
  peak_found_ = peaks_.size() >= kMinPeaksToTrigger && since_last_peak_ms_ <= 2 * MaxPeakPeriod();
  return peak_found_;
}

void DelayPeakDetector::AddPeak(int height) {
  if (since_last_peak_ms_ > 2 * kMaxPeakPeriodMs) {  // the network has changed
    Reset();
    return;
  }
  if (since_last_peak_ms_ != kNoPeakYet && since_last_peak_ms_ <= kMaxPeakPeriodMs) {
    peaks_.push_back({since_last_peak_ms_, height});
    if (peaks_.size() > kMaxPeaks) peaks_.pop_front();
  }
  since_last_peak_ms_ = 0;
}

void DelayPeakDetector::IncrementCounter(int elapsed_ms) {
  if (since_last_peak_ms_ != kNoPeakYet) since_last_peak_ms_ += elapsed_ms;
}

int DelayPeakDetector::MaxPeakHeight() const {
  return peaks_.empty() ? -1 : std::ranges::max(peaks_, {}, &Peak::height).height;
}

int DelayPeakDetector::MaxPeakPeriod() const {
  return peaks_.empty() ? -1 : std::ranges::max(peaks_, {}, &Peak::period_ms).period_ms;
}

}  // namespace VoctaRTC
