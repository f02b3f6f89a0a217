#pragma once

#include <cstdint>

#include "modules/video_coding/codecs/video_encoder.h"
#include "modules/video_coding/media_optimization/media_optimization.h"
#include "modules/video_coding/shared/video_coding_defines.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Hands an encoder's frames to the transport, and tells media optimisation their sizes. It never takes the
// sender's lock, under which a hardware encoder's Release waits for it.
class VCMEncodedFrameCallback final : public EncodedImageCallback {
 public:
  explicit VCMEncodedFrameCallback(media_optimization::MediaOptimization& media_optimization)
      : media_optimization_(media_optimization) {}

  // An encoder with an internal source gets 1 when it should drop its next frame.
  int32_t Encoded(EncodedImage& image, const CodecSpecificInfo* info,
                  const RTPFragmentationHeader* fragmentation, uint32_t frame_number,
                  int32_t stream) override;

  void SetTransportCallback(VCMPacketizationCallback* transport);
  void SetVideoFileCallback(VCMVideoFileCallback* file);
  void SetPayloadType(uint8_t payload_type);
  void SetInternalSource(bool internal_source);

 private:
  media_optimization::MediaOptimization& media_optimization_;
  CriticalSection lock_;
  VCMPacketizationCallback* transport_ = nullptr;
  VCMVideoFileCallback* file_ = nullptr;
  uint8_t payload_type_ = 0;
  bool internal_source_ = false;
};

}  // namespace VoctaRTC
