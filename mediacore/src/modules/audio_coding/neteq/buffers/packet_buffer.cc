/*
 * Keeps waiting packets sorted by their playing order, which lets the front serve as the oldest
 * and the back as the newest. Insertion flushes when the buffer is full or, for lists, when the
 * codec changes. Packets are then taken from the front, or read in place through a separate
 * reading position. The queries on length and lead walk the list without changing it.
 */
#include "modules/audio_coding/neteq/buffers/packet_buffer.h"

#include <algorithm>
#include <utility>

#include "modules/audio_coding/neteq/buffers/decoder_database.h"

namespace VoctaRTC {

bool PacketBuffer::InsertPacket(Packet packet) {
  const bool full = packets_.size() >= max_number_of_packets_;
  // The flush comes before the insertion, so the new packet is kept.
  if (full) Flush();
  // Packets come mostly in order: search from the end.
  const auto before = std::find_if(packets_.rbegin(), packets_.rend(),
                                   [&](const Packet& stored) { return !(packet < stored); });
  // The base of the reverse iterator is the place right after the packet found, so equal packets
  // stay in order of arrival.
  packets_.insert(before.base(), std::move(packet));
  return full;
}

bool PacketBuffer::InsertPacketList(PacketList& packets, const DecoderDatabase& decoders,
                                    uint8_t* current_payload_type, uint8_t* current_cng_payload_type) {
  bool flushed = false;
  // Speech and comfort noise of one codec stand side by side; another type of either ends both.
  const auto follow_codec = [&](uint8_t payload_type, uint8_t* current, uint8_t* companion) {
    // The first type of a stream only gets noted. With speech 96 and noise 13 current, a packet of
    // type 97 flushes and clears the noise type, so the next 13 doesn't flush again.
    if (*current != DecoderDatabase::kNoPayloadType && *current != payload_type) {
      *companion = DecoderDatabase::kNoPayloadType;
      Flush();
      flushed = true;
    }
    *current = payload_type;
  };
  for (; !packets.empty(); packets.pop_front()) {
    const uint8_t type = packets.front().payload_type;
    if (decoders.IsComfortNoise(type)) {
      follow_codec(type, current_cng_payload_type, current_payload_type);
    } else if (!decoders.IsDtmf(type)) {
      // Telephone events leave both current types as they are.
      follow_codec(type, current_payload_type, current_cng_payload_type);
    }
    flushed |= InsertPacket(std::move(packets.front()));
  }
  return flushed;
}

std::optional<uint32_t> PacketBuffer::NextTimestamp() const {
  if (Empty()) return std::nullopt;
  return packets_.front().timestamp;
}

std::optional<PacketBuffer::TimestampRange> PacketBuffer::HighestTimestamp() const {
  if (Empty()) return std::nullopt;
  return TimestampRange{.highest = packets_.back().timestamp, .lowest = packets_.front().timestamp};
}

uint32_t PacketBuffer::Lead(uint32_t played, uint32_t max_gap) const {
  uint32_t lead = 0;
  for (const Packet& packet : packets_) {
    if (!IsOlderTimestamp(played, packet.timestamp)) continue;
    // Moves `played` on even if the gap doesn't count. From 1000, packets at 1160, 1320 and 9000
    // with a `max_gap` of 1000 give 160 + 160 = 320.
    const uint32_t step = packet.timestamp - std::exchange(played, packet.timestamp);
    if (step < max_gap) lead += step;
  }
  return lead;
}

std::optional<uint32_t> PacketBuffer::NextHigherTimestamp(uint32_t timestamp) const {
  const auto next = std::ranges::find_if(packets_, [=](const Packet& p) { return p.timestamp >= timestamp; });
  if (next == packets_.end()) return std::nullopt;
  return next->timestamp;
}

bool PacketBuffer::HoldsTimestamp(uint32_t timestamp) const {
  return std::ranges::find(packets_, timestamp, &Packet::timestamp) != packets_.end();
}

std::optional<Packet> PacketBuffer::GetNextPacket(int* discard_count) {
  if (discard_count != nullptr) *discard_count = 0;
  if (Empty()) return std::nullopt;
  Packet next = std::move(packets_.front());
  packets_.pop_front();
  // Sorting has put equal timestamps side by side with the preferred packet first, so the rest can
  // go.
  while (!Empty() && packets_.front().timestamp == next.timestamp) {
    packets_.pop_front();
    if (discard_count != nullptr) ++*discard_count;
  }
  return next;
}

const Packet* PacketBuffer::GetNextPacketWoDelete(uint32_t step) {
  const auto next = std::ranges::find_if(packets_, [this](const Packet& packet) {
    return !read_position_ || !IsOlderTimestamp(packet.timestamp, *read_position_);
  });
  if (next == packets_.end()) return nullptr;
  // May point past packets still to come: the next call then takes the first one that isn't older.
  read_position_ = next->timestamp + step;
  return &*next;
}

void PacketBuffer::DiscardNextPacket() {
  if (!Empty()) packets_.pop_front();
}

void PacketBuffer::DiscardOldPackets(uint32_t timestamp_limit) {
  while (!Empty() && IsOlderTimestamp(packets_.front().timestamp, timestamp_limit)) packets_.pop_front();
}

int PacketBuffer::NumSamplesInBuffer(DecoderDatabase& decoders, int last_decoded_length) const {
  int samples = 0;
  int duration = last_decoded_length;
  for (const Packet& packet : packets_) {
    AudioDecoder* decoder = packet.sync ? nullptr : decoders.GetDecoder(packet.payload_type);
    if (decoder != nullptr) {
      // A redundant copy adds nothing when its type has a decoder. Sync packets and types without
      // a decoder do count, with the last known length.
      if (!packet.primary) continue;
      const int told = decoder->PacketDuration(packet.payload);
      // A negative answer means the length is unknown, and the previous one stays in use.
      if (told >= 0) duration = told;
    }
    samples += duration;
  }
  return samples;
}

void PacketBuffer::IncrementWaitingTimes(int blocks) {
  for (Packet& packet : packets_) packet.waiting_time += blocks;
}

}  // namespace VoctaRTC
