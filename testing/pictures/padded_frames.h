#pragma once

// Frames painted sample by sample. Whoever includes this links common_video.

#include <cstdint>
#include <functional>

#include "common_video/i420_video_frame.h"

namespace VoctaRTC {

using PlanePainter = std::function<int(int x, int y)>;

inline PlanePainter Level(int value) {
  return [value](int, int) { return value; };
}

// Its rows are longer than its picture, as those of decoders are. The padding is 255.
class PaddedFrame : public I420VideoFrame {
 public:
  PaddedFrame(int width, int height, const PlanePainter& y, const PlanePainter& u = Level(128),
              const PlanePainter& v = Level(128)) {
    CreateEmptyFrame(width, height, width + 24, width / 2 + 9, width / 2 + 17);
    Paint(kYPlane, y, width, height);
    Paint(kUPlane, u, (width + 1) / 2, (height + 1) / 2);
    Paint(kVPlane, v, (width + 1) / 2, (height + 1) / 2);
  }

 private:
  void Paint(PlaneType plane, const PlanePainter& value, int columns, int rows) {
    uint8_t* sample = buffer(plane);
    const int row_length = stride(plane);
    for (int y = 0; y < rows; ++y) {
      for (int x = 0; x < row_length; ++x) *sample++ = x < columns ? value(x, y) : 255;
    }
  }
};

inline int SampleAt(const I420VideoFrame& frame, PlaneType plane, int x, int y) {
  return frame.buffer(plane)[y * frame.stride(plane) + x];
}

}  // namespace VoctaRTC
