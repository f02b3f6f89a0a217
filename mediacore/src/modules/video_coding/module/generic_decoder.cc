#include "modules/video_coding/module/generic_decoder.h"

#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

int32_t VCMDecodedFrameCallback::Decoded(uint32_t uid, I420VideoFrame& frame) {
  const std::optional<VCMFrameInformation> information = Pop(frame.timestamp());
  if (!information) return kCodecError;
  timing_.StopDecodeTimer(frame.timestamp(), information->decode_start_ms, clock_.TimeInMilliseconds());

  if (VCMReceiveCallback* const callback = user_callback_) {
    frame.set_render_time_ms(information->render_time_ms);
    if (const int32_t result = callback->FrameToRender(uid, frame); result < 0) {
      Trace::Add(kTraceDebug, kTraceVideoCoding, -1, "Render callback returned error: %d", result);
    }
  }
  return kCodecOk;
}

int32_t VCMDecodedFrameCallback::ReceivedDecodedReferenceFrame(uint64_t picture_id) {
  VCMReceiveCallback* const callback = user_callback_;
  return callback ? callback->ReceivedDecodedReferenceFrame(picture_id) : kCodecError;
}

int32_t VCMDecodedFrameCallback::ReceivedDecodedFrame(uint64_t picture_id) {
  last_picture_id_ = picture_id;
  return kCodecOk;
}

void VCMDecodedFrameCallback::Map(uint32_t timestamp, const VCMFrameInformation& information) {
  std::scoped_lock hold(lock_);
  frames_.Add(timestamp, information);
}

std::optional<VCMFrameInformation> VCMDecodedFrameCallback::Pop(uint32_t timestamp) {
  std::scoped_lock hold(lock_);
  return frames_.Pop(timestamp);
}

std::unique_ptr<VCMGenericDecoder> VCMGenericDecoder::Copy() const {
  std::unique_ptr<VideoDecoder> copy = decoder_.Copy();
  return copy ? std::make_unique<VCMGenericDecoder>(id_, std::move(copy), external_) : nullptr;
}

int32_t VCMGenericDecoder::RegisterDecodeCompleteCallback(VCMDecodedFrameCallback& callback) {
  callback_ = &callback;
  return decoder_.RegisterDecodeCompleteCallback(&callback);
}

void VCMGenericDecoder::RegisterBcManager(BcManager* manager) {
  if (std::exchange(bc_manager_, manager) != manager) decoder_.RegisterBcManager(manager);
}

int32_t VCMGenericDecoder::Decode(const VCMEncodedFrame& frame, int64_t now_ms) {
  callback_->Map(frame.TimeStamp(), {.decode_start_ms = now_ms, .render_time_ms = frame.RenderTimeMs()});
  Trace::Add(kTraceDebug, kTraceVideoCoding, id_, "Decoding timestamp %u", frame.TimeStamp());
  const int32_t result = decoder_.Decode(frame.Image(), frame.MissingFrame(), frame.FragmentationHeader(),
                                         frame.CodecSpecific(), frame.RenderTimeMs());
  if (result < 0 || result == kCodecNoOutput || result == kCodecRequestSli) callback_->Pop(frame.TimeStamp());
  return result;
}

}  // namespace VoctaRTC
