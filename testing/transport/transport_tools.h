// What the tests, the fuzzers and the benchmark of the video transport share.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/rtp_rtcp/packet_fec/fec_encoder.h"
#include "modules/rtp_rtcp/rtp_rtcp_defines.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC::test {

using Bytes = std::vector<uint8_t>;
using Packets = std::vector<Bytes>;

// Blanks between the digits don't count.
Bytes FromHex(std::string_view text);
std::string Hex(std::span<const uint8_t> bytes);
inline std::string Hex(std::string_view text) { return Hex(FromHex(text)); }
inline Bytes Copy(std::span<const uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

// Byte i is i mod 251.
Bytes CountingFrame(size_t size);
Packets EvpPackets(std::span<const uint8_t> frame, const EvpFrame& identity, int level);
// The datagram of a network report, as a receiver sends it.
Bytes NetworkDatagram(const NetworkReport& report);

// A fuzzer's input is a list of steps: a byte whose meaning the fuzzer chooses, a length, and a packet.
struct Step {
  uint8_t control;
  Bytes packet;
};
Bytes JoinSteps(const std::vector<Step>& steps);
std::vector<Step> SplitSteps(std::span<const uint8_t> input);

// While it lives, the process's time moves only by Advance. As a Clock, its wall-clock time moves along.
class FakeClock final : public RealTimeClock {
 public:
  explicit FakeClock(int64_t start_ms = 100'000) : stopped_(start_ms) {}

  void Advance(int64_t ms) { TickTime::AdvanceFakeClock(ms); }

 private:
  TimeVal CurrentTimeVal() override {
    return {TickTime::Microseconds() / 1'000'000, TickTime::Microseconds() % 1'000'000};
  }

  ScopedFakeClock stopped_;
};

// While it lives, it is the back channel's sender.
class DatagramLog final : public IBcSender {
 public:
  DatagramLog() { BcManager::SetSender(this); }
  ~DatagramLog() override { BcManager::SetSender(nullptr); }

  // Returns the datagrams of that type so far, in hexadecimal.
  std::vector<std::string> Of(MessageTypes type);

 private:
  int Send(uint32_t uid, std::span<const uint8_t> datagram) override;

  std::mutex lock_;
  Packets datagrams_;
};

struct RecordingTransport : Transport {
  int32_t SendPacket(int32_t channel, std::span<const uint8_t> packet, const PacketPlace& place) override;
  int32_t SendRTCPPacket(int32_t channel, std::span<const uint8_t> packet) override;

  Packets packets;
  std::vector<PacketPlace> places;
  Packets datagrams;
};

struct RecordingReceiver : RtpData {
  int32_t OnReceivedPayloadData(std::span<const uint8_t> payload, const VrtcRTPHeader& header) override;
  bool OnRecoveredPacket(std::span<const uint8_t> packet) override;

  Packets payloads;
  std::vector<VrtcRTPHeader> headers;
  Packets recovered;
  bool accepts = true;
};

}  // namespace VoctaRTC::test
