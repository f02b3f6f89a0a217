#pragma once

#include <vector>

#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/testing/stream_ends.h"
#include "modules/video_coding/codecs/vp8/core/encoder_core.h"
#include "modules/video_coding/codecs/vp8/vp8.h"

namespace VoctaRTC::vp8_testing {

using namespace codec_testing;

// While it lives, the process is outside the evp mode.
struct PlainMode {
  PlainMode() { g_tv_fec = false; }
  ~PlainMode() { g_tv_fec = true; }
};

// Settings for 15 pictures a second, without automatic key frames.
VideoCodec CodecSettings(int width, int height, int kbps);

// The encoder's core in the feedback mode, below the handshake, at a fixed frame rate.
class CoreSender {
 public:
  CoreSender(int width, int height, vp8::StreamMode mode = vp8::StreamMode::kFeedback);

  // Returns an empty frame when the picture is dropped. Follows the picture's size.
  Frame Encode(const pictures::Picture& picture, bool key_frame = false);
  // The next picture of the moving box.
  Frame Next();

  vp8::EncoderCore core;
  vp8::EncoderCore::Steering steering = {.target_kbps = 400, .frame_rate = 15};
  std::vector<uint32_t> good_frames;  // for the next frame

 private:
  vpx_codec_enc_cfg_t config_;
  I420VideoFrame frame_;
  int count_ = 0;
};

// The whole encoder, with one receiver's back channel. It advances the clock with each picture.
class Sender : private EncodedImageCallback {
 public:
  explicit Sender(const VideoCodec& codec);

  // Returns the frames of both streams.
  std::vector<Frame> Encode(const pictures::Picture& picture, bool key_frame = false,
                            const CodecSpecificInfo* info = nullptr);
  // The next picture of the moving box.
  std::vector<Frame> Next(bool key_frame = false);

  BcManager manager{1};
  const std::unique_ptr<VideoEncoder> encoder = VP8Encoder::Create();
  int width;
  int height;
  int32_t result = 0;
  CodecSpecificInfoVP8 last_info;
  VideoFrameType last_type = kDeltaFrame;

 private:
  int32_t Encoded(EncodedImage& image, const CodecSpecificInfo* info,
                  const RTPFragmentationHeader* fragmentation, uint32_t frame_number,
                  int32_t stream) override;

  I420VideoFrame frame_;
  std::vector<Frame> frames_;
  int count_ = 0;
};

}  // namespace VoctaRTC::vp8_testing
