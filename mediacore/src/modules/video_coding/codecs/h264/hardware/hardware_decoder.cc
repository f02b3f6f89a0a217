/*
 * Builds the hardware decoder by wrapping a new Video Toolbox decoder, which the wrapper then owns
 * alone.
 */
#include "modules/video_coding/codecs/h264/hardware/hardware_decoder.h"

#include "modules/video_coding/codecs/h264/hardware/video_toolbox_decoder.h"

namespace VoctaRTC {

std::unique_ptr<H264HardwareDecoder> H264HardwareDecoder::Create() {
  return std::make_unique<H264HardwareDecoder>(std::make_unique<H264VideoToolboxDecoder>());
}

}  // namespace VoctaRTC
