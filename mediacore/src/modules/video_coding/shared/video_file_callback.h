#pragma once

#include <cstdint>

namespace VoctaRTC {

// Sees the encoded frames, to record them.
class VCMVideoFileCallback {
 public:
  // Called before the frame is decoded. `timestamp` is the time of arrival at 90 kHz.
  virtual void OnReceivedVideoFrame(uint32_t timestamp, uint8_t payload_type, const uint8_t* data,
                                    uint32_t length, uint32_t frame_number) = 0;
  // Called for the main stream only.
  virtual void OnSentVideoFrame(uint32_t timestamp, uint8_t payload_type, const uint8_t* data,
                                uint32_t length) = 0;
  virtual ~VCMVideoFileCallback() = default;
};

}  // namespace VoctaRTC
