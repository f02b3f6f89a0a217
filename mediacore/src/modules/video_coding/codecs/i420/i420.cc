/*
 * Wraps raw I420 pictures in a four-byte size header and unwraps them again. Both classes refuse
 * work until they have been initialized and given a callback, and both hand over their result
 * through that callback before the call returns. Init only checks that the settings name a size;
 * the size used later is the one of each frame.
 */
#include "modules/video_coding/codecs/i420/i420.h"

#include "common_video/frame_utils.h"

namespace VoctaRTC {
namespace {

constexpr size_t kHeaderSize = 4;

bool HasSize(const VideoCodec* codec) { return codec && codec->width > 0 && codec->height > 0; }

// A side of odd length rounds its chroma up: 33x17 takes 4 + 561 + 2 * 17 * 9 = 871 bytes. The sum
// is in 64 bits because sides of 65535 would overflow 32.
uint64_t FrameBytes(uint64_t width, uint64_t height) {
  return kHeaderSize + width * height + 2 * ((width + 1) / 2) * ((height + 1) / 2);
}

}  // namespace

int32_t I420Encoder::InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) {
  if (!HasSize(codec)) return kCodecParameterError;
  initialized_ = true;
  return kCodecOk;
}

int32_t I420Encoder::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                            const std::vector<VideoFrameType>* frame_types) {
  if (!initialized_ || !callback_) return kCodecUninitialized;
  const uint32_t width = frame.width();
  const uint32_t height = frame.height();
  // The header has only 16 bits for each side.
  if (width > UINT16_MAX || height > UINT16_MAX) return kCodecSizeError;

  buffer_.resize(FrameBytes(width, height));
  buffer_[0] = width >> 8;
  buffer_[1] = width;
  buffer_[2] = height >> 8;
  buffer_[3] = height;
  if (ExtractBuffer(frame, buffer_.size() - kHeaderSize, buffer_.data() + kHeaderSize) < 0)
    return kCodecMemory;

  // The image points into buffer_, which the next Encode overwrites, so a callback must copy what
  // it wants to keep.
  EncodedImage image = {.encoded_width = width,
                        .encoded_height = height,
                        .timestamp = frame.timestamp(),
                        .frame_type = kKeyFrame,
                        .buffer = buffer_.data(),
                        .length = static_cast<uint32_t>(buffer_.size()),
                        .size = static_cast<uint32_t>(buffer_.size()),
                        .complete_frame = true};
  callback_->Encoded(image, nullptr, nullptr, kNoFrameNumber, kMainStream);
  return kCodecOk;
}

int32_t I420Encoder::RegisterEncodeCompleteCallback(EncodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t I420Encoder::Release() {
  // The callback stays registered, so another InitEncode is enough to go on.
  initialized_ = false;
  return kCodecOk;
}

int32_t I420Decoder::InitDecode(const VideoCodec* codec, int32_t cores) {
  if (!HasSize(codec)) return kCodecParameterError;
  initialized_ = true;
  return kCodecOk;
}

int32_t I420Decoder::Decode(const EncodedImage& image, bool missing_frames,
                            const RTPFragmentationHeader* fragmentation, const CodecSpecificInfo* info,
                            int64_t render_time_ms) {
  if (!image.buffer) return kCodecParameterError;
  if (!callback_) return kCodecUninitialized;
  if (image.length == 0 || !image.complete_frame) return kCodecParameterError;
  if (!initialized_) return kCodecUninitialized;
  if (image.length < kHeaderSize) return kCodecError;

  const int width = image.buffer[0] << 8 | image.buffer[1];
  const int height = image.buffer[2] << 8 | image.buffer[3];
  // The size comes from the data itself, so it is held against the real length before a plane is
  // read. Surplus bytes are accepted.
  if (image.length < FrameBytes(width, height)) return kCodecError;
  // Strides equal to the plane widths match the layout without padding.
  if (frame_.CreateEmptyFrame(width, height, width, (width + 1) / 2, (width + 1) / 2) < 0 ||
      ConvertToI420(VideoType::kI420, image.buffer + kHeaderSize, 0, 0, width, height,
                    image.length - kHeaderSize, 0, &frame_) < 0) {
    return kCodecMemory;
  }
  frame_.set_timestamp(image.timestamp);
  callback_->Decoded(0, frame_);
  return kCodecOk;
}

int32_t I420Decoder::RegisterDecodeCompleteCallback(DecodedImageCallback* callback) {
  callback_ = callback;
  return kCodecOk;
}

int32_t I420Decoder::Release() {
  initialized_ = false;
  return kCodecOk;
}

}  // namespace VoctaRTC
