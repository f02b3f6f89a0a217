#pragma once

#include <cstdint>
#include <mutex>

#include "modules/video_coding/media_optimization/exp_filter.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

// Mean and deviation of the intervals between captured frames, in ms.
class OveruseStatistics {
 public:
  static constexpr uint64_t kMinSamples = 15;

  OveruseStatistics();

  void AddSample(float sample_ms);
  void Reset();

  float Mean() const { return mean_.Value(); }
  float StdDev() const;
  uint64_t Count() const { return count_; }
  // What the filters start from.
  float InitialMean() const { return count_ == 0 ? 0 : sum_ / static_cast<float>(count_); }
  static float InitialVariance() { return 17 * 17; }

 private:
  float sum_ = 0;
  uint64_t count_ = 0;
  VCMExpFilter mean_;
  VCMExpFilter variance_;
};

// Takes uneven intervals between captured frames for an overloaded processor. It only writes its findings to
// the trace.
class OveruseFrameDetector final : public Module {
 public:
  OveruseFrameDetector(Clock& clock, float normal_use_stddev_ms, float overuse_stddev_ms);

  void FrameCaptured(int width, int height);

  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

 private:
  static constexpr int kStandardRampUpDelayMs = 30000;

  bool IsOverusing();
  void BackOff(int64_t now_ms);
  int RampUpDelayMs() const;

  Clock& clock_;
  const float normal_use_stddev_ms_;
  const float overuse_stddev_ms_;

  std::mutex lock_;
  int64_t next_process_ms_;
  OveruseStatistics intervals_;
  int64_t last_capture_ms_ = 0;  // 0: none
  int pixels_ = 0;
  int64_t last_overuse_ms_ = 0;
  int64_t last_ramp_up_ms_ = 0;
  int checks_above_threshold_ = 0;
  bool in_quick_ramp_up_ = false;
  int ramp_up_delay_ms_ = kStandardRampUpDelayMs;
};

}  // namespace VoctaRTC
