#include "modules/audio_processing/echo_canceller/overdrive.h"

#include <algorithm>
#include <cmath>

namespace VoctaRTC::aec {
namespace {

Bins Curve(auto formula) {
  Bins curve;
  for (int k = 0; k < kBins; ++k) curve[k] = static_cast<float>(std::round(formula(k) * 1e4) / 1e4);
  return curve;
}

const Bins VrtcAec_weightCurve =
    Curve([](int k) { return k == 0 ? 0 : 0.3 * std::sqrt((k - 1) / 63.0) + 0.1; });
const Bins VrtcAec_overDriveCurve = Curve([](int k) { return std::sqrt(k / 64.0) + 1; });

void OverdriveAndSuppress(Bins& gains, float feedback_gain, float overdrive) {
  for (int k = 0; k < kBins; ++k) {
    const float weight = VrtcAec_weightCurve[k];
    if (gains[k] > feedback_gain) gains[k] = weight * feedback_gain + (1 - weight) * gains[k];
    gains[k] = std::pow(gains[k], overdrive * VrtcAec_overDriveCurve[k]);
  }
}

}  // namespace

void (*VoctaRtcAec_OverdriveAndSuppress)(Bins&, float, float) = OverdriveAndSuppress;

SortedBand::SortedBand(std::span<const float> gains) : last_(gains.size() - 1) {
  std::sort(values_.begin(), std::ranges::copy(gains, values_.begin()).out);
}

void Overdrive::Update(float low_gain, float target, float minimum, int rate_factor) {
  if (low_gain < 0.6f && low_gain < recent_minimum_) {
    recent_minimum_ = lowest_gain_ = low_gain;
    blocks_until_change_ = 2;
  }
  recent_minimum_ = std::min(recent_minimum_ + 0.0008f / static_cast<float>(rate_factor), 1.0f);
  if (blocks_until_change_ > 0 && --blocks_until_change_ == 0) {
    wanted_ = std::max(target / (std::log(lowest_gain_ + 1e-10f) + 1e-10f), minimum);
  }
  smoothed_ = wanted_ < smoothed_ ? 0.99f * smoothed_ + 0.01f * wanted_ : 0.9f * smoothed_ + 0.1f * wanted_;
}

}  // namespace VoctaRTC::aec
