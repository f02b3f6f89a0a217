#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "common/signal.h"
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

// The last two grades of one thing, of which the worse counts.
class GradeHistory {
 public:
  void add(uint32_t grade) { m_grades = {grade, m_grades[0]}; }
  uint32_t worst() const { return std::max(m_grades[0], m_grades[1]); }

 private:
  std::array<uint32_t, 2> m_grades{};
};

// Watches this side of a call: the way to the gateway and to our own public address, the processor, the audio
// devices, and how long packets and events wait inside the SDK. The call's statistics drive it.
class EndpointQualityMonitor : public SlotOwner {
 public:
  explicit EndpointQualityMonitor(CallContext& context);

  // `elapsedMs` is the time since the last call, and `timerJitterMs` how far that is from the time that it
  // should have been.
  void evaluate(uint32_t elapsedMs, uint32_t timerJitterMs);

  // The highest loads since the last summary, in 0.01 %.
  int32_t appCpu() const { return m_maxCpu.process; }
  int32_t totalCpu() const { return m_maxCpu.system; }
  void resetCpu() { m_maxCpu = {}; }

  // Both times are for 50 frames.
  void onVideoCoderTimes(uint32_t encoderMs, uint32_t decoderMs);

  PacketTimes audioSent;
  PacketTimes audioReceived;
  PacketTimes videoSent;
  PacketTimes videoReceived;
  bool isReceivedVideoEncodedByHardware = false;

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
  void measureCpu();
  void measureAudio(uint32_t elapsedMs);
  void grade(uint32_t queueWaitMs, uint32_t timerJitterMs);
  std::span<int32_t> reportCounters() const;
  void writeCounters();

  CallContext& m_context;
  IcmpPinger m_pinger;
  PingedHost m_gateway;
  PingedHost m_publicAddress;
  host::CpuMeter m_cpuMeter;
  host::CpuMeter::Load m_maxCpu;          // since the last summary
  host::CpuMeter::Load m_maxReportedCpu;  // since the last counter report
  int32_t m_lastCpu = 0;                  // of the whole system
  int32_t m_steadyCpu = 0;
  media::ChatEngineEventData m_lastEvents;
  uint32_t m_captureRate = 0;  // calls of the audio devices per second
  uint32_t m_playoutRate = 0;
  uint32_t m_recordCallbackRate = 0;  // calls of their hardware per second
  uint32_t m_playoutCallbackRate = 0;
  uint32_t m_encoderMs = 0;  // per 50 frames
  uint32_t m_decoderMs = 0;
  uint32_t m_videoEncoderMs = 0;
  uint32_t m_videoDecoderMs = 0;
  uint32_t m_longestCommandWaitMs = 0;
  uint32_t m_longestCallbackWaitMs = 0;
  GradeHistory m_recordingGrades;
  GradeHistory m_playoutGrades;
  GradeHistory m_throughputGrades;
  bool m_isFirstRun = true;
};

}  // namespace vocta::rtc
