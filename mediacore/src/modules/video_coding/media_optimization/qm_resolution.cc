#include "modules/video_coding/media_optimization/qm_resolution.h"

#include <algorithm>
#include <cmath>

#include "modules/video_coding/codecs/layer_rates.h"
#include "modules/video_coding/shared/video_coding_defines.h"

namespace VoctaRTC {
namespace {

using Qm = VCMQmResolution;

constexpr float kSpatialFactor[] = {1, 4.0f / 3, 2};  // of width and height, by SpatialAction
constexpr float kTemporalFactor[] = {1, 1.5f, 2};     // by TemporalAction

constexpr float kFrameRateFac[] = {0.5f, 0.7f, 0.85f, 1};                     // by RateLevel
constexpr float kMaxRateQm[] = {0, 50, 125, 200, 280, 400, 700, 1000, 1500};  // by ImageType
// The factors by content class.
constexpr float kScaleTransRateQm[] = {0.4f, 0.5f, 0.4f, 0.6f, 0.6f, 0.6f, 0.5f, 0.5f, 0.5f};

constexpr Qm::Action kNone;
constexpr Qm::Action kSize2 = {.spatial = Qm::kHalfPixels};
constexpr Qm::Action kSize4 = {.spatial = Qm::kQuarterPixels};
constexpr Qm::Action kRate23 = {.temporal = Qm::kTwoThirdsRate};
constexpr Qm::Action kRate12 = {.temporal = Qm::kHalfRate};

// The step down, by content class: far below the transition rate, below it, and above it with a stressed
// encoder.
constexpr Qm::Action kStepDown[3][9] = {
    {kRate23, kRate12, kRate12, kSize4, kRate23, kSize4, kSize4, kRate12, kSize2},
    {kRate23, kRate23, kRate23, kSize2, kRate23, kSize2, kSize2, kRate23, kSize2},
    {kNone, kRate23, kRate23, kSize2, kRate23, kSize2, kSize2, kRate23, kSize2},
};

constexpr int64_t kMinPixels = 176 * 144;
constexpr float kMinFrameRate = 8;
constexpr float kMaxSpatialDecimation = 8;
constexpr float kMaxTemporalDecimation = 3;
constexpr float kMaxDecimation = 9;

float PixelFactor(Qm::SpatialAction action) { return kSpatialFactor[action] * kSpatialFactor[action]; }

bool GivesOddLength(Qm::SpatialAction action, int32_t length) {
  if (action == Qm::kKeepSize) return false;
  return (action == Qm::kHalfPixels ? length * 3 / 4 : length / 2) % 2 != 0;
}

}  // namespace

int32_t VCMQmResolution::Initialize(float target_kbps, float frame_rate, uint16_t width, uint16_t height,
                                    int32_t layers) {
  if (frame_rate == 0 || width == 0 || height == 0) return kVcmParameterError;
  Reset();
  target_kbps_ = target_kbps;
  incoming_frame_rate_ = native_frame_rate_ = frame_rate;
  layers_ = std::clamp(layers, 1, kMaxTemporalLayers);
  UpdateCodecParameters(frame_rate, width, height);
  ResetRates();
  initialized_ = true;
  return kVcmOk;
}

void VCMQmResolution::Reset() {
  target_kbps_ = incoming_frame_rate_ = average_kbps_ = average_frame_rate_ = 0;
  encoder_state_ = EncoderState::kStable;
  layers_ = 1;
  steps_down_.clear();
  ResetRates();
  ResetQM();
}

void VCMQmResolution::ResetRates() {
  period_ = {};
  buffer_kbit_ = 0.5f * target_kbps_;
}

void VCMQmResolution::UpdateCodecParameters(float frame_rate, uint16_t width, uint16_t height) {
  user_frame_rate_ = frame_rate;
  width_ = width;
  height_ = height;
  image_type_ = GetImageType(width, height);
}

void VCMQmResolution::UpdateEncodedSize(uint32_t bytes, FrameType type) {
  const float budget_kbit = incoming_frame_rate_ > 0 ? target_kbps_ / incoming_frame_rate_ : 0;
  buffer_kbit_ += budget_kbit - bytes * 8.0f / 1000;
  ++period_.frames;
  if (buffer_kbit_ <= 0.05f * target_kbps_) ++period_.low_buffer_frames;
}

// What was sent belongs to the previous target.
void VCMQmResolution::UpdateRates(float target_kbps, float sent_kbps, float incoming_frame_rate,
                                  uint8_t fraction_lost) {
  const float unused_kbps = target_kbps_ - sent_kbps;
  ++period_.updates;
  period_.target_kbps += target_kbps_;
  if (target_kbps_ > 0) period_.mismatch += std::abs(unused_kbps) / target_kbps_;
  period_.mismatch_sign += (unused_kbps > 0) - (unused_kbps < 0);
  period_.frame_rate += incoming_frame_rate;
  target_kbps_ = target_kbps;
  incoming_frame_rate_ = incoming_frame_rate;
}

int32_t VCMQmResolution::SelectResolution(VCMResolutionScale* decision) {
  if (!initialized_) return kVcmUninitialized;
  *decision = {.codec_width = width_, .codec_height = height_, .frame_rate = user_frame_rate_};
  if (!metrics_) {
    Reset();
    return kVcmOk;
  }
  ComputeContentClass();
  EvaluatePeriod();
  if (!GoUp(*decision)) GoDown(*decision);
  return kVcmOk;
}

void VCMQmResolution::EvaluatePeriod() {
  const float updates = std::max(period_.updates, 1u);
  average_kbps_ = 0.7f * period_.target_kbps / updates + 0.3f * target_kbps_;
  average_frame_rate_ = 0.7f * period_.frame_rate / updates + 0.3f * incoming_frame_rate_;
  frame_rate_level_ = FrameRateLevel(average_frame_rate_ / (1 << (layers_ - 1)));

  const bool misses_target = period_.mismatch / updates > 0.5f;
  const float sign = period_.mismatch_sign / updates;
  if (misses_target && sign > 0.75f) {
    encoder_state_ = EncoderState::kEasy;
  } else if ((misses_target && sign < -0.75f) || period_.low_buffer_frames > 0.3f * period_.frames) {
    encoder_state_ = EncoderState::kStressed;
  } else {
    encoder_state_ = EncoderState::kStable;
  }
}

// The rate below which the stream, enlarged by the factors, is better sent smaller or slower.
float VCMQmResolution::TransitionRate(float spatial_factor, float temporal_factor, float scale) const {
  const bool back_to_native_rate =
      temporal_factor > 1 && (steps_down_.size() < 2 || steps_down_[1].temporal == kKeepRate);
  const RateLevel level =
      FrameRateLevel(back_to_native_rate ? native_frame_rate_ : temporal_factor * average_frame_rate_);
  const ImageType type = GetImageType(spatial_factor * width_, spatial_factor * height_);
  return scale * kScaleTransRateQm[content_class_] * kFrameRateFac[level] * kMaxRateQm[type];
}

bool VCMQmResolution::MayGoUp(float spatial_factor, float temporal_factor) const {
  return encoder_state_ == EncoderState::kEasy ||
         (encoder_state_ == EncoderState::kStable &&
          average_kbps_ > TransitionRate(spatial_factor, temporal_factor, 1.25f));
}

// A step down changes either size or frame rate. One to a quarter is undone by way of a half.
bool VCMQmResolution::GoUp(VCMResolutionScale& decision) {
  if (steps_down_.empty()) return false;
  Action& step = steps_down_.front();
  const bool by_way_of_half = step.spatial == kQuarterPixels;
  const float spatial_factor = by_way_of_half ? 1.5f : kSpatialFactor[step.spatial];
  const float temporal_factor = kTemporalFactor[step.temporal];
  if (!MayGoUp(spatial_factor, temporal_factor)) return false;

  if (by_way_of_half) {
    step.spatial = kHalfPixels;
  } else {
    steps_down_.pop_front();
  }
  Scale(1 / spatial_factor, 1 / temporal_factor, decision);
  return true;
}

void VCMQmResolution::GoDown(VCMResolutionScale& decision) {
  const float transition_kbps = TransitionRate(1, 1, 1);
  const bool stressed = encoder_state_ == EncoderState::kStressed &&
                        average_kbps_ < kFrameRateFac[frame_rate_level_] * kMaxRateQm[image_type_];
  if (average_kbps_ >= transition_kbps && !stressed) return;

  const int rate_class = (average_kbps_ >= transition_kbps / 2) + (average_kbps_ >= transition_kbps);
  Action action = Constrain(AdjustAction(kStepDown[rate_class][content_class_]), steps_down_);
  if (action == kNone) return;
  MergeHalfSteps(action);
  steps_down_.push_front(action);
  Scale(kSpatialFactor[action.spatial], kTemporalFactor[action.temporal], decision);
}

Qm::Action VCMQmResolution::AdjustAction(Action action) const {
  if (action.spatial != kKeepSize && spatial_level_ == kDefault && motion_level_ != kHigh &&
      frame_rate_level_ == kFrameRateHigh) {
    action = kRate23;
  }
  if (action.temporal != kKeepRate && motion_level_ == kLow && spatial_level_ == kLow &&
      frame_rate_level_ <= kFrameRateMiddleLow) {
    action = kSize2;
  }
  if (action.spatial != kKeepSize && !steps_down_.empty() && steps_down_[0].spatial == kQuarterPixels &&
      frame_rate_level_ != kFrameRateLow) {
    action = kRate23;
  }
  if (action.temporal != kKeepRate && layers_ > 2) action = kSize2;
  if (GivesOddLength(action.spatial, width_) || GivesOddLength(action.spatial, height_)) {
    action = layers_ > 2 ? kNone : kRate23;
  }
  return action;
}

// The decimation is multiplied anew each time: steps that were undone leave no rounding error in it, which
// would refuse a step to exactly the limit.
Qm::Action VCMQmResolution::Constrain(Action action, const std::deque<Action>& earlier_steps) const {
  float spatial = PixelFactor(action.spatial);
  float temporal = kTemporalFactor[action.temporal];
  for (const Action& step : earlier_steps) {
    spatial *= PixelFactor(step.spatial);
    temporal *= kTemporalFactor[step.temporal];
  }
  if (int64_t{width_} * height_ <= kMinPixels || spatial > kMaxSpatialDecimation) action.spatial = kKeepSize;
  if (average_frame_rate_ <= kMinFrameRate || temporal > kMaxTemporalDecimation) action.temporal = kKeepRate;
  return spatial * temporal > kMaxDecimation ? kNone : action;
}

// 3/4 of 3/4 scales badly: a second such step takes the first one back and halves width and height.
void VCMQmResolution::MergeHalfSteps(Action& action) {
  std::deque<Action> other_steps = steps_down_;
  const auto earlier = std::ranges::find(other_steps, kSize2);
  if (action != kSize2 || earlier == other_steps.end()) return;
  other_steps.erase(earlier);
  if (Constrain(kSize4, other_steps) != kSize4) return;

  action = kSize4;
  steps_down_ = std::move(other_steps);
  width_ = width_ * 4 / 3;
  height_ = height_ * 4 / 3;
}

void VCMQmResolution::Scale(float spatial_factor, float temporal_factor, VCMResolutionScale& decision) {
  decision.spatial_width_factor = decision.spatial_height_factor = spatial_factor;
  decision.temporal_factor = temporal_factor;
  decision.spatial_change = spatial_factor != 1;
  decision.temporal_change = temporal_factor != 1;
  if (decision.spatial_change) {
    decision.codec_width = static_cast<int32_t>(width_ / spatial_factor + 0.5f);
    decision.codec_height = static_cast<int32_t>(height_ / spatial_factor + 0.5f);
  }
  if (decision.temporal_change) {
    const bool native =
        std::ranges::all_of(steps_down_, [](Action step) { return step.temporal == kKeepRate; });
    decision.frame_rate = native ? native_frame_rate_ : average_frame_rate_ / temporal_factor + 0.5f;
  }
}

}  // namespace VoctaRTC
