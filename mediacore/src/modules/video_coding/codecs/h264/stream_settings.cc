/*
 * Derives the settings of the main and the low stream from one codec description. The process's
 * mode decides the usage, the frame rates and the low stream's size. The low stream's bitrate is
 * taken out of the main stream's, so the two together stay at the codec's maximum.
 */
#include "modules/video_coding/codecs/h264/stream_settings.h"

#include <algorithm>

#include "common_video/video_mode.h"
#include "modules/video_coding/codecs/h264/low_stream.h"
#include "modules/video_coding/codecs/h264/resolution_ladder.h"

namespace VoctaRTC {
namespace {

int32_t RoundUp(int32_t value, int32_t multiple) { return (value + multiple - 1) / multiple * multiple; }

config_t CommonConfig(const VideoCodec& codec, float frame_rate) {
  return {.pre_denoise = true,
          .frame_rate = frame_rate,
          .min_frame_rate = frame_rate,
          .max_qp = static_cast<int32_t>(codec.max_qp),
          .min_qp = 10};
}

config_t MainConfig(const VideoCodec& codec) {
  const float fps = codec.max_framerate;
  config_t config = CommonConfig(codec, fps);
  config.bitrate = codec.max_bitrate;
  config.usage = kUsageBroadcast;
  BuildLadder(codec.width, codec.height, &config);
  // Outside the evp mode nobody reports, so a receiver that lost something needs regular IDR pictures.
  if (!g_tv_fec) return config;

  config.usage = kUsageFeedback;
  config.control_mode = kControlBoth;
  config.frame_rate_switch = config.resolution_switch = true;
  config.max_consecutive_drops = 1;
  config.max_qp = 45;
  // The lowest rate falls more slowly than the full one: 10 gives 6, and 30 gives 15.
  config.min_frame_rate = fps < 16 ? 0.6 * fps : 9 + 0.4 * (fps - 15);
  return config;
}

LowStreamFormat CallLowStream(const VideoCodec& codec) {
  constexpr int32_t kLongSide = 288;
  // A maximum of 220 kbit/s would leave about 20 for the low stream, so it gets 30.
  const int32_t kbps = std::clamp<int32_t>(codec.max_bitrate * kLowStreamShare, 30, 100);
  const bool small = std::max(codec.width, codec.height) < 640;
  if (!small && codec.width <= codec.height) {
    // Upright pictures fix the height instead: 720 x 1280 becomes 164 x 288.
    return {RoundUp(codec.width * kLongSide / codec.height, 4), kLongSide, kbps};
  }
  // Small pictures go to 0.9 of half their width, so 320 x 180 becomes 144 x 82. Larger wide ones
  // get 288, and 1280 x 720 becomes 288 x 162.
  const int32_t width = small ? RoundUp(codec.width / 2 * 0.9, 4) : kLongSide;
  return {width, RoundUp(codec.height * width / codec.width, 2), kbps};
}

}  // namespace

StreamSettings::StreamSettings(const VideoCodec& codec) : main(MainConfig(codec)) {
  const bool broadcast = IsLiveBroadcasting() && !g_tv_fec;
  const LowStreamFormat format =
      broadcast ? ChooseLowStreamFormat(codec.width, codec.height) : CallLowStream(codec);
  low = CommonConfig(codec, broadcast ? kLowStreamFrameRate : 6);
  low.usage = g_tv_fec ? kUsageLowStream : kUsageBroadcast;
  // However thin the picture, it keeps a side.
  low.ladder.front() = {std::max(format.width, 2), std::max(format.height, 2)};
  low.bitrate = format.kbps;
  low_start_kbps = broadcast ? format.kbps : format.kbps / 2;
  // This has to wait until low.bitrate is set. The ladder's thresholds don't depend on it.
  main.bitrate -= low.bitrate;
}

}  // namespace VoctaRTC
