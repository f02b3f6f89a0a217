#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "call_engine/call_companions.h"
#include "call_engine/links/link_messages.h"
#include "common/signal.h"
#include "network/udp_server.h"
#include "p2p/direct/peer_entry.h"

namespace vocta::rtc {

// The way without a server between the two users of a call. It opens once the directory has named the
// channel, and registers with the ICE servers. They tell both clients where the other may be; the clients
// probe those addresses until one answers, and go on probing each second to know the delay.
//
// While it is usable it takes video, data streams and what the peers tell each other. Speech never goes this
// way. When the peer stops answering, all that goes through the servers again; after thirty seconds the path
// is given up.
//
// ICE servers ask for no ticket, so only a user whom the media servers have shown counts as the peer.
class P2pTransport : public IDirectLink, public SlotOwner {
 public:
  static constexpr int kLinkId = 9;

  explicit P2pTransport(CallContext& context, int linkId = kLinkId);

  bool isUsable() const override;
  uint16_t peerDelay() const override;
  uint32_t transferredBytes() const override { return m_attempt.bytesSent; }
  // Always declines: speech stays on the servers' links.
  bool sendAudioPacket(const AudioLinkPacket&) { return false; }
  // Drops all that are not of the main stream.
  bool sendVideoPacket(const VideoLinkPacket& packet) override;
  bool sendPeerMessage(const PeerLinkPacket& packet) override;
  bool sendStreamMessage(const StreamLinkPacket& packet) override;
  bool sendStreamSync(uint16_t streamId, uint32_t counter, uint32_t lastSeq) override;
  bool sendStreamResendRequest(std::string_view packed) override;

  // Returns nothing unless the user is connected.
  std::optional<uint16_t> getPeerDelay(uint32_t uid) const;
  bool isDelayWithinThreshold() const;

 private:
  // All that a reset forgets. Times of stages are on the wall clock, and 0 before the stage.
  struct Attempt {
    bool isOpened = false;
    uint32_t cid = 0;
    std::string resource;
    std::string peerId;
    AddressList localAddresses;
    std::string publicAddressText;
    IcePeerList icePeers;  // we are among them

    // The ICE server last ordered these values.
    uint32_t mode = 0;
    uint32_t disable = 0;
    uint16_t delayThresholdMs = 0;

    PeerMap candidates;  // listed by an ICE server
    PeerMap connecting;  // being probed
    PeerMap connected;
    PeerMap dead;  // for the log

    bool isMultiUser = false;  // a third user was seen
    bool isSwitched = false;   // media are sent this way
    uint32_t bytesSent = 0;
    std::optional<uint64_t> lastMediaMs;  // steady clock, from the peer
    std::optional<uint64_t> moveMs;       // steady clock, when we began to send from another address

    uint64_t openMs = 0;
    uint64_t joinMs = 0;
    uint64_t stunStartMs = 0;
    uint64_t stunSuccessMs = 0;
    bool hasSentData = false;
  };

  // --- Life, and the ICE servers (p2p_transport.cc)
  void onVosListReceived(const VocsResult& result);
  void onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType);
  // Both answer 0, -4 on a network without IPv4, or -13 without a socket.
  int open();
  int openSocket();
  void reset();
  void onTimer();
  void followMove(uint64_t nowMs);
  void joinIceServers();
  void pingIceServers();
  void quitIceServers();
  void checkIceServers(uint64_t nowMs);
  template <class M>
  void handle(void (P2pTransport::*method)(const M&, const SocketAddress&));
  // Calls the method for a message only when it comes from an ICE server and is for us.
  template <class M>
  void obey(void (P2pTransport::*method)(const M&));
  void onIceJoinResponse(const IceJoinResponse& response, const SocketAddress& sender);
  void acceptJoin(IceServer& server, const IceJoinResponse& response);
  void onIcePong(const IcePong& pong, const SocketAddress& sender);
  void onIceQuitResponse(const IceQuitResponse& response);
  void onPeerChangeAddr(const IcePeerAddressChanged& notice);
  IceIdentity identity() const;
  bool checkIdentity(const IceIdentity& named) const;
  bool isCrowded() const { return m_attempt.icePeers.size() > 2; }
  int msSinceJoin() const;
  void reportLinkState(int code) const;

  // --- Finding the peer (p2p_transport_peers.cc)
  void restartCandidates(const IcePeerList& peers);
  void addCandidate(const IcePeerInfo& peer);
  void onIceStartStun(const IceStartStun& order);
  void pingPeer(const PeerEntry& peer);
  void onPeerPing(const PeerPing& ping, const SocketAddress& sender);
  void onPeerPong(const PeerPong& pong, const SocketAddress& sender);
  // Returns null unless the peer is connected afterwards.
  PeerEntry* connectPeer(const IcePeerInfo& peer, const SocketAddress& address);
  void reportStunSuccess(uint32_t uid, const SocketAddress& address);
  void reportStunResult(uint16_t code, const PeerEntry& peer) const;
  void checkPeers(uint64_t nowMs);
  void buryTimedOut(PeerMap& peers, uint64_t nowMs);

  // --- Media (p2p_transport_media.cc)
  bool checkReady();
  bool isPeerListening() const;
  void announceSwitch(bool isDirect);
  void sendToConnectedPeers(const Packet& message);
  void sendBuffer(std::span<const uint8_t> datagram);
  void registerMediaHandlers();
  // Calls the method for a message only when it comes from the connected peer and is in its name.
  template <class M>
  void carry(void (P2pTransport::*method)(const M&, const Arrival&));
  bool isConnectedPeer(uint32_t uid, const SocketAddress& address) const;
  void onAudioPacket(const P2pAudioPacket& message, const Arrival& arrival);
  template <class M>
  void onVideoPacket(const M& message, const Arrival& arrival);
  void onPeerMessage(const VosPeerMessage& message, const Arrival& arrival);
  void onStreamMessage(const VosStreamMessage& message, const Arrival& arrival);
  void onStreamResendRequest(const VosStreamResendRequest& request, const Arrival& arrival);
  void onStreamMessageResend(const VosStreamMessageResend& message, const Arrival& arrival);
  void onStreamSync(const VosStreamSync& sync, const Arrival& arrival);

  CallContext& m_context;
  int m_linkId;  // 0 after a reset
  PacketDispatcher m_dispatcher;
  udp_server m_socket;
  std::unique_ptr<Timer> m_timer;
  // These two outlast a reset.
  IceServerList m_iceServers;
  bool m_peerUsesStream0 = false;  // its last video came in the older form
  Attempt m_attempt;
};

}  // namespace vocta::rtc
