#include "call_engine/statistics/endpoint_quality_monitor.h"

#include <algorithm>
#include <utility>

#include "call_engine/statistics/vos_qos.h"
#include "common/log.h"
#include "common/queues/timed_queue.h"
#include "context/call_context.h"
#include "context/report_counters.h"
#include "network/network_info.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kPingIntervalMs = 2000;
constexpr int32_t kLostPingMs = 10000;

// Each report begins anew with these.
constexpr size_t kClearedSlots[] = {counter::kAppCpu,
                                    counter::kTotalCpu,
                                    counter::kLongestCommandWaitMs,
                                    counter::kLongestCallbackWaitMs,
                                    counter::kGatewayRttMs,
                                    counter::kPublicAddressRttMs,
                                    counter::kAudioEncoderMsPer50,
                                    counter::kAudioDecoderMsPer50,
                                    counter::kAudioMsPer50,
                                    counter::kVideoMsPer50,
                                    counter::kUnmeasured66,
                                    counter::kUnmeasured67};

// The highest value that still gets each grade. What is above them all is bad.
struct GradeLimits {
  uint32_t excellent;
  uint32_t good;
  uint32_t poor;
};
constexpr GradeLimits kQueueWaitMs{10, 20, 100};
constexpr GradeLimits kTimerJitterMs{20, 30, 100};
constexpr GradeLimits kMissedAudioCalls{2, 5, 10};  // in a second
constexpr GradeLimits kCpuLoad{5000, 7500, 9500};   // in 0.01 %

std::string withoutScope(const std::string& address) { return address.substr(0, address.find('%')); }

uint32_t gradeOf(uint32_t value, const GradeLimits& limits) {
  if (value <= limits.excellent) return kQualityExcellent;
  if (value <= limits.good) return kQualityGood;
  return value <= limits.poor ? kQualityPoor : kQualityBad;
}

// A device that is off doesn't call at all.
uint32_t gradeOfAudio(uint32_t callsPerSecond) {
  constexpr uint32_t kExpected = 50;
  if (!callsPerSecond) return kQualityUnknown;
  return gradeOf(kExpected - std::min(callsPerSecond, kExpected), kMissedAudioCalls);
}

void logGrades(const EndpointQuality& quality) {
  const auto name = [](uint32_t grade) { return getNetworkQualityName(static_cast<int>(grade)); };
  log(kLogDebug, "[ep] A/recoding %s A/playout %s S/CPU %s S/throughput %s", name(quality.recording),
      name(quality.playout), name(quality.cpu), name(quality.throughput));
}

}  // namespace

EndpointQualityMonitor::EndpointQualityMonitor(CallContext& context)
    : m_context(context),
      m_pinger(
          context.engineContext().networkEngine(),
          [this](const IcmpPinger::Target& target, IcmpPinger::Status status, int32_t value) {
            onPing(target, status == IcmpPinger::kLoss ? kLostPingMs : value);
          },
          kPingIntervalMs) {
  CallSignals& signals = context.signals();
  signals.vocsResult.connect(this, &EndpointQualityMonitor::onVocsResult);
  signals.networkChanged.connect(this, &EndpointQualityMonitor::onNetworkChanged);
  signals.countersReported.connect(this, &EndpointQualityMonitor::onCountersReported);
  if (MediaEngineControl* media = context.mediaEngine()) media->getEngineEvents(m_lastEvents);
  m_pinger.open();
  if (!isCellular(context.getNetworkType())) pingGateway();
  logGrades({});
}

// --- Round trips

void EndpointQualityMonitor::pingGateway() {
  const NetworkInfo& network = m_context.engineContext().networkMonitor().info();
  const std::string gateway = network.isIpv6Only() ? withoutScope(network.gatewayIpv6) : network.gatewayIpv4;
  if (gateway == m_gateway.address) return;
  m_gateway.address = gateway;
  if (isIpv4Text(gateway)) m_pinger.addTarget(gateway);
}

void EndpointQualityMonitor::onVocsResult(const VocsResult& result) {
  const std::string& address = result.wanAddress;
  const bool isAddress = isIpv4Text(address) || isIpv6Text(address);
  if (result.error || !isAddress || address == m_publicAddress.address) return;
  if (isCellular(m_context.getNetworkType())) return;
  m_publicAddress.address = address;
  m_pinger.addTarget(address);
}

void EndpointQualityMonitor::onNetworkChanged(bool, int, int) {
  m_pinger.clear();
  m_gateway.address.clear();
  m_publicAddress.address.clear();
  if (!isCellular(m_context.getNetworkType())) pingGateway();
}

void EndpointQualityMonitor::onPing(const IcmpPinger::Target& target, int32_t rttMs) {
  for (PingedHost* host : {&m_gateway, &m_publicAddress}) {
    if (target.address == host->address) host->worstRttMs = std::max(host->worstRttMs, rttMs);
  }
}

// --- Evaluation

void EndpointQualityMonitor::onCountersReported() {
  m_maxReportedCpu = {};
  m_gateway.worstRttMs = 0;
  m_publicAddress.worstRttMs = 0;
  m_longestCommandWaitMs = 0;
  m_longestCallbackWaitMs = 0;
  m_encoderMs = 0;
  m_decoderMs = 0;
  const std::span<int32_t> counters = reportCounters();
  for (const size_t slot : kClearedSlots) {
    if (slot < counters.size()) counters[slot] = 0;
  }
}

void EndpointQualityMonitor::evaluate(uint32_t elapsedMs, uint32_t timerJitterMs) {
  measureCpu();
  measureAudio(elapsedMs);
  log(kLogDebug, "[ep] sdk audio tx/rx time %d/%d video tx/rx time %d/%d ms/50 frames, total %d ms",
      audioSent.msPer50(), audioReceived.msPer50(), videoSent.msPer50(), videoReceived.msPer50(),
      audioSent.totalMs + audioReceived.totalMs + videoSent.totalMs + videoReceived.totalMs);

  QueueStats commands, callbacks;
  m_context.signals().collectCommandStats(commands);
  m_context.signals().collectCallbackStats(callbacks);
  m_longestCommandWaitMs = std::max(m_longestCommandWaitMs, commands.longestWaitMs);
  m_longestCallbackWaitMs = std::max(m_longestCallbackWaitMs, callbacks.longestWaitMs);
  writeCounters();
  audioSent = audioReceived = videoSent = videoReceived = {};
  if (std::exchange(m_isFirstRun, false)) return;
  log(kLogDebug, "[ep] pickup i/o %d/%d timer %d", commands.meanWaitMs, callbacks.meanWaitMs, timerJitterMs);
  grade(std::max(commands.meanWaitMs, callbacks.meanWaitMs), timerJitterMs);
}

void EndpointQualityMonitor::grade(uint32_t queueWaitMs, uint32_t timerJitterMs) {
  m_recordingGrades.add(gradeOfAudio(m_captureRate));
  m_playoutGrades.add(gradeOfAudio(m_playoutRate));
  m_throughputGrades.add(
      std::max(gradeOf(queueWaitMs, kQueueWaitMs), gradeOf(timerJitterMs, kTimerJitterMs)));
  const EndpointQuality quality{.recording = m_recordingGrades.worst(),
                                .playout = m_playoutGrades.worst(),
                                .throughput = m_throughputGrades.worst(),
                                .cpu = gradeOf(static_cast<uint32_t>(m_steadyCpu), kCpuLoad)};
  logGrades(quality);
  m_context.signals().endpointQuality(quality);
}

void EndpointQualityMonitor::measureCpu() {
  const host::CpuMeter::Load cpu = m_cpuMeter.read();
  for (host::CpuMeter::Load* highest : {&m_maxCpu, &m_maxReportedCpu}) {
    highest->process = std::max(highest->process, cpu.process);
    highest->system = std::max(highest->system, cpu.system);
  }
  // A short peak doesn't make a slow device.
  m_steadyCpu = std::min(cpu.system, std::exchange(m_lastCpu, cpu.system));
}

void EndpointQualityMonitor::measureAudio(uint32_t elapsedMs) {
  MediaEngineControl* media = m_context.mediaEngine();
  media::ChatEngineEventData events;
  if (!media || media->getEngineEvents(events)) {
    m_captureRate = m_playoutRate = 0;
    return;
  }
  const int frames = events.encodedFrames - m_lastEvents.encodedFrames;
  const int captured = events.captureCalls - m_lastEvents.captureCalls;
  const int played = events.playoutCalls - m_lastEvents.playoutCalls;
  const auto rate = [elapsedMs](int calls) { return static_cast<uint32_t>(calls) * 1000 / elapsedMs; };
  m_captureRate = rate(captured);
  m_playoutRate = rate(played);
  m_recordCallbackRate = rate(events.recordCallbacks - m_lastEvents.recordCallbacks);
  m_playoutCallbackRate = rate(events.playoutCallbacks - m_lastEvents.playoutCallbacks);
  m_encoderMs =
      frames > 0 ? static_cast<uint32_t>((events.captureMs - m_lastEvents.captureMs) * 50 / frames) : 0;
  m_decoderMs =
      played > 0 ? static_cast<uint32_t>((events.playoutMs - m_lastEvents.playoutMs) * 50 / played) : 0;
  m_lastEvents = events;
  log(kLogDebug, "[ep] audio encoder/decoder %d/%d ms/50 frames", m_encoderMs, m_decoderMs);
}

void EndpointQualityMonitor::onVideoCoderTimes(uint32_t encoderMs, uint32_t decoderMs) {
  m_videoEncoderMs = encoderMs;
  m_videoDecoderMs = decoderMs;
  log(kLogDebug, "[ep] video encoder/decoder %d/%d ms/10 frames", m_videoEncoderMs, m_videoDecoderMs);
}

std::span<int32_t> EndpointQualityMonitor::reportCounters() const {
  ICallManager* call = m_context.callManager();
  return call ? call->reportCounters() : std::span<int32_t>();
}

void EndpointQualityMonitor::writeCounters() {
  const std::span<int32_t> counters = reportCounters();
  if (counters.size() <= counter::kVideoMsPer50) return;
  counters[counter::kAppCpu] = m_maxReportedCpu.process / 100;
  counters[counter::kTotalCpu] = m_maxReportedCpu.system / 100;
  counters[counter::kLongestCommandWaitMs] = static_cast<int32_t>(m_longestCommandWaitMs);
  counters[counter::kLongestCallbackWaitMs] = static_cast<int32_t>(m_longestCallbackWaitMs);
  counters[counter::kGatewayRttMs] = m_gateway.worstRttMs;
  counters[counter::kPublicAddressRttMs] = m_publicAddress.worstRttMs;
  counters[counter::kAudioEncoderMsPer50] = static_cast<int32_t>(m_encoderMs);
  counters[counter::kAudioDecoderMsPer50] = static_cast<int32_t>(m_decoderMs);
  counters[counter::kAudioMsPer50] = static_cast<int32_t>(audioSent.msPer50() + audioReceived.msPer50());
  counters[counter::kVideoMsPer50] = static_cast<int32_t>(videoSent.msPer50() + videoReceived.msPer50());
}

}  // namespace vocta::rtc
