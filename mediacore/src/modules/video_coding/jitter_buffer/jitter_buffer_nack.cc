// The jitter buffer's list of missing packets, and how it gives up on them.

#include <algorithm>

#include "modules/video_coding/jitter_buffer/jitter_buffer.h"
#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/modular_order.h"

namespace VoctaRTC {
namespace {

// Frames in kStateEmpty don't count, so having nothing else doesn't lead to a request for a key
// frame.
bool HasMedia(const FrameList& frames) {
  return std::ranges::any_of(frames, [](const FrameSlot& frame) { return frame->GetState() != kStateEmpty; });
}

}  // namespace

void VCMJitterBuffer::SetNackMode(const NackMode& mode) {
  std::scoped_lock hold(lock_);
  state_.nack = mode;
  if (!mode.enabled) state_.missing.clear();
  const bool has_limit = mode.high_rtt_ms != NackMode::kNoThreshold;
  // A guessed round-trip time must not switch retransmissions off.
  if (has_limit && state_.policy.rtt_ms == kDefaultRttMs) state_.policy.rtt_ms = 0;
  // A limit of 100 means that retransmissions are still awaited at a round-trip time of 99 ms, but
  // not at 100. Once they are not, the estimator's count of them starts over.
  const bool awaited = mode.enabled && !(has_limit && state_.policy.rtt_ms >= int64_t{mode.high_rtt_ms});
  if (!awaited) state_.jitter.estimator().ResetNackCount();
}

bool VCMJitterBuffer::nack_enabled() const {
  std::scoped_lock hold(lock_);
  return state_.nack.enabled;
}

// The list is not trimmed here; new limits take effect with the next packet or the next
// GetNackList.
void VCMJitterBuffer::SetNackSettings(const NackLimits& limits) {
  std::scoped_lock hold(lock_);
  state_.nack_limits = limits;
}

std::vector<uint16_t> VCMJitterBuffer::GetNackList(bool* request_key_frame) {
  std::scoped_lock hold(lock_);
  *request_key_frame = false;
  // HandleMissingFirstKeyFrame sets the request itself when it fails, so the early return must not
  // touch it.
  if (!state_.nack.enabled || !HandleMissingFirstKeyFrame(request_key_frame)) return {};
  *request_key_frame = !HandleTooLargeNackList();
  // This comes last and can only add a request: a key frame asked for because of the list's size
  // stays asked for.
  if (!HandleTooLongIncompleteTime()) {
    *request_key_frame = true;
    return {};
  }
  return {state_.missing.begin(), state_.missing.end()};
}

// Returns false if packets had to be given up and no key frame was left to go on from. The first
// packet has no predecessor, so it can't show a gap.
bool VCMJitterBuffer::NoteArrival(const VCMPacket& packet, VCMFrameBuffer& frame) {
  bool recoverable = true;
  if (state_.latest_received) {
    // The look-up must come before UpdateNackList, which takes the number off the list.
    if (std::ranges::count(state_.missing, packet.sequence_number) > 0) frame.IncrementNackCount();
    recoverable = UpdateNackList(packet.sequence_number);
  }
  // A late packet must not move this back, or the numbers after it would be listed a second time.
  if (!state_.latest_received || IsNewer(packet.sequence_number, *state_.latest_received)) {
    state_.latest_received = packet.sequence_number;
  }
  return recoverable;
}

// latest_received must be set, as NoteArrival makes sure.
bool VCMJitterBuffer::UpdateNackList(uint16_t sequence_number) {
  if (!state_.nack.enabled) return true;
  uint16_t& latest = *state_.latest_received;
  // If the decoder is already past the last packet received, counting starts from its position, so
  // that nothing behind it is asked for.
  if (!state_.decoded.in_initial_state() && IsNewer(state_.decoded.sequence_num(), latest)) {
    latest = state_.decoded.sequence_num();
  }
  if (!IsNewer(sequence_number, latest)) {
    std::erase(state_.missing, sequence_number);
    TraceEvent(TracePhase::kInstant, "RemoveNack", {{"seqnum", sequence_number}});
    return true;
  }
  // The counter wraps with its type: after 65533, the arrival of 1 adds 65534, 65535 and 0.
  // Appending keeps the oldest number in front, which the age check and DropPacketsFromNackList
  // rely on.
  for (uint16_t number = latest + 1; number != sequence_number; ++number) {
    state_.missing.push_back(number);
    TraceEvent(TracePhase::kInstant, "AddNack", {{"seqnum", number}});
  }
  return HandleTooLargeNackList() && HandleTooOldPackets(sequence_number);
}

// Returns true if the list fits or a key frame was found to restart from. On false the list is
// empty, because the loop goes on until it fits and a round without a key frame shortens it only
// by clearing it.
bool VCMJitterBuffer::HandleTooLargeNackList() {
  const size_t limit = state_.nack_limits.max_list_size;
  if (state_.missing.size() <= limit) return true;
  VRTC_LOG(kLogWarning) << "HandleTooLargeNackList: NACK list has grown too large: " << state_.missing.size()
                        << " > " << limit;
  bool key_frame_found = false;
  while (state_.missing.size() > limit) key_frame_found = RecycleFramesUntilKeyFrame();
  return key_frame_found;
}

bool VCMJitterBuffer::HandleTooOldPackets(uint16_t latest_sequence_number) {
  const int32_t limit = std::max(state_.nack_limits.max_packet_age, 0);
  // The subtraction wraps at 16 bits: with 5 as the latest and 65530 in front, the age is 11.
  const auto age = [&]() -> uint16_t {
    return state_.missing.empty() ? 0 : latest_sequence_number - state_.missing.front();
  };
  if (age() <= limit) return true;
  VRTC_LOG(kLogWarning) << "HandleTooOldPackets: NACK list contains too old sequence numbers: " << age()
                        << " > " << limit;
  bool key_frame_found = false;
  while (age() > limit) key_frame_found = RecycleFramesUntilKeyFrame();
  return key_frame_found;
}

// Before the first key frame, nothing is worth a retransmission.
bool VCMJitterBuffer::HandleMissingFirstKeyFrame(bool* request_key_frame) {
  // Once something has been decoded, this check no longer applies until the decoding state is
  // reset.
  if (!state_.decoded.in_initial_state()) return true;
  const FrameList& next = decodable_.empty() ? incomplete_ : decodable_;
  if (!next.empty() && next.front().IsKeyFrame() && next.front().session().HaveFirstPacket()) return true;

  // This must be read before recycling, which frees the frames it looks at.
  const bool had_media = HasMedia(decodable_) || HasMedia(incomplete_);
  if (had_media) VRTC_LOG(kLogInformation) << "GetNackList: First frame is not key; Recycling.";
  if (RecycleFramesUntilKeyFrame()) return true;
  *request_key_frame = had_media;
  return false;
}

bool VCMJitterBuffer::HandleTooLongIncompleteTime() {
  // Timestamps run at 90 ticks per millisecond, so 100 ms allow a span of 9000. A limit of 0 or
  // less turns the check off.
  const int64_t limit = int64_t{90} * state_.nack_limits.max_incomplete_time_ms;
  if (limit <= 0 || incomplete_.empty()) return true;
  const VCMFrameBuffer& from = decodable_.empty() ? incomplete_.front() : decodable_.back();
  // The signed difference survives a timestamp wrap, and comes out negative, hence within the
  // limit, if the newest incomplete frame is older than the last decodable one.
  const auto span = static_cast<int32_t>(incomplete_.back().TimeStamp() - from.TimeStamp());
  if (span <= limit) return true;

  VRTC_LOG(kLogInformation) << "GetNackList: Too long non-decodable duration: " << span << " > " << limit;
  // Searching from the newest end finds the key frame that leaves the most damage behind. The
  // frames before it are not freed here.
  for (size_t i = incomplete_.size(); i-- > 0;) {
    if (!incomplete_[i].IsKeyFrame()) continue;
    RestartAt(incomplete_[i]);
    return true;
  }
  return false;
}

// Each call frees a frame or, when there is none, empties the list of missing packets.
bool VCMJitterBuffer::RecycleFramesUntilKeyFrame() {
  // Decodable frames are given up only when there are no incomplete ones.
  FrameList& frames = incomplete_.empty() ? decodable_ : incomplete_;
  state_.dropped_frames += RecycleUntilKeyFrame(frames);
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Jitter buffer drop count:%u", state_.dropped_frames);
  if (!frames.empty()) {
    RestartAt(frames.front());
    return true;
  }
  // As long as decodable frames remain, the list is kept, so a caller that loops comes back for
  // them.
  if (decodable_.empty()) {
    state_.decoded.Reset();
    state_.missing.clear();
  }
  return false;
}

// The front frame goes even if it is a key frame, so that each call on a filled list makes
// progress: key, delta, key frees two frames and stops at the last.
size_t VCMJitterBuffer::RecycleUntilKeyFrame(FrameList& frames) {
  size_t freed = 0;
  for (; !frames.empty() && (freed == 0 || !frames.front().IsKeyFrame()); ++freed) {
    Trace::Add(kTraceWarning, kTraceVideoCoding, trace_id_, "Recycling: type=%s, low seqnum=%u",
               frames.front().IsKeyFrame() ? "key" : "delta", frames.front().session().LowSequenceNumber());
    frames.DropFront();
  }
  return freed;
}

// If the first packet is missing, exactly one is assumed to be: with 20 as the lowest number, the
// list is dropped up to 18 and 19 is still asked for. With the first packet there, it is dropped
// up to 19.
void VCMJitterBuffer::RestartAt(const VCMFrameBuffer& key_frame) {
  const VCMSessionInfo& session = key_frame.session();
  const uint16_t estimated_first = session.LowSequenceNumber() - (session.HaveFirstPacket() ? 0 : 1);
  state_.decoded.Reset();
  DropPacketsFromNackList(estimated_first - 1);
}

// The list runs from old to new, so the first number newer than up_to ends the search.
void VCMJitterBuffer::DropPacketsFromNackList(uint16_t up_to) {
  while (!state_.missing.empty() && !IsNewer(state_.missing.front(), up_to)) state_.missing.pop_front();
}

}  // namespace VoctaRTC
