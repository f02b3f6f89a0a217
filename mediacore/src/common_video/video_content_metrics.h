#pragma once

namespace VoctaRTC {

// What the frame pre-processor measures of a picture, for the coding module's choice of size and frame rate.
struct VideoContentMetrics {
  float motionMagnitude = 0;
  float spatialPredErr = 0;
  float spatialPredErrH = 0;
  float spatialPredErrV = 0;
};

}  // namespace VoctaRTC
