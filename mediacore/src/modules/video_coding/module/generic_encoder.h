#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/video_coding/codecs/video_encoder.h"
#include "modules/video_coding/module/encoded_frame_callback.h"

namespace VoctaRTC {

// The encoder in use, with what the module adds to its operations; the others go straight to `codec()`. The
// encoder is released when this ends.
class VCMGenericEncoder {
 public:
  explicit VCMGenericEncoder(std::unique_ptr<VideoEncoder> built_in)
      : owned_(std::move(built_in)), encoder_(*owned_) {}
  VCMGenericEncoder(VideoEncoder& external, bool internal_source)
      : encoder_(external), internal_source_(internal_source) {}
  ~VCMGenericEncoder() { encoder_.Release(); }

  int32_t InitEncode(const VideoCodec& codec, int32_t cores, uint32_t max_payload_size);
  int32_t RegisterEncodeCallback(VCMEncodedFrameCallback& callback);

  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>& frame_types);
  // Asks an encoder with an internal source for a frame.
  int32_t RequestFrame(const std::vector<VideoFrameType>& frame_types);

  int32_t SetRates(uint32_t bps, uint32_t frame_rate);
  int32_t SetMaxVideoBitrate(uint32_t bps);
  int32_t GetEncoderStatistics(EncoderStats* stats);

  VideoEncoder& codec() const { return encoder_; }
  bool InternalSource() const { return internal_source_; }
  uint32_t BitRate() const { return bps_; }
  uint32_t FrameRate() const { return frame_rate_; }

 private:
  void FollowBroadcastEstimate();

  const std::unique_ptr<VideoEncoder> owned_;
  VideoEncoder& encoder_;
  const bool internal_source_ = false;
  uint32_t bps_ = 0;
  uint32_t frame_rate_ = 0;
  int32_t pixels_ = 640 * 360;
  uint32_t max_kbps_ = 600;
  // The largest since the last statistics.
  int32_t max_rtt_ms_ = 0;
  int32_t max_loss_percent_ = 0;
};

}  // namespace VoctaRTC
