#pragma once

#include <cstdint>
#include <vector>

#include "common_video/i420_video_frame.h"

namespace VoctaRTC {

// Keeps a running mean of each luma sample, and puts it in the sample's place where the picture stands still.
class VPMDenoising {
 public:
  void ChangeUniqueId(int32_t id) { id_ = id; }
  void Reset() { pixels_ = std::vector<Moments>(); }
  // Returns the number of samples replaced, or kVpmGeneralError.
  int32_t ProcessFrame(I420VideoFrame* frame);

 private:
  // Both are in Q8.
  struct Moments {
    uint32_t mean = 0;
    uint32_t mean_square = 0;
  };

  static bool Filter(uint8_t& sample, Moments& moments);

  int32_t id_ = 0;
  std::vector<Moments> pixels_;
};

}  // namespace VoctaRTC
