#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/vp8/core/decoder_core.h"
#include "modules/video_coding/codecs/vp8/vp8.h"

namespace VoctaRTC {

// Tells its back-channel manager of every failure, and in the feedback mode of every success.
class VP8DecoderImpl final : public VP8Decoder {
 public:
  int32_t InitDecode(const VideoCodec* codec, int32_t cores) override;
  // An empty frame gives the previous picture again.
  int32_t Decode(const EncodedImage& image, bool missing_frames, const RTPFragmentationHeader* fragmentation,
                 const CodecSpecificInfo* info, int64_t render_time_ms) override;
  int32_t RegisterDecodeCompleteCallback(DecodedImageCallback* callback) override;
  int32_t Release() override;
  int32_t Reset() override;
  // Only works for a plain stream, after a key frame.
  std::unique_ptr<VideoDecoder> Copy() override;

  void SetUid(uint32_t uid) override { uid_ = uid; }
  void RegisterBcManager(BcManager* manager) override {
    bc_manager_ = manager ? manager : BcManager::Instance();
  }
  // The time is summed since it was last asked for.
  int32_t GetDecodeTimeMs() override;

  // Gives libvpx each fragment, and then an empty frame as the end. Decode takes frames whole instead.
  int32_t DecodePartitions(const EncodedImage& image, const RTPFragmentationHeader& fragmentation);

 private:
  void CountDamage(const EncodedImage& image, bool missing_frames);
  int32_t DecodeBytes(const EncodedImage& image, bool missing_frames);
  int32_t ReportForReferenceSelection(const EncodedImage& image, const CodecSpecificInfo* info);
  int32_t ReturnFrame(const EncodedImage& image);
  int32_t Fail(int32_t code);
  void RestartDamageCount();

  BcManager* bc_manager_ = BcManager::Instance();
  DecodedImageCallback* callback_ = nullptr;
  uint32_t uid_ = 0;
  VideoCodec codec_;
  bool selects_references_ = false;       // the codec's own feedback mode: RPSI and SLI
  std::optional<vp8::DecoderCore> core_;  // while initialised
  bool mfqe_on_ = false;
  // Frames since a loss that no key frame has mended.
  std::optional<int> propagation_count_;
  int32_t decode_time_ms_ = 0;
  I420VideoFrame picture_;

  // Kept for Copy.
  std::vector<uint8_t> last_key_frame_;
  int width_ = 0;
  int height_ = 0;
};

}  // namespace VoctaRTC
