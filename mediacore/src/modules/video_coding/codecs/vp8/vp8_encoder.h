#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "modules/video_coding/codecs/encoder_statistics.h"
#include "modules/video_coding/codecs/receiver_feedback.h"
#include "modules/video_coding/codecs/vp8/core/encoder_core.h"
#include "modules/video_coding/codecs/vp8/reference_picture_selection.h"
#include "modules/video_coding/codecs/vp8/size_ladder.h"
#include "modules/video_coding/codecs/vp8/temporal_layers.h"
#include "modules/video_coding/codecs/vp8/video_file.h"
#include "modules/video_coding/codecs/vp8/vp8.h"
#include "modules/video_coding/codecs/vp8/vp8_feedback_steering.h"

namespace VoctaRTC {

class VP8EncoderImpl final : public VP8Encoder {
 public:
  // Also forgets the receivers' managers.
  int32_t InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) override;
  int32_t Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                 const std::vector<VideoFrameType>* frame_types) override;
  int32_t RegisterEncodeCompleteCallback(EncodedImageCallback* callback) override;
  int32_t Release() override;

  int32_t SetChannelParameters(uint32_t packet_loss, int32_t rtt_ms) override;
  // The rate comes from the receivers in the feedback mode, and from SetMaxVideoBitrate otherwise.
  int32_t SetRates(uint32_t kbps, uint32_t frame_rate) override { return kCodecOk; }
  int32_t SetFrameRateToEncoder(uint32_t frame_rate) override;
  // A maximum of 0 is none, and a target of 0 is the maximum.
  int32_t SetMaxVideoBitrate(uint32_t max_kbps, uint32_t target_kbps) override;
  int32_t SetSendFecLevel(uint32_t level) override;
  int32_t SetFecMode(int32_t mode, int32_t interval_ms) override;
  int32_t SetCodecApplicationMode(int32_t mode) override { return kCodecOk; }

  void SetListener(VideoQualityListener* listener) override { listener_ = listener; }
  void StartVideoFile(const char* path) override { video_file_.Start(path); }
  void StopVideoFile() override { video_file_.Stop(); }

  void RegisterBcManager(uint32_t uid, BcManager* manager) override { receivers_.Register(uid, manager); }
  void DeRegisterBcManager() override { receivers_.DeRegisterAll(); }
  void DeRegisterBcManager(uint32_t uid) override { receivers_.DeRegister(uid); }
  void ForceQuickEncKeyFrame(bool force) override;

  int32_t GetEncoderStatistics(EncoderStats* stats) override;

 private:
  int32_t Start();
  int32_t MakeConfiguration();
  vpx_kf_mode KeyFrameMode() const;  // by the size of the pictures
  // Divides the rate among the temporal layers; false when they are too many.
  bool SetTargetRate(uint32_t kbps);
  bool OpenStreams();
  bool AdoptSize(int width, int height);
  int32_t CheckState() const;
  int pixels() const { return codec_.width * codec_.height; }
  uint32_t duration() const { return kVideoPayloadTypeFrequency / frame_rate_; }

  // `picture` is `frame`, or what stands in for it.
  vpx_enc_frame_flags_t ChooseFlags(const I420VideoFrame& frame, const CodecSpecificInfo* info);
  int32_t EncodePlain(const I420VideoFrame& frame, const I420VideoFrame& picture,
                      vpx_enc_frame_flags_t flags);
  int32_t EncodeWithFeedback(const I420VideoFrame& frame, const I420VideoFrame& picture,
                             bool key_frame_requested);
  bool EncodeMainStream(const I420VideoFrame& picture, vpx_enc_frame_flags_t flags,
                        const vp8::EncoderCore::Steering& steering);
  bool EncodeLowStream(const I420VideoFrame& picture);
  void notifyVideoFrameResize(int step);

  void TellTransport(uint32_t frame_number);
  void CountFeedbackFrame();
  void Deliver(const I420VideoFrame& frame, uint32_t frame_number, bool with_low_stream);
  CodecSpecificInfo Describe(const vp8::EncoderCore::Frame& coded, uint32_t timestamp);

  EncodedImageCallback* callback_ = nullptr;
  VideoQualityListener* listener_ = nullptr;
  ReceiverFeedback receivers_{ReceiverFeedback::kVp8Rules};
  vp8::VideoFile video_file_;
  ReferencePictureSelection rps_;

  VideoCodec codec_;         // its size follows the pictures
  uint32_t frame_rate_ = 1;  // of the pictures that come
  int32_t cores_ = 1;
  vpx_codec_enc_cfg_t config_ = {};
  std::unique_ptr<TemporalLayers> temporal_layers_;
  std::optional<vp8::EncoderCore> main_;  // while initialised
  int64_t time_ = 0;                      // of the next picture, at 90 kHz
  uint16_t picture_id_ = 0;
  uint32_t plain_frame_number_ = 0;

  // These are used in the feedback mode.
  std::optional<vp8::VP8FeedbackSteering> steering_;
  vp8::SizeLadder ladder_;
  std::optional<vp8::EncoderCore> low_;  // opened with its first picture
  vp8::SizeLadder::Size low_size_;
  I420VideoFrame low_picture_;

  EncoderStatistics statistics_;
  std::optional<int64_t> last_delivery_ms_;
};

}  // namespace VoctaRTC
