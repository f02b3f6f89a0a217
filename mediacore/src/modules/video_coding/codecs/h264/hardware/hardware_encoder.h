#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "modules/video_coding/codecs/h264/low_stream.h"
#include "modules/video_coding/codecs/video_encoder.h"
#include "modules/video_processing/video_decimator.h"

namespace VoctaRTC {

// Two hardware encoders: one for every picture and, with dual streaming, one for a few small copies a second.
// The back channel doesn't steer them; rates and statistics are the main stream's. Where both are driven, the
// result is the sum of theirs.
class H264HardwareEncoder : public VideoEncoder {
 public:
  static std::unique_ptr<H264HardwareEncoder> Create();
  static bool isH264HardwareSupported() { return true; }
  static const char* ImplementationName() { return "H264 Hardware Encoder"; }

  H264HardwareEncoder(std::unique_ptr<VideoEncoder> main, std::unique_ptr<VideoEncoder> low)
      : main_(std::move(main)), low_(std::move(low)) {}

  int32_t InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) override;
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>* frame_types) override;
  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) override;
  int32_t Release() override;

  int32_t SetChannelParameters(uint32_t packet_loss, int32_t rtt_ms) override {
    return main_->SetChannelParameters(packet_loss, rtt_ms);
  }
  int32_t SetRates(uint32_t kbps, uint32_t frame_rate) override { return main_->SetRates(kbps, frame_rate); }
  int32_t SetFrameRateToEncoder(uint32_t frame_rate) override {
    return main_->SetFrameRateToEncoder(frame_rate);
  }
  int32_t SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) override {
    return main_->SetMaxVideoBitrate(max_kbps, target_kbps);
  }
  int32_t SetSendFecLevel(uint32_t level) override { return main_->SetSendFecLevel(level); }
  int32_t SetFecMode(int32_t mode, int32_t value) override { return main_->SetFecMode(mode, value); }
  int32_t SetCodecApplicationMode(int32_t mode) override { return main_->SetCodecApplicationMode(mode); }
  int32_t GetEncoderStatistics(EncoderStats* stats) override { return main_->GetEncoderStatistics(stats); }

 private:
  int32_t InitLowBitRateEncoder();
  void MayResetLowBitRateEncoder(bool dual_stream);

  const std::unique_ptr<VideoEncoder> main_;
  const std::unique_ptr<VideoEncoder> low_;
  EncodedImageCallback* callback_ = nullptr;
  VideoCodec settings_;
  int32_t cores_ = 0;
  uint32_t max_payload_size_ = 0;

  LowStreamFormat low_format_ = {};
  bool low_key_frame_requested_ = false;
  I420VideoFrame low_frame_;
  VPMVideoDecimator decimator_;
  std::optional<bool> dual_stream_;  // at the previous picture
};

}  // namespace VoctaRTC
