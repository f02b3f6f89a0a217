#pragma once

#include <array>
#include <cstdint>

#include "modules/video_coding/codecs/h264/core/avc_config.h"

namespace VoctaRTC {

// Chooses the frame rate to code at, from the rate at which pictures are offered and from their QP, and asks
// for another size when the frame rate alone doesn't do.
class FrameRateControl {
 public:
  // `config` gets the switches and the resolution request.
  explicit FrameRateControl(config_t& config);

  // Forgets the newest picture, the drops and the pictures since the last intra one.
  void wrapper_init_frame_rate_control();

  // Whether the picture that is offered now must be skipped to keep the frame rate. A forced one never is.
  bool limit_frames(uint32_t now_ms, bool forced);

  // Called after each coded picture, dropped or not. `kbps` is the encoder's setting.
  void FrameRate_Resolution_Control(bool intra, float qp, int32_t kbps);

  // Sets the highest frame rate that it will choose.
  void SetConfiguredRate(float rate);
  void SetCurrentRate(float rate);
  void SetMinimumRate(float rate) { f_fps_min = rate; }
  // Each drop lowers the frame rate by one at the next step.
  void CountDrop() { ++i_vbv_drops; }

  // The whole frame rate that x264's rate control reckons with; at least 1.
  int32_t fps_numerator() const { return fps_numerator_; }
  void set_fps_numerator(float rate);

  // Running averages, which the caller carries over a change of size. In kbit/s.
  float f_bitrate_fast = 0;
  float f_bitrate_slow = 0;
  float f_qp_smoothed = 0;
  // A ResolutionRequest that kControlFrameRate passes on.
  int32_t i_resolution_hint = kKeepResolution;

 private:
  struct Arrival {
    uint32_t time_ms = 0;     // 0: none yet
    uint32_t granted_ms = 0;  // the time that the picture stands for; 0 when it was skipped
  };
  enum class Verdict { kUndecided, kAccept, kSkip };

  bool ComesTooSoon(uint32_t now_ms, uint32_t interval_ms) const;
  Verdict JudgeWindow(uint32_t now_ms, uint32_t window_ms, uint32_t tolerance_ms) const;
  void TrackOfferedRate(uint32_t now_ms);
  void UpdateAverages(float qp, int32_t kbps);
  void StepFrameRate();
  void ClampAndSetCurrentRate(float rate);
  int32_t RequestByQp(bool may_raise, bool may_lower) const;
  bool Settled() const { return i_frames_since_intra > 10 * f_fps_ceiling; }

  config_t& config_;
  float f_fps_config;
  float f_fps_input;    // as offered, once that is a fifth below f_fps_config
  float f_fps_ceiling;  // follows f_fps_input
  float f_fps_min;
  float f_fps_current = 0;
  int32_t fps_numerator_ = 1;
  std::array<float, 8> f_qp_history{};  // newest first
  int32_t i_frames_since_intra = 0;
  int32_t i_vbv_drops = 0;
  std::array<Arrival, 72> limiter_history;  // newest first
};

}  // namespace VoctaRTC
