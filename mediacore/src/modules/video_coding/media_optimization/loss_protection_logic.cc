#include "modules/video_coding/media_optimization/loss_protection_logic.h"

#include <algorithm>
#include <utility>

#include "modules/video_coding/codecs/layer_rates.h"

namespace VoctaRTC::media_optimization {
namespace {

constexpr int32_t kNackAloneBelowRttMs = 20;

std::unique_ptr<VCMProtectionMethod> MakeMethod(VCMProtectionMethodEnum type) {
  switch (type) {
    case kNack:
      return std::make_unique<VCMNackMethod>();
    case kFec:
      return std::make_unique<VCMFecMethod>();
    case kNackFec:
      return std::make_unique<VCMNackFecMethod>(kNackAloneBelowRttMs, VCMNackFecMethod::kNoThreshold);
    default:
      return nullptr;
  }
}

}  // namespace

void VCMLossProtectionLogic::FadingAverage::Add(float sample, int64_t now_ms) {
  filter.Apply(now_ms - std::exchange(updated_ms, now_ms), sample);
}

void VCMLossProtectionLogic::Reset(int64_t now_ms) {
  average_loss_ = packets_per_frame_ = {.updated_ms = now_ms};
  packets_per_key_frame_.updated_ms = now_ms;
  max_loss_ = {};
  Release();
}

bool VCMLossProtectionLogic::SetMethod(VCMProtectionMethodEnum type) {
  if (SelectedType() == type) return false;
  method_ = MakeMethod(type);
  return method_ != nullptr;
}

bool VCMLossProtectionLogic::RemoveMethod(VCMProtectionMethodEnum type) {
  if (!method_) return false;
  if (method_->Type() == type) Release();
  return true;
}

void VCMLossProtectionLogic::UpdateFrameRate(float frame_rate) {
  parameters_.frame_rate = frame_rate > 0 ? frame_rate : 1;
}

void VCMLossProtectionLogic::UpdateFrameSize(uint16_t width, uint16_t height) {
  parameters_.width = width;
  parameters_.height = height;
}

void VCMLossProtectionLogic::UpdateNumLayers(int32_t layers) {
  parameters_.layers = std::clamp(layers, 1, kMaxTemporalLayers);
}

uint8_t VCMLossProtectionLogic::FilteredLoss(int64_t now_ms, FilterPacketLossMode mode, uint8_t loss) {
  max_loss_.Add(loss, now_ms);
  average_loss_.Add(loss, now_ms);
  switch (mode) {
    case kAvgFilter:
      return static_cast<uint8_t>(average_loss_.filter.Value() + 0.5f);
    case kMaxFilter:
      return max_loss_.Max(now_ms);
    default:
      return loss;
  }
}

bool VCMLossProtectionLogic::UpdateMethod() {
  if (!method_) return false;
  parameters_.packets_per_frame = packets_per_frame_.filter.Value();
  parameters_.packets_per_key_frame = packets_per_key_frame_.filter.Value();
  return method_->UpdateParameters(parameters_);
}

}  // namespace VoctaRTC::media_optimization
