#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/video_coding/codecs/h264/av_decoder.h"
#include "modules/video_coding/codecs/h264/core/avc_encoder.h"
#include "modules/video_coding/codecs/testing/stream_ends.h"
#include "testing/pictures/picture.h"

namespace VoctaRTC::h264_testing {

using codec_testing::Bytes, codec_testing::CopyFrame, codec_testing::Frame, codec_testing::kIntervalMs,
    codec_testing::ReportNetwork, codec_testing::ReportPicture;

std::vector<int> NalTypes(const Bytes& access_unit);

// Settings for 15 pictures a second, and never fewer unless the bitrate is too low for them.
config_t StreamConfig(AvcUsage usage, int width, int height);
VideoCodec CodecSettings(int width, int height, int max_kbps);

// The encoder's core. It advances the clock with each picture.
class CoreSender {
 public:
  explicit CoreSender(const config_t& settings);

  Frame Encode(const pictures::Picture& picture);
  // The next picture of the moving box.
  Frame Next();
  void Confirm(const std::vector<int32_t>& numbers);

  int Set(int code, int value) { return AVCEncoder_SetParameters(handle.get(), code, value); }
  int Get(int code) { return AVCEncoder_GetParameters(handle.get(), code); }

  config_t config;
  AvcEncoderHandle handle;
};

// A receiver that has the software decoder by default.
struct Receiver : codec_testing::Receiver {
  explicit Receiver(std::unique_ptr<VideoDecoder> decoder = std::make_unique<AVDecoder>())
      : codec_testing::Receiver(std::move(decoder)) {}
};

}  // namespace VoctaRTC::h264_testing
