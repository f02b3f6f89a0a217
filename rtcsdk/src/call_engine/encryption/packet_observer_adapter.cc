/*
 * Picks the observer's method and the counters by medium and direction, lets the application see
 * the payload, and takes over what it hands back. Audio of kind 0 bypasses the observer and the
 * counters.
 */
#include "call_engine/encryption/packet_observer_adapter.h"

#include "common/clock.h"
#include "rtc/packet_observer.h"

namespace vocta::rtc {

int PacketObserverAdapter::onAudioPacket(AudioLinkPacket& packet) {
  if (!packet.kind) return 0;
  return isIncoming(packet) ? process(packet, &IPacketObserver::onReceiveAudioPacket, incomingAudio)
                            : process(packet, &IPacketObserver::onSendAudioPacket, outgoingAudio);
}

int PacketObserverAdapter::onVideoPacket(VideoLinkPacket& packet) {
  return isIncoming(packet) ? process(packet, &IPacketObserver::onReceiveVideoPacket, incomingVideo)
                            : process(packet, &IPacketObserver::onSendVideoPacket, outgoingVideo);
}

template <class Operation>
int PacketObserverAdapter::process(LinkPacket& packet, Operation operation, HookCounters& counters) {
  const auto* payload = reinterpret_cast<const uint8_t*>(packet.payload.data());
  const auto size = static_cast<uint32_t>(packet.payload.size());
  IPacketObserver::Packet seen = {payload, size};
  const bool accepted = (m_observer.*operation)(seen);
  // A new address or a new size means a change; a refused packet keeps its payload.
  if (accepted && (seen.buffer != payload || seen.size != size)) {
    // The bytes are copied out first, as the answer may be a part of this same payload.
    packet.payload.assign(std::string(reinterpret_cast<const char*>(seen.buffer), seen.size));
    if (!isIncoming(packet)) packet.length = seen.size;
  }
  // An incoming packet is timed from now, so it adds next to nothing to totalMs.
  counters.count(accepted, isIncoming(packet) ? steadyMs() : packet.createTimeMs);
  return accepted ? 0 : 1;
}

}  // namespace vocta::rtc
