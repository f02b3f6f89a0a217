#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "call_engine/call_companions.h"
#include "common/signal.h"
#include "context/call_context.h"
#include "context/video_stats_report.h"
#include "orvex/counter_tables.h"
#include "protocol/address_entry.h"

namespace vocta::rtc {

class PelkoHeader;
class ReportItem;

// Turns what happens in one call into reports for the engine's report service: each event that it hears of,
// the counters that come with some of them, and now and then the slots that others have filled.
//
// Operations answer what the report service answers, or -4 when the engine has none.
class CallReporter : public ICallReporter, public SlotOwner {
 public:
  explicit CallReporter(CallContext& context);

  std::span<int32_t> counters() override { return m_counterValues; }
  void reportCounters() override;
  int reportWebAgentVideoStats(const WebAgentVideoStats& stats) override;
  int reportNetOb2(std::string_view text) override;
  int reportNetOb3(std::string_view packed) override;
  int reportNetOb4(std::string_view packed) override;

  // Also reports ratings of a call that has ended. The engine must have an application id, and `callId` must
  // not be empty.
  static int reportRating(RtcContext& engine, const std::string& callId, int32_t rating,
                          const std::string& description);

 private:
  struct Counter {
    int32_t id;
    int64_t value;  // its low 32 bits are sent
  };
  // The ids under which freezes and long losses are reported depend on this, and on the kind of member.
  enum class FreezeKind { kLocalVideoUplink, kRemoteVideoDownlink, kRemoteAudioDownlink };

  static int sendReportItem(const ReportItem& item, RtcContext& engine, int retries);
  // The header names the session and the time.
  PelkoHeader counterHeader() const;

  // --- Events (call_reporter.cc)
  // This header also names the channel and the user, as far as they are known.
  PelkoHeader eventHeader() const;
  // These headers also tell the time since the join.
  PelkoHeader timedHeader() const;
  PelkoHeader timedHeader(int64_t elapsedMs) const;
  template <class Record>
  int sendEvent(const PelkoHeader& header, Record& record);
  template <class Record>
  int sendPacked(std::string_view packed);
  template <class Record>
  void describeWifi(Record& record) const;
  template <class Record>
  void describeSignal(Record& record) const;

  void onJoinChannel(const JoinChannelCommand& request);
  void onVocsResult(const VocsResult& result);
  void onVosLoginResult(const VosLoginResult& result);
  void onPeerOnline(uint32_t uid, int elapsedMs);
  void onLeaveChannel();
  void onFirstVideoFrameDrawn(bool local, uint32_t uid, int width, int height, int elapsedMs);
  void onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsedMs);
  void onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType);
  void onVideoStreamSwitch(const VideoStreamSwitchEvent& event);
  void onP2pOpened();
  void onP2pIceJoined(uint32_t uid, uint64_t openMs, const std::map<AddressEntry, AddressEntry>& seenAs,
                      const AddressList& localAddresses);
  void onP2pStunStarted(uint32_t uid, uint64_t openMs, uint64_t joinMs);
  void onP2pStunSucceeded(uint32_t uid, uint64_t openMs, uint64_t joinMs, uint64_t startMs,
                          const std::string& peerAddress);
  void onP2pFirstData(uint32_t uid, uint64_t openMs, uint64_t joinMs, uint64_t startMs, uint64_t successMs);
  void onP2pSwitched(int status);
  void onP2pStunStat(const P2pStunStat& stat);

  // --- Counters (call_reporter_counters.cc)
  void onAudioJitterStats(const VosAudioReceiveReport& report);
  void onVideoStats(const std::shared_ptr<VideoStatsReport>& report);
  void reportSentVideo(const VideoStatsReport& report);
  void reportReceivedVideo(const VideoStatsReport::Remote& user);
  void onDataStreamStats(uint32_t uid, uint16_t streamWord, const PeerNetStat& stat);
  void onDataStreamError(const StreamMessageError& error);

  void addFreezes(std::vector<Counter>& counters, FreezeKind kind, int32_t count, int32_t totalMs) const;
  // Without `peer` the counters are the local user's.
  int sendEventCounters(std::optional<uint32_t> peer, const std::vector<Counter>& counters);
  bool passesReportLevel(uint32_t uid, int32_t id, int32_t value);
  bool shouldReportCounter(size_t slot) const;
  void finishCounterRound();

  CallContext& m_context;
  std::array<int32_t, counter::kSlots> m_counterValues{};
  std::array<int32_t, counter::kSlots> m_previousCounterValues{};  // at the last periodic report
  std::unordered_map<uint32_t, std::unordered_map<int32_t, int32_t>> m_lastSentValues;  // by user and id
  bool m_firstPeerReported = false;
};

}  // namespace vocta::rtc
