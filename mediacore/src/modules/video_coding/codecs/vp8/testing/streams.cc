#include "modules/video_coding/codecs/vp8/testing/streams.h"

#include <utility>

#include "testing/pictures/patterns.h"
#include "testing/pictures/video_frames.h"

namespace VoctaRTC::vp8_testing {
namespace {

constexpr uint32_t kTicksPerPicture = 6000;

}  // namespace

VideoCodec CodecSettings(int width, int height, int kbps) {
  VideoCodec codec = {
      .max_framerate = 15, .vp8 = {.resilience = 1, .temporal_layers = 1, .denoising = true}, .max_qp = 63};
  codec.width = width;
  codec.height = height;
  codec.start_bitrate = codec.max_bitrate = kbps;
  return codec;
}

CoreSender::CoreSender(int width, int height, vp8::StreamMode mode) : core(mode) {
  vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config_, 0);
  config_.g_w = width;
  config_.g_h = height;
  config_.g_timebase = {1, kVideoPayloadTypeFrequency};
  config_.g_error_resilient = 1;
  config_.rc_end_usage = VPX_CBR;
  config_.rc_target_bitrate = steering.target_kbps;
  config_.rc_buf_initial_sz = 500;
  config_.kf_mode = VPX_KF_DISABLED;
  core.Open(config_, vp8::EncoderCore::Controls{.cpu_speed = -6});
}

Frame CoreSender::Encode(const pictures::Picture& picture, bool key_frame) {
  if (std::pair<int, int>(config_.g_w, config_.g_h) != std::pair(picture.width, picture.height)) {
    config_.g_w = picture.width;
    config_.g_h = picture.height;
    core.Configure(config_);
  }
  pictures::ToFrame(picture, &frame_);
  steering.good_frames = good_frames;
  core.Encode(frame_, count_++ * kTicksPerPicture, kTicksPerPicture, key_frame ? VPX_EFLAG_FORCE_KF : 0,
              steering);
  good_frames.clear();
  const vp8::EncoderCore::Frame& coded = core.frame();
  return {.bytes = coded.dropped ? Bytes() : coded.bytes,
          .number = static_cast<uint32_t>(coded.plan.numbers.frame_number),
          .key = coded.key};
}

Frame CoreSender::Next() { return Encode(pictures::MovingBox(config_.g_w, config_.g_h, count_)); }

Sender::Sender(const VideoCodec& codec) : width(codec.width), height(codec.height) {
  encoder->InitEncode(&codec, 1, 1200);
  encoder->RegisterEncodeCompleteCallback(this);
  encoder->RegisterBcManager(manager.uid(), &manager);
}

std::vector<Frame> Sender::Encode(const pictures::Picture& picture, bool key_frame,
                                  const CodecSpecificInfo* info) {
  TickTime::AdvanceFakeClock(kIntervalMs);
  pictures::ToFrame(picture, &frame_);
  frame_.set_timestamp(++count_ * kTicksPerPicture);
  const std::vector types = {key_frame ? kKeyFrame : kDeltaFrame};
  result = encoder->Encode(frame_, info, &types);
  return std::exchange(frames_, {});
}

std::vector<Frame> Sender::Next(bool key_frame) {
  return Encode(pictures::MovingBox(width, height, count_), key_frame);
}

int32_t Sender::Encoded(EncodedImage& image, const CodecSpecificInfo* info,
                        const RTPFragmentationHeader* fragmentation, uint32_t frame_number, int32_t stream) {
  frames_.push_back(CopyFrame(image, *fragmentation, frame_number, stream));
  last_info = info->vp8;
  if (stream == kMainStream) last_type = image.frame_type;
  return 0;
}

}  // namespace VoctaRTC::vp8_testing
