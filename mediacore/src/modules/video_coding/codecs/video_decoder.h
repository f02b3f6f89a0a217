#pragma once

#include <cstdint>
#include <memory>

#include "common_video/i420_video_frame.h"
#include "modules/video_coding/codecs/codec_records.h"

namespace VoctaRTC {

class BcManager;

class DecodedImageCallback {
 public:
  virtual ~DecodedImageCallback() = default;
  // `frame` carries the timestamp of its encoded image. The callee may swap its buffers away.
  virtual int32_t Decoded(uint32_t uid, I420VideoFrame& frame) = 0;
  virtual int32_t ReceivedDecodedReferenceFrame(uint64_t picture_id) { return kCodecError; }
  virtual int32_t ReceivedDecodedFrame(uint64_t picture_id) { return kCodecError; }
};

// Operations return a CodecResult. The coding module calls them one at a time.
class VideoDecoder {
 public:
  virtual ~VideoDecoder() = default;

  virtual int32_t InitDecode(const VideoCodec* codec, int32_t cores) = 0;
  // `fragmentation` and `info` may be null.
  virtual int32_t Decode(const EncodedImage& image, bool missing_frames,
                         const RTPFragmentationHeader* fragmentation, const CodecSpecificInfo* info,
                         int64_t render_time_ms) = 0;
  virtual int32_t RegisterDecodeCompleteCallback(DecodedImageCallback* callback) = 0;
  virtual int32_t Release() = 0;
  virtual int32_t Reset() = 0;
  virtual int32_t SetCodecConfigParameters(const uint8_t* buffer, int32_t size) { return kCodecError; }

  // Returns a decoder in the same state, or null when it can't be copied.
  virtual std::unique_ptr<VideoDecoder> Copy() { return nullptr; }

  // The remote user whose stream it decodes.
  virtual void SetUid(uint32_t uid) = 0;
  // The manager stays the caller's.
  virtual void RegisterBcManager(BcManager* manager) = 0;
  // Delivers the pictures that it still holds.
  virtual void FlushRemainmingFrames() {}

  // Returns the time that the latest frame took.
  virtual int32_t GetDecodeTimeMs() { return 0; }
  virtual int32_t GetDecodeQp() { return 0; }
};

}  // namespace VoctaRTC
