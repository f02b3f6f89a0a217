/*
 * Builds ULPFEC packets from a group of media packets and rebuilds lost media from them, both by
 * XOR. GenerateFEC takes a mask for each FEC packet from a table, and BuildFecPacket combines the
 * media that the mask selects. DecodeFEC sorts arrivals into two windows, the caller's for media
 * and its own for FEC, and AttemptRecover then solves the FEC packets that miss exactly one
 * packet. Both directions share the layout constants, so changing one changes the wire format.
 */
#include "modules/rtp_rtcp/ulpfec/forward_error_correction.h"

#include <algorithm>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using namespace RtpUtility;
using Packet = ForwardErrorCorrection::Packet;
using SortablePacket = ForwardErrorCorrection::SortablePacket;

// The FEC header begins like an RTP header: its bytes 0, 1 and 4 to 7 are the XOR of the same bytes of the
// protected packets, and the lowest sequence number stands where an RTP packet has its own.
constexpr size_t kRecoveredHeaderBytes[] = {0, 1, 4, 5, 6, 7};
constexpr size_t kLengthRecoveryOffset = 8;
constexpr size_t kProtectionLengthOffset = 10;
constexpr size_t kMaskOffset = 12;
constexpr uint8_t kLongMaskBit = 0x40;
constexpr int kShortMaskBits = 16;
constexpr int kLongMaskBits = 48;

int MaskBits(const Packet& fec) { return fec.data[0] & kLongMaskBit ? kLongMaskBits : kShortMaskBits; }
// The payload starts at 12 + 16 / 8 = 14 with a short mask and at 12 + 48 / 8 = 18 with a long
// one.
size_t PayloadOffset(int mask_bits) { return kMaskOffset + mask_bits / 8; }
uint16_t SequenceNumber(const Packet& packet) { return BufferToUWord16(&packet.data[kSequenceNumberOffset]); }

std::span<const uint8_t> ProtectedPayload(const Packet& fec) {
  // InsertFecPacket has to check the length first, or this could reach past the packet's end.
  return fec.bytes().subspan(PayloadOffset(MaskBits(fec)),
                             BufferToUWord16(&fec.data[kProtectionLengthOffset]));
}

// Returns the length of the media packet's payload.
uint16_t XorInto(Packet& sum, size_t payload_offset, const Packet& media) {
  for (const size_t i : kRecoveredHeaderBytes) sum.data[i] ^= media.data[i];
  // The packet must have at least kRtpHeaderSize bytes, or the unsigned length wraps around.
  const size_t length = media.length - kRtpHeaderSize;
  for (size_t i = 0; i < length; ++i) sum.data[payload_offset + i] ^= media.data[kRtpHeaderSize + i];
  return static_cast<uint16_t>(length);
}

// On the wire a mask's bits are sequence numbers, counted from the group's first.
uint16_t MaskBitOf(const Packet& packet, std::span<const Packet> group) {
  // The cast keeps the count right when numbers wrap: from 65535 to 1 is 2. A packet older than
  // the first gives a large value, which the callers' limits sort out.
  return SequenceNumber(packet) - SequenceNumber(group.front());
}

// Turns a bit for each packet into a bit for each sequence number: zeros for gaps, and nothing after 48.
uint64_t InsertZerosInBitMasks(std::span<const Packet> media, uint64_t mask) {
  uint64_t widened = 0;
  for (size_t i = 0; i < media.size(); ++i) {
    const uint16_t bit = MaskBitOf(media[i], media);
    // For packets 10, 11 and 13, a mask with bits 1 and 2 set becomes one with bits 1 and 3 set.
    if (bit < kLongMaskBits) widened |= (mask >> i & 1) << bit;
  }
  return widened;
}

// The mask has a bit for each sequence number. Of packets with the same number, the first counts.
void BuildFecPacket(std::span<const Packet> media, uint64_t mask, Packet& fec) {
  // The whole group decides, so one packet 16 or more numbers after the first makes the mask long
  // even if this mask doesn't select it.
  const bool is_long =
      std::ranges::any_of(media, [&](auto& packet) { return MaskBitOf(packet, media) >= kShortMaskBits; });
  const size_t payload_offset = PayloadOffset(is_long ? kLongMaskBits : kShortMaskBits);

  // The target comes from a pool and may still hold an earlier packet, which would spoil the XOR.
  fec = {};
  uint16_t length_recovery = 0;
  uint16_t protection_length = 0;
  for (const Packet& packet : media) {
    const uint16_t bit = MaskBitOf(packet, media);
    if (bit >= kLongMaskBits || !(mask >> bit & 1) || BufferBit(&fec.data[kMaskOffset], bit)) continue;
    SetBufferBit(&fec.data[kMaskOffset], bit);
    const uint16_t length = XorInto(fec, payload_offset, packet);
    // Lengths of 100 and 60 give 100 ^ 60 = 88, and a receiver that has the second packet gets 88
    // ^ 60 = 100 back. The protection length is the larger one, 100.
    length_recovery ^= length;
    protection_length = std::max(protection_length, length);
  }
  // The XOR of the version bits is dropped to make place for the mask flag; RecoverPacket puts the
  // version back.
  fec.data[0] = (fec.data[0] & ~kRtpVersionMask) | (is_long ? kLongMaskBit : 0);
  AssignUWord16ToBuffer(&fec.data[kSequenceNumberOffset], SequenceNumber(media.front()));
  AssignUWord16ToBuffer(&fec.data[kLengthRecoveryOffset], length_recovery);
  AssignUWord16ToBuffer(&fec.data[kProtectionLengthOffset], protection_length);
  fec.length = payload_offset + protection_length;
}

bool Holds(const auto& packets, uint16_t seq_num) {
  return std::ranges::count(packets, seq_num, &SortablePacket::seq_num) > 0;
}

// Goes in before the first later packet, which keeps the oldest in front, where CutWindow removes
// them.
template <class T>
void InsertIntoWindow(std::list<T>& window, T packet) {
  const auto later = std::ranges::find_if(window, [&](auto& other) { return T::LessThan(packet, other); });
  window.insert(later, std::move(packet));
}

void CutWindow(auto& window) {
  while (std::ssize(window) > ForwardErrorCorrection::kMaxMediaPackets) window.pop_front();
}

// Does nothing when the FEC packet doesn't cover this sequence number.
void Attach(const SortablePacket& media, std::vector<SortablePacket>& covered) {
  const auto entry = std::ranges::find(covered, media.seq_num, &SortablePacket::seq_num);
  if (entry != covered.end()) entry->packet = media.packet;
}

}  // namespace

int32_t Packet::Release() const {
  const int32_t left = --references_;
  // The object is gone after this, so the count to return was copied first.
  if (left == 0) delete this;
  return left;
}

bool Packet::Append(std::span<const uint8_t> more) {
  // All or nothing: a block that doesn't fit leaves the packet unchanged.
  if (more.size() > data.size() - length) return false;
  std::ranges::copy(more, data.begin() + length);
  length += more.size();
  return true;
}

int ForwardErrorCorrection::GetNumberOfFecPackets(int media_packets, int protection_factor) {
  // The factor is in 256ths, rounded to the nearest. 10 packets at 64 give (640 + 128) >> 8 = 3; 5
  // at 10 give 0, which is raised to 1 because the factor isn't 0.
  return std::max((media_packets * protection_factor + 128) >> 8, protection_factor > 0 ? 1 : 0);
}

int32_t ForwardErrorCorrection::GenerateFEC(std::span<const Packet> media, uint8_t protection_factor,
                                            int important_packets, bool unequal_protection,
                                            FecMaskType mask_type, std::deque<const Packet*>* fec_packets) {
  // Packets left in the list would point into the pool that is about to be overwritten.
  if (media.empty() || !fec_packets->empty()) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_,
               media.empty() ? "%s media packet list is empty" : "%s FEC packet list is not empty", __func__);
    return -1;
  }
  if (!CanProtect(media, important_packets)) return -1;
  const auto k = static_cast<int>(media.size());
  const int m = GetNumberOfFecPackets(k, protection_factor);
  if (m == 0) return 0;
  const internal::PacketMasks masks =
      internal::PacketMaskTable(mask_type, k).UnequalMasks(k, m, unequal_protection ? important_packets : 0);
  for (int row = 0; row < m; ++row) {
    BuildFecPacket(media, InsertZerosInBitMasks(media, masks[row]), fec_packet_pool_[row]);
    // The list gets pointers into the pool, valid until the next call builds new packets there.
    fec_packets->push_back(&fec_packet_pool_[row]);
  }
  return 0;
}

bool ForwardErrorCorrection::CanProtect(std::span<const Packet> media, int important_packets) const {
  const auto refuse = [&](const char* format, auto... values) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, format, values...);
    return false;
  };
  const auto k = static_cast<int>(media.size());
  if (k > kMaxMediaPackets) {
    return refuse("%s can only protect %d media packets per frame; %d requested", "GenerateFEC",
                  kMaxMediaPackets, k);
  }
  if (important_packets > k) {
    return refuse("Number of important packets (%d) greater than number of media packets (%d)",
                  important_packets, k);
  }
  if (important_packets < 0) {
    return refuse("Number of important packets (%d) less than zero", important_packets);
  }
  for (const Packet& packet : media) {
    const auto length = static_cast<int>(packet.length);
    if (packet.length < kRtpHeaderSize) {
      return refuse("%s media packet (%d bytes) is smaller than RTP header", "GenerateFEC", length);
    }
    // A FEC packet is as long as its longest media packet plus overhead, and that has to fit as
    // well.
    if (length + PacketOverhead() > kMaxRtpPacketSize) {
      return refuse("%s media packet (%d bytes) with overhead is larger than MTU(%d)", "GenerateFEC", length,
                    kIpPacketSize);
    }
  }
  return true;
}

// Both windows go together, since waiting FEC packets refer to the same old sequence numbers.
void ForwardErrorCorrection::ResetState(RecoveredPacketList* recovered) {
  recovered->clear();
  received_fec_packets_.clear();
}

int32_t ForwardErrorCorrection::DecodeFEC(ReceivedPacketList* received, RecoveredPacketList* recovered) {
  // After a long gap, nothing in a full window belongs to what comes now.
  if (!received->empty() && recovered->size() == kMaxMediaPackets &&
      std::abs(static_cast<int16_t>(received->front().seq_num - recovered->back().seq_num)) >
          kMaxMediaPackets) {
    // The signed 16-bit difference holds across the wrap: from 65530 to 100 is 106. A jump
    // backwards counts too.
    ResetState(recovered);
  }
  for (const ReceivedPacket& packet : *received) {
    if (packet.is_fec_packet) {
      InsertFecPacket(packet, *recovered);
    } else {
      // FecReceiver has already handed these to its callback, so they must not be offered again as
      // rebuilt.
      InsertMediaPacket({packet, /*rebuilt=*/false, /*delivered=*/true}, *recovered);
    }
  }
  received->clear();
  // Packets cut from the window stay usable for recovery, because FEC packets hold their own
  // references to them.
  CutWindow(*recovered);
  AttemptRecover(*recovered);
  return 0;
}

void ForwardErrorCorrection::InsertMediaPacket(const RecoveredPacket& media, RecoveredPacketList& recovered) {
  // The first packet with a number stays, even if it was rebuilt and the original arrives later.
  if (Holds(recovered, media.seq_num)) return;
  InsertIntoWindow(recovered, media);
  for (FecPacket& fec : received_fec_packets_) Attach(media, fec.covered_packets);
}

void ForwardErrorCorrection::InsertFecPacket(const ReceivedPacket& received,
                                             const RecoveredPacketList& recovered) {
  const Packet& bytes = *received.packet;
  // A short mask and a protection length of 100 need 14 + 100 = 114 bytes; a shorter packet is
  // dropped.
  const size_t needed =
      PayloadOffset(MaskBits(bytes)) + BufferToUWord16(&bytes.data[kProtectionLengthOffset]);
  if (bytes.length < needed || Holds(received_fec_packets_, received.seq_num)) return;

  FecPacket fec{received};
  for (int bit = 0; bit < MaskBits(bytes); ++bit) {
    if (!BufferBit(&bytes.data[kMaskOffset], bit)) continue;
    // The cast lets the numbers wrap: bit 2 after 65535 is packet 1.
    fec.covered_packets.push_back({.seq_num = static_cast<uint16_t>(SequenceNumber(bytes) + bit)});
  }
  if (fec.covered_packets.empty()) {
    return Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "FEC packet %u has an all-zero packet mask.",
                      fec.seq_num);
  }
  // Media that is already here is attached now and later media by InsertMediaPacket, so the order
  // of arrival doesn't matter.
  for (const RecoveredPacket& media : recovered) Attach(media, fec.covered_packets);
  InsertIntoWindow(received_fec_packets_, std::move(fec));
  CutWindow(received_fec_packets_);
}

void ForwardErrorCorrection::AttemptRecover(RecoveredPacketList& recovered) {
  const auto is_missing = [](const ProtectedPacket& covered) { return !covered.packet; };
  for (auto fec = received_fec_packets_.begin(); fec != received_fec_packets_.end();) {
    const auto missing = std::ranges::count_if(fec->covered_packets, is_missing);
    // With nothing missing the FEC packet has no more use. With two or more missing it waits for
    // further packets.
    if (missing != 1) {
      fec = missing == 0 ? received_fec_packets_.erase(fec) : std::next(fec);
      continue;
    }
    const uint16_t seq_num = std::ranges::find_if(fec->covered_packets, is_missing)->seq_num;
    // One recovery can lead to another: if one FEC packet lacks 1 and 2 and the next lacks just 2,
    // rebuilding 2 makes 1 solvable. The FEC packet is erased even when rebuilding fails, so the
    // restarts come to an end.
    if (PacketRef packet = RecoverPacket(*fec, seq_num)) {
      InsertMediaPacket({{seq_num, std::move(packet)}, /*rebuilt=*/true, /*delivered=*/false}, recovered);
      CutWindow(recovered);
    }
    // The new packet may leave an earlier FEC packet with only one missing.
    received_fec_packets_.erase(fec);
    fec = received_fec_packets_.begin();
  }
}

// Returns null when the length that comes out is more than was protected.
ForwardErrorCorrection::PacketRef ForwardErrorCorrection::RecoverPacket(const FecPacket& fec,
                                                                        uint16_t seq_num) {
  const auto packet = Packet::Create();
  const std::span<const uint8_t> payload = ProtectedPayload(*fec.packet);
  // Starts from the XOR of all covered packets; taking out those at hand leaves the missing one.
  std::copy_n(fec.packet->data.begin(), kSsrcOffset, packet->data.begin());
  std::ranges::copy(payload, &packet->data[kRtpHeaderSize]);
  uint16_t length = BufferToUWord16(&fec.packet->data[kLengthRecoveryOffset]);
  for (const ProtectedPacket& covered : fec.covered_packets) {
    if (covered.packet) length ^= XorInto(*packet, kRtpHeaderSize, *covered.packet);
  }
  if (length > payload.size()) return nullptr;
  packet->data[0] = (packet->data[0] & ~kRtpVersionMask) | kRtpVersion2;
  // The FEC packet's XOR covers neither the sequence number nor the SSRC. The bytes copied here
  // hold the group's first number, so both are set from what is known.
  AssignUWord16ToBuffer(&packet->data[kSequenceNumberOffset], seq_num);
  AssignUWord32ToBuffer(&packet->data[kSsrcOffset], fec.ssrc);
  packet->length = kRtpHeaderSize + length;
  return packet;
}

}  // namespace VoctaRTC
