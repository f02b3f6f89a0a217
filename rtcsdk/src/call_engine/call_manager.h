#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "call_engine/call_companions.h"
#include "call_engine/encryption/packet_hook.h"
#include "call_engine/links/repeated_packet_sender.h"
#include "call_engine/links/rexfer_cache.h"
#include "call_engine/links/vos_controller.h"
#include "call_engine/statistics/call_stats.h"
#include "call_engine/streams/bitrate_adjuster.h"
#include "common/signal.h"
#include "context/call_services.h"
#include "network/timer.h"
#include "protocol/peer_messages.h"

namespace vocta::rtc {

class CallContext;

// The filters that a packet passes, one after the other. A filter that answers anything but 0 ends the
// packet's way.
template <class P>
class FilterChain {
 public:
  using Filter = std::function<int(P&)>;

  void add(Filter filter) { m_filters.push_back(std::move(filter)); }
  bool empty() const { return m_filters.empty(); }
  int run(P& packet) const {
    for (const Filter& filter : m_filters) {
      if (const int result = filter(packet)) return result;
    }
    return 0;
  }

 private:
  std::vector<Filter> m_filters;
};

// The hub of one call: every packet of media and data passes here on its way in or out, and so does
// everything that the members of a channel tell each other. Lives from the start of a call or echo test to
// its end.
class CallManager : public ICallManager, public SlotOwner {
 public:
  CallManager(CallContext& context, const CallCompanions& companions);
  ~CallManager() override;

  int join(const JoinChannelCommand& request) override;
  int leave() override;
  int startEchoTest() override;
  int stopEchoTest() override;
  int requestClientRoleChange() override;

  PacketProcessor* packetProcessor() override { return m_packetHook.get(); }

  void sendAudioPacket(AudioLinkPacket& packet) override;
  void sendVideoPacket(VideoLinkPacket& packet) override;
  void sendEngineMessage(const std::string& packed, bool toServer) override;
  int sendStreamMessage(uint16_t streamId, uint32_t sequence, const std::string& data) override;
  int sendStreamResendRequest(const std::string& packed) override;
  int sendTacticsMessage(const std::string& packed) override;
  void sendVideoRexferRequest(uint32_t uid, uint32_t timeMs, const std::set<uint16_t>& seqs,
                              uint8_t streamType) override;

  void onAudioPacket(AudioLinkPacket& packet) override;
  void onVideoPacket(VideoLinkPacket& packet) override;
  void onPeerMessage(PeerLinkPacket& packet) override;
  void onCompatPeerMessage(PeerLinkPacket& packet);
  void onStreamMessage(StreamLinkPacket& packet) override;
  void onStreamMessageResend(StreamLinkPacket& packet) override;
  void onServerEngineMessage(uint32_t uid, std::string_view message);

  void onLinkStateChanged(int linkId, int code) override;
  void onLinkJoined(int linkId) override;
  void updateRtt() override;
  uint32_t getJoinedLinkCount() const override;
  int setLinkCount(uint32_t count) override;
  int shutDownLink(int linkId) override;

  ICallReporter* reporter() const override { return m_reporter.get(); }
  std::optional<uint32_t> cpuFigure() const override;
  std::span<int32_t> reportCounters() override;
  int reportWebAgentVideoStats(const WebAgentVideoStats& stats) override;
  void onRemoteAudioStat(const RemoteAudioStat& stat) override;
  void onVideoCodecStat(const VideoStatsReport& report) override;

  // The caches hold what was sent lately; they are null when the call doesn't keep it.
  const RexferCache* audioCache() const { return m_audioCache.get(); }
  const VideoRexferCache* videoCache() const { return m_videoCache.get(); }
  const StreamRexferCache* streamCache() const override { return m_streamCache.get(); }

  void countPeerBytesSent(size_t bytes);
  void countPeerBytesReceived(size_t bytes);
  // Returns null before the join.
  CallStats* getCallStats() const { return m_stats.get(); }
  // Both return 0 without a direct link.
  uint32_t getDirectLinkBytes() const { return m_directLink ? m_directLink->transferredBytes() : 0; }
  uint16_t getDirectLinkDelay() const { return m_directLink ? m_directLink->peerDelay() : 0; }
  INetObserver* netObserver() const { return m_netObserver.get(); }
  PacketHook* packetHook() const { return m_packetHook.get(); }

 private:
  enum class Relay { kNormal, kCompatible };

  void connectSignals();
  void createCallServices(const CallCompanions& companions);
  void buildMediaChains();
  void rememberSession();
  void forgetSession();

  // --- Peers (call_manager_peers.cc)
  bool isAnnouncementAllowed() const;
  void announceMute(std::unique_ptr<RepeatedPacketSender>& notice, const Packet& command);
  void sendPeerState();
  void sendVideoStateReport();
  int sendToPeers(const Packet& command, bool allowedForAudience);
  int sendToPeers(std::string_view packed, bool allowedForAudience);
  void sendByCompatibleRelay(const Packet& command);
  void dispatchPeerCommand(const PeerLinkPacket& carrier, Unpacker& unpacker, uint32_t key, Relay relay);
  bool runPeerCommand(const PeerLinkPacket& carrier, Unpacker& unpacker, uint32_t key, Relay relay);
  void onEngineMessage(uint32_t uid, const PeerEngineMessage& message, Relay relay);
  void onPeerState(uint32_t uid, const PeerStateMessage& state);
  void onRelayedAudio(const PeerLinkPacket& carrier, const VosAudioPacket& message);
  void onCodecSwitch(uint32_t uid, const PeerCodecSwitch& command);
  void switchAudioCodec(uint8_t codec);
  void switchVideoCodec(uint8_t codec);

  void onStateTimer();
  void sendStreamPacket(const StreamLinkPacket& packet);
  void repeatFirstStreamMessage(uint16_t streamId);
  void repeatUnheardStreamMessages();
  void repeatLastStreamMessages();
  void startStreamSync();
  void onStreamSyncTimer();
  void startConnectionLostTimer();
  void onConnectionLost();
  void onClientRoleChanged(int oldRole, int newRole);
  void onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType);

  CallContext& m_context;
  std::unique_ptr<ICallReporter> m_reporter;
  std::unique_ptr<RexferCache> m_audioCache;
  std::unique_ptr<VideoRexferCache> m_videoCache;
  std::unique_ptr<StreamRexferCache> m_streamCache;
  std::unique_ptr<BitrateAdjuster> m_bitrateAdjuster;
  std::unique_ptr<INetObserver> m_netObserver;
  std::unique_ptr<PacketHook> m_packetHook;

  FilterChain<AudioLinkPacket> m_outgoingAudio;
  FilterChain<AudioLinkPacket> m_incomingAudio;
  FilterChain<VideoLinkPacket> m_outgoingVideo;
  FilterChain<VideoLinkPacket> m_incomingVideo;

  std::unique_ptr<VosController> m_vos;
  std::unique_ptr<IDirectLink> m_directLink;
  std::unique_ptr<CallStats> m_stats;
  std::unique_ptr<Timer> m_connectionLostTimer;
  std::unique_ptr<Timer> m_stateTimer;
  std::unique_ptr<Timer> m_streamSyncTimer;
  std::unique_ptr<RepeatedPacketSender> m_audioMuteNotice;
  std::unique_ptr<RepeatedPacketSender> m_videoMuteNotice;

  uint16_t m_peerPacketSeq = 0;
  uint64_t m_lastVideoStateReportMs = 0;  // 0 before the first of each connection
  uint64_t m_audienceGraceEndMs = 0;
  uint64_t m_apartSinceMs = 0;  // when the last interruption began; 0 before the first
  // A peer was heard that knows only the older relay: engine messages go to it by that relay.
  bool m_usesCompatibleRelay = false;
};

}  // namespace vocta::rtc
