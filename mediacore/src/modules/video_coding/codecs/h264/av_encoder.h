#pragma once

#include <cstdint>
#include <vector>

#include "modules/video_coding/codecs/encoder_statistics.h"
#include "modules/video_coding/codecs/h264/core/avc_encoder.h"
#include "modules/video_coding/codecs/h264/h264_feedback_steering.h"
#include "modules/video_coding/codecs/h264/parser/parser_264.h"
#include "modules/video_coding/codecs/video_encoder.h"
#include "modules/video_processing/video_decimator.h"

namespace VoctaRTC {

// The software H.264 encoder: a main stream and, with dual streaming, a low one from the same pictures. In
// the evp mode the receivers' reports steer the main stream's references, key frames and rate. It asks its
// listener for pictures of another size when the QP calls for it, and skips pictures until they have that
// size.
class AVEncoder : public VideoEncoder {
 public:
  // Forgets the registered managers, as Release does.
  int32_t InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) override;
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>* frame_types) override;
  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) override;
  int32_t Release() override;

  int32_t SetChannelParameters(uint32_t packet_loss, int32_t rtt_ms) override { return kCodecOk; }
  int32_t SetRates(uint32_t kbps, uint32_t frame_rate) override { return kCodecOk; }
  int32_t SetFrameRateToEncoder(uint32_t frame_rate) override;
  int32_t SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) override;
  int32_t SetSendFecLevel(uint32_t level) override;
  int32_t SetFecMode(int32_t mode, int32_t interval_ms) override;
  int32_t SetCodecApplicationMode(int32_t mode) override { return kCodecOk; }
  int32_t CodecConfigParameters(uint8_t* buffer, int32_t size) override { return kCodecOk; }
  void SetListener(VideoQualityListener* listener) override { listener_ = listener; }

  void RegisterBcManager(uint32_t uid, BcManager* manager) override {
    steering_.receivers().Register(uid, manager);
  }
  void DeRegisterBcManager() override { steering_.receivers().DeRegisterAll(); }
  void DeRegisterBcManager(uint32_t uid) override { steering_.receivers().DeRegister(uid); }
  void ForceQuickEncKeyFrame(bool on) override { steering_.ForceQuickEncKeyFrame(on); }

  int32_t GetEncoderStatistics(EncoderStats* stats) override;

 private:
  struct Stream {
    int Set(AvcSetting code, int value) const { return AVCEncoder_SetParameters(encoder.get(), code, value); }
    int Get(AvcQuery code) const { return AVCEncoder_GetParameters(encoder.get(), code); }

    config_t config;
    AvcEncoderHandle encoder;
    Parser_264 parser;  // finds the units of a frame
    std::vector<uint8_t> buffer;
    EncodedImage image;
  };

  static int32_t CheckSetting(const VideoCodec* codec);
  void StartMainEncoder();
  int32_t InitEncode_Resize(int32_t width, int32_t height);
  int32_t EncodeMainStream(const I420VideoFrame& frame, bool key_frame_requested);
  int32_t EncodeLowStream(const I420VideoFrame& frame);
  int32_t FollowLadder(const I420VideoFrame& frame);
  int EncodeForStream(Stream& stream, const I420VideoFrame& frame);
  void notifyVideoFrameResize(int32_t request);
  void CountMainFrame(bool steered);
  void Deliver(Stream& stream, const I420VideoFrame& frame, int32_t index);

  bool initialized_ = false;
  EncodedImageCallback* callback_ = nullptr;
  VideoQualityListener* listener_ = nullptr;
  Stream main_;
  Stream low_;
  I420VideoFrame low_frame_;
  VPMVideoDecimator low_decimator_;
  H264FeedbackSteering steering_;
  EncoderStatistics statistics_;
};

}  // namespace VoctaRTC
