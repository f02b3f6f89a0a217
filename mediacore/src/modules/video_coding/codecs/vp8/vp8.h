#pragma once

#include <memory>

#include "modules/video_coding/codecs/video_decoder.h"
#include "modules/video_coding/codecs/video_encoder.h"

// VP8. With `g_tv_fec` both run the feedback mode: a changed bitstream in which each frame names the one that
// it predicts from, steered by the receivers' back channels. Without it they speak RFC 6386.
namespace VoctaRTC {

class VP8Encoder : public VideoEncoder {
 public:
  static std::unique_ptr<VP8Encoder> Create();
};

class VP8Decoder : public VideoDecoder {
 public:
  static std::unique_ptr<VP8Decoder> Create();
};

}  // namespace VoctaRTC
