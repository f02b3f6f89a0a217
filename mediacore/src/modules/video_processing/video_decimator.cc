#include "modules/video_processing/video_decimator.h"

#include <algorithm>

#include "modules/video_processing/video_processing_defines.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

int32_t VPMVideoDecimator::SetMaxFramerate(uint32_t rate) {
  if (rate == 0) return kVpmParameterError;
  max_rate_ = rate;
  target_rate_ = std::min(target_rate_, rate);
  return kVpmOk;
}

int32_t VPMVideoDecimator::SetTargetframe_rate(uint32_t rate) {
  if (rate == 0) return kVpmParameterError;
  target_rate_ = std::min(rate, max_rate_);
  return kVpmOk;
}

void VPMVideoDecimator::UpdateIncomingframe_rate() {
  const int64_t now_ms = TickTime::Milliseconds();
  arrivals_.Add(now_ms);
  EstimateRate(now_ms);
}

void VPMVideoDecimator::EstimateRate(int64_t now_ms) {
  const auto [frames, duration_ms] = arrivals_.WindowAt(now_ms);
  if (frames == 0) {
    incoming_rate_ = 0;
  } else {
    incoming_rate_ = duration_ms > 0 ? frames * 1000.0f / static_cast<float>(duration_ms) : 1;
  }
}

bool VPMVideoDecimator::DropFrame() {
  if (!enabled_ || Inputframe_rate() <= target_rate_) return false;

  const auto incoming = static_cast<int32_t>(Inputframe_rate());
  int32_t overshoot = overshoot_modifier_ + incoming - static_cast<int32_t>(target_rate_);
  if (overshoot < 0) {
    overshoot = 0;
    overshoot_modifier_ = 0;
  }
  return overshoot != 0 && 2 * overshoot < incoming ? DropOneOfSeveral(incoming, overshoot)
                                                    : KeepOneOfSeveral(overshoot);
}

bool VPMVideoDecimator::DropOneOfSeveral(int32_t incoming, int32_t overshoot) {
  if (drop_count_ != 0) {
    drop_count_ = 0;
    return true;
  }
  if (keep_count_ < incoming / overshoot) {
    ++keep_count_;
    return false;
  }
  overshoot_modifier_ = -(incoming % overshoot) / 3;
  keep_count_ = 1;
  return true;
}

bool VPMVideoDecimator::KeepOneOfSeveral(int32_t overshoot) {
  const auto target = static_cast<int32_t>(target_rate_);
  keep_count_ = 0;
  if (drop_count_ < overshoot / target) {
    ++drop_count_;
    return true;
  }
  overshoot_modifier_ = overshoot % target;
  drop_count_ = 0;
  return false;
}

uint32_t VPMVideoDecimator::Decimatedframe_rate() {
  EstimateRate(TickTime::Milliseconds());
  return enabled_ ? std::min(target_rate_, Inputframe_rate()) : Inputframe_rate();
}

}  // namespace VoctaRTC
