/*
 * Compares two packets field by field, to sort buffers.
 */
#include "modules/audio_coding/neteq/buffers/packet.h"

namespace VoctaRTC {

bool operator<(const Packet& a, const Packet& b) {
  if (a.timestamp != b.timestamp) return IsOlderTimestamp(a.timestamp, b.timestamp);
  if (a.sequence_number != b.sequence_number) {
    // 65535 comes before 0, as their 16-bit difference is 1.
    return static_cast<uint16_t>(b.sequence_number - a.sequence_number) < 0x7FFF;
  }
  if (a.sync || b.sync) return b.sync;
  return a.primary && !b.primary;
}

}  // namespace VoctaRTC
