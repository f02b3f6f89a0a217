// The numbers that a call reports: those that come with an event, and the slots that others fill.

#include <algorithm>

#include "common/log.h"
#include "network/network_info.h"
#include "orvex/call_reporter.h"
#include "orvex/report_kinds.h"
#include "protocol/vos_messages.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {
namespace {

constexpr int kCounterRetries = 2;
constexpr int32_t kFirstDataStreamId = 200;  // from here on levels don't count

constexpr size_t kSlotsOn2G[] = {
    counter::kCaptureCallRate,       counter::kPlayoutCallRate,    counter::kMutes,
    counter::kLongestCallbackWaitMs, counter::kSentKbps,           counter::kReceivedKbps,
    counter::kSentPacketRate,        counter::kReceivedPacketRate, counter::kDirectLinkKbps};
constexpr size_t kSlotsSentUnchanged[] = {counter::kMutes,          counter::kLongestCallbackWaitMs,
                                          counter::kSentKbps,       counter::kReceivedKbps,
                                          counter::kSentKbytes,     counter::kReceivedKbytes,
                                          counter::kSentPacketRate, counter::kReceivedPacketRate,
                                          counter::kDirectLinkKbps};

enum Member { kCaller, kBroadcaster, kAudience, kPromotedAudience, kMemberKinds };
struct FreezeIds {
  int32_t count;
  int32_t totalMs;
  const char* name;
};
// The rows are in the order of FreezeKind, the columns in that of Member.
constexpr FreezeIds kFreezeIds[][kMemberKinds] = {
    {{156, 157, "VIDEO_LOCAL_UPLINK communication"},
     {162, 163, "VIDEO_LOCAL_UPLINK Broadcaster"},
     {168, 169, "VIDEO_LOCAL_UPLINK Audience"},
     {168, 169, "VIDEO_LOCAL_UPLINK VIP Audience"}},
    {{152, 153, "VIDEO_REMOTE_DOWNLINK communication"},
     {158, 159, "VIDEO_REMOTE_DOWNLINK Broadcaster"},
     {164, 165, "VIDEO_REMOTE_DOWNLINK Audience"},
     {164, 165, "VIDEO_REMOTE_DOWNLINK VIP Audience"}},
    {{154, 155, "AUDIO_REMOTE_DOWNLINK communication"},
     {160, 161, "AUDIO_REMOTE_DOWNLINK Broadcaster"},
     {166, 167, "AUDIO_REMOTE_DOWNLINK Audience"},
     {166, 167, "AUDIO_REMOTE_DOWNLINK VIP Audience"}},
};

std::optional<Member> memberKind(const CallContext& call) {
  const int32_t profile = call.parameters().session.channelProfile();
  if (profile == kChannelCommunication) return kCaller;
  if (profile != kChannelLiveBroadcasting) return std::nullopt;
  if (call.clientRole() == kRoleAudience) return kAudience;
  if (call.clientRole() != kRoleBroadcaster) return std::nullopt;
  return call.session().roleUpgraded ? kPromotedAudience : kBroadcaster;
}

// Returns nothing for a stream that isn't reported.
std::optional<int32_t> dataStreamNumber(uint16_t streamWord) {
  constexpr int32_t kNumberBits = 0x3fff, kLastStream = 5;
  const int32_t number = streamWord & kNumberBits;
  return number >= 1 && number <= kLastStream ? std::optional(number) : std::nullopt;
}

bool contains(std::span<const size_t> slots, size_t slot) {
  return std::ranges::find(slots, slot) != slots.end();
}

void addCounter(PelkoCounter& record, int32_t id, int32_t value) {
  PelkoCounterItem& item = record.items.emplace_back();
  item.__set_id(id);
  item.__set_value(value);
}

}  // namespace

// --- With an event

void CallReporter::onAudioJitterStats(const VosAudioReceiveReport& report) {
  std::vector<Counter> counters;
  addFreezes(counters, FreezeKind::kRemoteAudioDownlink, report.longLossBursts, report.longLossBurstsMs);
  sendEventCounters(report.user, counters);
}

void CallReporter::onVideoStats(const std::shared_ptr<VideoStatsReport>& report) {
  reportSentVideo(*report);
  for (const VideoStatsReport::Remote& user : report->remotes) reportReceivedVideo(user);
}

void CallReporter::reportSentVideo(const VideoStatsReport& report) {
  const auto& raw = report.raw;
  std::vector<Counter> counters = {
      {83, report.sentKbps},        {84, report.sentFrameRate},
      {88, report.smallSentKbps},   {89, report.smallSentFrameRate},
      {85, raw.high.width},         {86, raw.high.height},
      {87, raw.high.quantizer},     {90, raw.rttMs},
      {91, raw.lossPercent},        {92, raw.targetKbps},
      {109, raw.minFecLevel},       {110, raw.maxBandwidthKbps},
      {111, raw.longestFrameGapMs},
  };
  addFreezes(counters, FreezeKind::kLocalVideoUplink, raw.uplinkFreezes, raw.uplinkFreezeMs);
  sendEventCounters(std::nullopt, counters);
}

void CallReporter::reportReceivedVideo(const VideoStatsReport::Remote& user) {
  const auto& raw = user.raw;
  const bool isSmall = raw.streamType == media::kSmallStream;
  std::vector<Counter> counters = {
      {isSmall ? 135 : 93, user.receivedKbps},
      {isSmall ? 136 : 94, user.receivedFrameRate},
      {isSmall ? 137 : 95, user.width},
      {isSmall ? 138 : 96, user.height},
      {97, user.delayMs},
      {98, raw.lossPercentAfterFec},
      {99, isSmall},
      {100, raw.failedDecodes},
      {112, raw.longestRenderGapMs},
      {75, user.decodedFrameRate},
      {139, raw.quantizer},
  };
  addFreezes(counters, FreezeKind::kRemoteVideoDownlink, raw.freezes, raw.freezeMs);
  sendEventCounters(user.uid, counters);
}

// The ids of neighbouring streams overlap, here and below; the servers expect them so.
void CallReporter::onDataStreamStats(uint32_t uid, uint16_t streamWord, const PeerNetStat& stat) {
  const auto stream = dataStreamNumber(streamWord);
  if (!stream) return;
  sendEventCounters(uid, {{199 + *stream, stat.bitrateKbps},
                          {200 + *stream, stat.packetRate},
                          {201 + *stream, stat.jitter95 + stat.delay},
                          {202 + *stream, stat.loss}});
}

void CallReporter::onDataStreamError(const StreamMessageError& error) {
  const auto stream = dataStreamNumber(error.streamId);
  if (!stream) return;
  sendEventCounters(
      error.uid,
      {{203 + *stream, error.error}, {204 + *stream, error.missed}, {205 + *stream, error.cached}});
}

int CallReporter::reportWebAgentVideoStats(const WebAgentVideoStats& stats) {
  const auto& values = stats.counters;
  return sendEventCounters(stats.uid,
                           {{122, values[0]}, {123, values[2]}, {125, values[1]}, {124, values[3]}});
}

void CallReporter::addFreezes(std::vector<Counter>& counters, FreezeKind kind, int32_t count,
                              int32_t totalMs) const {
  const std::optional<Member> member = memberKind(m_context);
  if (!member) return;
  const FreezeIds& ids = kFreezeIds[static_cast<size_t>(kind)][*member];
  log(kLogDebug, "[cr] %s", ids.name);
  counters.insert(counters.end(), {{ids.count, count}, {ids.totalMs, totalMs}});
}

// The record is sent even when no counter passes the level.
int CallReporter::sendEventCounters(std::optional<uint32_t> peer, const std::vector<Counter>& counters) {
  const uint32_t uid = peer.value_or(0);
  PelkoCounter record;
  record.__set_items({});
  for (const Counter& counter : counters) {
    const auto value = static_cast<int32_t>(counter.value);
    if (!passesReportLevel(uid, counter.id, value)) continue;
    addCounter(record, counter.id, value);
    m_lastSentValues[uid][counter.id] = value;
  }
  PelkoHeader header = counterHeader();
  if (peer) header.__set_peer(*peer);
  return sendReportItem(toReportItem(header, record), m_context.engineContext(), kCounterRetries);
}

bool CallReporter::passesReportLevel(uint32_t uid, int32_t id, int32_t value) {
  if (id < kFirstDataStreamId && reportLevelOf(id) > m_context.parameters().session.reportLevel())
    return false;
  if (m_context.getNetworkType() != kNetwork2G) return true;
  const auto& sent = m_lastSentValues[uid];
  const auto last = sent.find(id);
  return last == sent.end() || last->second != value;
}

// --- The slots

void CallReporter::reportCounters() {
  const int32_t level = m_context.parameters().session.reportLevel();
  PelkoCounter record;
  record.__set_items({});
  for (const CounterReportRow& row : counterReportTable()) {
    if (shouldReportCounter(row.slot) && row.level <= level)
      addCounter(record, row.id, m_counterValues[row.slot]);
  }
  if (record.items.empty()) return;
  sendReportItem(toReportItem(counterHeader(), record), m_context.engineContext(), kCounterRetries);
  finishCounterRound();
}

bool CallReporter::shouldReportCounter(size_t slot) const {
  const bool hasChanged = m_counterValues[slot] != m_previousCounterValues[slot];
  if (m_context.getNetworkType() == kNetwork2G) return hasChanged && contains(kSlotsOn2G, slot);
  return hasChanged || contains(kSlotsSentUnchanged, slot);
}

// Those who hear the signal may clear their slots: that is no change to report.
void CallReporter::finishCounterRound() {
  m_context.signals().countersReported();
  m_previousCounterValues = m_counterValues;
}

}  // namespace vocta::rtc
