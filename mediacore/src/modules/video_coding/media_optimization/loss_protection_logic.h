#pragma once

#include <cstdint>
#include <memory>

#include "modules/video_coding/media_optimization/exp_filter.h"
#include "modules/video_coding/media_optimization/protection_methods.h"
#include "modules/video_coding/shared/recent_maximum.h"

namespace VoctaRTC::media_optimization {

enum FilterPacketLossMode : int32_t { kNoFilter = 0, kAvgFilter = 1, kMaxFilter = 2 };

// Holds the chosen protection method and gathers what it needs to know of channel and stream. Losses are in
// 1/255.
class VCMLossProtectionLogic {
 public:
  explicit VCMLossProtectionLogic(int64_t now_ms) { Reset(now_ms); }

  // Forgets the method, the losses and the packets per delta frame.
  void Reset(int64_t now_ms);
  void Release() { method_.reset(); }

  // Returns true when a new method was made.
  bool SetMethod(VCMProtectionMethodEnum type);
  // Returns false when none was selected; one of another type stays.
  bool RemoveMethod(VCMProtectionMethodEnum type);
  VCMProtectionMethod* SelectedMethod() const { return method_.get(); }
  VCMProtectionMethodEnum SelectedType() const { return method_ ? method_->Type() : kNoProtection; }

  void UpdateRtt(uint32_t rtt_ms) { parameters_.rtt_ms = rtt_ms; }
  void UpdateResidualPacketLoss(float loss) { parameters_.residual_loss = loss; }
  void UpdateBitRate(float kbps) { parameters_.bitrate_kbps = kbps; }
  void UpdateFrameRate(float frame_rate);
  void UpdatePacketsPerFrame(float packets, int64_t now_ms) { packets_per_frame_.Add(packets, now_ms); }
  void UpdatePacketsPerFrameKey(float packets, int64_t now_ms) {
    packets_per_key_frame_.Add(packets, now_ms);
  }
  void UpdateKeyFrameSize(float bytes) { parameters_.key_frame_bytes = bytes; }
  void UpdateFrameSize(uint16_t width, uint16_t height);
  void UpdateNumLayers(int32_t layers);

  // Takes a reported loss into all filters and answers with that of `mode`.
  uint8_t FilteredLoss(int64_t now_ms, FilterPacketLossMode mode, uint8_t loss);
  // The loss that the method protects against.
  void UpdateFilteredLossPr(uint8_t loss) { parameters_.loss_probability = loss / 255.0f; }

  // Lets the method compute anew; returns false without one.
  bool UpdateMethod();
  float RequiredBitRate() const { return method_ ? method_->RequiredBitRate() : 0; }

 private:
  // An average whose samples fade with time, however often they come.
  struct FadingAverage {
    void Add(float sample, int64_t now_ms);

    VCMExpFilter filter{0.9999f};  // for each ms
    int64_t updated_ms = 0;
  };

  std::unique_ptr<VCMProtectionMethod> method_;
  VCMProtectionParameters parameters_{.frame_rate = 1};
  FadingAverage average_loss_;
  RecentMaximum max_loss_;
  FadingAverage packets_per_frame_;
  FadingAverage packets_per_key_frame_;
};

}  // namespace VoctaRTC::media_optimization
