#pragma once

#include <atomic>
#include <cstdint>

#include "common/clock.h"
#include "context/call_services.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {

// How the packets of one medium and direction fared. Written by the media threads, read and cleared by the
// engine's.
struct HookCounters {
  std::atomic<uint32_t> processed = 0;
  std::atomic<uint32_t> totalMs = 0;
  std::atomic<uint32_t> failed = 0;

  void count(bool ok, uint64_t sinceMs) {
    if (ok) {
      processed.fetch_add(1, std::memory_order_relaxed);
      const auto ms = static_cast<uint32_t>(steadyMs() - sinceMs);
      if (ms) totalMs.fetch_add(ms, std::memory_order_relaxed);
    } else {
      failed.fetch_add(1, std::memory_order_relaxed);
    }
  }
};

// Changes or drops each packet between the media engine and the network.
class PacketHook : public PacketProcessor {
 public:
  HookCounters outgoingAudio;
  HookCounters incomingAudio;
  HookCounters outgoingVideo;
  HookCounters incomingVideo;
};

// Packets made here have no sender yet.
inline bool isIncoming(const LinkPacket& packet) { return packet.uid != 0; }

}  // namespace vocta::rtc
