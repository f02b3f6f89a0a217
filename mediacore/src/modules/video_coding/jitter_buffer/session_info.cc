/*
 * Collects the packets of one frame, keeps them sorted by sequence number, and lays their bytes in
 * the same order in a buffer that the caller owns. A packet's place in the buffer is found by
 * adding up sizes, so the entries' sizes must always sum to the stored length. InsertPacket also
 * keeps the range from first to last packet, from which it tells whether the frame is complete or
 * worth decoding. MakeDecodable and BuildVP8FragmentationHeader then deal with gaps, the one by
 * cutting bytes out, the other by describing what is usable.
 */
#include "modules/video_coding/jitter_buffer/session_info.h"

#include <algorithm>
#include <cstring>

#include "system_wrappers/modular_order.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kMaxVp8Partitions = 9;

// A plain comparison would fail where sequence numbers wrap from 65535 to 0, hence IsNewer.
void KeepOlder(std::optional<uint16_t>& kept, uint16_t number) {
  if (!kept || IsNewer(*kept, number)) kept = number;
}

void KeepNewer(std::optional<uint16_t>& kept, uint16_t number) {
  if (!kept || IsNewer(number, *kept)) kept = number;
}

bool StartsNalu(VCMNaluCompleteness part) { return part == kNaluComplete || part == kNaluStart; }
bool EndsNalu(VCMNaluCompleteness part) { return part == kNaluComplete || part == kNaluEnd; }

}  // namespace

void VCMSessionInfo::Reset() {
  packets_.clear();
  facts_ = {};
}

int32_t VCMSessionInfo::InsertPacket(const VCMPacket& packet, uint8_t* buffer, const DecodePolicy& policy) {
  if (packet.frame_type == kFrameEmpty) {
    InformOfEmptyPacket(packet.sequence_number);
    return 0;
  }
  const std::optional<size_t> size = packet.UnpackedSize();
  if (!size || packets_.size() == kMaxPackets) return kBadSize;

  auto place = packets_.end();
  uint32_t later_bytes = 0;
  // Searches from the back, so a packet that arrives in order is placed at once. With 100, 200 and
  // 300 bytes stored for packets 10, 11 and 13, packet 12 finds 300 later bytes and goes to offset
  // 600 - 300 = 300.
  while (place != packets_.begin() && IsNewer(place[-1].sequence_number, packet.sequence_number)) {
    later_bytes += (--place)->size;
  }
  const bool known = place != packets_.begin() && place[-1].sequence_number == packet.sequence_number;
  // An entry without bytes, such as one that MakeDecodable emptied, may be filled by a packet that
  // comes again.
  if (known && place[-1].size > 0) return kDuplicate;

  // Refusals come before any change to the entries or the buffer, so a refused packet leaves the
  // session as it was.
  if (packet.IsPackedH264()) {
    WidenRange(packet);
  } else if (!FitIntoRange(packet)) {
    return kOutsideFrame;
  }

  // The old entry has size 0, so neither the length nor later_bytes needs correcting.
  if (known) place = packets_.erase(place - 1);
  packets_.insert(
      place, {.sequence_number = packet.sequence_number,
              .size = static_cast<uint32_t>(*size),
              .completeness = packet.completeness,
              .vp8 = packet.codec == kVideoCodecVP8 ? packet.video.codec_header.vp8 : RTPVideoHeaderVP8()});
  uint8_t* const destination = buffer + facts_.length - later_bytes;
  // The later bytes must move before the packet is written, or it would overwrite them. Source and
  // target may overlap.
  std::memmove(destination + *size, destination, later_bytes);
  packet.Unpack(destination);
  facts_.length += *size;

  facts_.complete = HasAllPackets();
  // Needs facts_.complete to be up to date. Once set, decodable stays set until Reset.
  facts_.decodable |= IsWorthDecoding(policy);
  return *size;
}

void VCMSessionInfo::InformOfEmptyPacket(uint16_t sequence_number) {
  KeepOlder(facts_.lowest_empty, sequence_number);
  KeepNewer(facts_.highest_empty, sequence_number);
}

// Several packets may count as first ones here, so the range grows both ways, and the frame type
// is that of the latest packet.
void VCMSessionInfo::WidenRange(const VCMPacket& packet) {
  facts_.frame_type = packet.frame_type;
  if (packet.is_first_packet) KeepOlder(facts_.first, packet.sequence_number);
  if (packet.marker_bit) KeepNewer(facts_.last, packet.sequence_number);
}

// The first packet and the marker fix the ends for good. The frame type comes from the first
// packet only; until then the frame counts as a delta frame.
bool VCMSessionInfo::FitIntoRange(const VCMPacket& packet) {
  if (facts_.first && IsNewer(*facts_.first, packet.sequence_number)) return false;
  if (facts_.last && IsNewer(packet.sequence_number, *facts_.last)) return false;
  if (packet.is_first_packet && !facts_.first) {
    facts_.frame_type = packet.frame_type;
    facts_.first = packet.sequence_number;
  }
  if (packet.marker_bit && !facts_.last) facts_.last = packet.sequence_number;
  return true;
}

bool VCMSessionInfo::HasAllPackets() const {
  if (!facts_.first || !facts_.last) return false;
  // Kept to 16 bits so that it survives the wrap: from 65534 to 1 the span is 3, and four packets
  // are needed. A packet before the first gets a huge distance and isn't counted. No number is
  // stored twice, so the right count means no gap.
  const uint16_t span = *facts_.last - *facts_.first;
  if (packets_.size() <= span) return false;
  const auto inside = [&](const StoredPacket& packet) {
    return static_cast<uint16_t>(packet.sequence_number - *facts_.first) <= span;
  };
  return std::ranges::count_if(packets_, inside) == span + 1;
}

// Where a retransmission takes long, a delta frame is decoded when nearly all of it is there, or so little
// that the decoder mostly repeats the previous picture.
bool VCMSessionInfo::IsWorthDecoding(const DecodePolicy& policy) const {
  if (policy.error_mode != kSelectiveErrors) return policy.error_mode == kWithErrors;
  if (facts_.complete || policy.rtt_ms < 100 || facts_.frame_type == kVideoFrameKey || !facts_.first) {
    return false;
  }
  // With an average of 10 packets, a frame passes with up to 2 or with at least 9.
  return packets_.size() <= 0.2f * policy.average_packets_per_frame ||
         packets_.size() > 0.8f * policy.average_packets_per_frame;
}

bool VCMSessionInfo::FollowsPredecessor(size_t index) const {
  return index > 0 &&
         packets_[index].sequence_number == static_cast<uint16_t>(packets_[index - 1].sequence_number + 1);
}

// Returns one past the last packet of the NAL unit that the packet at `index` is part of.
size_t VCMSessionInfo::EndOfNalu(size_t index) const {
  if (EndsNalu(packets_[index].completeness)) return index + 1;
  for (++index; index < packets_.size(); ++index) {
    const StoredPacket& packet = packets_[index];
    if (packet.completeness == kNaluEnd) return index + 1;
    // A start belongs to the next unit and stays out of the cut. A complete packet without bytes
    // doesn't stop the search.
    if (packet.completeness == kNaluStart || (packet.completeness == kNaluComplete && packet.size > 0)) break;
  }
  return index;
}

// Take a start of 100 bytes as packet 1, then packets 3 and 4 with 200 and 50 bytes that end the
// same unit, and a complete packet 5 of 80. Packets 3 and 4 are cut, the 80 bytes move from offset
// 350 to 100, the length becomes 180 and 250 is returned.
uint32_t VCMSessionInfo::MakeDecodable(uint8_t* buffer) {
  uint32_t kept = 0;
  uint32_t removed = 0;
  size_t end_of_cut = 0;
  for (size_t i = 0; i < packets_.size(); ++i) {
    StoredPacket& packet = packets_[i];
    if (i >= end_of_cut && !StartsNalu(packet.completeness) && !FollowsPredecessor(i))
      end_of_cut = EndOfNalu(i);
    if (i < end_of_cut) {
      removed += packet.size;
      // The entry stays, so its sequence number still counts as received.
      packet.size = 0;
    } else if (removed > 0) {
      std::memmove(buffer + kept, buffer + kept + removed, packet.size);
    }
    kept += packet.size;
  }
  facts_.length = kept;
  return removed;
}

uint32_t VCMSessionInfo::BuildVP8FragmentationHeader(RTPFragmentationHeader* fragmentation) const {
  auto& partitions = fragmentation->fragments;
  partitions.clear();
  int32_t open_partition = -1;
  uint32_t offset = 0;
  for (size_t i = 0; i < packets_.size(); offset += packets_[i++].size) {
    const int32_t id = packets_[i].vp8.partition_id;
    if (id == open_partition && id >= 0 && FollowsPredecessor(i)) {
      partitions[id].length += packets_[i].size;
    } else if (packets_[i].vp8.beginning_of_partition && id >= 0 && id < kMaxVp8Partitions) {
      fragmentation->VerifyAndAllocateFragmentationHeader(id + 1);
      partitions[id] = {.offset = offset, .length = packets_[i].size};
      open_partition = id;
    } else {
      // After a gap, the rest of a partition is left out until a packet begins one.
      open_partition = -1;
    }
  }

  uint32_t covered = 0;
  uint32_t previous_end = 0;
  for (RTPFragmentationHeader::Fragment& partition : partitions) {
    // A partition of which nothing is there gets an empty range where the previous one ends. If 0
    // covers 400 bytes and 1 is lost, 1 gets offset 400 and length 0.
    if (partition.length == 0) partition.offset = previous_end;
    previous_end = partition.offset + partition.length;
    covered += partition.length;
  }
  return covered;
}

uint16_t VCMSessionInfo::LowSequenceNumber() const {
  // Padding counts only when there are no other packets, whereas HighSequenceNumber takes the
  // newest of both kinds.
  return packets_.empty() ? facts_.lowest_empty.value_or(0) : packets_.front().sequence_number;
}

uint16_t VCMSessionInfo::HighSequenceNumber() const {
  std::optional<uint16_t> highest = facts_.highest_empty;
  if (!packets_.empty()) KeepNewer(highest, packets_.back().sequence_number);
  return highest.value_or(0);
}

}  // namespace VoctaRTC
