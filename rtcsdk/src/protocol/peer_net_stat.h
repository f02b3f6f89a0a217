#pragma once

#include <cstdint>
#include <tuple>
#include <vector>

namespace vocta::rtc {

// How a stream of packets arrived, over a window of a second or more.
struct PeerNetStat {
  struct Window {
    uint32_t firstSeq = 0;
    uint16_t expected = 0;  // packets
    uint16_t durationMs = 0;
    uint64_t startMs = 0;  // receive time of the first packet

    static auto fields(auto& m) { return std::tie(m.firstSeq, m.expected, m.durationMs, m.startMs); }
  };

  Window window = {};
  uint16_t bitrateKbps = 0;  // with headers
  uint16_t baseDelay = 0;    // of the fastest packet, against the window's start
  // How much later than the fastest packet the others came: the last one, and percentiles.
  uint16_t jitter100 = 0;
  uint16_t jitter95 = 0;
  uint16_t jitter90 = 0;
  uint16_t jitter80 = 0;
  std::vector<uint16_t> list = {};  // reserved
  // These losses are in percent. The first two also count packets that came this much late.
  uint8_t lossOver400Ms = 0;
  uint8_t lossOver800Ms = 0;
  uint8_t loss = 0;
  uint16_t delay = 0;
  uint16_t packetRate = 0;  // per second

  static auto fields(auto& m) {
    return std::tie(m.window, m.bitrateKbps, m.baseDelay, m.jitter100, m.jitter95, m.jitter90, m.jitter80,
                    m.list, m.lossOver400Ms, m.lossOver800Ms, m.loss, m.delay, m.packetRate);
  }
};

}  // namespace vocta::rtc
