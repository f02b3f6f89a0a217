// The receiver's settings and periodic work.

#include "modules/video_coding/module/video_receiver.h"

#include <algorithm>

#include "modules/video_coding/module/trace_id.h"
#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC::vcm {
namespace {

constexpr int32_t kMainPart = 1;
constexpr int32_t kDualPart = 2;

constexpr NackMode kNoNack;
constexpr NackMode kHardNack = {.enabled = true};
constexpr NackMode kNackWithFec = {.enabled = true, .low_rtt_ms = 20};
constexpr NackMode kNackWithoutWaiting = {.enabled = true, .low_rtt_ms = 0, .high_rtt_ms = 0};

}  // namespace

VideoReceiver::VideoReceiver(int32_t id, Clock& clock, EventFactory& events)
    : uid_(id),
      trace_id_(VCMId(id)),
      clock_(clock),
      timing_(clock, VCMId(id, kMainPart)),
      dual_timing_(clock, VCMId(id, kDualPart), &timing_),
      receiver_(timing_, clock, events, VCMId(id, kMainPart), true),
      dual_receiver_(dual_timing_, clock, events, VCMId(id, kDualPart), false),
      codecs_(trace_id_) {}

int32_t VideoReceiver::InitializeReceiver() {
  std::scoped_lock hold(receive_lock_);
  std::scoped_lock hold_process(process_lock_);
  receiver_.Initialize();
  dual_receiver_.Initialize();
  codecs_.ResetReceiver();
  timing_.Reset();
  decoded_callback_.SetUserReceiveCallback(nullptr);
  callbacks_ = {.render_buffer_size = callbacks_.render_buffer_size};
  key_request_mode_ = KeyRequestMode::kOnError;
  initialized_ = true;
  return kVcmOk;
}

int32_t VideoReceiver::RegisterReceiveCodec(const VideoCodec* codec, int32_t cores) {
  if (!codec) return kVcmParameterError;
  std::scoped_lock hold(receive_lock_);
  return codecs_.RegisterReceiveCodec(*codec, cores) ? kVcmOk : kVcmGeneralError;
}

std::optional<VideoCodec> VideoReceiver::ReceiveCodec() const {
  std::scoped_lock hold(receive_lock_);
  const VideoCodec* const codec = codecs_.ReceiveCodec();
  return codec ? std::optional(*codec) : std::nullopt;
}

int32_t VideoReceiver::RegisterExternalDecoder(VideoDecoder* decoder, uint8_t payload_type,
                                               bool internal_render_timing) {
  std::scoped_lock hold(receive_lock_);
  if (!decoder) return codecs_.DeregisterExternalDecoder(payload_type) ? kVcmOk : kVcmGeneralError;
  codecs_.RegisterExternalDecoder(*decoder, payload_type, internal_render_timing);
  return kVcmOk;
}

void VideoReceiver::RegisterReceiveCallback(VCMReceiveCallback* callback) {
  std::scoped_lock hold(receive_lock_);
  decoded_callback_.SetUserReceiveCallback(callback);
}

void VideoReceiver::RegisterVideoFileCallback(VCMVideoFileCallback* callback) {
  std::scoped_lock hold(receive_lock_);
  file_callback_ = callback;
}

void VideoReceiver::SetListener(VideoQualityListener* listener) {
  std::scoped_lock hold(receive_lock_);
  listener_ = listener;
}

void VideoReceiver::RegisterBcManager(BcManager* manager) {
  std::scoped_lock hold(receive_lock_);
  bc_manager_ = manager;
  if (VCMGenericDecoder* const decoder = codecs_.CurrentDecoder()) decoder->RegisterBcManager(manager);
}

int32_t VideoReceiver::SetVideoProtection(VCMVideoProtection protection, bool enable) {
  std::scoped_lock hold(receive_lock_);
  receiver_.SetDecodeErrorMode(kNoErrors);
  dual_receiver_.SetDecodeErrorMode(kNoErrors);
  switch (protection) {
    case kProtectionNack:
    case kProtectionNackReceiver:
      receiver_.SetNackMode(enable ? kHardNack : kNoNack);
      return kVcmOk;
    case kProtectionNackFEC:
      receiver_.SetNackMode(enable ? kNackWithFec : kNoNack);
      return kVcmOk;
    case kProtectionDualDecoder:
      dual_receiver_.SetNackMode(enable ? kHardNack : kNoNack);
      if (enable) {
        receiver_.SetNackMode(kNackWithoutWaiting);
        receiver_.SetDecodeErrorMode(kWithErrors);
      }
      return kVcmOk;
    case kProtectionKeyOnLoss:
      if (enable) receiver_.SetDecodeErrorMode(kWithErrors);
      return SetKeyRequestMode(KeyRequestMode::kOnLoss, enable);
    case kProtectionKeyOnKeyLoss:
      return SetKeyRequestMode(KeyRequestMode::kOnKeyLoss, enable);
    default:
      return kVcmOk;
  }
}

int32_t VideoReceiver::SetKeyRequestMode(KeyRequestMode mode, bool enable) {
  if (!enable && key_request_mode_ != mode) return kVcmParameterError;
  key_request_mode_ = enable ? mode : KeyRequestMode::kOnError;
  return kVcmOk;
}

int32_t VideoReceiver::SetReceiverRobustnessMode(ReceiverRobustness robustness, VCMDecodeErrorMode mode) {
  std::scoped_lock hold(receive_lock_);
  const auto choose = [this](const NackMode& main, const NackMode& dual, KeyRequestMode key_requests) {
    receiver_.SetNackMode(main);
    dual_receiver_.SetNackMode(dual);
    key_request_mode_ = key_requests;
  };
  switch (robustness) {
    case ReceiverRobustness::kNone:
      choose(kNoNack, kNoNack, mode == kNoErrors ? KeyRequestMode::kOnLoss : KeyRequestMode::kOnError);
      break;
    case ReceiverRobustness::kHardNack:
      choose(kHardNack, kNoNack, KeyRequestMode::kOnError);
      break;
    case ReceiverRobustness::kDualDecoder:
      if (mode == kNoErrors) return kVcmParameterError;
      choose(kNackWithoutWaiting, kHardNack, KeyRequestMode::kOnError);
      break;
    case ReceiverRobustness::kSoftNack:
    case ReceiverRobustness::kReferenceSelection:
      return kVcmNotImplemented;
  }
  receiver_.SetDecodeErrorMode(mode);
  dual_receiver_.SetDecodeErrorMode(kNoErrors);
  return kVcmOk;
}

void VideoReceiver::SetNackSettings(const NackLimits& limits) {
  std::scoped_lock hold(process_lock_);
  if (limits.max_list_size != 0) max_nack_list_size_ = std::min<size_t>(limits.max_list_size, UINT16_MAX);
  receiver_.SetNackSettings(limits);
  dual_receiver_.SetNackSettings(limits);
}

int32_t VideoReceiver::TimeUntilNextProcess() const {
  const int32_t time_ms =
      std::min(statistics_timer_.TimeUntilProcess(), key_request_timer_.TimeUntilProcess());
  const bool asks_for_packets = receiver_.nack_enabled() || dual_receiver_.State() != kPassive;
  return asks_for_packets ? std::min(time_ms, retransmission_timer_.TimeUntilProcess()) : time_ms;
}

int32_t VideoReceiver::Process() {
  std::scoped_lock hold(process_lock_);
  if (statistics_timer_.TakeTurn()) ReportStatistics();
  key_request_timer_.TakeTurn();
  return retransmission_timer_.TakeTurn() && callbacks_.packet_request ? RequestRetransmissions() : kVcmOk;
}

void VideoReceiver::ReportStatistics() {
  if (callbacks_.statistics) {
    const IncomingRates::Rates rates = receiver_.ReceiveStatistics();
    callbacks_.statistics->OnReceiveStatisticsUpdate(rates.bps, rates.frame_rate);
  }
  if (callbacks_.decoder_timing) {
    const VCMTiming::Timings ms = timing_.GetTimings();
    callbacks_.decoder_timing->OnDecoderTiming(ms.decode, ms.max_decode, ms.current_delay, ms.target_delay,
                                               ms.jitter_delay, ms.min_playout_delay, ms.render_delay);
  }
  if (callbacks_.render_buffer_size) {
    callbacks_.render_buffer_size->RenderBufferSizeMs(receiver_.RenderBufferSizeMs());
  }
}

int32_t VideoReceiver::RequestRetransmissions() {
  std::vector<uint16_t> missing;
  VCMNackStatus status = receiver_.NackList(max_nack_list_size_, &missing);
  if (status == kNackOk && missing.empty() && dual_receiver_.State() != kPassive) {
    status = dual_receiver_.NackList(max_nack_list_size_, &missing);
  }
  switch (status) {
    case kNackKeyFrameRequest:
      Trace::Add(kTraceWarning, kTraceVideoCoding, trace_id_,
                 "Failed to get NACK list, requesting key frame");
      return RequestKeyFrame();
    case kNackNeedMoreMemory:
      Trace::Add(kTraceError, kTraceVideoCoding, trace_id_, "Out of memory");
      return kVcmMemory;
    default:
      if (!missing.empty()) callbacks_.packet_request->ResendPackets(missing.data(), missing.size());
      return kVcmOk;
  }
}

template <typename Ask>
int32_t VideoReceiver::AskEncoder(Ask ask) {
  std::scoped_lock hold(process_lock_);
  if (!callbacks_.frame_type) {
    Trace::Add(kTraceWarning, kTraceVideoCoding, trace_id_, "No frame type request callback registered");
    return kVcmMissingCallback;
  }
  const int32_t result = ask(*callbacks_.frame_type);
  if (result >= 0) return kVcmOk;
  Trace::Add(kTraceError, kTraceVideoCoding, trace_id_, "Failed to request key frame");
  return result;
}

int32_t VideoReceiver::RequestKeyFrame() {
  VRTC_TRACE_SCOPE("vrtc", "RequestKeyFrame");
  return AskEncoder([&](VCMFrameTypeCallback& callback) { return callback.RequestKeyFrame(uid_); });
}

// The indication is for the picture after the last one that was decoded.
int32_t VideoReceiver::RequestSliceLossIndication() {
  const uint64_t picture_id = decoded_callback_.LastReceivedPictureID() + 1;
  TraceEvent(TracePhase::kInstant, "RequestSLI", {{"picture_id", static_cast<int64_t>(picture_id)}});
  return AskEncoder(
      [&](VCMFrameTypeCallback& callback) { return callback.SliceLossIndicationRequest(picture_id); });
}

}  // namespace VoctaRTC::vcm
