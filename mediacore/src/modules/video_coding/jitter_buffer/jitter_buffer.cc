#include "modules/video_coding/jitter_buffer/jitter_buffer.h"

#include <algorithm>

#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/modular_order.h"

namespace VoctaRTC {
namespace {

// Beyond this, the sender must have started again with other timestamps.
constexpr int kMaxOldPacketsInARow = 300;
// After a longer silence nobody asks for what was missed.
constexpr uint32_t kMaxSilenceTicks = 90'000;

}  // namespace

VCMJitterBuffer::VCMJitterBuffer(Clock& clock, EventFactory& events, int32_t trace_id, bool master)
    : clock_(clock),
      trace_id_(trace_id),
      master_(master),
      frame_event_(events.CreateEvent()),
      pool_(trace_id),
      state_{.jitter = JitterSampler(trace_id)} {}

void VCMJitterBuffer::Start() {
  std::scoped_lock hold(lock_);
  state_.running = true;
  state_.rates = IncomingRates(clock_.TimeInMilliseconds());
  state_.complete_frames = {};
  state_.discarded_packets = 0;
  state_.policy.rtt_ms = kDefaultRttMs;
  StartOver();
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "JB(0x%x): Jitter buffer: start", TraceAddress(this));
}

void VCMJitterBuffer::Stop() {
  std::scoped_lock hold(lock_);
  state_.running = false;
  state_.decoded.Reset();
  decodable_.Clear();
  incomplete_.Clear();
  frame_event_->Set();
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "JB(0x%x): Jitter buffer: stop", TraceAddress(this));
}

bool VCMJitterBuffer::Running() const {
  std::scoped_lock hold(lock_);
  return state_.running;
}

void VCMJitterBuffer::Flush() {
  std::scoped_lock hold(lock_);
  decodable_.Clear();
  incomplete_.Clear();
  state_.jitter.Reset();
  StartOver();
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "JB(0x%x): Jitter buffer: flush", TraceAddress(this));
}

void VCMJitterBuffer::StartOver() {
  state_.decoded.Reset();
  state_.jitter.ForgetPendingFrame();
  state_.missing.clear();
  state_.latest_received.reset();
  state_.old_packets_in_a_row = 0;
  frame_event_->Reset();
}

void VCMJitterBuffer::CopyFrom(const VCMJitterBuffer& other) {
  std::scoped_lock hold(lock_);
  std::scoped_lock hold_other(other.lock_);
  state_ = other.state_;
  incomplete_.Clear();
  decodable_.CopyFrom(other.decodable_);
  incomplete_.CopyFrom(other.incomplete_);
}

VCMFrameBufferEnum VCMJitterBuffer::InsertPacket(const VCMPacket& packet, bool* retransmitted) {
  std::scoped_lock hold(lock_);
  if (!state_.running) return kNotInitialized;
  if (state_.decoded.IsOldPacket(packet)) return DiscardOldPacket(packet);
  state_.old_packets_in_a_row = 0;

  VCMFrameBuffer* frame = FindFrame(packet.timestamp);
  if (frame && frame->stream() != packet.stream()) {  // the other stream is followed from this picture on
    pool_.Return(ExtractFrame(packet.timestamp));
    frame = nullptr;
  }
  FrameSlot new_frame;  // until it enters a list
  bool needs_key_frame = false;
  if (!frame) {
    needs_key_frame = !TakeNewFrame(&new_frame);
    if (!new_frame) return kGeneralError;
    frame = new_frame.get();
  }

  const bool was_decodable = frame->CanBeDecoded();
  VCMFrameBufferEnum result = InsertIntoFrame(packet, *frame);
  if (result == kCompleteSession || result == kDecodableSession) *retransmitted = frame->IsRetransmitted();
  if (result == kSizeError || result == kTimeStampError) pool_.Return(ExtractFrame(packet.timestamp));
  const bool has_grown = result > kNoError && result != kDuplicatePacket;
  if (has_grown && !was_decodable) {
    result = FileFrame(new_frame ? std::move(new_frame) : ExtractFrame(packet.timestamp));
  }
  pool_.Return(std::move(new_frame));
  return needs_key_frame ? kFlushIndicator : result;
}

VCMFrameBufferEnum VCMJitterBuffer::DiscardOldPacket(const VCMPacket& packet) {
  if (!packet.payload.empty()) ++state_.discarded_packets;
  state_.decoded.UpdateOldPacket(packet);
  DropPacketsFromNackList(state_.decoded.sequence_num());
  if (++state_.old_packets_in_a_row <= kMaxOldPacketsInARow) return kOldPacket;
  Flush();
  return kFlushIndicator;
}

VCMFrameBuffer* VCMJitterBuffer::FindFrame(uint32_t timestamp) const {
  VCMFrameBuffer* const frame = incomplete_.Find(timestamp);
  return frame ? frame : decodable_.Find(timestamp);
}

FrameSlot VCMJitterBuffer::ExtractFrame(uint32_t timestamp) {
  FrameSlot frame = incomplete_.Extract(timestamp);
  return frame ? std::move(frame) : decodable_.Extract(timestamp);
}

// Returns false when frames had to go for it, and none of those that are left is a key frame.
bool VCMJitterBuffer::TakeNewFrame(FrameSlot* frame) {
  *frame = pool_.Take();
  if (*frame) return true;
  VRTC_LOG(kLogWarning) << "GetFrame: Unable to get empty frame; Recycling.";
  const bool key_frame_found = RecycleFramesUntilKeyFrame();
  *frame = pool_.Take();
  return key_frame_found;
}

VCMFrameBufferEnum VCMJitterBuffer::InsertIntoFrame(const VCMPacket& packet, VCMFrameBuffer& frame) {
  const int64_t now_ms = clock_.TimeInMilliseconds();
  if (!state_.latest_received) state_.jitter.RestartDelays();
  state_.jitter.OnPacket(packet, now_ms);
  const VCMFrameBufferEnum result = frame.InsertPacket(packet, now_ms, state_.policy);
  if (result < 0) return result;

  state_.rates.AddBytes(packet.payload.size());
  if (NoteArrival(packet, frame)) return result;
  VRTC_LOG(kLogInformation) << "InsertPacket: Requesting key frame due to flushed NACK list.";
  return kFlushIndicator;
}

// Puts a frame into the list where it belongs now. Null is one that was recycled to shorten the NACK list.
VCMFrameBufferEnum VCMJitterBuffer::FileFrame(FrameSlot frame) {
  if (!frame) return kNoError;
  if (frame->CanBeDecoded()) return FileDecodableFrame(std::move(frame));
  if (frame->GetState() == kStateEmpty && state_.decoded.UpdateEmptyFrame(*frame)) {
    pool_.Return(std::move(frame));
    return kNoError;
  }
  incomplete_.Insert(std::move(frame));
  return kIncomplete;
}

VCMFrameBufferEnum VCMJitterBuffer::FileDecodableFrame(FrameSlot slot) {
  VCMFrameBuffer& frame = *slot;
  const bool complete = frame.GetState() == kStateComplete;
  if (complete) {
    CountFrame(frame);
    frame.SetCountedFrame(true);
    if (IsContinuous(frame)) frame_event_->Set();
  }
  decodable_.Insert(std::move(slot));
  FindAndInsertContinuousFrames(frame);
  return complete ? kCompleteSession : kDecodableSession;
}

void VCMJitterBuffer::CountFrame(const VCMFrameBuffer& frame) {
  const FrameType type = frame.session().frame_type();
  if (master_) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
               "JB(0x%x) FB(0x%x): Complete frame added to jitterbuffer, size:%d type %d", TraceAddress(this),
               TraceAddress(&frame), frame.Length(), type);
  }
  state_.rates.AddFrame();
  if (type == kVideoFrameKey || type == kVideoFrameGolden) ++state_.complete_frames.key_frames;
  if (type == kVideoFrameDelta || type == kVideoFrameAltRef) ++state_.complete_frames.delta_frames;
}

bool VCMJitterBuffer::IsContinuous(const VCMFrameBuffer& frame) const {
  if (state_.policy.error_mode == kWithErrors) return true;
  VCMDecodingState decoded = state_.decoded;
  const auto continues = [&] { return decoded.ContinuousFrame(frame) || decoded.IsNextFrame(frame); };
  for (const FrameSlot& earlier : decodable_) {
    if (continues() || IsNewer(earlier->TimeStamp(), frame.TimeStamp())) break;
    decoded.SetState(*earlier);
  }
  return continues();
}

// With errors, all that is there after a frame that can be decoded can be, too.
void VCMJitterBuffer::FindAndInsertContinuousFrames(const VCMFrameBuffer& new_frame) {
  if (state_.policy.error_mode != kWithErrors) return;
  while (!incomplete_.empty() && IsNewer(incomplete_.back().TimeStamp(), new_frame.TimeStamp())) {
    decodable_.Insert(incomplete_.Extract(incomplete_.back().TimeStamp()));
  }
}

bool VCMJitterBuffer::OldestFrameIsComplete() const {
  return !decodable_.empty() && decodable_.front().GetState() == kStateComplete;
}

std::optional<uint32_t> VCMJitterBuffer::NextCompleteTimestamp(uint32_t max_wait_ms) {
  std::unique_lock hold(lock_);
  if (!state_.running) return std::nullopt;
  CleanUpOldOrEmptyFrames();
  if (OldestFrameIsComplete()) frame_event_->Reset();

  const int64_t end_ms = clock_.TimeInMilliseconds() + max_wait_ms;
  for (int64_t wait_ms = max_wait_ms; wait_ms > 0 && !OldestFrameIsComplete();) {
    hold.unlock();
    const bool signalled = frame_event_->Wait(wait_ms) == kEventSignalled;
    hold.lock();
    if (!state_.running) return std::nullopt;
    CleanUpOldOrEmptyFrames();
    wait_ms = signalled ? end_ms - clock_.TimeInMilliseconds() : 0;
  }
  if (!OldestFrameIsComplete()) return std::nullopt;
  return decodable_.front().TimeStamp();
}

std::optional<uint32_t> VCMJitterBuffer::NextMaybeIncompleteTimestamp() {
  std::scoped_lock hold(lock_);
  if (!state_.running || state_.policy.error_mode == kNoErrors) return std::nullopt;
  CleanUpOldOrEmptyFrames();
  const bool alone = decodable_.size() + incomplete_.size() == 1;
  if (decodable_.empty() || (alone && !OldestFrameIsComplete())) return std::nullopt;
  return decodable_.front().TimeStamp();
}

std::optional<uint32_t> VCMJitterBuffer::NextIntactTimestamp() const {
  std::scoped_lock hold(lock_);
  if (OldestFrameIsComplete() && !MayStillGetEarlier(decodable_.front())) {
    return decodable_.front().TimeStamp();
  }
  const auto key_frame = std::ranges::find_if(decodable_, [](const FrameSlot& frame) {
    return frame->IsKeyFrame() && frame->GetState() == kStateComplete;
  });
  return key_frame == decodable_.end() ? std::nullopt : std::optional((*key_frame)->TimeStamp());
}

// Whether something that the frame builds on is missing, and may only be late or be sent again.
bool VCMJitterBuffer::MayStillGetEarlier(const VCMFrameBuffer& frame) const {
  if (frame.IsKeyFrame() || state_.policy.error_mode != kNoErrors) return false;
  const auto is_shortly_before = [&](uint32_t timestamp) {
    return IsNewer(frame.TimeStamp(), timestamp) && frame.TimeStamp() - timestamp <= kMaxSilenceTicks;
  };
  return std::ranges::any_of(incomplete_, is_shortly_before, &VCMFrameBuffer::TimeStamp) ||
         (is_shortly_before(state_.decoded.time_stamp()) && state_.decoded.MissesFrameBefore(frame));
}

bool VCMJitterBuffer::CompleteSequenceWithNextFrame() {
  std::scoped_lock hold(lock_);
  CleanUpOldOrEmptyFrames();
  // A single incomplete frame is just arriving.
  return decodable_.empty() ? incomplete_.size() <= 1 : OldestFrameIsComplete();
}

FrameSlot VCMJitterBuffer::ExtractAndSetDecode(uint32_t timestamp) {
  std::scoped_lock hold(lock_);
  const bool was_decodable = decodable_.Find(timestamp) != nullptr;
  FrameSlot frame = ExtractFrame(timestamp);
  if (!frame) return nullptr;

  state_.jitter.OnFrameTaken(*frame);
  frame->PrepareForDecode(!was_decodable && !state_.decoded.ContinuousFrame(*frame));
  state_.decoded.SetState(*frame);
  DropPacketsFromNackList(state_.decoded.sequence_num());
  if (frame->Complete()) UpdateAveragePacketsPerFrame(frame->session().NumPackets());
  return frame;
}

void VCMJitterBuffer::UpdateAveragePacketsPerFrame(size_t packets) {
  constexpr int kFastFrames = 6;
  const int frames = state_.frames_averaged;
  const float new_weight = frames == 0 ? 1 : frames < kFastFrames ? 0.4f : 0.2f;
  float& average = state_.policy.average_packets_per_frame;
  average = (1 - new_weight) * average + new_weight * packets;
  if (frames < kFastFrames) ++state_.frames_averaged;
}

void VCMJitterBuffer::ReleaseFrame(FrameSlot frame) {
  std::scoped_lock hold(lock_);
  pool_.Return(std::move(frame));
}

void VCMJitterBuffer::CleanUpOldOrEmptyFrames() {
  for (FrameList* frames : {&decodable_, &incomplete_}) {
    while (!frames->empty()) {
      const VCMFrameBuffer& oldest = frames->front();
      // Padding that is the newest frame may still be followed by media of the same timestamp.
      const bool padding = oldest.GetState() == kStateEmpty && frames->size() > 1;
      if (!state_.decoded.IsOldFrame(oldest) && !(padding && state_.decoded.UpdateEmptyFrame(oldest))) break;
      TraceEvent(TracePhase::kInstant, "JB::OldOrEmptyFrameDropped", {{"timestamp", oldest.TimeStamp()}});
      frames->DropFront();
      ++state_.dropped_frames;
    }
  }
  if (!state_.decoded.in_initial_state()) DropPacketsFromNackList(state_.decoded.sequence_num());
}

int64_t VCMJitterBuffer::LastPacketTime(const VCMFrameBuffer& frame, bool* retransmitted) {
  *retransmitted = frame.IsRetransmitted();
  return frame.LatestPacketTimeMs();
}

uint32_t VCMJitterBuffer::LastDecodedTimestamp() const {
  std::scoped_lock hold(lock_);
  return state_.decoded.time_stamp();
}

void VCMJitterBuffer::SetDecodeErrorMode(VCMDecodeErrorMode mode) {
  std::scoped_lock hold(lock_);
  state_.policy.error_mode = mode;
}

VCMDecodeErrorMode VCMJitterBuffer::decode_error_mode() const {
  std::scoped_lock hold(lock_);
  return state_.policy.error_mode;
}

void VCMJitterBuffer::UpdateRtt(uint32_t rtt_ms) {
  std::scoped_lock hold(lock_);
  state_.policy.rtt_ms = rtt_ms;
  state_.jitter.estimator().UpdateRtt(rtt_ms);
}

uint32_t VCMJitterBuffer::EstimatedJitterMs() {
  std::scoped_lock hold(lock_);
  const int64_t threshold = state_.nack.low_rtt_ms;
  const bool rtt_too_long = threshold >= 0 && state_.policy.rtt_ms >= threshold;
  return state_.jitter.estimator().GetJitterEstimate(rtt_too_long ? 0 : 1);
}

VCMFrameCount VCMJitterBuffer::FrameStatistics() const {
  std::scoped_lock hold(lock_);
  return state_.complete_frames;
}

IncomingRates::Rates VCMJitterBuffer::IncomingRateStatistics() {
  std::scoped_lock hold(lock_);
  return state_.rates.Get(clock_.TimeInMilliseconds());
}

uint32_t VCMJitterBuffer::num_discarded_packets() const {
  std::scoped_lock hold(lock_);
  return state_.discarded_packets;
}

VCMJitterBuffer::TimestampRange VCMJitterBuffer::RenderBufferSize() {
  std::scoped_lock hold(lock_);
  CleanUpOldOrEmptyFrames();
  if (decodable_.empty()) return {};
  return {.first = decodable_.front().TimeStamp(), .last = decodable_.back().TimeStamp()};
}

}  // namespace VoctaRTC
