#pragma once

#include <VideoToolbox/VideoToolbox.h>

#include <cstdint>
#include <span>

#include "modules/video_coding/codecs/h264/parser/parser_264.h"
#include "modules/video_coding/codecs/video_decoder.h"
#include "system_wrappers/scoped_cf_type.h"

namespace VoctaRTC {

// H.264 through the platform's hardware decoder. A frame whose references are missing is refused, and may be
// offered again once they have come. The back channel hears nothing.
//
// The platform gives pictures in the order of decoding. To let B pictures pass, each other picture is held
// until the next; a session's first is also shown at once.
class H264VideoToolboxDecoder : public VideoDecoder {
 public:
  ~H264VideoToolboxDecoder() override { DestroyDecompressionSession(); }

  static const char* ImplementationName() { return "VideoToolbox"; }

  // The session follows with the first parameter sets.
  int32_t InitDecode(const VideoCodec* codec, int32_t cores) override { return kCodecOk; }
  int32_t Decode(const EncodedImage& image, bool missing_frames, const RTPFragmentationHeader* fragmentation,
                 const CodecSpecificInfo* info, int64_t render_time_ms) override;
  int32_t RegisterDecodeCompleteCallback(DecodedImageCallback* callback) override;
  // Also forgets the callback.
  int32_t Release() override;
  int32_t Reset() override;
  void SetUid(uint32_t uid) override { uid_ = uid; }
  void RegisterBcManager(BcManager* manager) override {}
  void FlushRemainmingFrames() override;
  int32_t GetDecodeQp() override { return parser_.GetQp(); }

 private:
  // Travels through the session with its access unit.
  struct SourceFrame {
    uint32_t timestamp;
    int32_t rotation;
    SliceType slice_type;
  };

  bool FollowFormat(std::span<const uint8_t> access_unit);
  void ResetDecompressionSession();
  void DestroyDecompressionSession();
  bool Submit(std::span<const uint8_t> access_unit, SourceFrame source);
  void OnDecodedFrame(const SourceFrame& source, OSStatus status, CVImageBufferRef image);

  uint32_t uid_ = 0;
  DecodedImageCallback* callback_ = nullptr;
  ScopedCFType<CMVideoFormatDescriptionRef> format_;
  ScopedCFType<VTDecompressionSessionRef> session_;
  Parser_264 parser_;
  I420VideoFrame frame_;
  I420VideoFrame held_;
};

}  // namespace VoctaRTC
