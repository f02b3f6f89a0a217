#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "call_engine/call_companions.h"
#include "common/signal.h"
#include "context/call_context.h"
#include "network/timer.h"
#include "protocol/call_events.h"
#include "tactics/link_stats.h"
#include "tactics/tactics_config.h"
#include "tactics/video_windows.h"

namespace vocta::rtc::netob {

// What the tactics engines of calls and of broadcasts both do: they see every packet without ever keeping
// one, hear the call's statistics, tell the other members a summary every two seconds, and grade the network
// for the application. What they make of it all is their own.
class NetObserverBase : public INetObserver, public SlotOwner {
 public:
  int onOutgoingAudio(AudioLinkPacket& packet) override;
  int onIncomingAudio(AudioLinkPacket& packet) override;
  int onOutgoingVideo(VideoLinkPacket& packet) override;
  int onIncomingVideo(VideoLinkPacket& packet) override;
  void onPeerMessage(uint32_t uid, std::string_view message) override;
  void onPeerState(uint32_t uid, const PeerStateMessage& state) override {}
  void reportNetworkQuality() override;

 protected:
  // A loss in percent, each way.
  struct Losses {
    uint32_t up = 0;
    uint32_t down = 0;
  };
  // Grades go from 1 (excellent) to 5 (very bad); 0 is unknown, 6 down.
  struct Grades {
    int tx = 0;
    int rx = 0;
  };
  struct AudioPeerStats {
    AudioReception heard;  // since the last tick
    Losses told;           // of its own links
    std::optional<uint64_t> toldAtMs;
    int32_t networkType = 0;  // as told last
  };

  NetObserverBase(CallContext& context, int32_t defaultBadLoss);

  // These losses are sent as `uQos` and `dQos`.
  virtual Losses ownLosses() const = 0;
  virtual Grades ownGrades() const = 0;
  virtual Grades peerGrades(const AudioPeerStats& peer) const = 0;
  // Returns how often each message to the peers is sent, at most three times. With less than 1 none is sent.
  virtual int32_t wantedCopies(uint32_t uplinkLoss) const = 0;
  virtual uint32_t codecId() const = 0;
  // Returns whether the report servers get the summaries too.
  virtual bool reportsSummaries() const = 0;
  // Returns what the log's line about the sent video says of the error correction.
  virtual std::string fecText() const = 0;

  virtual void onJoinChannel(const JoinChannelCommand& request) = 0;
  virtual void onLinkQos(uint32_t linkId, const LinkQuality& quality) = 0;
  virtual void onVideoStat(const std::shared_ptr<VideoStatsReport>& report);
  virtual void onPeerAudioStat(const TacticsAudioStat& stat) {}
  // Called when this device turned out poor, or a web user came.
  virtual void onConstraintAdded() {}

  void reportJoin(const VideoSettings& profile);
  void reportText(const std::string& text) const;
  size_t peerCount() const;

  CallContext& m_context;
  const TacticsConfig m_config;
  TacticsRule m_currentRule;
  std::map<uint32_t, LinkStats> m_linkStats;
  std::map<uint32_t, AudioPeerStats> m_audioPeers;
  SentVideoStats m_sentVideo;
  bool m_sendingVideo = false;  // at the last tick
  // Once true, these stay true.
  bool m_videoStatReceived = false;
  bool m_webPeer = false;
  bool m_localPoorDevice = false;
  bool m_peerPoorDevice = false;

 private:
  // --- What this client hears (net_observer_base.cc)
  void onAudioTransportStat(uint32_t uid, const PeerNetStat& stat);
  void onVideoTransportStat(uint32_t uid, const PeerNetStat& stat);
  void onAudioReceiveReport(const VosAudioReceiveReport& report);
  void onEndpointQuality(const EndpointQuality& quality);
  void onWebPeerJoined(uint32_t uid, const PeerCodecSwitch& command);
  void onPeerOffline(uint32_t uid, int reason);
  void readPeerAudioStat(uint32_t sender, Unpacker& unpacker);

  // --- What this client tells (net_observer_summaries.cc)
  void onStatsTimer();
  TacticsSender nextSender(uint32_t& seq) const;
  void sendAudioStat();
  void reportAudio(const TacticsSender& self, const TacticsAudioStat& stat) const;
  void sendVideoStat();
  void logSentVideo(const TacticsVideoReport& report) const;
  void sendToPeers(const std::string& packed, uint32_t uplinkLoss) const;
  void startWindow();
  ICallReporter* reporter() const;

  std::map<uint32_t, VideoPeerStats> m_videoPeers;
  AudioReception m_audioQuality;  // of whoever was measured last
  uint32_t m_sentAudioPackets = 0;
  uint32_t m_receivedAudioPackets = 0;
  uint64_t m_lastAudioReceivedMs = 0;
  uint64_t m_lastVideoReceivedMs = 0;
  uint32_t m_cpuUsage = 0;
  uint32_t m_audioStatSeq = 0;
  uint32_t m_videoStatSeq = 0;
  std::unique_ptr<Timer> m_statsTimer;
};

// Returns the number by which the messages name a codec, or 0 for any other.
uint32_t tacticsCodecId(std::string_view codec);

}  // namespace vocta::rtc::netob
