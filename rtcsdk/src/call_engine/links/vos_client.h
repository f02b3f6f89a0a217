#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>

#include "call_engine/links/link_messages.h"
#include "call_engine/links/paced_answers.h"
#include "call_engine/statistics/vos_qos.h"
#include "common/errors.h"
#include "common/signal.h"
#include "network/timer.h"
#include "network/udp_server.h"
#include "protocol/link_packet.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {

class CallContext;
class CallManager;

// One link of a call to one media server: logs in, keeps the link alive, and carries all that the call sends
// and receives. What it receives goes to the call manager.
//
// Operations answer 0 or the result of sending, or a negated error: -3 while the link is not joined, -5 when
// the call must not send this now.
class VosClient : public SlotOwner {
 public:
  VosClient(CallContext& context, CallManager& manager, int id);
  ~VosClient() override;

  int id() const { return m_id; }
  const SocketAddress& server() const { return m_server; }
  bool isJoined() const { return m_isJoined; }
  uint64_t lastReceiveMs() const { return m_lastReceiveMs; }
  const VosQos& qos() const { return m_qos; }

  // --- Link
  int join(const SocketAddress& server, const std::string& ticket, int tries);
  // Tries the same server again; with 0 the number of tries that are left stays. Returns -11 when there are
  // none, and -2 without the ticket that the server wants.
  int login(int tries = 0);

  // --- Audio and video
  int sendAudioPacket(const AudioLinkPacket& packet);
  int sendVideoPacket(const VideoLinkPacket& packet);
  int sendVideoRexferRequest(uint32_t user, uint32_t requestTimeMs, const std::set<uint16_t>& seqs,
                             uint8_t streamType);
  int sendRtcp(std::string_view rtcp);

  // --- Between peers, and to the server
  int sendPeerMessage(const PeerLinkPacket& packet);
  int sendCompatPeerMessage(std::string_view packed);
  int sendEnveloped(const Packet& message);
  int sendPacket(const Packet& message);
  int sendPacked(std::string_view message);
  int sendStreamMessage(const StreamLinkPacket& packet);
  int sendStreamSync(uint16_t streamId, uint32_t counter, uint32_t lastSeq);
  int sendClientRoleRequest();

 private:
  enum LogoutReason { kLeft = kErrorCanceled, kEnded = kErrorOpenChannelTimedOut };

  template <class M>
  void handle(void (VosClient::*method)(const M&)) {
    m_dispatcher.registerHandler<M>(
        [this, method](const M& message, const SocketAddress&, uint8_t) { (this->*method)(message); });
  }

  // --- Link (vos_client.cc)
  void registerHandlers();
  bool openSocket();
  void onDatagram(const SocketAddress& sender, Unpacker& unpacker, uint16_t service, uint16_t uri);
  int sendLogin();
  std::map<uint32_t, std::string> loginProperties() const;
  int bitrateLimit() const;
  int loginMode() const;
  std::string streamFlagsText() const;
  void onRepeatLogin();
  void onLoginResponse(const VosLoginResponse& response);
  void becomeJoined();
  void setState(int code, int detail);
  void logout(LogoutReason reason);
  void onLeave();
  void onKeepAlive();
  bool hasMoved() const;
  int sendPing1();
  void onPing1Response(const VosPing1Response& response);
  int send(const Packet& message);
  int sendWhenJoined(const Packet& message);
  bool isLive() const;
  Arrival arrival() const { return {.linkId = m_id, .timeMs = m_lastReceiveMs}; }

  // --- Audio and video (vos_client_media.cc)
  void registerMediaHandlers();
  bool hasMediaStreams() const { return wantsAudio() || wantsVideo(); }
  bool wantsAudio() const { return m_streamFlags & VosStreamTypeSync::kAudio; }
  bool wantsVideo() const {
    return m_streamFlags & (VosStreamTypeSync::kLowVideo | VosStreamTypeSync::kHighVideo);
  }
  template <class M>
  void onAudio(const M& message);
  void onVideo(const VosVideoPacket& message);
  template <class M>
  void onVideoOfStream(const M& message);
  void onVideoAnswer(const VosVideoRexferPacket& message);
  void requestLostAudio(const AudioLinkPacket& packet, uint16_t lastSeq);
  void requestWantedStream(const VideoLinkPacket& packet);
  void onAudioRexferRequest(const VosAudioRexferRequest& request);
  void onVideoRexferRequest(const VosVideoRexferRequest& request);
  void sendAnswer(PacedAnswers::Media media, std::span<const uint8_t> datagram);
  void onPacerTick();

  // --- Peers, streams, roles (vos_client_control.cc)
  void registerControlHandlers();
  int sendToPeers(const Packet& message);
  void countPeerBytesReceived();
  void onPeerMessage(const VosPeerMessage& message);
  void onCompatPeerMessage(const VosCompatPeerMessage& message);
  void onStreamResendRequest(const VosStreamResendRequest& request);
  void onSwitchVideoStream(uint32_t user, int streamType);
  int requestVideoStream(uint32_t user, uint32_t streamType);
  void onLiveStreamResponse(const VosLiveVideoStreamResponse& response);
  void onVideoEnabled(bool enabled);
  void syncStreamType();
  void sendRoleRequest();
  void onRoleRequestTick();
  void onClientRoleResponse(const VosClientRoleResponse& response);
  void onKeyFrameRequest(const VosKeyFrameRequest& request);

  CallContext& m_context;
  CallManager& m_manager;
  const int m_id;
  udp_server m_udp;
  PacketDispatcher m_dispatcher;
  SocketAddress m_server;
  SocketAddress m_loginSource;  // our own address, from which we last logged in
  std::string m_ticket;
  int m_loginTriesLeft = 0;
  VosQos m_qos;

  std::unique_ptr<Timer> m_keepAliveTimer;
  std::unique_ptr<Timer> m_repeatLoginTimer;
  std::unique_ptr<Timer> m_pacerTimer;
  std::unique_ptr<Timer> m_roleRequestTimer;

  bool m_isJoined = false;
  bool m_isPingOpen = false;
  uint32_t m_joinCount = 0;  // since the last logout
  int m_repeatedLoginsLeft = 0;
  uint64_t m_lastReceiveMs = 0;
  uint64_t m_lastPingMs = 0;
  uint64_t m_lastKeepAliveMs = 0;
  uint64_t m_joinStartMs = 0;
  uint16_t m_pingSeq = 0;
  uint32_t m_streamFlags;

  std::unordered_map<uint32_t, uint16_t> m_lastAudioSeqs;  // of each user
  PacedAnswers m_answers;

  uint64_t m_lastStreamSyncMs = 0;
  std::map<std::pair<uint32_t, uint32_t>, uint64_t> m_streamRequestMs;  // the latest, by user and stream type
  uint16_t m_liveRequestId = 0;
  uint64_t m_liveRequestMs = 0;
  uint64_t m_liveResponseMs = 0;  // 0 while the answer is awaited
  uint16_t m_roleRequestSeq = 0;
  int m_roleResendCount = 0;
};

}  // namespace vocta::rtc
