// The receiver's way from a packet to a picture.

#include <utility>

#include "common_video/video_mode.h"
#include "modules/video_coding/module/video_receiver.h"
#include "profile/device_profile.h"
#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::vcm {
namespace {

namespace profile = vocta::profile;

// How long decoding must have failed before a key frame is asked for.
constexpr int64_t kUnstartedStreamPatienceMs = 300;
constexpr int64_t kDecodeErrorPatienceMs = 2000;

}  // namespace

// With g_tv_fec on, the payload is a whole frame that is decoded on the calling thread, and the
// caller gets kVcmOk even if that fails. Otherwise the packet is stored, and Decode or PumpFrame
// fetches the frame later.
int32_t VideoReceiver::IncomingPacket(std::span<const uint8_t> payload, const VrtcRTPHeader& header) {
  if (g_tv_fec) {
    DecodeWholeFrame(payload, header);
    return kVcmOk;
  }
  if (header.frame_type == kVideoFrameKey) {
    TraceEvent(TracePhase::kInstant, "VCM::PacketKeyFrame", {{"seqnum", header.header.sequence_number}});
  }
  const VCMPacket packet(payload, header);
  if (dual_receiver_.State() != kPassive) {
    if (const int32_t result = InsertPacket(dual_receiver_, packet); result < 0) return result;
  }
  return InsertPacket(receiver_, packet);
}

int32_t VideoReceiver::InsertPacket(VCMReceiver& receiver, const VCMPacket& packet) {
  const int32_t result = receiver.InsertPacket(packet);
  // A flush is answered here with a key frame request and a reset, so the caller sees it as
  // success.
  if (result != kVcmFlushIndicator) return result;
  RequestKeyFrame();
  ResetDecoder();
  return kVcmOk;
}

void VideoReceiver::DecodeWholeFrame(std::span<const uint8_t> payload, const VrtcRTPHeader& header) {
  std::scoped_lock hold(receive_lock_);
  // whole_frame_ is reused for each frame, so the lock must last until DecodeFrame returns.
  // Rotation counts quarter turns: 3 becomes 270 degrees.
  whole_frame_.Assign({.encoded_width = header.video.width,
                       .encoded_height = header.video.height,
                       .timestamp = header.header.timestamp,
                       .buffer = const_cast<uint8_t*>(payload.data()),
                       .length = static_cast<uint32_t>(payload.size()),
                       .complete_frame = true,
                       .rotation = header.header.extension.rotation * 90});
  whole_frame_.SetRenderTime(clock_.TimeInMilliseconds());
  whole_frame_.set_payload_type(header.header.payload_type);
  whole_frame_.SetE264FrameNum(header.video);
  DecodeFrame(whole_frame_);
}

// Decode calls this while it holds receive_lock_, so that lock has to be one a thread can take
// twice.
int32_t VideoReceiver::CheckReady() const {
  std::scoped_lock hold(receive_lock_);
  if (!initialized_) return kVcmUninitialized;
  return codecs_.DecoderRegistered() ? kVcmOk : kVcmNoCodecRegistered;
}

int32_t VideoReceiver::Decode(uint16_t max_wait_ms) {
  std::unique_lock hold(receive_lock_);
  if (const int32_t result = CheckReady(); result != kVcmOk) return result;
  // Read before the fetch, which is handed the dual receiver and may start it; comparing the state
  // afterwards shows whether it did.
  const bool dual_was_idle = dual_receiver_.nack_enabled() && dual_receiver_.State() != kReceiving;
  const bool render_timing = codecs_.SupportsRenderScheduling();

  // The fetch may wait for max_wait_ms, and holding the lock would keep ResetDecoder and
  // DecodeDualFrame out for that long.
  hold.unlock();
  FrameSlot frame = receiver_.FrameForDecoding(max_wait_ms, render_timing, &dual_receiver_);
  hold.lock();

  // This has to come before DecodeAndRelease, so that the copy is taken before this frame changes
  // the main decoder.
  if (dual_was_idle && dual_receiver_.State() == kReceiving) StartDualDecoder();
  if (!frame) return kVcmFrameNotReady;
  timing_.UpdateCurrentDelay(frame->RenderTimeMs(), clock_.TimeInMilliseconds());
  return DecodeAndRelease(std::move(frame));
}

int32_t VideoReceiver::PumpFrame(uint16_t max_wait_ms) {
  if (const int32_t result = CheckReady(); result != kVcmOk) return result;
  FrameSlot frame = receiver_.FrameForDecodingEx(max_wait_ms);
  return frame ? DecodeAndRelease(std::move(frame)) : kVcmFrameNotReady;
}

// The slot must not be empty. The frame goes back to receiver_ whether or not decoding worked.
int32_t VideoReceiver::DecodeAndRelease(FrameSlot frame) {
  std::scoped_lock hold(receive_lock_);
  const int32_t result = DecodeFrame(*frame);
  receiver_.ReleaseFrame(std::move(frame));
  return result;
}

int32_t VideoReceiver::DecodeFrame(const VCMEncodedFrame& frame) {
  TraceEvent(TracePhase::kAsyncStep, "Video", {{"step", "Decode"}, {"type", frame.frame_type()}},
             frame.TimeStamp());
  jtagDecoderInputOneFrame(uid_);
  // GetDecoder may switch decoders by payload type, so the support is read before and after it; if
  // it differs, the decode times gathered so far are dropped.
  const bool had_render_scheduling = codecs_.SupportsRenderScheduling();
  VCMGenericDecoder* const decoder = codecs_.GetDecoder(frame.PayloadType(), decoded_callback_);
  if (codecs_.SupportsRenderScheduling() != had_render_scheduling) timing_.ResetDecodeTime();
  if (!decoder) return kVcmNoCodecRegistered;
  VideoDecoder& codec = decoder->codec();
  codec.SetUid(uid_);

  if (file_callback_) {
    file_callback_->OnReceivedVideoFrame(clock_.TimeInMilliseconds() * 90, frame.PayloadType(),
                                         frame.Image().buffer, frame.Length(),
                                         frame.CodecSpecific()->h264.frame_number);
  }
  // The exchange keeps the current setting and yields that of the previous frame, so only the
  // first frame of a recording asks for a key frame. While recording, frames end here as successes
  // and leave the failure state untouched.
  const bool was_recording = std::exchange(is_recording_, profile::get(profile::kVideoRecording));
  if (is_recording_) {
    // Nothing fails without a key frame here, so the first one has to be asked for.
    if (!was_recording) RequestKeyFrame();
    return kVcmOk;
  }

  decoder->RegisterBcManager(bc_manager_);
  const int32_t result = decoder->Decode(frame, clock_.TimeInMilliseconds());
  if (listener_)
    listener_->onDecoderStat(uid_, result == kCodecOk, codec.GetDecodeTimeMs(), codec.GetDecodeQp());
  return HandleDecodeResult(frame, result);
}

// A result of zero or more ends a run of failures, and so does kCodecErrorRequestSli, which
// returns the outcome of its request at once. kCodecRequestSli also sends a request, but goes on
// to the damage check below.
int32_t VideoReceiver::HandleDecodeResult(const VCMEncodedFrame& frame, int32_t result) {
  has_decoded_ |= result == kCodecOk;
  if (result >= 0 || result == kCodecErrorRequestSli) failing_since_ms_.reset();
  if (result == kCodecErrorRequestSli) return RequestSliceLossIndication();
  if (result == kCodecRequestSli) {
    result = RequestSliceLossIndication();
  } else if (result < 0) {
    result = HandleDecodeError(frame, result);
  }

  // Where damage is expected, an incomplete frame counts as kVcmOk whatever its result. With
  // kOnKeyLoss that holds for a key frame, while a damaged delta frame still reports its error.
  const bool damage_expected =
      key_request_mode_ == KeyRequestMode::kOnLoss ||
      (key_request_mode_ == KeyRequestMode::kOnKeyLoss && frame.frame_type() == kVideoFrameKey);
  TraceEvent(TracePhase::kAsyncEnd, "Video", {}, frame.TimeStamp());
  return (!frame.Complete() || frame.MissingFrame()) && damage_expected ? kVcmOk : result;
}

// The run of failures starts at the first error, and the time since then must exceed the patience.
// With errors from 1000 ms on after a decoded picture, 3000 ms is still too early and 3001 ms
// sends the request. If the request fails, the start is kept, so the next failing frame asks
// again.
int32_t VideoReceiver::HandleDecodeError(const VCMEncodedFrame& frame, int32_t error) {
  const int64_t now_ms = clock_.TimeInMilliseconds();
  if (!failing_since_ms_) failing_since_ms_ = now_ms;
  if (IsLiveBroadcasting()) return error;

  Trace::Add(kTraceError, kTraceVideoCoding, trace_id_,
             "Failed to decode frame %u, return error code is %d uid (%u)", frame.TimeStamp(), error, uid_);
  const bool unstarted = error == kCodecBackChannelUninitialized || !has_decoded_;
  if (now_ms - *failing_since_ms_ <= (unstarted ? kUnstartedStreamPatienceMs : kDecodeErrorPatienceMs)) {
    return error;
  }
  Trace::Add(kTraceWarning, kTraceVideoCoding, trace_id_,
             unstarted ? "For bcm uninit err, Intra Request for uid (%u)"
                       : "For other decode err, Intra Request for uid (%u)",
             uid_);
  const int32_t result = RequestKeyFrame();
  if (result == kVcmOk) failing_since_ms_.reset();
  return result;
}

// The main decoder is about to get a damaged frame: the dual one goes on from before that.
void VideoReceiver::StartDualDecoder() {
  dual_decoder_ = codecs_.CreateDecoderCopy();
  if (dual_decoder_) {
    dual_decoder_->RegisterDecodeCompleteCallback(dual_decoded_callback_);
  } else {
    dual_receiver_.Reset();
  }
}

// Returns 1 for a decoded frame, 0 if there was nothing to decode and a negative value on failure,
// so a caller can loop while it gets 1. Unlike in Decode, the lock is held during the wait.
int32_t VideoReceiver::DecodeDualFrame(uint16_t max_wait_ms) {
  std::scoped_lock hold(receive_lock_);
  if (dual_receiver_.State() != kReceiving || !dual_receiver_.nack_enabled()) return 0;
  dual_receiver_.SetDecodeErrorMode(kNoErrors);
  FrameSlot frame = dual_receiver_.FrameForDecoding(max_wait_ms, true, nullptr);

  int32_t result = 0;
  if (frame && dual_decoder_) {
    Trace::Add(kTraceStream, kTraceVideoCoding, trace_id_, "Decoding frame %u with dual decoder",
               frame->TimeStamp());
    result = dual_decoder_->Decode(*frame, clock_.TimeInMilliseconds()) == kCodecOk ? 1 : kVcmCodecError;
    if (result < 0) {
      Trace::Add(kTraceWarning, kTraceVideoCoding, trace_id_, "Failed to decode frame with dual decoder");
    } else if (receiver_.DualDecoderCaughtUp(*frame, dual_receiver_)) {
      Trace::Add(kTraceStream, kTraceVideoCoding, trace_id_, "Dual decoder caught up");
      // Having caught up, the dual decoder is copied over the main one, which goes on from the
      // repaired state with the main callback.
      codecs_.CopyDecoder(*dual_decoder_, decoded_callback_);
      dual_decoder_.reset();
    }
  }
  dual_receiver_.ReleaseFrame(std::move(frame));
  return result;
}

// Clearing has_decoded_ brings back the shorter patience for errors until a picture is decoded.
// The dual decoder is dropped in any case, as its state belongs to the stream before the reset.
void VideoReceiver::ResetDecoder() {
  std::scoped_lock hold(receive_lock_);
  if (VCMGenericDecoder* const decoder = codecs_.CurrentDecoder()) {
    receiver_.Initialize();
    timing_.Reset();
    decoder->codec().Reset();
    has_decoded_ = false;
  }
  if (dual_receiver_.State() != kPassive) dual_receiver_.Initialize();
  dual_decoder_.reset();
}

void VideoReceiver::FlushDecoderFrames() {
  std::scoped_lock hold(receive_lock_);
  if (VCMGenericDecoder* const decoder = codecs_.CurrentDecoder()) decoder->codec().FlushRemainmingFrames();
}

}  // namespace VoctaRTC::vcm
