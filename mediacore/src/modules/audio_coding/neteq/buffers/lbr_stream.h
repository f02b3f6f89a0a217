#pragma once

#include "modules/audio_coding/neteq/buffers/packet_buffer.h"

namespace VoctaRTC {

// The copies at a low bit rate that a sender may add to its stream. They wait here, one for each timestamp,
// to stand in for packets that are missing.
class LbrStream : private PacketBuffer {
 public:
  using PacketBuffer::PacketBuffer;

  using PacketBuffer::DiscardNextPacket;
  using PacketBuffer::DiscardOldPackets;
  using PacketBuffer::Empty;
  using PacketBuffer::Flush;
  using PacketBuffer::GetNextPacket;
  using PacketBuffer::IncrementWaitingTimes;
  using PacketBuffer::NextPacket;
  using PacketBuffer::NumPacketsInBuffer;

  // These work as PacketBuffer's, but drop a second packet with the same timestamp.
  bool InsertPacket(Packet packet);
  bool InsertPacketList(PacketList& packets);
};

}  // namespace VoctaRTC
