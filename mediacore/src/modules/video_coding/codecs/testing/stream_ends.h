#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/video_decoder.h"
#include "modules/video_coding/codecs/video_encoder.h"
#include "system_wrappers/tick_time.h"
#include "testing/pictures/picture.h"

namespace VoctaRTC::codec_testing {

using Bytes = std::vector<uint8_t>;

// From one picture to the next at 15 a second, rounded up so that the frame rate's limiter skips none.
inline constexpr int kIntervalMs = 67;

struct Frame {
  Bytes bytes = {};  // empty: skipped or dropped
  uint32_t number = 0;
  bool key = false;
  int32_t stream = kMainStream;
  uint32_t timestamp = 0;
  RTPFragmentationHeader fragmentation = {};
};

Frame CopyFrame(const EncodedImage& image, const RTPFragmentationHeader& fragmentation, uint32_t number,
                int32_t stream);

// Any decoder, with a back channel of its own.
class Receiver : private DecodedImageCallback {
 public:
  explicit Receiver(std::unique_ptr<VideoDecoder> decoder);

  // Returns the decoder's result.
  int32_t Feed(const Frame& frame);
  // Returns the picture that it delivers, if any.
  std::optional<pictures::Picture> Decode(const Frame& frame);

  BcManager manager{0};
  const std::unique_ptr<VideoDecoder> decoder;
  const I420VideoFrame& last_frame() const { return last_frame_; }

 private:
  int32_t Decoded(uint32_t uid, I420VideoFrame& frame) override;

  I420VideoFrame last_frame_;
  bool delivered_ = false;
};

// These report as a receiver would.
void ReportPicture(BcManager& manager, uint32_t number, bool good);
void ReportNetwork(BcManager& manager, int kbps, double loss);

}  // namespace VoctaRTC::codec_testing
