/*
 * Compares each RTP packet with what earlier ones left behind, reports the differences and passes
 * the payload to the strategy for its medium. The SSRC is checked first, then the payload type,
 * then the CSRCs; after that the padding is cut off and the strategy parses and delivers the rest.
 * Timestamp and sequence number are stored last, and only once the strategy has accepted the
 * packet. The last payload type lives in the registry and the other state here, under a lock that
 * is released before most callbacks.
 */
#include "modules/rtp_rtcp/receiver/rtp_receiver_impl.h"

#include <algorithm>
#include <utility>

#include "system_wrappers/clock.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

using RtpUtility::Payload;

std::unique_ptr<RtpReceiver> RtpReceiver::CreateVideoReceiver(int32_t id, Clock* clock,
                                                              RtpData* data_callback, RtpFeedback* feedback,
                                                              RTPPayloadRegistry* registry) {
  return std::make_unique<RtpReceiverImpl>(
      id, *clock, *(feedback ? feedback : NullObjectRtpFeedback()), *registry,
      RTPReceiverStrategy::CreateVideoStrategy(id, data_callback ? data_callback : NullObjectRtpData()));
}

RtpReceiverImpl::RtpReceiverImpl(int32_t id, Clock& clock, RtpFeedback& feedback,
                                 RTPPayloadRegistry& registry, std::unique_ptr<RTPReceiverStrategy> strategy)
    : id_(id), clock_(clock), feedback_(feedback), registry_(registry), strategy_(std::move(strategy)) {
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s created", __func__);
}

RtpReceiverImpl::~RtpReceiverImpl() {
  Trace::Add(kTraceMemory, kTraceRtpRtcp, id_, "%s deleted", __func__);
  // CSRCs() returns a copy and lets go of the lock, so these callbacks run without it.
  for (const uint32_t csrc : CSRCs()) feedback_.OnIncomingCSRCChanged(id_, csrc, false);
}

int32_t RtpReceiverImpl::RegisterReceivePayload(std::string_view name, int8_t payload_type,
                                                uint32_t frequency, uint8_t channels, uint32_t rate) {
  // Held over both calls, so that CheckPayloadChanged can't run between the registry's change and
  // the strategy's answer.
  std::scoped_lock hold(lock_);
  bool created_new;
  const int32_t result =
      registry_.RegisterReceivePayload(name, payload_type, frequency, channels, rate, &created_new);
  // The strategy is asked only about a payload that the registry newly created; for others the
  // registry's result stands.
  if (!created_new || strategy_->OnNewPayloadTypeCreated(name, payload_type, frequency) == 0) return result;
  Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s failed to register payload", __func__);
  return -1;
}

int32_t RtpReceiverImpl::DeRegisterReceivePayload(int8_t payload_type) {
  std::scoped_lock hold(lock_);
  return registry_.DeRegisterReceivePayload(payload_type);
}

bool RtpReceiverImpl::IncomingRtpPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                                        PayloadUnion specifics, bool in_order, int64_t arrival_time_ms,
                                        uint8_t source_version) {
  // Both limits protect later spans: 5 bytes of padding in a 4-byte payload would make the
  // subtraction below wrap around, and a CSRC count above the array size would reach past its end.
  if (header.padding_length > payload.size() || header.csrc_count > kRtpCsrcSize) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s invalid argument", __func__);
    return false;
  }
  // Has to precede the payload check, which overwrites the last type that this one compares with.
  CheckSSRCChanged(header);
  // The caller's specifics survive only when the strategy discards the change of type; otherwise
  // the stored or registered ones replace them.
  PayloadCheck check{.specifics = specifics};
  if (!CheckPayloadChanged(header, payload.empty() ? 0 : payload[0], check)) {
    // An empty packet of any type may keep a path open.
    if (payload.empty()) return true;
    Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "%s received invalid payloadtype", __func__);
    return false;
  }
  if (check.reset_statistics) feedback_.ResetStatistics(SSRC());
  CheckCSRC(header);

  VrtcRTPHeader described{
      .header = header, .source_version = source_version, .arrival_time_ms = arrival_time_ms};
  const int64_t now = clock_.TimeInMilliseconds();
  // A payload of 4 bytes with 4 bytes of padding becomes empty here and still goes to the
  // strategy.
  payload = payload.first(payload.size() - header.padding_length);
  if (strategy_->ParseRtpPacket(described, check.specifics, check.is_red, payload, now,
                                IsFirstPacketOfFrame(header)) < 0) {
    return false;
  }
  // Comes after parsing because IsFirstPacketOfFrame needs the values of the packet before this
  // one. A packet that the strategy refuses leaves them unchanged.
  NoteAccepted(header, in_order, now);
  return true;
}

void RtpReceiverImpl::CheckSSRCChanged(const RTPHeader& header) {
  std::optional<Payload> same_codec;
  {
    std::scoped_lock hold(lock_);
    const int8_t last_type = registry_.last_received_payload_type();
    // An ssrc_ of 0 can mean that nothing has come yet or that the sender uses 0. While no payload
    // type has been received either, a first packet with SSRC 0 therefore counts as a change.
    if (header.ssrc == ssrc_ && (last_type != -1 || ssrc_ != 0)) return;
    feedback_.ResetStatistics(ssrc_);
    // Timestamps and sequence numbers of the old stream say nothing about the new one.
    last_ = {};
    // A new payload type starts its decoder anyway; the same type needs it done here.
    if (ssrc_ != 0 && header.payload_type == last_type) {
      same_codec = registry_.PayloadTypeToPayload(header.payload_type);
      if (!same_codec) return;
    }
    ssrc_ = header.ssrc;
  }
  // The new SSRC is already stored and the lock released, so a callback that asks for SSRC() gets
  // the new value.
  feedback_.OnIncomingSSRCChanged(id_, header.ssrc);
  if (!same_codec) return;
  const auto audio = same_codec->audio ? same_codec->specifics.audio : PayloadUnion::Audio{.channels = 1};
  // A decoder that can't be created is only traced here; the packet goes on to the payload check.
  if (feedback_.OnInitializeDecoder(id_, static_cast<int8_t>(header.payload_type), same_codec->name.c_str(),
                                    header.payload_type_frequency, audio.channels, audio.rate) == -1) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "Failed to create decoder for payload type:%d",
               header.payload_type);
  }
}

bool RtpReceiverImpl::CheckPayloadChanged(const RTPHeader& header, uint8_t first_payload_byte,
                                          PayloadCheck& check) {
  std::unique_lock hold(lock_);
  const int8_t last_type = registry_.last_received_payload_type();
  auto type = static_cast<int8_t>(header.payload_type);
  // With 116 registered as RED, a packet of type 116 whose payload begins with 0x60 is handled as
  // type 96. The inner type is what gets compared and stored, so a stream that goes in and out of
  // RED keeps its payload type.
  if (type != last_type && registry_.IsRed(header)) {
    type = static_cast<int8_t>(first_payload_byte & kRtpPayloadTypeMask);
    check.is_red = true;
    // RED inside RED is refused.
    if (type == registry_.red_payload_type()) return false;
  }
  // The usual case: the stored specifics spare a lookup in the registry.
  if (type == last_type) {
    check.specifics = last_specifics_;
    return true;
  }
  const RTPReceiverStrategy::PayloadChange change = strategy_->CheckPayloadChanged(type);
  check.reset_statistics = change.reset_statistics;
  // The last type stays as it was, so the next packet is compared with the type before this one.
  if (change.discard) {
    check.is_red = false;
    return true;
  }
  const std::optional<Payload> payload = registry_.PayloadTypeToPayload(type);
  // An unknown type is refused before anything is stored, so it doesn't disturb the current one.
  if (!payload) return false;
  registry_.set_last_received_payload_type(type);
  check.specifics = last_specifics_ = payload->specifics;
  // Video that returns to its last media type keeps its decoder. Audio starts one at each change
  // of type.
  if (!payload->audio && registry_.ReportMediaPayloadType(type)) return true;
  check.reset_statistics = true;
  // The decoder callback runs without the lock; `payload` is a copy and stays valid.
  hold.unlock();
  return strategy_->InvokeOnInitializeDecoder(feedback_, id_, type, *payload) != -1;
}

void RtpReceiverImpl::CheckCSRC(const RTPHeader& header) {
  std::unique_lock hold(lock_);
  if (!strategy_->ShouldReportCsrcChanges(header.payload_type)) return;
  // Swapping the list and its count under the lock leaves the old ones in locals, so the
  // comparison and its callbacks need no lock.
  const auto old_csrcs = std::exchange(csrcs_, header.csrcs);
  const auto before = std::span(old_csrcs).first(std::exchange(csrc_count_, header.csrc_count));
  hold.unlock();

  const auto now = std::span(header.csrcs).first(header.csrc_count);
  // Going from {1, 2} to {2, 3} reports 3 as added, then 1 as removed.
  const bool any_added = ReportMissingFrom(before, now, true);
  const bool any_removed = ReportMissingFrom(now, before, false);
  // Catches a change of length that no single CSRC explains: {7} to {7, 7} is reported as CSRC 0
  // added, and the way back as CSRC 0 removed.
  if (!any_added && !any_removed && now.size() != before.size()) {
    feedback_.OnIncomingCSRCChanged(id_, 0, now.size() > before.size());
  }
}

bool RtpReceiverImpl::ReportMissingFrom(std::span<const uint32_t> others, std::span<const uint32_t> csrcs,
                                        bool added) {
  bool reported = false;
  for (const uint32_t csrc : csrcs) {
    if (csrc == 0 || std::ranges::count(others, csrc) > 0) continue;
    feedback_.OnIncomingCSRCChanged(id_, csrc, added);
    reported = true;
  }
  return reported;
}

// After sequence number 41 with timestamp 3000, number 42 with timestamp 6000 begins a frame.
// Number 43 would not, since the packet missing between them might have been the first.
bool RtpReceiverImpl::IsFirstPacketOfFrame(const RTPHeader& header) const {
  std::scoped_lock hold(lock_);
  return !has_received_ ||
         (header.sequence_number == last_.sequence_number + 1 && header.timestamp != last_.timestamp);
}

void RtpReceiverImpl::NoteAccepted(const RTPHeader& header, bool in_order, int64_t now_ms) {
  std::scoped_lock hold(lock_);
  // Set for late packets too, while the rest records only packets in order.
  has_received_ = true;
  if (!in_order) return;
  // Only a new timestamp sets the time: packets of one frame that come at 10 and 14 ms leave it at
  // 10. The sequence number this clears is filled in by the next line.
  if (header.timestamp != last_.timestamp) last_ = {.timestamp = header.timestamp, .frame_time_ms = now_ms};
  last_.sequence_number = header.sequence_number;
}

NACKMethod RtpReceiverImpl::NACK() const {
  std::scoped_lock hold(lock_);
  return nack_method_;
}

void RtpReceiverImpl::SetNACKStatus(NACKMethod method) {
  std::scoped_lock hold(lock_);
  nack_method_ = method;
}

uint32_t RtpReceiverImpl::Timestamp() const {
  std::scoped_lock hold(lock_);
  return last_.timestamp;
}

int64_t RtpReceiverImpl::LastReceivedTimeMs() const {
  std::scoped_lock hold(lock_);
  return last_.frame_time_ms;
}

uint32_t RtpReceiverImpl::SSRC() const {
  std::scoped_lock hold(lock_);
  return ssrc_;
}

std::vector<uint32_t> RtpReceiverImpl::CSRCs() const {
  std::scoped_lock hold(lock_);
  // Entries past the count are whatever the header held there, so they are left out.
  return {csrcs_.begin(), csrcs_.begin() + csrc_count_};
}

}  // namespace VoctaRTC
