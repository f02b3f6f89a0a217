/*
 * Filters out duplicate timestamps, then leaves storing and sorting to the packet buffer.
 */
#include "modules/audio_coding/neteq/buffers/lbr_stream.h"

#include <utility>

namespace VoctaRTC {

bool LbrStream::InsertPacket(Packet packet) {
  // Inserting into a full buffer flushes it, so a duplicate isn't refused then.
  if (NumPacketsInBuffer() < MaxNumPackets() && HoldsTimestamp(packet.timestamp)) return false;
  return PacketBuffer::InsertPacket(std::move(packet));
}

bool LbrStream::InsertPacketList(PacketList& packets) {
  bool flushed = false;
  for (; !packets.empty(); packets.pop_front()) flushed |= InsertPacket(std::move(packets.front()));
  return flushed;
}

}  // namespace VoctaRTC
