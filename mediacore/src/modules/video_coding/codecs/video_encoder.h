#pragma once

#include <cstdint>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "modules/video_coding/codecs/codec_records.h"
#include "modules/video_coding/codecs/video_quality_listener.h"

namespace VoctaRTC {

class BcManager;

// The two streams of a dual-stream encoder.
inline constexpr int32_t kMainStream = 0;
inline constexpr int32_t kLowStream = 1;

// The frame number of an encoder that counts none.
inline constexpr uint32_t kNoFrameNumber = 0xFFFFFFFF;

class EncodedImageCallback {
 public:
  virtual ~EncodedImageCallback() = default;
  // Called inside Encode or on the encoder's own thread. `info` and `fragmentation` may be null. The image's
  // buffer is lent for the call.
  virtual int32_t Encoded(EncodedImage& image, const CodecSpecificInfo* info,
                          const RTPFragmentationHeader* fragmentation, uint32_t frame_number,
                          int32_t stream) = 0;
};

// Operations return a CodecResult. The coding module calls them one at a time.
class VideoEncoder {
 public:
  virtual ~VideoEncoder() = default;

  virtual int32_t InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) = 0;
  // `frame_types` holds the type asked for, one for each simulcast stream. It and `info` may be null.
  virtual int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                         const std::vector<VideoFrameType>* frame_types) = 0;
  virtual int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) = 0;
  virtual int32_t Release() = 0;

  // `packet_loss` is in 1/255.
  virtual int32_t SetChannelParameters(uint32_t packet_loss, int32_t rtt_ms) = 0;
  virtual int32_t SetRates(uint32_t kbps, uint32_t frame_rate) = 0;
  virtual int32_t SetFrameRateToEncoder(uint32_t frame_rate) = 0;
  // A `target_kbps` of 0 is none.
  virtual int32_t SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) = 0;
  virtual int32_t SetSendFecLevel(uint32_t level) = 0;
  virtual int32_t SetFecMode(int32_t mode, int32_t value) = 0;
  virtual int32_t SetCodecApplicationMode(int32_t mode) = 0;
  virtual int32_t SetPeriodicKeyFrames(bool enable) { return kCodecError; }
  virtual int32_t CodecConfigParameters(uint8_t* buffer, int32_t size) { return kCodecError; }

  virtual void SetListener(VideoQualityListener* listener) {}
  // Takes its pictures from a file of raw ones, in place of those given to Encode.
  virtual void StartVideoFile(const char* path) {}
  virtual void StopVideoFile() {}

  // Takes the back channel of one receiver. The manager stays the caller's.
  virtual void RegisterBcManager(uint32_t stream, BcManager* manager) {}
  virtual void DeRegisterBcManager() {}
  virtual void DeRegisterBcManager(uint32_t stream) {}
  virtual void ForceQuickEncKeyFrame(bool force) {}

  virtual int32_t GetEncoderStatistics(EncoderStats* stats) { return kCodecOk; }
};

}  // namespace VoctaRTC
