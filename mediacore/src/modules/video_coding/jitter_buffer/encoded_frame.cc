#include "modules/video_coding/jitter_buffer/encoded_frame.h"

#include <algorithm>

namespace VoctaRTC {

void VCMEncodedFrame::Reset() {
  image_ = {};
  payload_type_ = 0;
  missing_frame_ = false;
  render_time_ms_ = -1;
  codec_specific_ = {};
}

void VCMEncodedFrame::Assign(const EncodedImage& image) {
  Reset();
  image_ = image;
  image_.buffer = nullptr;
  image_.size = 0;
  if (!image.buffer) image_.length = 0;
  VerifyAndAllocate(image_.length);
  std::copy_n(image.buffer, image_.length, buffer_.begin());
}

void VCMEncodedFrame::Free() { *this = VCMEncodedFrame(); }

void VCMEncodedFrame::VerifyAndAllocate(size_t size) {
  if (size <= buffer_.size()) return;
  buffer_.reserve(size);
  buffer_.resize(size);
}

void VCMEncodedFrame::CopyCodecSpecific(const RTPVideoHeader& header) {
  if (header.codec == kRtpVideoVp8) {
    const RTPVideoHeaderVP8& from = header.codec_header.vp8;
    CodecSpecificInfoVP8& to = codec_specific_.vp8;
    if (codec_specific_.codec_type != kVideoCodecVP8) to = {.picture_id = -1, .key_idx = -1};
    codec_specific_.codec_type = kVideoCodecVP8;
    to.non_reference = from.non_reference;
    if (from.picture_id != kNoPictureId) to.picture_id = from.picture_id;
    if (from.key_idx != kNoKeyIdx) to.key_idx = from.key_idx;
    if (from.temporal_idx != kNoTemporalIdx) {
      to.temporal_idx = from.temporal_idx;
      to.layer_sync = from.layer_sync;
    }
  } else if (header.codec == kRtpVideoH264) {
    const RTPVideoHeaderH264& from = header.codec_header.h264;
    codec_specific_.codec_type = kVideoCodecH264;
    codec_specific_.h264 = {.single_nalu = from.single_nalu,
                            .reserved_flag = from.reserved_flag,
                            .reserved_value = from.reserved_value,
                            .frame_number = from.frame_number};
  } else {
    codec_specific_.codec_type = kVideoCodecUnknown;
  }
}

void VCMEncodedFrame::SetE264FrameNum(const RTPVideoHeader& header) {
  codec_specific_.h264.frame_number = header.codec_header.h264.frame_number;
}

EncodedImage VCMEncodedFrame::Image() const {
  EncodedImage image = image_;
  image.buffer = const_cast<uint8_t*>(buffer_.data());  // decoders only read
  image.size = buffer_.size();
  return image;
}

}  // namespace VoctaRTC
