/*
 * Turns the traffic and media events of one call into rates and totals. The packet paths only add
 * to counters. A timer calls onTimer(), where update() first makes bit rates out of the bytes
 * since the last tick; the log summary, the quality report and the application's statistics then
 * read those rates. Byte counts start again with each update(), while packet counts and the media
 * engine's sums run on until report() has written them. The network engine and the media engine
 * give running totals, so those figures are differences from a remembered earlier reading.
 * Destruction runs update() once more, so that the final statistics include the bytes since the
 * last tick.
 */
#include "call_engine/statistics/call_stats.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "call_engine/call_manager.h"
#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "context/report_counters.h"
#include "context/video_stats_report.h"

namespace vocta::rtc {
namespace {

// Both the period of the timer and the length assumed for the first tick, which has no earlier one
// to measure from.
constexpr uint32_t kTickMs = 2000;
// After a tick that comes so much too late, the machine stood still, and its devices too.
constexpr uint32_t kSleepMs = 1000;
// Tested at ticks with a strict "greater than": when they come exactly 2000 ms apart, 30000 isn't
// enough yet and the summary is written at 32000.
constexpr uint64_t kSummaryMs = 30000;
// With exact ticks a report comes at 6000 ms, the first multiple of 2000 above this. That is why
// report() gets the measured time and doesn't take this constant as its divisor.
constexpr uint64_t kReportMs = 5000;

using Sent = media::IVideoListener::LocalVideoStat;
using Received = media::IVideoListener::RemoteVideoStat;
// Tells reportVideo() what to divide a sum by: kMean by the number of reports, kPerSecond by the
// period in seconds, and kKbps, whose sums are bytes, by the period after turning them into bits.
enum Unit { kMean, kPerSecond, kKbps };

// One of the media engine's video figures: its place in the quality report, and how it is told.
template <class Stat>
struct VideoFigure {
  size_t slot;
  Unit unit;
  // A plain function pointer is enough because the lambdas in the tables capture nothing, and it
  // lets the tables be constexpr.
  int32_t (*read)(const Stat&);
};
// A row's index is also its index in VideoSums::figures. Adding and reporting walk the same table,
// so rows can be added or moved here without a change elsewhere.
constexpr VideoFigure<Sent> kSentFigures[] = {
    {counter::kCaptureWidth, kMean, [](const Sent& sent) { return sent.captureWidth; }},
    {counter::kCaptureHeight, kMean, [](const Sent& sent) { return sent.captureHeight; }},
    {counter::kCapturedFrameRate, kPerSecond, [](const Sent& sent) { return sent.capturedFrames; }},
    {counter::kEncoderInputFrameRate, kPerSecond, [](const Sent& sent) { return sent.encoderInputFrames; }},
    {counter::kEncodedFrameRate, kPerSecond, [](const Sent& sent) { return sent.encodedFrames; }},
    {counter::kFailedEncodeRate, kPerSecond, [](const Sent& sent) { return sent.failedEncodes; }},
    {counter::kSkippedFrameRate, kPerSecond, [](const Sent& sent) { return sent.skippedFrames; }},
    {counter::kSmallStreamKbps, kKbps, [](const Sent& sent) { return sent.low.bytes; }},
    {counter::kSmallStreamFrameRate, kPerSecond, [](const Sent& sent) { return sent.low.frames; }},
    {counter::kSmallStreamPacketRate, kPerSecond, [](const Sent& sent) { return sent.low.packets; }},
    {counter::kLargeStreamKbps, kKbps, [](const Sent& sent) { return sent.high.bytes; }},
    {counter::kLargeStreamFrameRate, kPerSecond, [](const Sent& sent) { return sent.high.frames; }},
    {counter::kLargeStreamPacketRate, kPerSecond, [](const Sent& sent) { return sent.high.packets; }},
};
// A kMean row would come out as 0 here: onVideoCodecStat() counts `reports` for the sent video but
// not for the received.
constexpr VideoFigure<Received> kReceivedFigures[] = {
    {counter::kRemoteVideoPacketRate, kPerSecond, [](const Received& received) { return received.packets; }},
    {counter::kFailedDecodeRate, kPerSecond, [](const Received& received) { return received.failedDecodes; }},
    {counter::kRenderInputFrameRate, kPerSecond,
     [](const Received& received) { return received.renderInputFrames; }},
    {counter::kRenderedFrameRate, kPerSecond,
     [](const Received& received) { return received.renderedFrames; }},
};

// Row i is summed in m_remoteAudioSums[i], an array of fixed size 6. A further row needs a larger
// array, or the sums run past its end.
constexpr struct {
  size_t slot;
  bool isPerSecond;
  // A pointer to member, so that one loop can add up all the fields.
  uint16_t RemoteAudioStat::*field;
} kRemoteAudioFigures[] = {
    {counter::kMissingRedundantFrames, false, &RemoteAudioStat::missingRedundantFrames},
    {counter::kDistinctPacketRate, true, &RemoteAudioStat::distinctPackets},
    {counter::kInsertedPacketRate, true, &RemoteAudioStat::insertedPackets},
    {counter::kLatePacketRate, true, &RemoteAudioStat::latePackets},
    {counter::kDecodeCallRate, true, &RemoteAudioStat::decodeCalls},
    {counter::kDecodeCallWithOutputRate, true, &RemoteAudioStat::decodeCallsWithOutput},
};

// Bits per millisecond are the same as kbit/s: 250000 bytes in 2000 ms give 1000. The product is
// 64 bits wide because eight times the bytes passes 32 bits from 512 MiB on. `elapsedMs` must not
// be 0, which elapsedSinceTick() sees to.
uint32_t kbps(uint32_t bytes, uint32_t elapsedMs) {
  return static_cast<uint16_t>(uint64_t{bytes} * 8 / elapsedMs);
}

// Rounds down: 101 packets in 2000 ms give 50. The product has 32 bits, so `count` must stay below
// about 4.29 million, and `elapsedMs` must not be 0.
uint32_t perSecond(uint32_t count, uint32_t elapsedMs) { return count * 1000 / elapsedMs; }

// A period without packets, frames or reports gives 0 here instead of a division by zero, so
// callers needn't test for it.
int64_t ratio(int64_t value, int64_t count) { return count > 0 ? value / count : 0; }
// Returns how much of a total time fifty packets or frames took.
int64_t msPer50(int64_t totalMs, int64_t count) { return ratio(totalMs * 50, count); }

}  // namespace

std::string durationText(uint32_t seconds) {
  const std::string s = std::to_string(seconds % 60) + "s";
  const std::string m = std::to_string(seconds / 60 % 60) + "m";
  if (seconds >= 3600) return std::to_string(seconds / 3600) + "h" + m + s;
  // Hours have returned above, so this asks for less than a minute: 59 gives "59s", and 60 gives
  // "1m0s".
  return seconds % 3600 < 60 ? s : m + s;
}

// The part behind the point is a count of the smaller unit, not a decimal fraction: 5 MiB and 3
// KiB give "5.3M". Single bytes are dropped once there are megabytes, and 0 gives "0".
std::string byteCountText(uint32_t bytes) {
  constexpr uint32_t kRest = 0x3ff;
  const uint32_t mega = bytes >> 20, kilo = bytes >> 10 & kRest, rest = bytes & kRest;
  if (mega) return std::to_string(mega) + "." + std::to_string(kilo) + "M";
  if (kilo) return std::to_string(kilo) + "." + std::to_string(rest) + "K";
  return std::to_string(rest);
}

// Writes the counters of the quality report, and leaves out a counter that the report doesn't have.
class CallStats::Counters {
 public:
  // Keeps a view and no copy, so the values must outlive this object; report() makes one on its
  // stack for a single pass.
  explicit Counters(std::span<int32_t> values) : m_values(values) {}

  // A slot that the report lacks reads as 0, so sums and products with it still work.
  int64_t get(size_t slot) const { return slot < m_values.size() ? m_values[slot] : 0; }
  void set(size_t slot, int64_t value) {
    if (slot < m_values.size()) m_values[slot] = static_cast<int32_t>(value);
  }
  // Builds on what the slot already holds, so whoever sets a slot has to come before those who add
  // to it.
  void add(size_t slot, int64_t value) { set(slot, get(slot) + value); }

 private:
  std::span<int32_t> m_values;
};

// The engine's traffic is copied as it stands now, and update() subtracts it from later readings.
// The timer is the last member: it starts when the fields its callback uses exist, and is
// destroyed before them.
CallStats::CallStats(CallContext& context, CallManager& manager)
    : m_context(context),
      m_manager(manager),
      m_monitor(context),
      m_start(context.engineContext().networkEngine().traffic()),
      m_startMs(steadyMs()),
      m_timer(context.engineContext().networkEngine().createTimer([this] { onTimer(); }, kTickMs, true)) {
  // In a broadcast the media engine starts anew when the own role changes, or the second speaker comes or
  // goes.
  const auto noteRestart = [this](auto...) {
    // Only ever raises the flag; reportEngineEvents() takes it down. The generic parameters let
    // the same lambda serve signals with different arguments.
    m_wereDevicesRestarted |= m_context.parameters().session.channelProfile() == kChannelLiveBroadcasting;
  };
  context.signals().clientRoleChanged.connect(this, noteRestart);
  context.signals().peerOnline.connect(this, noteRestart);
  context.signals().peerOffline.connect(this, noteRestart);
}

CallStats::~CallStats() {
  // Brings in the traffic since the last tick. If the call ends before its first tick, the totals
  // are still filled, and the rates stay 0.
  update(elapsedSinceTick(steadyMs()));
  log(kLogInfo, "**CALL STATS: duration %s, tx %s bytes, rx %s bytes, total %s bytes",
      durationText(stats().duration).c_str(), byteCountText(static_cast<uint32_t>(m_total.txBytes)).c_str(),
      byteCountText(static_cast<uint32_t>(m_total.rxBytes)).c_str(),
      byteCountText(static_cast<uint32_t>(m_total.txBytes + m_total.rxBytes)).c_str());
  // Reaches through the context, which must therefore still be alive when this object is
  // destroyed.
  m_context.engineContext().eventNotifier().onLeaveChannel(stats());
}

// --- Counting

void CallStats::onAudioFrameSent(const AudioLinkPacket& packet) {
  // A frame whose kind is 0 counts as silent and leaves the payload type alone, so the report
  // tells the type of the last frame that wasn't silent.
  if (packet.kind) {
    ++m_audioPackets.sent;
    m_lastAudioType = packet.payloadType;
  } else {
    ++m_audioPackets.silent;
  }
  // Silent frames count here too. These are payload bytes, while the totals of the call come from
  // the network engine's own counters.
  m_audioBytes.sent += static_cast<uint32_t>(packet.payload.size());
}

void CallStats::onAudioPacketSent(const AudioLinkPacket& packet, bool ok) {
  if (!ok) ++m_audioPackets.sendFailures;
  // Packets that failed to go out are included in the delay. `createTimeMs` has to come from the
  // same clock as steadyMs(), or the difference means nothing.
  m_monitor.audioSent.add(1, steadyMs() - packet.createTimeMs);
}

void CallStats::onVideoFrameSent(const VideoLinkPacket& packet) {
  ++m_videoPackets.sent;
  // Codec and hardware flag describe the latest frame. report() doesn't reset them, so they hold
  // through a period without video.
  m_lastVideoCodec = packet.codec;
  m_isVideoEncodedByHardware = packet.flags & VideoLinkPacket::kHardwareEncoder;
  m_videoBytes.sent += static_cast<uint32_t>(packet.payload.size());
}

void CallStats::onVideoPacketSent(const VideoLinkPacket& packet, bool ok) {
  if (!ok) ++m_videoPackets.sendFailures;
  m_monitor.videoSent.add(1, steadyMs() - packet.createTimeMs);
}

void CallStats::onAudioPacketReceived(size_t payloadSize, bool isConsumed, uint64_t handlingMs) {
  ++m_audioPackets.received;
  // A packet that a filter kept is counted as received as well: ten arrivals with two kept give 10
  // received and 2 consumed.
  m_audioPackets.consumed += isConsumed;
  m_audioBytes.received += static_cast<uint32_t>(payloadSize);
  m_monitor.audioReceived.add(1, handlingMs);
}

void CallStats::onVideoPacketReceived(size_t payloadSize, uint8_t flags, bool isConsumed,
                                      uint64_t handlingMs) {
  ++m_videoPackets.received;
  m_videoPackets.consumed += isConsumed;
  m_videoBytes.received += static_cast<uint32_t>(payloadSize);
  m_monitor.videoReceived.add(2, 2 * handlingMs);
  m_monitor.isReceivedVideoEncodedByHardware = flags & VideoLinkPacket::kHardwareEncoder;
}

// The periods of all peers are added up along with their counts, so the later rates are means per
// peer: two peers with 100 packets each in 2000 ms give 200 * 1000 / 4000 = 50 a second.
void CallStats::onRemoteAudioStat(const RemoteAudioStat& stat) {
  for (size_t i = 0; const auto& figure : kRemoteAudioFigures) m_remoteAudioSums[i++] += stat.*figure.field;
  m_remoteAudioMs += stat.periodMs;
}

void CallStats::onVideoCodecStat(const VideoStatsReport& report) {
  const auto add = [](VideoSums& sums, const auto& figures, const auto& stat) {
    // After a quality report the vector is empty, and this fills it with zeros; at later calls it
    // changes nothing.
    sums.figures.resize(std::size(figures));
    for (size_t i = 0; i < std::size(figures); ++i) sums.figures[i] += figures[i].read(stat);
  };
  add(m_sentVideo, kSentFigures, report.raw);
  ++m_sentVideo.reports;
  m_sentVideo.periodMs += report.raw.intervalMs;
  m_sentVideo.codecMs += report.raw.encodeMs;
  m_sentVideo.codecFrames += report.raw.encodedFrames;
  // The figures of all remote users go into one sum, so a rate covers them together: two users
  // rendered at 15 frames a second are told as 30.
  for (const VideoStatsReport::Remote& user : report.remotes) {
    add(m_receivedVideo, kReceivedFigures, user.raw);
    m_receivedVideo.codecMs += user.raw.decodeMs;
    m_receivedVideo.codecFrames += user.raw.decodedFrames;
  }
  // The period counts once for each report and not once for each user, or the joint rate would
  // shrink as users join. Without remote users there is no last element to read, and the period
  // doesn't grow.
  if (!report.remotes.empty()) m_receivedVideo.periodMs += report.remotes.back().raw.intervalMs;
  // These are means since the last quality report, not of this one report, and are 0 while no
  // frame was coded.
  m_monitor.onVideoCoderTimes(
      static_cast<uint32_t>(msPer50(m_sentVideo.codecMs, m_sentVideo.codecFrames)),
      static_cast<uint32_t>(msPer50(m_receivedVideo.codecMs, m_receivedVideo.codecFrames)));
}

// --- Every two seconds

uint32_t CallStats::elapsedSinceTick(uint64_t nowMs) const {
  // Nothing has been measured before the first tick, so the timer's nominal period stands in.
  if (!m_lastTickMs) return kTickMs;
  // At least 1, because the result is a divisor; the destructor may run in the same millisecond as
  // a tick.
  return std::max<uint32_t>(1, static_cast<uint32_t>(nowMs - m_lastTickMs));
}

// update() must come before the summary, the report and onRtcStats(), since all three read the
// rates it computes.
void CallStats::onTimer() {
  const uint64_t now = steadyMs();
  const uint32_t elapsedMs = elapsedSinceTick(now);
  // The limit is 3000 ms between two ticks. The next quality report then skips the device
  // warnings, because call rates over a standstill come out too low.
  m_wereDevicesRestarted |= elapsedMs > kTickMs + kSleepMs;
  update(elapsedMs);
  if (now - m_lastSummaryMs > kSummaryMs) {
    // A last time of 0 means that no interval has begun, so the first pass only starts one and
    // logs nothing.
    if (m_lastSummaryMs) logSummary();
    m_lastSummaryMs = now;
  }
  if (now - m_lastReportMs > kReportMs) {
    const auto sinceReportMs = static_cast<uint32_t>(now - m_lastReportMs);
    if (m_lastReportMs) {
      // Gets the real time since the last report, over which the counted packets were gathered.
      report(sinceReportMs);
    } else if (MediaEngineControl* media = m_context.mediaEngine()) {
      // Until its first sound, a new media engine tells the counts of the call before.
      media->getEngineEvents(m_lastEvents);
    }
    m_lastReportMs = now;
  }
  // Set after update(), which recognizes the first tick by the 0 still in this field.
  m_lastTickMs = now;
  m_context.engineContext().eventNotifier().onRtcStats(stats());
  if (INetObserver* observer = m_manager.netObserver()) observer->reportNetworkQuality();
}

void CallStats::update(uint32_t elapsedMs) {
  // The second argument is how far the tick was off its period, early or late: 2300 ms and 1700 ms
  // both give 300. Signed 64-bit values keep the early case from wrapping around.
  m_monitor.evaluate(elapsedMs, static_cast<uint32_t>(std::abs(int64_t{elapsedMs} - int64_t{kTickMs})));

  // The engine's counters don't start at 0 with the call, so each total is the difference from the
  // reading taken in the constructor.
  const TrafficCounters& engine = m_context.engineContext().networkEngine().traffic();
  TrafficCounters total;
  total.txBytes = engine.txBytes - m_start.txBytes;
  total.rxBytes = engine.rxBytes - m_start.rxBytes;
  total.txPackets = engine.txPackets - m_start.txPackets;
  total.rxPackets = engine.rxPackets - m_start.rxPackets;
  const IReportService* reports = m_context.engineContext().getReportService();
  const uint32_t reportBytes = reports ? reports->sentBytes() : 0;
  const uint32_t directBytes = m_manager.getDirectLinkBytes();
  // The first tick only sets the baselines. The counts of the report service may be older than the
  // call, and their whole sum would show up as a burst.
  if (m_lastTickMs) {
    const auto rate = [&](const TwoWay& bytes) {
      return TwoWay{kbps(bytes.sent, elapsedMs), kbps(bytes.received, elapsedMs)};
    };
    // m_total still holds the values of the tick before, so the difference is this tick's traffic.
    // It must not be replaced until both rates are computed.
    m_totalKbps = rate({static_cast<uint32_t>(total.txBytes - m_total.txBytes),
                        static_cast<uint32_t>(total.rxBytes - m_total.rxBytes)});
    m_packetRates = {perSecond(static_cast<uint32_t>(total.txPackets - m_total.txPackets), elapsedMs),
                     perSecond(static_cast<uint32_t>(total.rxPackets - m_total.rxPackets), elapsedMs)};
    m_audioKbps = rate(m_audioBytes);
    m_videoKbps = rate(m_videoBytes);
    m_peerKbps = rate(m_peerBytes);
    m_reportKbps = kbps(reportBytes - m_reportBytes, elapsedMs);
    // A reset of the direct path starts its count anew.
    m_directKbps = kbps(directBytes < m_directBytes ? directBytes : directBytes - m_directBytes, elapsedMs);
  }
  // The new baselines are stored even when no rates were computed, so that the second tick has
  // something to subtract.
  m_total = total;
  // These three count from zero in each tick, unlike the totals, which are compared with their
  // earlier values.
  m_audioBytes = m_videoBytes = m_peerBytes = {};
  m_reportBytes = reportBytes;
  m_directBytes = directBytes;
  log(kLogDebug, "byte rate (kbps): tx=%u, rx=%u, total=%u", m_totalKbps.sent, m_totalKbps.received,
      m_totalKbps.sent + m_totalKbps.received);
}

RtcStats CallStats::stats() const {
  const IPeerManager* peers = m_context.peerManager();
  RtcStats stats;
  // The duration is taken from the clock at this moment, while bytes and rates are those of the
  // last update().
  stats.duration = static_cast<uint32_t>((steadyMs() - m_startMs) / 1000);
  stats.txBytes = static_cast<uint32_t>(m_total.txBytes);
  stats.rxBytes = static_cast<uint32_t>(m_total.rxBytes);
  stats.txKBitrate = static_cast<uint16_t>(m_totalKbps.sent);
  stats.rxKBitrate = static_cast<uint16_t>(m_totalKbps.received);
  stats.rxAudioKBitrate = static_cast<uint16_t>(m_audioKbps.received);
  stats.txAudioKBitrate = static_cast<uint16_t>(m_audioKbps.sent);
  stats.rxVideoKBitrate = static_cast<uint16_t>(m_videoKbps.received);
  stats.txVideoKBitrate = static_cast<uint16_t>(m_videoKbps.sent);
  // One more for ourselves, so a call without a peer manager, or without peers, has one user.
  stats.users = static_cast<uint32_t>(peers ? peers->peerCount() : 0) + 1;
  // The monitor counts in hundredths of a percent: 1234 becomes 12.34.
  stats.cpuAppUsage = m_monitor.appCpu() / 100.0;
  stats.cpuTotalUsage = m_monitor.totalCpu() / 100.0;
  return stats;
}

void CallStats::logSummary() {
  const int app = m_monitor.appCpu(), total = m_monitor.totalCpu();
  log(kLogInfo, "**CALL STATS: duraton %s cpu app/total %u.%u/%u.%u tx/rx: %s/%s kbps %s/%s bytes",
      durationText(stats().duration).c_str(), app / 100, app % 100, total / 100, total % 100,
      std::to_string(m_totalKbps.sent).c_str(), std::to_string(m_totalKbps.received).c_str(),
      byteCountText(static_cast<uint32_t>(m_total.txBytes)).c_str(),
      byteCountText(static_cast<uint32_t>(m_total.rxBytes)).c_str());
  m_monitor.resetCpu();
}

// --- The quality report

void CallStats::report(uint32_t elapsedMs) {
  ICallReporter* reporter = m_manager.reporter();
  // The counters belong to the call manager and are written in place, even when there is no
  // reporter to send them.
  Counters counters(m_manager.reportCounters());
  reportEngineEvents(counters, elapsedMs);
  reportRemoteAudio(counters);
  reportVideo(counters);
  // Must come before reportHooks(), which adds its failures to slots that are set here; the other
  // way round they would be overwritten.
  reportPackets(counters, elapsedMs);
  reportHooks(counters);
  reportTraffic(counters);
  // The counts may be cleared only now, after all the methods above have read them. The rates of
  // update() stay, as they belong to the ticks.
  m_audioPackets = m_videoPackets = {};
  std::fill(std::begin(m_remoteAudioSums), std::end(m_remoteAudioSums), 0);
  m_remoteAudioMs = 0;
  m_sentVideo = m_receivedVideo = {};
  if (reporter) reporter->reportCounters();
}

void CallStats::reportEngineEvents(Counters& counters, uint32_t elapsedMs) {
  MediaEngineControl* media = m_context.mediaEngine();
  media::ChatEngineEventData now;
  // A nonzero answer means there are no new figures. The slots written below then keep what they
  // held.
  if (!media || media->getEngineEvents(now)) return;
  const media::ChatEngineEventData& before = m_lastEvents;
  // For running totals of the engine: 300 more calls in 6000 ms give 50 a second. Widening to 64
  // bits first keeps the product from overflowing.
  const auto rate = [&](int32_t media::ChatEngineEventData::*total) {
    return (int64_t{now.*total} - before.*total) * 1000 / elapsedMs;
  };
  using Events = media::ChatEngineEventData;
  // An incident's index is itself its slot in the report. The new incidents are added to the
  // slot's value, and a total that fell, as after a restart of the engine, adds 0 instead of a
  // negative number.
  for (size_t slot = 0; slot < std::size(now.incidents); ++slot) {
    counters.add(slot, std::max<int64_t>(0, int64_t{now.incidents[slot]} - before.incidents[slot]));
  }
  // From here to the output routing and magic id, the values are states of the moment, so they are
  // written as they are, with no difference from the last report.
  counters.set(counter::kProcessingBalance, now.processingBalance);
  counters.set(counter::kEchoDelayMs, now.echoDelayMs);
  counters.set(counter::kEchoMetric0, now.echoMetrics[0]);
  counters.set(counter::kEchoMetric1, now.echoMetrics[1]);
  counters.set(counter::kEchoMetric2, now.echoMetrics[2]);
  counters.set(counter::kEchoMetric3, now.echoMetrics[3]);
  counters.set(counter::kCapturedLoudness, now.captureLoudness[0]);
  counters.set(counter::kProcessedLoudness, now.captureLoudness[1]);
  counters.set(counter::kPlayedLoudness, now.captureLoudness[2]);
  counters.set(counter::kHowlingState, now.howlingState);
  counters.set(counter::kOutputRouting, now.outputRouting);
  counters.set(counter::kMagicId, now.magicId);
  counters.set(counter::kAudioPayloadType, m_lastAudioType);
  counters.set(counter::kVideoCodec, m_lastVideoCodec);
  counters.set(counter::kIsVideoEncodedByHardware, m_isVideoEncodedByHardware);
  const int64_t captureRate = rate(&Events::captureCalls);
  const int64_t playoutRate = rate(&Events::playoutCalls);
  counters.set(counter::kCaptureCallRate, captureRate);
  counters.set(counter::kPlayoutCallRate, playoutRate);
  counters.set(counter::kSilentFrameRate, rate(&Events::silentFrames));
  counters.set(counter::kDeliveredAudioPacketRate, rate(&Events::receivedPackets));
  counters.set(counter::kRecordCallbackRate, rate(&Events::recordCallbacks));
  counters.set(counter::kPlayoutCallbackRate, rate(&Events::playoutCallbacks));
  counters.set(counter::kEncodedAudioFrameRate, rate(&Events::encodedFrames));
  counters.set(counter::kEncodedAudioPacketRate, rate(&Events::sentPackets));
  // Relates the time to the encoded frames: 90 ms more over 300 frames give 90 * 50 / 300 = 15.
  // When the frame count hasn't moved, both slots keep their earlier values.
  if (const int64_t frames = int64_t{now.encodedFrames} - before.encodedFrames) {
    counters.set(counter::kCaptureMsPer50, msPer50(int64_t{now.captureMs} - before.captureMs, frames));
    counters.set(counter::kPlayoutMsPer50, msPer50(int64_t{now.playoutMs} - before.playoutMs, frames));
  }
  // A device that was off at the last report, or since, hasn't had the whole time.
  if (!std::exchange(m_wereDevicesRestarted, false)) {
    // Reading the flag has also cleared it, so one restart silences one report. A rate of 0,
    // passed for a device that had made no calls by the last report, raises no warning.
    warnOfSlowDevices(before.captureCalls ? captureRate : 0, before.playoutCalls ? playoutRate : 0);
  }
  // Has to be last: `before` refers to this very field, and every difference above would become 0.
  m_lastEvents = now;
}

// A device that works calls fifty times a second; one that is off doesn't call at all.
void CallStats::warnOfSlowDevices(int64_t captureRate, int64_t playoutRate) {
  constexpr int64_t kHealthyRate = 40;
  EventNotifier& notifier = m_context.engineContext().eventNotifier();
  // The lower bound also leaves out negative rates, which arise when the engine's totals start
  // anew.
  if (captureRate > 0 && captureRate < kHealthyRate) {
    notifier.onWarning(kErrorRecordingMalfunction, "audio recording device is malfunctioning");
  }
  if (playoutRate > 0 && playoutRate < kHealthyRate) {
    notifier.onWarning(kErrorPlayoutMalfunction, "audio playout device is malfunctioning");
  }
}

void CallStats::reportRemoteAudio(Counters& counters) {
  for (size_t i = 0; const auto& figure : kRemoteAudioFigures) {
    const int64_t sum = m_remoteAudioSums[i++];
    // Missing redundant frames are told as a plain sum, the rest per second of the peers' joint
    // period. With no statistics in the period, all come out as 0.
    counters.set(figure.slot, figure.isPerSecond ? ratio(sum * 1000, m_remoteAudioMs) : sum);
  }
}

void CallStats::reportVideo(Counters& counters) {
  const auto tell = [&](VideoSums& sums, const auto& figures, size_t codecSlot) {
    // If no video report came since the last reset, the vector is empty; the zeros added here make
    // the slots fall to 0 instead of keeping old figures.
    sums.figures.resize(std::size(figures));
    for (size_t i = 0; i < std::size(figures); ++i) {
      const int64_t sum = sums.figures[i];
      // For kKbps, 90000 bytes in 6000 ms give 90000 * 8 / 6000 = 120.
      const int64_t told = figures[i].unit == kMean        ? ratio(sum, sums.reports)
                           : figures[i].unit == kPerSecond ? ratio(sum * 1000, sums.periodMs)
                                                           : ratio(sum * 8, sums.periodMs);
      counters.set(figures[i].slot, told);
    }
    counters.set(codecSlot, msPer50(sums.codecMs, sums.codecFrames));
  };
  tell(m_sentVideo, kSentFigures, counter::kVideoEncodeMsPer50);
  tell(m_receivedVideo, kReceivedFigures, counter::kVideoDecodeMsPer50);
}

void CallStats::reportPackets(Counters& counters, uint32_t elapsedMs) {
  const uint32_t packetRate = perSecond(m_audioPackets.sent, elapsedMs);
  counters.set(counter::kAudioPacketRate, packetRate);
  // Both figures are read back from the report itself: with 3 frames in a packet, 1 of them
  // interleaved, and 25 packets a second, this gives (3 - 1) * 25 = 50. A slot that is absent
  // counts as 0.
  counters.set(
      counter::kAudioFrameRate,
      (counters.get(counter::kFramesPerPacket) - counters.get(counter::kInterleavesPerPacket)) * packetRate);
  counters.set(counter::kSilentPacketRate, perSecond(m_audioPackets.silent, elapsedMs));
  counters.set(counter::kReceivedAudioPacketRate, perSecond(m_audioPackets.received, elapsedMs));
  // Set and not added, which discards the value of the last report; reportHooks() then puts its
  // own failures on top.
  counters.set(counter::kUnsentAudioPackets, m_audioPackets.sendFailures);
  counters.set(counter::kDroppedAudioPackets, m_audioPackets.consumed);
  counters.set(counter::kVideoPacketRate, perSecond(m_videoPackets.sent, elapsedMs));
  counters.set(counter::kReceivedVideoPacketRate, perSecond(m_videoPackets.received, elapsedMs));
  counters.set(counter::kUnsentVideoPackets, m_videoPackets.sendFailures);
  counters.set(counter::kDroppedVideoPackets, m_videoPackets.consumed);
}

void CallStats::reportHooks(Counters& counters) {
  PacketHook* hook = m_manager.packetHook();
  if (!hook) return;
  const auto reportPath = [&](HookCounters& path, size_t timeSlot, size_t failureSlot) {
    // Takes the count and clears it in one step, so the next report starts from 0 without a
    // separate reset in report().
    const uint32_t processed = path.processed.exchange(0);
    const uint32_t totalMs = path.totalMs.exchange(0);
    counters.set(timeSlot, msPer50(totalMs, processed));
    // A packet that failed in the hook joins those already counted in the same slot: 2 from the
    // call's own count and 3 from the hook make 5.
    counters.add(failureSlot, path.failed.exchange(0));
  };
  reportPath(hook->outgoingAudio, counter::kSentAudioHookMsPer50, counter::kUnsentAudioPackets);
  reportPath(hook->incomingAudio, counter::kReceivedAudioHookMsPer50, counter::kDroppedAudioPackets);
  reportPath(hook->outgoingVideo, counter::kSentVideoHookMsPer50, counter::kUnsentVideoPackets);
  reportPath(hook->incomingVideo, counter::kReceivedVideoHookMsPer50, counter::kDroppedVideoPackets);
}

void CallStats::reportTraffic(Counters& counters) {
  const RtcParameters& parameters = m_context.parameters();
  counters.set(counter::kSentKbps, m_totalKbps.sent);
  counters.set(counter::kReceivedKbps, m_totalKbps.received);
  counters.set(counter::kAudioSentKbps, m_audioKbps.sent);
  counters.set(counter::kAudioReceivedKbps, m_audioKbps.received);
  // Volumes are in units of 1024 bytes, while the rates above count 1000 bits to the kilobit.
  counters.set(counter::kSentKbytes, static_cast<int64_t>(m_total.txBytes / 1024));
  counters.set(counter::kReceivedKbytes, static_cast<int64_t>(m_total.rxBytes / 1024));
  counters.set(counter::kSentPacketRate, m_packetRates.sent);
  counters.set(counter::kReceivedPacketRate, m_packetRates.received);
  counters.set(counter::kDirectLinkKbps, m_directKbps);
  counters.set(counter::kDirectLinkDelayMs, m_manager.getDirectLinkDelay());
  counters.set(counter::kPeerMessagesSentKbps, m_peerKbps.sent);
  counters.set(counter::kPeerMessagesReceivedKbps, m_peerKbps.received);
  counters.set(counter::kReportKbps, m_reportKbps);
  // stats() counts ourselves among the users, hence one less.
  counters.set(counter::kRemoteUsers, stats().users - 1);
  // One bit for each mute, from the lowest: own audio, the peers' audio, own video, the peers'
  // video. With own audio and the peers' video muted it is 1 + 8 = 9. The shift binds tighter than
  // the "or", so no parentheses are needed.
  counters.set(counter::kMutes, parameters.audio.muteMe() | parameters.audio.mutePeers() << 1 |
                                    parameters.video.muteMe() << 2 | parameters.video.mutePeers() << 3);
  counters.set(counter::kClientRole, m_context.clientRole());
}

}  // namespace vocta::rtc
