// A stream of the feedback mode: frames, each behind its length in two bytes.

#include <algorithm>

#include "modules/video_coding/codecs/vp8/core/decoder_core.h"
#include "modules/video_coding/codecs/vp8/testing/streams.h"
#include "testing/fuzzing/fuzzer.h"

using namespace VoctaRTC;

namespace {

// Large pictures are allowed, but would take all of the fuzzer's time.
bool AnnouncesLargePicture(std::span<const uint8_t> frame) {
  return frame.size() >= 10 && frame[3] == 0x9D && ((frame[7] | frame[9]) & 0x3F) != 0;
}

}  // namespace

std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  for (const auto mode : {vp8::StreamMode::kFeedback, vp8::StreamMode::kFeedbackWithSizes}) {
    vp8_testing::CoreSender sender(48, 32, mode);
    sender.steering = {.loss_class = 1, .frame_rate = 15};
    FuzzInput& input = inputs.emplace_back();
    for (int i = 0; i < 20; ++i) {
      const std::vector<uint8_t> frame = sender.Next().bytes;
      input.insert(input.end(),
                   {static_cast<uint8_t>(frame.size() >> 8), static_cast<uint8_t>(frame.size())});
      input.insert(input.end(), frame.begin(), frame.end());
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  vp8::DecoderCore decoder(true);
  decoder.Open();
  for (std::span rest(data, size); rest.size() >= 2;) {
    const size_t length = std::min<size_t>(rest[0] << 8 | rest[1], rest.size() - 2);
    const std::vector<uint8_t> frame(rest.begin() + 2, rest.begin() + 2 + length);
    rest = rest.subspan(2 + length);
    if (AnnouncesLargePicture(frame) || decoder.Decode(frame) != VPX_CODEC_OK) continue;
    if (const vpx_image_t* const picture = decoder.TakePicture()) {
      [[maybe_unused]] const volatile uint8_t last_sample =
          picture->planes[0][(picture->d_h - 1) * picture->stride[0] + picture->d_w - 1];
    }
  }
  return 0;
}
