/*
 * Collects peaks of processor load, ping times and queue waits, and writes them into the slots of
 * the call's quality report. Signals from the call start and restart the pings, while evaluate()
 * is called from outside with the timer's jitter, takes the other measurements and sends out a
 * throughput grade. The peaks grow until the counters have been reported and then begin again at
 * zero. The public packet times are filled by others and cover the time between two evaluations.
 */
#include "call_engine/endpoint_quality_monitor.h"

#include <algorithm>

#include "call_engine/vos_qos.h"
#include "common/log.h"
#include "context/call_context.h"
#include "network/network_info.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kPingIntervalMs = 2000;
// A lost ping counts as a round trip of ten seconds, so that it shows in the worst value.
constexpr int32_t kLostPingMs = 10000;

// Places in the call's quality report.
enum CounterSlot : size_t {
  // Fixed positions that the reader of the report has to share. writeCounters() checks the size
  // against kVideoTimeSlot, so that must remain the highest.
  kAppCpuSlot = 40,
  kTotalCpuSlot = 41,
  kGatewayRttSlot = 44,
  kPublicAddressRttSlot = 45,
  kCommandWaitSlot = 46,
  kCallbackWaitSlot = 47,
  kEncoderSlot = 48,
  kDecoderSlot = 49,
  kAudioTimeSlot = 50,
  kVideoTimeSlot = 51,
};

// Turns "fe80::1%wlan0" into "fe80::1". Without a percent sign find() gives npos, and the whole
// address is kept.
std::string withoutScope(const std::string& address) { return address.substr(0, address.find('%')); }

// The bounds belong to the better grade: with 10, 20 and 100, a value of 10 is excellent, 11 is
// good, 100 is poor and 101 is bad.
uint32_t gradeOf(uint32_t value, uint32_t excellent, uint32_t good, uint32_t poor) {
  if (value <= excellent) return kQualityExcellent;
  if (value <= good) return kQualityGood;
  return value <= poor ? kQualityPoor : kQualityBad;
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
  // The engine's figures are running totals. This is the starting point, so that the first
  // difference doesn't include what came before this monitor.
  if (MediaEngineControl* media = context.mediaEngine()) media->getEngineEvents(m_lastEvents);
  m_pinger.open();
  if (!isCellular()) pingGateway();
}

bool EndpointQualityMonitor::isCellular() const {
  const int type = m_context.getNetworkType();
  // Compares a range, and so relies on the network types from 2G to 4G being numbered in a row.
  return type >= kNetwork2G && type <= kNetwork4G;
}

// --- Round trips

void EndpointQualityMonitor::pingGateway() {
  const NetworkInfo& network = m_context.engineContext().networkMonitor().info();
  const std::string gateway = network.isIpv6Only() ? withoutScope(network.gatewayIpv6) : network.gatewayIpv4;
  // Already being pinged. An unknown gateway also ends here, as it is empty like the address at
  // the start.
  if (gateway == m_gateway.address) return;
  m_gateway.address = gateway;
  if (isIpv4Text(gateway)) m_pinger.addTarget(gateway);
}

void EndpointQualityMonitor::onVocsResult(const VocsResult& result) {
  const std::string& address = result.wanAddress;
  const bool isAddress = isIpv4Text(address) || isIpv6Text(address);
  // The same address may be reported again and must not become a second target.
  if (result.error || !isAddress || address == m_publicAddress.address || isCellular()) return;
  m_publicAddress.address = address;
  m_pinger.addTarget(address);
}

void EndpointQualityMonitor::onNetworkChanged(bool, int, int) {
  m_pinger.clear();
  // The addresses must go along with the targets: if the new network has a gateway with the same
  // address, pingGateway() would otherwise take it as already pinged and return. The public
  // address comes back with the next vocsResult.
  m_gateway.address.clear();
  m_publicAddress.address.clear();
  if (!isCellular()) pingGateway();
}

void EndpointQualityMonitor::onPing(const IcmpPinger::Target& target, int32_t rttMs) {
  for (PingedHost* host : {&m_gateway, &m_publicAddress}) {
    // An answer that arrives late for a target of the previous network matches neither host and is
    // ignored.
    if (target.address == host->address) host->worstRttMs = std::max(host->worstRttMs, rttMs);
  }
}

// --- Evaluation

void EndpointQualityMonitor::onCountersReported() {
  // m_maxCpu is left alone: it belongs to the summary and has its own resetCpu().
  m_maxReportedCpu = {};
  m_gateway.worstRttMs = 0;
  m_publicAddress.worstRttMs = 0;
  m_longestCommandWaitMs = 0;
  m_longestCallbackWaitMs = 0;
  m_encoderMs = 0;
  m_decoderMs = 0;
  // Writes the zeros at once, so that old peaks don't remain in the slots until the next
  // evaluation.
  writeCounters();
}

void EndpointQualityMonitor::evaluate(uint32_t timerJitterMs) {
  const host::CpuMeter::Load cpu = m_cpuMeter.read();
  // Two peaks of the same load, because the summary and the counter report start over at different
  // times.
  for (host::CpuMeter::Load* highest : {&m_maxCpu, &m_maxReportedCpu}) {
    highest->process = std::max(highest->process, cpu.process);
    highest->system = std::max(highest->system, cpu.system);
  }
  measureCodecs();
  log(kLogDebug, "[ep] sdk audio tx/rx time %d/%d video tx/rx time %d/%d ms/50 frames, total %d ms",
      audioSent.msPer50(), audioReceived.msPer50(), videoSent.msPer50(), videoReceived.msPer50(),
      audioSent.totalMs + audioReceived.totalMs + videoSent.totalMs + videoReceived.totalMs);

  QueueStats commands, callbacks;
  m_context.signals().collectCommandStats(commands);
  m_context.signals().collectCallbackStats(callbacks);
  m_longestCommandWaitMs = std::max(m_longestCommandWaitMs, commands.longestWaitMs);
  m_longestCallbackWaitMs = std::max(m_longestCallbackWaitMs, callbacks.longestWaitMs);
  // Has to come before the packet times are cleared, since two of the slots are computed from
  // them.
  writeCounters();
  audioSent = audioReceived = videoSent = videoReceived = {};
  // The first run collects and writes but gives no grade; the exchange clears the flag in the same
  // step.
  if (std::exchange(m_isFirstRun, false)) return;
  gradeThroughput(commands, callbacks, timerJitterMs);
}

void EndpointQualityMonitor::measureCodecs() {
  MediaEngineControl* media = m_context.mediaEngine();
  media::ChatEngineEventData events;
  // Without an engine, or when it returns an error, the previous codec times stay and the next
  // difference covers a longer span.
  if (!media || media->getEngineEvents(events)) return;
  const int frames = events.encodedFrames - m_lastEvents.encodedFrames;
  const int played = events.playoutCalls - m_lastEvents.playoutCalls;
  // Scales the growth to 50 frames: 100 ms for 25 frames gives 200. If the count stood still or
  // fell back, the result is 0, which also avoids a division by zero.
  m_encoderMs =
      frames > 0 ? static_cast<uint32_t>((events.captureMs - m_lastEvents.captureMs) * 50 / frames) : 0;
  m_decoderMs =
      played > 0 ? static_cast<uint32_t>((events.playoutMs - m_lastEvents.playoutMs) * 50 / played) : 0;
  m_lastEvents = events;
  log(kLogDebug, "[ep] audio encoder/decoder %d/%d ms/50 frames", m_encoderMs, m_decoderMs);
}

void EndpointQualityMonitor::writeCounters() {
  ICallManager* call = m_context.callManager();
  const std::span<int32_t> counters = call ? call->reportCounters() : std::span<int32_t>();
  // Without a call the span is empty, so this one check covers that case as well as a report that
  // is too short.
  if (counters.size() <= kVideoTimeSlot) return;
  // From 0.01 % to whole percent, rounded down: 1234 becomes 12.
  counters[kAppCpuSlot] = m_maxReportedCpu.process / 100;
  counters[kTotalCpuSlot] = m_maxReportedCpu.system / 100;
  counters[kGatewayRttSlot] = m_gateway.worstRttMs;
  counters[kPublicAddressRttSlot] = m_publicAddress.worstRttMs;
  counters[kCommandWaitSlot] = static_cast<int32_t>(m_longestCommandWaitMs);
  counters[kCallbackWaitSlot] = static_cast<int32_t>(m_longestCallbackWaitMs);
  counters[kEncoderSlot] = static_cast<int32_t>(m_encoderMs);
  counters[kDecoderSlot] = static_cast<int32_t>(m_decoderMs);
  counters[kAudioTimeSlot] = static_cast<int32_t>(audioSent.msPer50() + audioReceived.msPer50());
  counters[kVideoTimeSlot] = static_cast<int32_t>(videoSent.msPer50() + videoReceived.msPer50());
}

void EndpointQualityMonitor::gradeThroughput(const QueueStats& commands, const QueueStats& callbacks,
                                             uint32_t timerJitterMs) {
  constexpr size_t kHistory = 2;
  const uint32_t waitMs = std::max(commands.meanWaitMs, callbacks.meanWaitMs);
  // A higher number is a worse grade, so max() takes the worse of the two. A wait of 15 ms is good
  // and a jitter of 40 ms is poor, which makes poor.
  const uint32_t grade = std::max(gradeOf(waitMs, 10, 20, 100), gradeOf(timerJitterMs, 20, 30, 100));
  m_throughputGrades.push_front(grade);
  if (m_throughputGrades.size() > kHistory) m_throughputGrades.pop_back();
  log(kLogDebug, "[ep] pickup i/o %d/%d timer %d", commands.meanWaitMs, callbacks.meanWaitMs, timerJitterMs);

  EndpointQuality quality;
  // The worse of the last two runs counts: one bad run lowers the grade at once, but it takes two
  // better ones to raise it. The other fields of `quality` keep their defaults.
  quality.throughput = *std::max_element(m_throughputGrades.begin(), m_throughputGrades.end());
  log(kLogDebug, "[ep] A/recoding %s A/playout %s S/CPU %s S/throughput %s",
      getNetworkQualityName(static_cast<int>(quality.recording)),
      getNetworkQualityName(static_cast<int>(quality.playout)),
      getNetworkQualityName(static_cast<int>(quality.cpu)),
      getNetworkQualityName(static_cast<int>(quality.throughput)));
  m_context.signals().endpointQuality(quality);
}

}  // namespace vocta::rtc
