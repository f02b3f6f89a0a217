#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "modules/audio_coding/neteq/buffers/packet.h"

namespace VoctaRTC {

class DecoderDatabase;

// The packets of one stream that wait to be played, in playing order.
class PacketBuffer {
 public:
  struct TimestampRange {
    uint32_t highest;
    uint32_t lowest;
  };

  explicit PacketBuffer(size_t max_number_of_packets) : max_number_of_packets_(max_number_of_packets) {}

  void Flush() { packets_.clear(); }
  bool Empty() const { return packets_.empty(); }
  size_t NumPacketsInBuffer() const { return packets_.size(); }
  size_t MaxNumPackets() const { return max_number_of_packets_; }

  // Inserting into a full buffer flushes it first. Returns true if it did.
  bool InsertPacket(Packet packet);
  // Moves every packet of the list into the buffer. A change of codec flushes what the old one left, too. The
  // two payload types are the stream's current ones for speech and comfort noise, and are brought up to date.
  bool InsertPacketList(PacketList& packets, const DecoderDatabase& decoders, uint8_t* current_payload_type,
                        uint8_t* current_cng_payload_type);

  // These return the oldest and the newest packet, or null when there is none. It is valid until the buffer
  // changes.
  const Packet* NextPacket() const { return Empty() ? nullptr : &packets_.front(); }
  const Packet* LastPacket() const { return Empty() ? nullptr : &packets_.back(); }
  std::optional<uint32_t> NextTimestamp() const;
  // Returns the highest timestamp together with the lowest.
  std::optional<TimestampRange> HighestTimestamp() const;
  // How far the newest packet is ahead of `played`. Gaps from `max_gap` on don't count.
  uint32_t Lead(uint32_t played, uint32_t max_gap) const;
  // Returns the oldest timestamp that isn't below the given one, compared as plain numbers.
  std::optional<uint32_t> NextHigherTimestamp(uint32_t timestamp) const;

  bool HoldsTimestamp(uint32_t timestamp) const;

  // Takes out the oldest packet. Others with its timestamp are dropped and counted.
  std::optional<Packet> GetNextPacket(int* discard_count = nullptr);

  // Reads through the buffer without taking packets out: the first packet at or after the reading position,
  // which then moves to `step` after it. Returns null at the end. The packet is valid until the buffer
  // changes.
  const Packet* GetNextPacketWoDelete(uint32_t step);
  // Moves the reading position back to the oldest packet.
  void ResetStartTimestamp() { read_position_.reset(); }

  void DiscardNextPacket();
  // Drops what is older than the limit.
  void DiscardOldPackets(uint32_t timestamp_limit);

  // The length of what waits, in samples of each channel. A packet that doesn't tell its length is as long as
  // the one before it, the first as long as the last decoded one.
  int NumSamplesInBuffer(DecoderDatabase& decoders, int last_decoded_length) const;
  // To be called every 10 ms.
  void IncrementWaitingTimes(int blocks = 1);

 private:
  const size_t max_number_of_packets_;
  PacketList packets_;
  std::optional<uint32_t> read_position_;
};

}  // namespace VoctaRTC
