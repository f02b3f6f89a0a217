#pragma once

#include <cstdint>

namespace vocta::rtc {

// Sees each media packet between the media engine and the network, to encrypt it, for example. Called on the
// media engine's threads, many times a second: it has to be quick. Leaving waits for it: don't ask the engine
// for anything in here, and don't take a lock that the application holds while it leaves or releases the
// engine. Nothing is added here without a new interface version.
class IPacketObserver {
 public:
  struct Packet {
    const uint8_t* buffer;
    uint32_t size;  // bytes
  };

  virtual ~IPacketObserver() = default;

  // An operation may point `packet` to other bytes, which must stay until the next call of the same
  // operation. Returning false drops the packet.
  virtual bool onSendAudioPacket(Packet& packet) = 0;
  virtual bool onSendVideoPacket(Packet& packet) = 0;
  virtual bool onReceiveAudioPacket(Packet& packet) = 0;
  virtual bool onReceiveVideoPacket(Packet& packet) = 0;
};

}  // namespace vocta::rtc
