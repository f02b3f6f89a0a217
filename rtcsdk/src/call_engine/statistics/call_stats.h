#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "call_engine/statistics/endpoint_quality_monitor.h"
#include "context/call_services.h"
#include "mediacore/engine_events.h"
#include "network/network_engine.h"
#include "network/timer.h"
#include "protocol/link_packet.h"
#include "rtc/rtc_engine_event_handler.h"

namespace vocta::rtc {

class CallContext;
class CallManager;

// Writes a duration as "1h2m5s".
std::string durationText(uint32_t seconds);
// Writes a number of bytes as "1.512K": whole units of 1024, and behind the point what is left, in the next
// smaller unit.
std::string byteCountText(uint32_t bytes);

// Measures one call: tells the application its statistics every two seconds and at the end, and fills the
// quality report.
class CallStats : public SlotOwner {
 public:
  CallStats(CallContext& context, CallManager& manager);
  ~CallStats();

  void onAudioFrameSent(const AudioLinkPacket& packet);
  void onAudioPacketSent(const AudioLinkPacket& packet, bool ok);
  void onVideoFrameSent(const VideoLinkPacket& packet);
  void onVideoPacketSent(const VideoLinkPacket& packet, bool ok);
  // `isConsumed` says that one of the call's filters kept the packet.
  void onAudioPacketReceived(size_t payloadSize, bool isConsumed, uint64_t handlingMs);
  void onVideoPacketReceived(size_t payloadSize, uint8_t flags, bool isConsumed, uint64_t handlingMs);
  void onRemoteAudioStat(const RemoteAudioStat& stat);
  void onVideoCodecStat(const VideoStatsReport& report);
  void countPeerBytesSent(size_t bytes) { m_peerBytes.sent += static_cast<uint32_t>(bytes); }
  void countPeerBytesReceived(size_t bytes) { m_peerBytes.received += static_cast<uint32_t>(bytes); }

  // Returns the process's load in 0.01 %.
  uint32_t cpuFigure() const { return static_cast<uint32_t>(m_monitor.appCpu()); }

 private:
  // One kind of traffic in both directions: bytes since the last tick, or kbit/s.
  struct TwoWay {
    uint32_t sent = 0;
    uint32_t received = 0;
  };
  struct MediaPackets {
    uint32_t sent = 0;
    uint32_t silent = 0;
    uint32_t received = 0;
    uint32_t sendFailures = 0;
    uint32_t consumed = 0;
  };
  // What the media engine measured of our video, or of all the others', since the last quality report.
  struct VideoSums {
    std::vector<int64_t> figures;
    int64_t reports = 0;
    int64_t periodMs = 0;
    int64_t codecMs = 0;
    int64_t codecFrames = 0;
  };
  class Counters;

  void onTimer();
  void update(uint32_t elapsedMs);
  uint32_t elapsedSinceTick(uint64_t nowMs) const;
  RtcStats stats() const;
  void logSummary();
  void report(uint32_t elapsedMs);
  void reportEngineEvents(Counters& counters, uint32_t elapsedMs);
  void warnOfSlowDevices(int64_t captureRate, int64_t playoutRate);
  void reportRemoteAudio(Counters& counters);
  void reportVideo(Counters& counters);
  void reportPackets(Counters& counters, uint32_t elapsedMs);
  void reportHooks(Counters& counters);
  void reportTraffic(Counters& counters);

  CallContext& m_context;
  CallManager& m_manager;
  EndpointQualityMonitor m_monitor;
  const TrafficCounters m_start;  // the engine's traffic before the call
  const uint64_t m_startMs;
  uint64_t m_lastTickMs = 0;  // 0 before the first
  uint64_t m_lastSummaryMs = 0;
  uint64_t m_lastReportMs = 0;

  TrafficCounters m_total;  // of the call, at the last tick
  TwoWay m_totalKbps;
  TwoWay m_packetRates;
  TwoWay m_peerBytes;
  TwoWay m_peerKbps;
  TwoWay m_audioBytes;
  TwoWay m_audioKbps;
  TwoWay m_videoBytes;
  TwoWay m_videoKbps;
  uint32_t m_reportBytes = 0;
  uint32_t m_reportKbps = 0;
  uint32_t m_directBytes = 0;
  uint32_t m_directKbps = 0;

  // What follows was counted since the last quality report.
  MediaPackets m_audioPackets;
  MediaPackets m_videoPackets;
  uint32_t m_remoteAudioSums[6] = {};
  uint32_t m_remoteAudioMs = 0;
  VideoSums m_sentVideo;
  VideoSums m_receivedVideo;
  media::ChatEngineEventData m_lastEvents;
  bool m_wereDevicesRestarted = false;
  uint8_t m_lastAudioType = 0;
  uint8_t m_lastVideoCodec = 0;
  bool m_isVideoEncodedByHardware = false;

  std::unique_ptr<Timer> m_timer;
};

}  // namespace vocta::rtc
