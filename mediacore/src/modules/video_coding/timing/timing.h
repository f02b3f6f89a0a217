#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "modules/video_coding/timing/codec_timer.h"
#include "modules/video_coding/timing/timestamp_extrapolator.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Decides when a received frame is rendered. The delay in use follows its target slowly, so that playback
// neither freezes nor jumps. Times are in ms. Callable from any thread.
class VCMTiming {
 public:
  struct Timings {
    int32_t decode = 0;
    int32_t max_decode = 0;
    int32_t current_delay = 0;
    int32_t target_delay = 0;
    int32_t jitter_delay = 0;
    int32_t min_playout_delay = 0;
    int32_t render_delay = 0;
  };

  // With a `master` it shares that one's extrapolator, and traces less.
  VCMTiming(Clock& clock, int32_t trace_id, const VCMTiming* master = nullptr);

  // Keeps the two playout delays.
  void Reset();
  void ResetDecodeTime();

  void set_render_delay(uint32_t delay);
  void set_min_playout_delay(uint32_t delay);
  void set_max_playout_delay(uint32_t delay);
  void SetJitterDelay(uint32_t delay);

  // Moves the delay towards its target, by at most a tenth of the time since the previous frame.
  void UpdateCurrentDelay(uint32_t timestamp);
  // Raises the delay by as much as the frame reached its decoder too late, up to the target.
  void UpdateCurrentDelay(int64_t render_time, int64_t decode_start);

  void StopDecodeTimer(uint32_t timestamp, int64_t decode_start, int64_t now);
  // Notes the arrival of a whole frame.
  void IncomingTimestamp(uint32_t timestamp, int64_t now);

  int64_t RenderTimeMs(uint32_t timestamp, int64_t now) const;
  // How long the frame can still wait for its decoder.
  uint32_t MaxWaitingTime(int64_t render_time, int64_t now) const;
  bool EnoughTimeToDecode(uint32_t available) const;
  uint32_t TargetVideoDelay() const;
  Timings GetTimings() const;

 private:
  static constexpr uint32_t kDefaultRenderDelay = 10;

  int64_t LatestDecodeStart(int64_t render_time) const;

  const int32_t trace_id_;
  const bool master_;
  const std::shared_ptr<VCMTimestampExtrapolator> extrapolator_;

  mutable CriticalSection lock_;
  VCMCodecTimer codec_timer_;
  int32_t last_decode_time_ = 0;
  uint32_t render_delay_ = kDefaultRenderDelay;
  uint32_t min_playout_delay_ = 0;
  uint32_t max_playout_delay_ = 10000;
  uint32_t jitter_delay_ = 0;
  uint32_t current_delay_ = 0;  // 0: not started
  std::optional<uint32_t> previous_timestamp_;
};

}  // namespace VoctaRTC
