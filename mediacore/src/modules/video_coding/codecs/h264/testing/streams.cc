/*
 * Helpers for encoder tests: they list the NAL units of an access unit, give ready settings and
 * drive an encoder picture by picture. CoreSender moves the fake clock itself, so its tests don't
 * depend on real time.
 */
#include "modules/video_coding/codecs/h264/testing/streams.h"

#include "testing/pictures/patterns.h"

namespace VoctaRTC::h264_testing {

std::vector<int> NalTypes(const Bytes& access_unit) {
  std::vector<int> types;
  for (size_t i = 3; i < access_unit.size(); ++i) {
    // Three bytes are enough to match, since the longer start code ends with the same ones. The
    // mask keeps the type: 0x65 gives 5, an IDR slice.
    if (access_unit[i - 3] == 0 && access_unit[i - 2] == 0 && access_unit[i - 1] == 1) {
      types.push_back(access_unit[i] & 0x1F);
    }
  }
  return types;
}

config_t StreamConfig(AvcUsage usage, int width, int height) {
  return {.usage = usage,
          .ladder = {{{width, height}}},
          .frame_rate = 15,
          .min_frame_rate = 15,
          .max_qp = 45,
          .min_qp = 10,
          .max_consecutive_drops = 1,
          .frame_rate_switch = usage == kUsageFeedback};
}

VideoCodec CodecSettings(int width, int height, int max_kbps) {
  VideoCodec codec = {.type = kVideoCodecH264, .max_framerate = 15, .max_qp = 45};
  codec.width = width;
  codec.height = height;
  codec.start_bitrate = codec.max_bitrate = max_kbps;
  return codec;
}

// The encoder gets the address of the member, not of the argument, which may be gone after the
// call.
CoreSender::CoreSender(const config_t& settings) : config(settings) { AVCEncoder_Init(&handle, &config); }

Frame CoreSender::Encode(const pictures::Picture& picture) {
  TickTime::AdvanceFakeClock(kIntervalMs);
  const image_e_t image = {{picture.plane(0), picture.plane(1), picture.plane(2)},
                           {picture.plane_width(0), picture.plane_width(1), picture.plane_width(2)}};
  Frame frame;
  AVCEncoder_EncodeOneFrame(handle.get(), &frame.bytes, image);
  // Number and kind are asked for after encoding, since they describe the latest picture.
  frame.number = Get(kAvcPictureNumber);
  frame.key = LastPictureWasIntra(handle.get());
  return frame;
}

Frame CoreSender::Next() {
  // The size is asked for each time, so the input follows the encoder's current one.
  return Encode(pictures::MovingBox(Get(kAvcWidth), Get(kAvcHeight), Get(kAvcInputCount)));
}

void CoreSender::Confirm(const std::vector<int32_t>& numbers) {
  PictureFeedback feedback;
  for (int32_t number : numbers) {
    feedback.numbers[feedback.count] = number;
    // Every listed number gets the status 1, and all go out in a single call.
    feedback.statuses[feedback.count++] = 1;
  }
  AVCEncoder_SetParameters(handle.get(), kAvcSetFeedback, 0, &feedback);
}

}  // namespace VoctaRTC::h264_testing
