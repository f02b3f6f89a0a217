/*
 * Passes raw pictures to the current encoder and keeps its rates, protection and frame types as
 * callers have asked. Most calls share lock_, and some call each other while holding it, so it has
 * to be one that a thread can take twice. Without an encoder AddVideoFrame refuses pictures, but a
 * bitrate limit or FEC level set that early is remembered and applied by RegisterSendCodec. Key
 * frame requests wait in next_frame_types_ until a picture has been encoded.
 */
#include "modules/video_coding/module/video_sender.h"

#include <algorithm>
#include <utility>

#include "common_video/frame_utils.h"
#include "common_video/video_mode.h"
#include "modules/video_coding/module/trace_id.h"
#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::vcm {

VideoSender::VideoSender(int32_t id, Clock& clock)
    : id_(VCMId(id)), timer_(1000, clock), optimization_(id_, clock), codecs_(id_) {}

// The transport callback is dropped along with the codec and has to be registered again. max_bps_
// and fec_level_ are kept.
int32_t VideoSender::InitializeSender() {
  std::scoped_lock hold(lock_);
  codecs_.ResetSender();
  encoded_frame_callback_.SetTransportCallback(nullptr);
  optimization_.SetEncodingData({});
  optimization_.Reset();
  return kVcmOk;
}

int32_t VideoSender::RegisterSendCodec(const VideoCodec* codec, uint32_t cores, uint32_t max_payload_size) {
  if (!codec) return kVcmParameterError;
  std::scoped_lock hold(lock_);
  // Encoded frames go to a file callback from here on, so one that is registered later takes
  // effect with the next send codec.
  encoded_frame_callback_.SetVideoFileCallback(file_callback_);
  if (!codecs_.SetSendCodec(*codec, cores, max_payload_size, encoded_frame_callback_)) {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "Failed to initialize encoder");
    return kVcmCodecError;
  }
  // The new encoder doesn't know the limits set earlier, so they are applied again. A max_bps_ of
  // 0 stands for no limit set.
  if (max_bps_ != 0) SetMaxVideoBitrate(max_bps_);
  if (fec_level_) SetSendFecLevel(*fec_level_);

  // A codec without simulcast has a stream count of 0 but still needs one entry. Key frame
  // requests that were still waiting are lost here.
  next_frame_types_.assign(std::max<int>(codecs_.SendCodec()->simulcast_stream_count, 1), kDeltaFrame);
  // Each registration turns the dropper off, so EnableFrameDropper has to be called after it.
  optimization_.EnableFrameDropper(false);
  optimization_.SetEncodingData(
      {.max_bps = codec->max_bitrate * 1000,
       .frame_rate = codec->max_framerate,
       .start_bps = codec->start_bitrate * 1000,
       .width = codec->width,
       .height = codec->height,
       .temporal_layers = codec->type == kVideoCodecVP8 ? codec->vp8.temporal_layers : 1,
       .max_payload_size = max_payload_size});
  return kVcmOk;
}

// Returns a copy, which the caller can read without the lock.
std::optional<VideoCodec> VideoSender::SendCodec() const {
  std::scoped_lock hold(lock_);
  const VideoCodec* const codec = codecs_.SendCodec();
  return codec ? std::optional(*codec) : std::nullopt;
}

int32_t VideoSender::RegisterExternalEncoder(VideoEncoder* encoder, uint8_t payload_type,
                                             bool internal_source) {
  std::scoped_lock hold(lock_);
  if (!encoder) return codecs_.DeregisterExternalEncoder(payload_type) ? kVcmOk : kVcmGeneralError;
  codecs_.RegisterExternalEncoder(*encoder, payload_type, internal_source);
  return kVcmOk;
}

int32_t VideoSender::SetMaxVideoBitrate(uint32_t bps) {
  std::scoped_lock hold(lock_);
  max_bps_ = bps;
  return WithEncoder([&](VCMGenericEncoder& encoder) { return encoder.SetMaxVideoBitrate(bps); });
}

int32_t VideoSender::SetSendFecLevel(uint32_t level) {
  std::scoped_lock hold(lock_);
  // A level that is negative as a signed number, such as 0xFFFFFFFF, is not remembered for later
  // encoders, though it still goes to the current one.
  fec_level_ = static_cast<int32_t>(level) < 0 ? std::nullopt : std::optional(level);
  return WithEncoder([&](VCMGenericEncoder& encoder) { return encoder.codec().SetSendFecLevel(level); });
}

int32_t VideoSender::SetChannelParameters(uint32_t target_bps, uint8_t loss, uint32_t rtt_ms) {
  std::scoped_lock hold(lock_);
  const uint32_t video_bps = optimization_.SetTargetRates(target_bps, loss, rtt_ms);
  return WithEncoder([&](VCMGenericEncoder& encoder) {
    const int32_t result = encoder.codec().SetChannelParameters(loss, rtt_ms);
    // If the encoder refuses the loss and delay values, its rates stay as they were, although
    // optimization_ already has the new target.
    return result < 0 ? result : encoder.SetRates(video_bps, optimization_.InputFrameRate());
  });
}

int32_t VideoSender::SetVideoProtection(VCMVideoProtection protection, bool enable) {
  std::scoped_lock hold(lock_);
  switch (protection) {
    case kProtectionNack:
    case kProtectionNackSender:
      optimization_.EnableProtectionMethod(enable, media_optimization::kNack);
      return kVcmOk;
    case kProtectionFEC:
      optimization_.EnableProtectionMethod(enable, media_optimization::kFec);
      return kVcmOk;
    case kProtectionNackFEC:
      optimization_.EnableProtectionMethod(enable, media_optimization::kNackFec);
      return kVcmOk;
    case kProtectionPeriodicKeyFrames:
      return codecs_.SetPeriodicKeyFrames(enable) ? kVcmOk : kVcmGeneralError;
    default:
      // Other kinds, such as kProtectionDualDecoder, change nothing here and still count as
      // success.
      return kVcmOk;
  }
}

int32_t VideoSender::SetSenderNackMode(SenderNackMode mode) {
  if (mode == SenderNackMode::kSelective) return kVcmNotImplemented;
  return SetVideoProtection(kProtectionNackSender, mode == SenderNackMode::kAll);
}

void VideoSender::EnableFrameDropper(bool enable) {
  if (!g_tv_fec) optimization_.EnableFrameDropper(enable);
}

void VideoSender::EnableAutoMuting() {
  const std::optional<VideoCodec> codec = SendCodec();
  if (!codec) return;
  const uint32_t threshold_bps =
      1000 *
      (codec->simulcast_stream_count > 0 ? codec->simulcast_streams[0].min_bitrate : codec->min_bitrate);
  optimization_.EnableAutoMuting(threshold_bps, std::max(threshold_bps / 10, 10000u));
}

void VideoSender::RegisterTransportCallback(VCMPacketizationCallback* callback) {
  encoded_frame_callback_.SetTransportCallback(callback);
}

// A callback that is taken away may be deleted next, so that can't wait for the next send codec.
void VideoSender::RegisterVideoFileCallback(VCMVideoFileCallback* callback) {
  std::scoped_lock hold(lock_);
  file_callback_ = callback;
  if (!callback) encoded_frame_callback_.SetVideoFileCallback(nullptr);
}

int32_t VideoSender::AddVideoFrame(const I420VideoFrame& frame, const VideoContentMetrics* metrics,
                                   const CodecSpecificInfo* info) {
  std::scoped_lock hold(lock_);
  if (!codecs_.GetEncoder()) return kVcmUninitialized;
  // Counted before the drop check, so dropped pictures are part of the incoming rate too.
  optimization_.UpdateIncomingFrameRate();
  if (optimization_.DropFrame()) {
    Trace::Add(kTraceStream, kTraceVideoCoding, id_, "Drop frame due to bitrate");
    return kVcmOk;
  }
  optimization_.UpdateContentData(metrics);
  jtagLockedIncreaseCounter(kJtagEncInFrames);

  const int32_t result = codecs_.GetEncoder()->Encode(frame, info, next_frame_types_);
  // Counts every result but kCodecOk, so a frame held back by the encoder is included although it
  // isn't reported as an error.
  if (result != kCodecOk) ++failed_encodes_;
  if (debug_recording_ && PrintI420VideoFrame(frame, debug_recording_.get()) < 0) return kVcmGeneralError;
  if (result < 0 && result != kCodecFrameHeldBack) {
    Trace::Add(kTraceError, kTraceVideoCoding, id_, "Encode error: %d", result);
    return result;
  }
  // Not reached when a picture is dropped or fails, so a waiting key frame request carries over to
  // the next picture.
  std::ranges::fill(next_frame_types_, kDeltaFrame);
  return kVcmOk;
}

int32_t VideoSender::IntraFrameRequest(int32_t simulcast_index) {
  std::scoped_lock hold(lock_);
  // The list is empty until a send codec is registered, so each index is refused before that.
  if (simulcast_index < 0 || simulcast_index >= std::ssize(next_frame_types_)) return kVcmGeneralError;
  next_frame_types_[simulcast_index] = kKeyFrame;
  VCMGenericEncoder* const encoder = codecs_.GetEncoder();
  // An encoder with its own source is asked for the frame at once. If it can't comply, the request
  // stays in the list.
  if (encoder && encoder->InternalSource() && encoder->RequestFrame(next_frame_types_) == kCodecOk) {
    next_frame_types_[simulcast_index] = kDeltaFrame;
  }
  return kVcmOk;
}

// In the evp mode the encoders begin their handshake anew; otherwise a key frame is all that it takes.
void VideoSender::ForceQuickEncKeyFrame(bool force) {
  WithEncoder([&](VCMGenericEncoder& encoder) { encoder.codec().ForceQuickEncKeyFrame(force); });
  if (force && !g_tv_fec) IntraFrameRequest(0);
}

int32_t VideoSender::GetEncoderStatistics(EncoderStats* stats) {
  if (!stats) return kVcmGeneralError;
  return WithEncoder([&](VCMGenericEncoder& encoder) {
    // Yields the failures since the last query. The count is cleared inside the callback, so it is
    // kept if that doesn't run.
    stats->failed_encodes = std::exchange(failed_encodes_, 0);
    return encoder.GetEncoderStatistics(stats);
  });
}

int32_t VideoSender::StartDebugRecording(const char* path) {
  std::scoped_lock hold(lock_);
  // A null path ends any recording in progress and returns an error.
  debug_recording_.reset(path ? std::fopen(path, "wbe") : nullptr);
  return debug_recording_ ? kVcmOk : kVcmGeneralError;
}

void VideoSender::StopDebugRecording() {
  std::scoped_lock hold(lock_);
  debug_recording_.reset();
}

}  // namespace VoctaRTC::vcm
