#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "modules/video_processing/video_processing_defines.h"

namespace VoctaRTC {

// Lamps on mains power flicker 100 or 120 times a second, which a camera sees as a slow beat of brightness.
// This finds such a beat in the frames' mean luma, and then maps each frame's luma quantiles to where those
// of the recent frames lie.
class VPMDeflickering {
 public:
  VPMDeflickering() { Reset(); }

  void ChangeUniqueId(int32_t id) { id_ = id; }
  void Reset();
  int32_t ProcessFrame(I420VideoFrame* frame, FrameStats* stats);

 private:
  static constexpr int kMeanBufferLength = 32;
  static constexpr int kFrameHistorySize = 15;
  static constexpr int kQuantiles = 14;
  using Quantiles = std::array<uint8_t, kQuantiles>;
  using TargetQuantiles = std::array<uint16_t, kQuantiles>;  // Q7

  void PreDetection(uint32_t timestamp, const FrameStats& stats);
  uint32_t FrameRateOver(int intervals) const;
  bool DetectFlicker() const;
  int CountZeroCrossings() const;

  int32_t Correct(I420VideoFrame* frame);
  Quantiles MeasureQuantiles(const I420VideoFrame& frame);
  TargetQuantiles Targets() const;
  static std::array<uint8_t, 256> MappingTable(const Quantiles& from, const TargetQuantiles& to);

  int32_t Fail(const char* text) const;

  int32_t id_ = 0;
  // All newest first.
  std::array<int32_t, kMeanBufferLength> means_;  // Q4
  std::array<uint32_t, kMeanBufferLength> timestamps_;
  std::array<Quantiles, kFrameHistorySize> quantile_history_;

  int length_;           // the means in use: a second's worth
  uint32_t frame_rate_;  // Q4
  std::vector<uint8_t> samples_;
};

}  // namespace VoctaRTC
