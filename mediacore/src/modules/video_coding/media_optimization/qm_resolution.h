#pragma once

#include <cstdint>
#include <deque>

#include "common_rtp/rtp_records.h"
#include "modules/video_coding/media_optimization/qm_method.h"

namespace VoctaRTC {

// The size and frame rate to send from now on. The factors divide the previous values.
struct VCMResolutionScale {
  uint16_t codec_width = 640;
  uint16_t codec_height = 480;
  float frame_rate = 30;
  float spatial_width_factor = 1;
  float spatial_height_factor = 1;
  float temporal_factor = 1;
  bool spatial_change = false;
  bool temporal_change = false;
};

// Lowers size or frame rate, a step at a time, while the bitrate is too low for the content, and undoes the
// steps in reverse order when it allows. Rates are in kbit/s.
class VCMQmResolution final : public VCMQmMethod {
 public:
  // Actions are named by the share of the pixels, and of the frames, that stay.
  enum SpatialAction { kKeepSize, kHalfPixels, kQuarterPixels };
  enum TemporalAction { kKeepRate, kTwoThirdsRate, kHalfRate };
  struct Action {
    SpatialAction spatial = kKeepSize;
    TemporalAction temporal = kKeepRate;

    bool operator==(const Action&) const = default;
  };

  // Begins with the native size and frame rate. Returns 0, or kVcmParameterError when one of them is 0.
  int32_t Initialize(float target_kbps, float frame_rate, uint16_t width, uint16_t height, int32_t layers);
  void Reset() override;
  // Begins a new period of observation.
  void ResetRates();

  // Takes what the encoder runs with after a decision.
  void UpdateCodecParameters(float frame_rate, uint16_t width, uint16_t height);
  void UpdateEncodedSize(uint32_t bytes, FrameType type);
  // Called about once a second.
  void UpdateRates(float target_kbps, float sent_kbps, float incoming_frame_rate, uint8_t fraction_lost);

  // Returns 0, or kVcmUninitialized.
  int32_t SelectResolution(VCMResolutionScale* decision);

 private:
  enum class EncoderState { kStable, kStressed, kEasy };

  // Sums over one period of observation.
  struct Period {
    uint32_t frames = 0;
    uint32_t low_buffer_frames = 0;
    uint32_t updates = 0;
    float target_kbps = 0;
    float frame_rate = 0;
    float mismatch = 0;
    float mismatch_sign = 0;  // +1 where the encoder stayed below its target
  };

  void EvaluatePeriod();
  float TransitionRate(float spatial_factor, float temporal_factor, float scale) const;

  bool GoUp(VCMResolutionScale& decision);
  bool MayGoUp(float spatial_factor, float temporal_factor) const;

  void GoDown(VCMResolutionScale& decision);
  Action AdjustAction(Action action) const;
  Action Constrain(Action action, const std::deque<Action>& earlier_steps) const;
  void MergeHalfSteps(Action& action);

  void Scale(float spatial_factor, float temporal_factor, VCMResolutionScale& decision);

  bool initialized_ = false;
  uint16_t width_ = 0;
  uint16_t height_ = 0;
  float user_frame_rate_ = 0;
  float native_frame_rate_ = 0;
  int32_t layers_ = 1;

  float target_kbps_ = 0;
  float incoming_frame_rate_ = 0;
  float buffer_kbit_ = 0;
  Period period_;

  float average_kbps_ = 0;
  float average_frame_rate_ = 0;
  RateLevel frame_rate_level_ = kFrameRateHigh;  // of the base layer
  EncoderState encoder_state_ = EncoderState::kStable;

  std::deque<Action> steps_down_;  // newest first; the limits of decimation keep it short
};

}  // namespace VoctaRTC
