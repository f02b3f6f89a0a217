/*
 * Feeds one run of pictures to two encoders. InitEncode gives the main encoder the caller's
 * settings and the low one a changed copy; Encode sends a picture to the main encoder first and
 * then, if dual streaming is on and the decimator lets it pass, a scaled copy to the low one. Both
 * report to the same callback. The settings are saved so that the low encoder can be set up again
 * later without the caller.
 */
#include "modules/video_coding/codecs/h264/hardware/hardware_encoder.h"

#include <algorithm>
#include <utility>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/video_coding/codecs/h264/hardware/video_toolbox_encoder.h"
#include "profile/device_profile.h"

namespace VoctaRTC {
namespace {

// One device has a low stream of its own, whatever the picture's shape.
constexpr int kSpecialMagicId = 112;
constexpr LowStreamFormat kSpecialLowStream = {320, 240, 60};
constexpr int32_t kSpecialFrameRate = 3;

}  // namespace

std::unique_ptr<H264HardwareEncoder> H264HardwareEncoder::Create() {
  return std::make_unique<H264HardwareEncoder>(std::make_unique<H264VideoToolboxEncoder>(kMainStream),
                                               std::make_unique<H264VideoToolboxEncoder>(kLowStream));
}

int32_t H264HardwareEncoder::InitEncode(const VideoCodec* codec, int32_t cores, uint32_t max_payload_size) {
  if (!codec) return kCodecParameterError;
  const int32_t result = main_->InitEncode(codec, cores, max_payload_size);
  settings_ = *codec;
  cores_ = cores;
  max_payload_size_ = max_payload_size;
  // Empty rather than false: an empty optional doesn't compare equal to false, so the first
  // picture won't set up again the low encoder made ready just below.
  dual_stream_.reset();
  return result + InitLowBitRateEncoder();
}

int32_t H264HardwareEncoder::InitLowBitRateEncoder() {
  const bool special = vocta::profile::get(vocta::profile::kMagicId) == kSpecialMagicId;
  low_format_ = special ? kSpecialLowStream : ChooseLowStreamFormat(settings_.width, settings_.height);
  VideoCodec low = settings_;
  low.width = low_format_.width;
  low.height = low_format_.height;
  low.start_bitrate = low.max_bitrate = low_format_.kbps;
  low.max_framerate = special ? kSpecialFrameRate : kLowStreamFrameRate;
  low.h264.key_frame_interval = kLowStreamFrameRate;

  decimator_.Reset();
  decimator_.EnableTemporalDecimation(true);
  decimator_.SetTargetframe_rate(low.max_framerate);
  return low_->InitEncode(&low, cores_, max_payload_size_);
}

// When dual streaming comes back on, the low stream begins anew, with a key frame.
void H264HardwareEncoder::MayResetLowBitRateEncoder(bool dual_stream) {
  if (dual_stream && dual_stream_ == false) {
    low_->Release();
    InitLowBitRateEncoder();
    // Release makes the Video Toolbox encoder forget its callback, so it has to be registered
    // again.
    low_->RegisterEncodeCompleteCallback(callback_);
  }
  dual_stream_ = dual_stream;
}

int32_t H264HardwareEncoder::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                                    const std::vector<VideoFrameType>* frame_types) {
  const int32_t result = main_->Encode(frame, info, frame_types);
  const bool dual_stream = BcManager::GetDualStreamEnabled();
  MayResetLowBitRateEncoder(dual_stream);
  // Comes before the early returns, so that dropped pictures also count towards the incoming rate.
  decimator_.UpdateIncomingframe_rate();
  // A request is kept until a picture reaches the low encoder. If it comes with picture 1, and the
  // decimator drops 1 and 2 but passes 3, then 3 becomes the key frame.
  low_key_frame_requested_ |= frame_types && std::ranges::count(*frame_types, kKeyFrame) > 0;
  if (!dual_stream || decimator_.DropFrame()) return result;
  if (!ScaleToLowStream(frame, low_format_.width, low_format_.height, &low_frame_)) return result;
  const std::vector low_types = {std::exchange(low_key_frame_requested_, false) ? kKeyFrame : kDeltaFrame};
  return result + low_->Encode(low_frame_, info, &low_types);
}

int32_t H264HardwareEncoder::RegisterEncodeCompleteCallback(EncodedImageCallback* callback) {
  callback_ = callback;
  return main_->RegisterEncodeCompleteCallback(callback) + low_->RegisterEncodeCompleteCallback(callback);
}

int32_t H264HardwareEncoder::Release() {
  low_->Release();
  return main_->Release();
}

}  // namespace VoctaRTC
