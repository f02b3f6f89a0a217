#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/h264/avc_decoder.h"
#include "modules/video_coding/codecs/h264/parser/parser_264.h"
#include "modules/video_coding/codecs/video_decoder.h"

namespace VoctaRTC {

// The software H.264 decoder. It decodes every frame, so that its references follow the stream, but delivers
// only pictures that are exactly the sender's. The back channel hears the outcome of each.
class AVDecoder : public VideoDecoder {
 public:
  int32_t InitDecode(const VideoCodec* codec, int32_t cores) override;
  // `info` brings the sender's number of the frame. Returns kCodecError for a picture that isn't delivered.
  int32_t Decode(const EncodedImage& image, bool missing_frames, const RTPFragmentationHeader* fragmentation,
                 const CodecSpecificInfo* info, int64_t render_time_ms) override;
  int32_t RegisterDecodeCompleteCallback(DecodedImageCallback* callback) override;
  int32_t Release() override;
  int32_t Reset() override;
  int32_t SetCodecConfigParameters(const uint8_t* buffer, int32_t size) override { return kCodecOk; }
  void SetUid(uint32_t uid) override { uid_ = uid; }
  void RegisterBcManager(BcManager* manager) override {
    manager_ = manager ? manager : BcManager::Instance();
  }
  // Returns the time spent since the previous call.
  int32_t GetDecodeTimeMs() override;
  int32_t GetDecodeQp() override { return parser_.GetQp(); }

 private:
  bool OpenDecoder();
  int32_t CheckInput(const EncodedImage& image) const;
  void FollowSps(std::span<const uint8_t> access_unit);
  bool ReplacesAllReferences() const;
  void ForgetEarlierPictures();
  bool DecodeIntact(std::span<const uint8_t> access_unit, uint32_t frame_id);
  bool CopyPicture();

  DecodedImageCallback* callback_ = nullptr;
  BcManager* manager_ = BcManager::Instance();
  uint32_t uid_ = 0;
  VideoCodec settings_;

  AvcDecoderHandle decoder_;  // while initialised
  Parser_264 parser_;
  std::vector<uint8_t> last_sps_;
  // Of a stream that the parser doesn't follow, any picture may predict from a damaged one until the next I.
  bool damage_since_intra_ = false;
  image_d_t picture_;
  I420VideoFrame frame_;
  int32_t decode_time_ms_ = 0;
};

}  // namespace VoctaRTC
