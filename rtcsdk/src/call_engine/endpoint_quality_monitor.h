#pragma once

#include <cstdint>
#include <deque>
#include <string>

#include "common/signal.h"
#include "common/timed_queue.h"
#include "mediacore/engine_events.h"
#include "network/icmp_pinger.h"
#include "platform/host.h"
#include "protocol/call_events.h"

namespace vocta::rtc {

class CallContext;

// Packets of one medium and direction, and the time that the SDK held them.
struct PacketTimes {
  uint32_t packets = 0;
  uint32_t totalMs = 0;

  void add(uint32_t count, uint64_t ms) {
    packets += count;
    totalMs += static_cast<uint32_t>(ms);
  }
  uint32_t msPer50() const { return packets ? totalMs * 50 / packets : 0; }
};

// Watches this side of a call: the way to the gateway and to our own public address, the processor, and how
// long packets and events wait inside the SDK. The call's statistics drive it.
class EndpointQualityMonitor : public SlotOwner {
 public:
  explicit EndpointQualityMonitor(CallContext& context);

  void evaluate(uint32_t timerJitterMs);

  // In 0.01 %: the highest since the last summary.
  int32_t appCpu() const { return m_maxCpu.process; }
  int32_t totalCpu() const { return m_maxCpu.system; }
  void resetCpu() { m_maxCpu = {}; }

  PacketTimes audioSent;
  PacketTimes audioReceived;
  PacketTimes videoSent;
  PacketTimes videoReceived;

 private:
  struct PingedHost {
    std::string address;
    int32_t worstRttMs = 0;
  };

  void onVocsResult(const VocsResult& result);
  void onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType);
  void onCountersReported();
  void pingGateway();
  void onPing(const IcmpPinger::Target& target, int32_t rttMs);
  bool isCellular() const;
  void measureCodecs();
  void writeCounters();
  void gradeThroughput(const QueueStats& commands, const QueueStats& callbacks, uint32_t timerJitterMs);

  CallContext& m_context;
  IcmpPinger m_pinger;
  PingedHost m_gateway;
  PingedHost m_publicAddress;
  host::CpuMeter m_cpuMeter;
  host::CpuMeter::Load m_maxCpu;          // since the last summary
  host::CpuMeter::Load m_maxReportedCpu;  // since the last counter report
  media::ChatEngineEventData m_lastEvents;
  uint32_t m_encoderMs = 0;  // per 50 frames
  uint32_t m_decoderMs = 0;
  uint32_t m_longestCommandWaitMs = 0;
  uint32_t m_longestCallbackWaitMs = 0;
  std::deque<uint32_t> m_throughputGrades;  // the newest first
  bool m_isFirstRun = true;
};

}  // namespace vocta::rtc
