#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "modules/video_coding/module/generic_decoder.h"
#include "modules/video_coding/module/generic_encoder.h"

namespace VoctaRTC {

// The registered codecs of a sender or a receiver, and the encoder or decoder made for them. Used under its
// owner's lock. External codecs stay their owner's.
class VCMCodecDataBase {
 public:
  explicit VCMCodecDataBase(int32_t id) : id_(id) {}

  // ---- Sending

  void ResetSender();
  // Keeps the encoder where it can. When a new one fails, there is none.
  bool SetSendCodec(const VideoCodec& codec, int32_t cores, int32_t max_payload_size,
                    VCMEncodedFrameCallback& callback);
  // Both return null without an encoder.
  const VideoCodec* SendCodec() const { return encoder_ ? &send_codec_ : nullptr; }
  VCMGenericEncoder* GetEncoder() const { return encoder_.get(); }

  // There is room for one external encoder.
  void RegisterExternalEncoder(VideoEncoder& encoder, uint8_t payload_type, bool internal_source);
  bool DeregisterExternalEncoder(uint8_t payload_type);
  // Also holds for later encoders.
  bool SetPeriodicKeyFrames(bool enable);

  // ---- Receiving

  void ResetReceiver();
  bool RegisterReceiveCodec(const VideoCodec& codec, int32_t cores);
  bool DeregisterReceiveCodec(uint8_t payload_type);
  bool DecoderRegistered() const { return !receive_codecs_.empty(); }

  void RegisterExternalDecoder(VideoDecoder& decoder, uint8_t payload_type, bool internal_render_timing);
  // The payload type's receive codec goes too.
  bool DeregisterExternalDecoder(uint8_t payload_type);

  // Replaces the decoder when the payload type changes; 0 stands for the one in use. Returns null when there
  // is no decoder for it.
  VCMGenericDecoder* GetDecoder(uint8_t payload_type, VCMDecodedFrameCallback& callback);
  // Both return null without a decoder.
  VCMGenericDecoder* CurrentDecoder() const { return decoder_.get(); }
  const VideoCodec* ReceiveCodec() const { return decoder_ ? &receive_codec_ : nullptr; }
  // Whether the decoder may get its frames before they are due.
  bool SupportsRenderScheduling() const;

  // Returns null when there is no decoder, or it can't be copied.
  std::unique_ptr<VCMGenericDecoder> CreateDecoderCopy() const {
    return decoder_ ? decoder_->Copy() : nullptr;
  }
  // Goes on with a copy of `other`, if it can be copied.
  void CopyDecoder(const VCMGenericDecoder& other, VCMDecodedFrameCallback& callback);

 private:
  static constexpr int32_t kDefaultPayloadSize = 1440;

  struct ExternalEncoder {
    VideoEncoder* encoder = nullptr;
    uint8_t payload_type = 0;
    bool internal_source = false;
  };
  struct VCMDecoderMapItem {
    VideoCodec settings;
    int32_t cores;
  };
  struct VCMExtDecoderMapItem {
    VideoDecoder* decoder;
    bool internal_render_timing;
  };

  bool RequiresEncoderReset(const VideoCodec& codec) const;
  std::unique_ptr<VCMGenericEncoder> CreateEncoder() const;
  std::unique_ptr<VCMGenericDecoder> CreateDecoder(const VideoCodec& codec, int32_t cores) const;
  void StopUsingExternalDecoder(uint8_t payload_type);
  void ReleaseDecoder();

  const int32_t id_;

  VideoCodec send_codec_;
  int32_t cores_ = 0;
  int32_t max_payload_size_ = kDefaultPayloadSize;
  bool periodic_key_frames_ = false;
  bool pending_encoder_reset_ = true;
  ExternalEncoder external_encoder_;
  std::unique_ptr<VCMGenericEncoder> encoder_;

  // By payload type.
  std::map<uint8_t, VCMDecoderMapItem> receive_codecs_;
  std::map<uint8_t, VCMExtDecoderMapItem> external_decoders_;
  VideoCodec receive_codec_;
  std::unique_ptr<VCMGenericDecoder> decoder_;
};

}  // namespace VoctaRTC
