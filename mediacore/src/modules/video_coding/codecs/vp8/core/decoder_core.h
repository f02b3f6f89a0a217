#pragma once

#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>

#include <cstdint>
#include <optional>
#include <span>

#include "modules/video_coding/codecs/vp8/core/reference_pool.h"
#include "modules/video_coding/codecs/vp8/core/vpx_context.h"

namespace VoctaRTC::vp8 {

// libvpx's decoder. In the feedback mode each frame is decoded from the frame that it names, or not at all.
class DecoderCore {
 public:
  static constexpr vpx_codec_dec_cfg_t kConfig = {.threads = 1, .w = 0, .h = 0};

  explicit DecoderCore(bool feedback_mode);
  DecoderCore(const DecoderCore&) = delete;
  DecoderCore& operator=(const DecoderCore&) = delete;

  vpx_codec_err_t Open();
  // It has no effect: the decoder is opened without post-processing.
  void SetPostProcessing(int flags);

  // An empty frame says that frames are missing, and gives the previous picture again. The feedback mode may
  // answer VPX_CODEC_NOT_STARTED and VPX_CODEC_REFERENCE_LOST.
  vpx_codec_err_t Decode(std::span<const uint8_t> frame);
  // Called once after each Decode that succeeded. The picture may be null, and is valid until the next one.
  const vpx_image_t* TakePicture();

  // Of the last frame: the vpx_ref_frame_type bits of what it refreshed, and whether it is damaged.
  std::optional<int> UpdatedReferences();
  std::optional<bool> Corrupted();
  // Whether the last frame was a key frame or the first one after the start. Plain frames all count as such.
  bool StartsStream() const {
    return !feedback_mode() || extension_.key_frame || extension_.numbers.frame_number == 1;
  }

  // Plain mode: gives the three references to a decoder that has decoded a key frame of the same size.
  bool CopyReferencesTo(DecoderCore& other, int width, int height);

  bool feedback_mode() const { return extension_.feedback_mode; }

 private:
  VpxCodecExtension extension_ = {};
  VpxContext context_{new vpx_codec_ctx_t()};
  DecoderPool pool_;
};

}  // namespace VoctaRTC::vp8
