#pragma once

#include <cstdint>
#include <optional>

#include "modules/video_coding/media_optimization/content_metrics_processing.h"
#include "modules/video_coding/media_optimization/frame_dropper.h"
#include "modules/video_coding/media_optimization/loss_protection_logic.h"
#include "modules/video_coding/media_optimization/qm_resolution.h"
#include "modules/video_coding/media_optimization/rate_meters.h"
#include "modules/video_coding/shared/video_coding_defines.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC::media_optimization {

// Fits the outgoing stream to the channel: divides the bitrate between encoder and protection, drops frames
// that exceed it, mutes below a minimum, and asks for another size or frame rate.
//
// It has a lock of its own, because a hardware encoder reports its frames on its own thread. The two
// callbacks are called under it, from SetTargetRates.
class MediaOptimization {
 public:
  struct EncodingData {
    uint32_t max_bps = 0;  // 0: no limit
    uint32_t frame_rate = 0;
    uint32_t start_bps = 0;
    uint16_t width = 0;
    uint16_t height = 0;
    int32_t temporal_layers = 1;
    uint32_t max_payload_size = 0;  // 0: as before
  };

  MediaOptimization(int32_t id, Clock& clock);

  void SetEncodingData(const EncodingData& data);
  // Forgets the measurements and the protection method.
  void Reset();

  // Returns the bitrate that is left for the encoder.
  uint32_t SetTargetRates(uint32_t target_bps, uint8_t fraction_lost, uint32_t rtt_ms);

  // Called for each captured frame, in this order. Null metrics switch the choice of size and frame rate off,
  // until its callback is registered again.
  void UpdateIncomingFrameRate();
  bool DropFrame();
  void UpdateContentData(const VideoContentMetrics* metrics);
  void UpdateWithEncodedData(uint32_t bytes, uint32_t timestamp, FrameType type);

  // One method at a time: enabling replaces the previous one.
  void EnableProtectionMethod(bool enable, VCMProtectionMethodEnum method);
  bool IsProtectionMethodEnabled(VCMProtectionMethodEnum method) const;
  void RegisterProtectionCallback(VCMProtectionCallback* callback);
  void RegisterVideoQMCallback(VCMQMSettingsCallback* callback);
  void EnableFrameDropper(bool enable);

  // Mutes below `threshold_bps`, and unmutes above that plus `window_bps`.
  void EnableAutoMuting(uint32_t threshold_bps, uint32_t window_bps);
  void DisableAutoMuting();
  bool video_muted() const;

  uint32_t InputFrameRate();
  uint32_t SentFrameRate();
  uint32_t SentBitRate();
  VCMFrameCount SentFrameCount() const;

 private:
  struct SentBps {
    uint32_t video = 0;
    uint32_t nack = 0;
    uint32_t fec = 0;
  };
  struct AutoMuting {
    int64_t threshold_bps;
    int64_t window_bps;
  };

  SentBps UpdateProtection();
  void UpdateQualityMode(uint32_t video_bps, uint32_t sent_video_bps, uint8_t fraction_lost);
  void SelectQuality();
  void ApplyQuality(const VCMResolutionScale& decision);
  void UpdateMuting(uint32_t video_bps);

  const int32_t id_;
  Clock& clock_;
  mutable CriticalSection lock_;

  uint32_t max_bps_ = 0;
  uint32_t max_payload_size_ = 1460;
  IncomingFrameRate incoming_;
  SentRates sent_;
  VCMFrameCount frame_count_;
  FrameDropper frame_dropper_;

  VCMLossProtectionLogic loss_protection_;
  VCMProtectionCallback* protection_callback_ = nullptr;

  VCMContentMetricsProcessing content_;
  VCMQmResolution qm_resolution_;
  VCMQMSettingsCallback* qm_callback_ = nullptr;  // null while the choice is off
  int64_t qm_changed_ms_ = 0;                     // of the last choice or the last encoding data

  std::optional<AutoMuting> auto_muting_;
  bool muted_ = false;
};

}  // namespace VoctaRTC::media_optimization
