#pragma once

#include <array>
#include <cstdint>

namespace VoctaRTC {

enum VpmResult : int32_t {
  kVpmOk = 0,
  kVpmFrameDropped = 1,
  kVpmGeneralError = -1,
  kVpmParameterError = -3,
  kVpmScaleError = -4,
};

enum BrightnessWarning : int32_t { kNoWarning = 0, kDarkWarning = 1, kBrightWarning = 2 };

// Any value but kNoRescaling scales.
enum VideoFrameResampling : int32_t { kNoRescaling = 0, kFastRescaling = 1 };

// The statistics of a frame's luma, sampled on a grid that is the coarser the larger the frame.
struct FrameStats {
  std::array<uint32_t, 256> histogram = {};
  uint32_t mean = 0;
  uint32_t sum = 0;
  uint32_t pixelCount = 0;  // 0: the statistics aren't valid
  uint8_t stepWidthLog2 = 0;
  uint8_t stepHeightLog2 = 0;
};

}  // namespace VoctaRTC
