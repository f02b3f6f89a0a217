#include "modules/video_coding/module/generic_encoder.h"

#include <algorithm>
#include <utility>

#include "common_video/video_mode.h"
#include "modules/rtp_rtcp/back_channel/bc_manager.h"

namespace VoctaRTC {
namespace {

// In a live broadcast over standard RTP the encoders don't read the back channel themselves.
bool ModuleReadsBackChannel() { return IsLiveBroadcasting() && !g_tv_fec; }

}  // namespace

int32_t VCMGenericEncoder::InitEncode(const VideoCodec& codec, int32_t cores, uint32_t max_payload_size) {
  bps_ = codec.start_bitrate * 1000;
  frame_rate_ = codec.max_framerate;
  pixels_ = uint32_t{codec.width} * codec.height;
  return encoder_.InitEncode(&codec, cores, max_payload_size);
}

int32_t VCMGenericEncoder::RegisterEncodeCallback(VCMEncodedFrameCallback& callback) {
  callback.SetInternalSource(internal_source_);
  return encoder_.RegisterEncodeCompleteCallback(&callback);
}

int32_t VCMGenericEncoder::Encode(const I420VideoFrame& frame, const CodecSpecificInfo* info,
                                  const std::vector<VideoFrameType>& frame_types) {
  if (ModuleReadsBackChannel()) {
    FollowBroadcastEstimate();
    const bool key_frame = frame_types.front() == kKeyFrame;
    if (!key_frame && BcManager::Instance()->HoldsPictureBack()) return kCodecFrameHeldBack;
  }
  return encoder_.Encode(frame, info, &frame_types);
}

void VCMGenericEncoder::FollowBroadcastEstimate() {
  BcManager& manager = *BcManager::Instance();
  manager.UpdateBweForBroadcast(pixels_);
  // The estimate has a least rate, by the picture's size, that may be more than the application wants.
  const uint32_t target_kbps = manager.GetTargetSendRate();
  encoder_.SetMaxVideoBitrate(max_kbps_, max_kbps_ > 0 ? std::min(target_kbps, max_kbps_) : target_kbps);
  int32_t rtt_ms = 0;
  int32_t loss_percent = 0;
  manager.GetRttAndLoss(&rtt_ms, &loss_percent);
  max_rtt_ms_ = std::max(max_rtt_ms_, rtt_ms);
  max_loss_percent_ = std::max(max_loss_percent_, loss_percent);
}

int32_t VCMGenericEncoder::RequestFrame(const std::vector<VideoFrameType>& frame_types) {
  return encoder_.Encode(I420VideoFrame(), nullptr, &frame_types);
}

int32_t VCMGenericEncoder::SetRates(uint32_t bps, uint32_t frame_rate) {
  const int32_t result = encoder_.SetRates((uint64_t{bps} + 500) / 1000, frame_rate);
  if (result < 0) return result;
  bps_ = bps;
  frame_rate_ = frame_rate;
  return kVcmOk;
}

int32_t VCMGenericEncoder::SetMaxVideoBitrate(uint32_t bps) {
  max_kbps_ = bps / 1000;
  BcManager::Instance()->SetMaxBandwidthSend(max_kbps_);
  return encoder_.SetMaxVideoBitrate(max_kbps_, 0);
}

int32_t VCMGenericEncoder::GetEncoderStatistics(EncoderStats* stats) {
  const int32_t result = encoder_.GetEncoderStatistics(stats);
  if (ModuleReadsBackChannel()) {
    stats->max_rtt_ms = std::exchange(max_rtt_ms_, 0);
    stats->max_loss_percent = std::exchange(max_loss_percent_, 0);
  }
  return result;
}

}  // namespace VoctaRTC
