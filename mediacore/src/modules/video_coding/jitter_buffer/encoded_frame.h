#pragma once

#include <cstdint>
#include <vector>

#include "modules/video_coding/codecs/codec_records.h"

namespace VoctaRTC {

// A received frame as a decoder gets it. It owns its bytes.
class VCMEncodedFrame {
 public:
  VCMEncodedFrame() = default;
  explicit VCMEncodedFrame(const EncodedImage& image) { Assign(image); }

  // These two keep the buffer.
  void Reset();
  void Assign(const EncodedImage& image);
  void Free();
  // Makes room for `size` bytes and keeps those that are there.
  void VerifyAndAllocate(size_t size);

  // Takes what the header of one of its packets tells.
  void CopyCodecSpecific(const RTPVideoHeader& header);
  void SetE264FrameNum(const RTPVideoHeader& header);

  void set_payload_type(uint8_t payload_type) { payload_type_ = payload_type; }
  void SetRenderTime(int64_t render_time_ms) { render_time_ms_ = render_time_ms; }

  // The image's buffer is this frame's.
  EncodedImage Image() const;
  uint32_t TimeStamp() const { return image_.timestamp; }
  uint32_t Length() const { return image_.length; }
  FrameType frame_type() const { return ConvertFrameType(image_.frame_type); }
  bool Complete() const { return image_.complete_frame; }
  // Whether a frame before it is missing.
  bool MissingFrame() const { return missing_frame_; }
  uint8_t PayloadType() const { return payload_type_; }
  int64_t RenderTimeMs() const { return render_time_ms_; }
  const CodecSpecificInfo* CodecSpecific() const { return &codec_specific_; }
  const RTPFragmentationHeader* FragmentationHeader() const { return &fragmentation_; }

 protected:
  EncodedImage image_;  // without buffer and size, so that a copy of the frame is a deep one
  std::vector<uint8_t> buffer_;
  uint8_t payload_type_ = 0;
  bool missing_frame_ = false;

 private:
  int64_t render_time_ms_ = -1;
  CodecSpecificInfo codec_specific_;
  RTPFragmentationHeader fragmentation_;
};

}  // namespace VoctaRTC
