#pragma once

#include <cstdint>
#include <vector>

#include "modules/video_coding/codecs/video_decoder.h"
#include "modules/video_coding/codecs/video_encoder.h"

// A codec without compression, to be registered as an external one. A frame is width and height, in 16 bits
// each with the high byte first, and then the three planes without padding.
namespace VoctaRTC {

class I420Encoder : public VideoEncoder {
 public:
  int32_t InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) override;
  // Every frame is a key frame.
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>* frame_types) override;
  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) override;
  int32_t Release() override;

  int32_t SetChannelParameters(uint32_t packet_loss, int32_t rtt_ms) override { return kCodecOk; }
  int32_t SetRates(uint32_t kbps, uint32_t frame_rate) override { return kCodecOk; }
  int32_t SetFrameRateToEncoder(uint32_t frame_rate) override { return kCodecOk; }
  int32_t SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) override { return kCodecOk; }
  int32_t SetSendFecLevel(uint32_t level) override { return kCodecOk; }
  int32_t SetFecMode(int32_t mode, int32_t value) override { return kCodecOk; }
  int32_t SetCodecApplicationMode(int32_t mode) override { return kCodecOk; }
  int32_t CodecConfigParameters(uint8_t* buffer, int32_t size) override { return kCodecOk; }

 private:
  bool initialized_ = false;
  EncodedImageCallback* callback_ = nullptr;
  std::vector<uint8_t> buffer_;
};

class I420Decoder : public VideoDecoder {
 public:
  int32_t InitDecode(const VideoCodec* codec, int32_t cores) override;
  // The pictures carry the user id 0.
  int32_t Decode(const EncodedImage& image, bool missing_frames, const RTPFragmentationHeader* fragmentation,
                 const CodecSpecificInfo* info, int64_t render_time_ms) override;
  int32_t RegisterDecodeCompleteCallback(DecodedImageCallback* callback) override;
  int32_t Release() override;

  int32_t Reset() override { return kCodecOk; }
  int32_t SetCodecConfigParameters(const uint8_t* buffer, int32_t size) override { return kCodecOk; }
  void SetUid(uint32_t uid) override {}
  void RegisterBcManager(BcManager* manager) override {}

 private:
  bool initialized_ = false;
  DecodedImageCallback* callback_ = nullptr;
  I420VideoFrame frame_;
};

}  // namespace VoctaRTC
