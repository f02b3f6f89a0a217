#include "modules/video_coding/module/encoded_frame_callback.h"

#include <optional>

#include "modules/video_coding/module/built_in_codecs.h"

namespace VoctaRTC {
namespace {

std::optional<RTPVideoHeader> MakeVideoHeader(const CodecSpecificInfo* info) {
  if (!info) return std::nullopt;
  if (info->codec_type == kVideoCodecGeneric) {
    return RTPVideoHeader{.simulcast_idx = info->generic.simulcast_idx, .codec = kRtpVideoGeneric};
  }
  if (info->codec_type != kVideoCodecVP8) return std::nullopt;
  const CodecSpecificInfoVP8& vp8 = info->vp8;
  return RTPVideoHeader{.simulcast_idx = vp8.simulcast_idx,
                        .codec = kRtpVideoVp8,
                        .codec_header = {.vp8 = {.non_reference = vp8.non_reference,
                                                 .picture_id = vp8.picture_id,
                                                 .tl0_pic_idx = static_cast<int16_t>(vp8.tl0_pic_idx),
                                                 .temporal_idx = vp8.temporal_idx,
                                                 .layer_sync = vp8.layer_sync,
                                                 .key_idx = vp8.key_idx}}};
}

uint8_t SizeDigest(const EncodedImage& image) {
  return (image.encoded_width >> 4) + (image.encoded_width >> 5 & 127) + (image.encoded_height >> 4);
}

}  // namespace

int32_t VCMEncodedFrameCallback::Encoded(EncodedImage& image, const CodecSpecificInfo* info,
                                         const RTPFragmentationHeader* fragmentation, uint32_t frame_number,
                                         int32_t stream) {
  std::scoped_lock hold(lock_);
  if (stream == kMainStream && file_) {
    file_->OnSentVideoFrame(image.timestamp, payload_type_, image.buffer, image.length);
  }
  if (!transport_) return kVcmUninitialized;

  std::optional<RTPVideoHeader> header = MakeVideoHeader(info);
  if (header && payload_type_ == kVp8PayloadType) header->codec_header.vp8.size_digest = SizeDigest(image);
  const FrameType type = ConvertFrameType(image.frame_type);
  const RTPFragmentationHeader no_fragments;
  const int32_t result = transport_->SendData(
      type, payload_type_, image.timestamp, image.capture_time_ms, image.buffer, image.length,
      fragmentation ? *fragmentation : no_fragments, header ? &*header : nullptr, frame_number, stream);
  if (result < 0) return result;
  if (stream != kMainStream) return kVcmOk;
  media_optimization_.UpdateWithEncodedData(image.length, image.timestamp, type);
  return internal_source_ && media_optimization_.DropFrame();
}

void VCMEncodedFrameCallback::SetTransportCallback(VCMPacketizationCallback* transport) {
  std::scoped_lock hold(lock_);
  transport_ = transport;
}

void VCMEncodedFrameCallback::SetVideoFileCallback(VCMVideoFileCallback* file) {
  std::scoped_lock hold(lock_);
  file_ = file;
}

void VCMEncodedFrameCallback::SetPayloadType(uint8_t payload_type) {
  std::scoped_lock hold(lock_);
  payload_type_ = payload_type;
}

void VCMEncodedFrameCallback::SetInternalSource(bool internal_source) {
  std::scoped_lock hold(lock_);
  internal_source_ = internal_source;
}

}  // namespace VoctaRTC
