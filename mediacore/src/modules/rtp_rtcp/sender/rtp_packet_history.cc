/*
 * Keeps copies of sent RTP packets, oldest first, so that they can be found by sequence number and
 * sent again. Packets enter through PutRTPPacket, which drops the oldest ones at the limit, and
 * GetRTPPacket copies one out, subject to a minimum time since its last resend. One lock covers
 * the settings and the packets.
 */
#include "modules/rtp_rtcp/sender/rtp_packet_history.h"

#include <algorithm>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

void RTPPacketHistory::SetStorePacketsStatus(bool enable, uint16_t number_to_store) {
  std::scoped_lock hold(lock_);
  store_ = enable;
  number_to_store_ = number_to_store;
  // Switching off forgets the packets at once. A lower limit, by contrast, takes effect with the
  // next packet stored.
  if (!enable) packets_.clear();
}

bool RTPPacketHistory::StorePackets() const {
  std::scoped_lock hold(lock_);
  return store_;
}

int32_t RTPPacketHistory::PutRTPPacket(std::span<const uint8_t> packet, int64_t capture_time_ms,
                                       StorageType storage, const PacketPlace& place) {
  std::scoped_lock hold(lock_);
  // Not storing is a normal outcome and returns 0, unlike a bad length.
  if (storage == kDontStore || !store_) return 0;
  // The lower bound also ensures that the sequence number read below lies inside the packet.
  if (packet.size() < kRtpHeaderSize || packet.size() > kMaxRtpPacketSize) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "Failed to store RTP packet, length: %d",
               static_cast<int>(packet.size()));
    return -1;
  }
  // Makes room for the new packet. With five stored and the limit lowered to 2, four are dropped
  // and the new one makes two. A limit of 0 can't be met by dropping, so the loop also stops at an
  // empty list.
  if (packets_.size() >= number_to_store_) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "RTP history packet list size(%d) >= %d",
               static_cast<int>(packets_.size()), static_cast<int>(number_to_store_));
    while (!packets_.empty() && packets_.size() >= number_to_store_) packets_.pop_front();
  }
  packets_.push_back(
      {.sequence_number = RtpUtility::BufferToUWord16(&packet[RtpUtility::kSequenceNumberOffset]),
       .data = {packet.begin(), packet.end()},
       .stored = {.length = packet.size(),
                  .stored_time_ms = capture_time_ms > 0 ? capture_time_ms : clock_.TimeInMilliseconds(),
                  .storage = storage,
                  .place = {.frame_type = place.frame_type,
                            .frame_number = place.frame_number,
                            .stream_index = place.stream_index}}});
  return 0;
}

// Searches from the oldest packet on, so of two with the same number the older is found. The
// caller must hold `lock_` for as long as it uses the iterator.
std::deque<RTPPacketHistory::RtpHistoryPkg>::iterator RTPPacketHistory::Find(uint16_t sequence_number) {
  return std::ranges::find(packets_, sequence_number, &RtpHistoryPkg::sequence_number);
}

std::optional<RTPPacketHistory::Stored> RTPPacketHistory::GetRTPPacket(uint16_t sequence_number,
                                                                       uint32_t min_elapsed_ms,
                                                                       std::span<uint8_t> buffer) {
  std::scoped_lock hold(lock_);
  const auto packet = Find(sequence_number);
  if (packet == packets_.end()) return std::nullopt;
  if (buffer.size() < packet->data.size()) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "Input buffer too short for packet %u", sequence_number);
    return std::nullopt;
  }
  // The packet exists but was resent too recently. An empty Stored tells this apart from the
  // nullopt of a packet that isn't there. A minimum of 0 turns the check off.
  if (min_elapsed_ms != 0 && clock_.TimeInMilliseconds() - packet->resend_time_ms < min_elapsed_ms) {
    return Stored{};
  }
  std::ranges::copy(packet->data, buffer.begin());
  // Copied before the erase, which invalidates `packet`.
  const Stored stored = packet->stored;
  packets_.erase(packet);
  return stored;
}

bool RTPPacketHistory::HasRTPPacket(uint16_t sequence_number) {
  std::scoped_lock hold(lock_);
  return Find(sequence_number) != packets_.end();
}

int32_t RTPPacketHistory::ReplaceRTPHeader(std::span<const uint8_t> header, uint16_t sequence_number) {
  std::scoped_lock hold(lock_);
  if (!store_) return 0;
  if (header.size() > kMaxRtpPacketSize) {
    Trace::Add(kTraceError, kTraceRtpRtcp, -1, "Failed to replace RTP packet, length: %d",
               static_cast<int>(header.size()));
    return -1;
  }
  const auto packet = Find(sequence_number);
  // The header overwrites the first bytes in place and the rest stays, so it can't be longer than
  // the stored packet.
  if (packet == packets_.end() || packet->data.size() < header.size()) return -1;
  std::ranges::copy(header, packet->data.begin());
  return 0;
}

void RTPPacketHistory::UpdateResendTime(uint16_t sequence_number) {
  std::scoped_lock hold(lock_);
  // A missing packet is worth a warning only while storing is on; with it off, none are kept.
  if (const auto packet = Find(sequence_number); packet != packets_.end()) {
    packet->resend_time_ms = clock_.TimeInMilliseconds();
  } else if (store_) {
    Trace::Add(kTraceWarning, kTraceRtpRtcp, -1, "Failed to update resend time, seq num: %u.",
               sequence_number);
  }
}

}  // namespace VoctaRTC
