#pragma once

#include "call_engine/encryption/packet_hook.h"

namespace vocta::rtc {

class IPacketObserver;

// Shows every packet to the application, which may change or drop it: so it can encrypt in its own way.
class PacketObserverAdapter : public PacketHook {
 public:
  explicit PacketObserverAdapter(IPacketObserver& observer) : m_observer(observer) {}

  int onAudioPacket(AudioLinkPacket& packet) override;
  int onVideoPacket(VideoLinkPacket& packet) override;

 private:
  template <class Operation>
  int process(LinkPacket& packet, Operation operation, HookCounters& counters);

  IPacketObserver& m_observer;
};

}  // namespace vocta::rtc
