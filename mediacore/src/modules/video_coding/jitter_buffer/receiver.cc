/*
 * Feeds received packets to a jitter buffer and gives its frames out when they are due for
 * decoding. InsertPacket reports arrivals to the timing object, PlanRenderTime asks that object
 * when the next frame is to be shown, and TakeFrame removes the frame from the jitter buffer and
 * stamps it with that time. A frame that isn't due yet stays in the buffer; the caller gets null
 * and has to ask again. Frames that a master gives out through FrameForDecoding also move the
 * state of its dual receiver.
 */
#include "modules/video_coding/jitter_buffer/receiver.h"

#include <algorithm>
#include <cstdlib>

#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kMaxEarlyMs = 50;
constexpr int32_t kGapPollMs = 10;
// How much longer a frame after a gap waits for packets that are sent again. Once it is decoded they are of
// no use, and the picture is damaged up to the next key frame.
constexpr int32_t kMaxResendMs = 1000;

}  // namespace

VCMReceiver::VCMReceiver(VCMTiming& timing, Clock& clock, EventFactory& events, int32_t trace_id, bool master)
    : timing_(timing),
      clock_(clock),
      trace_id_(trace_id),
      master_(master),
      jitter_buffer_(clock, events, trace_id, master),
      render_event_(events.CreateEvent()) {}

void VCMReceiver::Reset() {
  if (jitter_buffer_.Running()) {
    jitter_buffer_.Flush();
  } else {
    jitter_buffer_.Start();
  }
  render_event_->Reset();
  state_ = master_ ? kReceiving : kPassive;
}

void VCMReceiver::Initialize() {
  Reset();
  if (!master_) SetNackMode({});
}

int32_t VCMReceiver::InsertPacket(const VCMPacket& packet) {
  if (packet.frame_type == kVideoFrameKey) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
               "Inserting key frame packet seqnum=%u, timestamp=%u", packet.sequence_number,
               packet.timestamp);
  }
  bool retransmitted = false;
  const VCMFrameBufferEnum result = jitter_buffer_.InsertPacket(packet, &retransmitted);
  // These two results are sorted out before the sign test, so that neither is logged as an error.
  // A packet that comes too late counts as success for the caller.
  if (result == kOldPacket) return kVcmOk;
  if (result == kFlushIndicator) return kVcmFlushIndicator;
  if (result < 0) {
    Trace::Add(kTraceError, kTraceVideoCoding, trace_id_, "Error inserting packet seqnum=%u, timestamp=%u",
               packet.sequence_number, packet.timestamp);
    return kVcmJitterBufferError;
  }

  const int64_t now_ms = clock_.TimeInMilliseconds();
  if (result == kCompleteSession) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Received a frame (type %d)", packet.frame_type);
    // The arrival of a packet that was sent again includes the wait for the resend, which would
    // distort the timing's view of the network.
    if (!retransmitted) timing_.IncomingTimestamp(packet.timestamp, now_ms);
  }
  if (master_) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Packet seqnum=%u timestamp=%u inserted at %u",
               packet.sequence_number, packet.timestamp, static_cast<uint32_t>(now_ms));
  }
  return kVcmOk;
}

FrameSlot VCMReceiver::FrameForDecoding(uint16_t max_wait_ms, bool render_timing, VCMReceiver* dual) {
  const int64_t end_ms = clock_.TimeInMilliseconds() + max_wait_ms;
  std::optional<uint32_t> timestamp = jitter_buffer_.NextCompleteTimestamp(max_wait_ms);
  // True as well when there is no intact frame at all, since an empty optional differs from a set
  // one.
  const bool follows_gap = timestamp && jitter_buffer_.NextIntactTimestamp() != timestamp;
  if (!timestamp) {
    // The master is about to go on with a frame that may be damaged. The dual takes its copy now,
    // before TakeFrame moves this jitter buffer past the gap.
    if (dual && dual->State() == kPassive && dual->nack_enabled() &&
        !jitter_buffer_.CompleteSequenceWithNextFrame()) {
      dual->CopyJitterBufferStateFromReceiver(*this);
    }
    timestamp = jitter_buffer_.NextMaybeIncompleteTimestamp();
    if (!timestamp) return nullptr;
  }
  const std::optional<int64_t> render_time_ms = PlanRenderTime(*timestamp);
  if (!render_time_ms) return nullptr;
  // What it has overtaken may still come in time, and would be of no use after it.
  if (follows_gap && timing_.MaxWaitingTime(*render_time_ms, clock_.TimeInMilliseconds()) > 0) {
    SleepMs(kGapPollMs);
    return nullptr;
  }

  if (!render_timing) {
    const int64_t now_ms = clock_.TimeInMilliseconds();
    const uint32_t until_due_ms = timing_.MaxWaitingTime(*render_time_ms, now_ms);
    // What is left of the caller's wait counts, and never less than 0. With max_wait_ms 100 and 30
    // ms used up, a frame due in 50 ms is waited for and handed out, while one due in 90 ms stays
    // in the buffer.
    const bool due_in_time = until_due_ms <= std::max<int64_t>(end_ms - now_ms, 0);
    render_event_->Wait(due_in_time ? until_due_ms : max_wait_ms);
    if (!due_in_time) return nullptr;
  }
  FrameSlot frame = TakeFrame(*timestamp, *render_time_ms);
  if (frame && dual) dual->UpdateState(*frame);
  return frame;
}

FrameSlot VCMReceiver::FrameForDecodingEx(uint16_t max_wait_ms) {
  const std::optional<uint32_t> oldest = jitter_buffer_.NextCompleteTimestamp(max_wait_ms);
  if (!oldest) return nullptr;
  const std::optional<uint32_t> intact = jitter_buffer_.NextIntactTimestamp();
  // An intact frame goes first, even when an older complete one is waiting behind a gap.
  const uint32_t timestamp = intact.value_or(*oldest);
  const std::optional<int64_t> render_time_ms = PlanRenderTime(timestamp);
  if (!render_time_ms) return nullptr;

  const int64_t now_ms = clock_.TimeInMilliseconds();
  timing_.UpdateCurrentDelay(*render_time_ms, now_ms);
  // Only the decision to wait is put off; the frame keeps its own render time. Without an intact
  // frame, one whose render time passed 960 ms ago is due in 40 ms, which is within kMaxEarlyMs,
  // so it is taken now.
  const int64_t due_ms = *render_time_ms + (intact ? 0 : kMaxResendMs);
  if (due_ms - now_ms > kMaxEarlyMs) {
    SleepMs(kMaxEarlyMs);
    return nullptr;
  }
  return TakeFrame(timestamp, *render_time_ms);
}

// Returns none when the stream's timing has changed beyond belief; everything then starts over.
std::optional<int64_t> VCMReceiver::PlanRenderTime(uint32_t timestamp) {
  // The timing gets the latest jitter estimate before it is asked for a render time.
  timing_.SetJitterDelay(jitter_buffer_.EstimatedJitterMs());
  timing_.UpdateCurrentDelay(timestamp);
  const int64_t now_ms = clock_.TimeInMilliseconds();
  const int64_t render_time_ms = timing_.RenderTimeMs(timestamp, now_ms);
  if (IsPlausible(render_time_ms, now_ms)) return render_time_ms;
  jitter_buffer_.Flush();
  timing_.Reset();
  return std::nullopt;
}

bool VCMReceiver::IsPlausible(int64_t render_time_ms, int64_t now_ms) const {
  // Read once, so that both checks and the log messages use the same bound even if
  // SetMinReceiverDelay changes it meanwhile.
  const int32_t bound_ms = delay_bound_ms_;
  if (render_time_ms < 0) return false;
  // Too far in the past is as bad as too far in the future. With the default bound of 10000, a
  // frame 12000 ms away either way is refused.
  if (const int64_t distance_ms = std::abs(render_time_ms - now_ms); distance_ms > bound_ms) {
    Trace::Add(kTraceWarning, kTraceVideoCoding, trace_id_,
               "This frame is out of our delay bounds, resetting jitter buffer: %d > %d",
               static_cast<int>(distance_ms), bound_ms);
    return false;
  }
  if (timing_.TargetVideoDelay() > int64_t{bound_ms}) {
    Trace::Add(kTraceWarning, kTraceVideoCoding, trace_id_,
               "More than %u ms target delay. Flushing jitter buffer andresetting timing.", bound_ms);
    return false;
  }
  return true;
}

FrameSlot VCMReceiver::TakeFrame(uint32_t timestamp, int64_t render_time_ms) {
  FrameSlot frame = jitter_buffer_.ExtractAndSetDecode(timestamp);
  if (!frame) return nullptr;
  frame->SetRenderTime(render_time_ms);
  TraceEvent(TracePhase::kAsyncStep, "Video", {{"step", "SetRenderTS"}, {"render_time", render_time_ms}},
             timestamp);
  // A complete frame has told its arrival already.
  if (frame->Complete()) return frame;
  // An incomplete frame never got to report its arrival in InsertPacket, so its last packet stands
  // in for it, again unless that was sent again.
  bool retransmitted = false;
  const int64_t last_packet_ms = VCMJitterBuffer::LastPacketTime(*frame, &retransmitted);
  if (last_packet_ms >= 0 && !retransmitted) timing_.IncomingTimestamp(timestamp, last_packet_ms);
  return frame;
}

void VCMReceiver::SetNackMode(const NackMode& mode) {
  jitter_buffer_.SetNackMode(mode);
  if (!master_) state_ = kPassive;
}

VCMNackStatus VCMReceiver::NackList(size_t max_size, std::vector<uint16_t>* list) {
  bool request_key_frame = false;
  *list = jitter_buffer_.GetNackList(&request_key_frame);
  // A list that is too long is emptied rather than cut short, and this result hides a request for
  // a key frame.
  if (list->size() > max_size) {
    list->clear();
    return kNackNeedMoreMemory;
  }
  return request_key_frame ? kNackKeyFrameRequest : kNackOk;
}

int32_t VCMReceiver::SetMinReceiverDelay(int32_t delay_ms) {
  if (delay_ms < 0 || delay_ms > kMaxDelayMs) return -1;
  // The bound thus runs from 10000 to 20000 ms: a delay of 500 gives 10500. A refused delay leaves
  // the old bound in place.
  delay_bound_ms_ = kMaxDelayMs + delay_ms;
  return 0;
}

int32_t VCMReceiver::RenderBufferSizeMs() {
  const auto [first, last] = jitter_buffer_.RenderBufferSize();
  // Covers an empty buffer and a single waiting frame alike.
  if (first == last) return 0;
  timing_.SetJitterDelay(jitter_buffer_.EstimatedJitterMs());
  // Both render times are worked out for the same moment, so that the clock can't add to their
  // difference.
  const int64_t now_ms = clock_.TimeInMilliseconds();
  return timing_.RenderTimeMs(last, now_ms) - timing_.RenderTimeMs(first, now_ms);
}

// Runs on the dual with a frame of the master. Damage sets the dual to kReceiving. A good key
// frame ends that, but a good delta frame does so only after DualDecoderCaughtUp has set
// kWaitForPrimaryDecode; otherwise the state stays as it is.
void VCMReceiver::UpdateState(const VCMEncodedFrame& frame) {
  if (!nack_enabled()) return;
  if (frame.MissingFrame() || !frame.Complete()) {
    state_ = kReceiving;
  } else if (frame.frame_type() == kVideoFrameKey || state_ == kWaitForPrimaryDecode) {
    state_ = kPassive;
  }
}

bool VCMReceiver::DualDecoderCaughtUp(const VCMEncodedFrame& dual_frame, VCMReceiver& dual) const {
  if (dual_frame.TimeStamp() != jitter_buffer_.LastDecodedTimestamp()) return false;
  dual.UpdateState(kWaitForPrimaryDecode);
  return true;
}

}  // namespace VoctaRTC
