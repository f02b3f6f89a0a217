#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>

#include "common/signal.h"
#include "context/call_services.h"
#include "network/timer.h"
#include "p2p/remote_peer.h"

namespace vocta::rtc {

struct PeerMute;

// The remote users of one call: whoever sends anything is online, until it says good-bye or falls silent.
class PeerManager : public IPeerManager, public SlotOwner {
 public:
  explicit PeerManager(CallContext& context);
  ~PeerManager() override;

  int onAudioPacket(AudioLinkPacket& packet) override;
  int onVideoPacket(VideoLinkPacket& packet) override;
  int onPeerMessage(PeerLinkPacket& packet) override;
  int onStreamMessage(StreamLinkPacket& packet) override;
  int onStreamMessageResend(StreamLinkPacket& packet) override;
  void onStreamSync(const VosStreamSync& sync) override;

  size_t peerCount() const override { return m_peers.size(); }
  bool hasPeer(uint32_t uid) override { return findPeer(uid) != nullptr; }
  uint64_t lastVideoTime() const override { return m_lastVideoMs; }
  void touchPeer(uint32_t uid) override;
  void removePeer(uint32_t uid, OfflineReason reason, std::optional<uint16_t> quitClock = {}) override;

  bool setPeerDelay(uint32_t uid, uint16_t delayMs) override;
  bool getPeerDelay(uint32_t uid, uint16_t& delayMs) override;
  void setVideoStreamDelay(int baseMs) override;

  bool setPeerAudioMuted(uint32_t uid, bool muted) override;
  bool setPeerVideoMuted(uint32_t uid, bool muted) override;
  void setPeerRemoteState(uint32_t uid, uint32_t state) override;

  // The setters answer whether that changed anything, the others whether the user is here.
  bool setLocalAudioMuted(uint32_t uid, bool muted) { return setState(uid, kLocalAudioMuted, muted); }
  bool setLocalVideoMuted(uint32_t uid, bool muted) { return setState(uid, kLocalVideoMuted, muted); }
  bool isLocalAudioMuted(uint32_t uid, bool& muted) { return getState(uid, kLocalAudioMuted, muted); }
  bool isLocalVideoMuted(uint32_t uid, bool& muted) { return getState(uid, kLocalVideoMuted, muted); }
  bool isRemoteAudioMuted(uint32_t uid, bool& muted) { return getState(uid, kRemoteAudioMuted, muted); }
  bool isRemoteVideoMuted(uint32_t uid, bool& muted) { return getState(uid, kRemoteVideoMuted, muted); }
  bool getPeerState(uint32_t uid, uint16_t& state);  // a bit for each PeerStateBit

  // These give the percentage of the voice packets that were lost or came 800 ms late: of one user, and of
  // the worst.
  bool getAudioLateRate(uint32_t uid, uint16_t& percent);
  uint8_t getMaxAudioLateRate() const;

  bool getRequestedVideoStreamType(uint32_t uid, int& type) override;
  bool getVideoStreamType(uint32_t uid, int& type) override;
  bool hasVideoMark(uint32_t uid, bool& mark) override { return getState(uid, kVideoMark, mark); }

  void getUserStates(std::vector<RemoteStreamState>& states) override;
  void updatePeerVideoInfo(const PeerVideoInfo& info) override;
  uint32_t getPeerLinkValue(uint32_t uid) override;
  bool collectLostAudioSeqs(const AudioLinkPacket& packet, uint16_t lastSequence,
                            std::set<uint16_t>& lost) override;

 private:
  // What a user that is not online will come back with.
  struct SavedPeerState {
    int requestedStreamType = 0;
    PeerMoment leaving;  // never, for a user that was not online yet
    PeerState state;
  };
  using Peers = std::unordered_map<uint32_t, RemotePeer>;

  RemotePeer* findPeer(uint32_t uid);
  bool setState(uint32_t uid, PeerStateBit bit, bool value);
  bool getState(uint32_t uid, PeerStateBit bit, bool& value);
  // The sender of a packet, who comes online with its first one; null when the packet must be dropped.
  RemotePeer* findOrAddPeer(const LinkPacket& packet);
  RemotePeer* findWriter(const StreamLinkPacket& packet);
  RemotePeer* welcome(const LinkPacket& packet);
  Peers::iterator takeOffline(Peers::iterator peer, OfflineReason reason,
                              std::optional<uint16_t> quitClock = {});

  void startTimers();
  void onHousekeepingTimer();
  void onResendTimer();
  void checkPeers(uint64_t nowMs);
  void onSwitchVideoStream(uint32_t uid, int type);
  void onClientRoleChanged(int oldRole, int newRole);
  void onMutePeer(const PeerMute& request, PeerStateBit bit);

  void notifyAudioMuted(uint32_t uid, bool muted);
  void notifyVideoMuted(uint32_t uid, bool muted);
  void notifyVideoEnabled(uint32_t uid, bool enabled);

  CallContext& m_context;
  std::unique_ptr<Timer> m_housekeepingTimer;
  std::unique_ptr<Timer> m_resendTimer;
  Peers m_peers;
  std::unordered_map<uint32_t, SavedPeerState> m_savedStates;
  uint64_t m_lastHousekeepingMs = 0;
  uint64_t m_awakeSinceMs = 0;  // since this machine last stood still, as in a sleep
  uint64_t m_lastSweepMs;
  uint64_t m_lastVideoMs = 0;
};

}  // namespace vocta::rtc
