// The media of a link: packets out and in, and those that either side asks for again.

#include "call_engine/call_manager.h"
#include "call_engine/links/vos_client.h"
#include "call_engine/streams/seq_history.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "mediacore/i_video_engine.h"

namespace vocta::rtc {
namespace {

std::vector<uint8_t> packed(const Packet& message) {
  Packer packer;
  const std::span<const uint8_t> bytes = message.pack(packer);
  return {bytes.begin(), bytes.end()};
}

uint32_t videoKey(uint8_t streamType, uint16_t seq) { return streamType | uint32_t{seq} << 16; }

}  // namespace

void VosClient::registerMediaHandlers() {
  handle(&VosClient::onAudio<VosAudioRexferPacket>);
  handle(&VosClient::onVideoOfStream<VosVideoPacketStream0>);
  handle(&VosClient::onVideoOfStream<VosVideoPacketStream1>);
  handle(&VosClient::onVideoOfStream<VosVideoPacketStream2>);
  handle(&VosClient::onAudioRexferRequest);
  handle(&VosClient::onVideoRexferRequest);
  m_dispatcher.registerHandler<VosRtcpFromVos>(
      [this](const VosRtcpFromVos& message, const SocketAddress&, uint8_t) {
        log(kLogDebug, "[ch%d] receive vocta rtcp packet from vos", m_id);
        m_manager.onServerEngineMessage(message.user, message.rtcp);
      });
}

// --- Outgoing packets

int VosClient::sendAudioPacket(const AudioLinkPacket& packet) {
  if (!m_isJoined) return -kErrorNotReady;
  if (!wantsAudio() || m_context.parameters().audio.muteMe()) return -kErrorRefused;
  const int result = send(audioMessage<VosAudioPacket>(packet, m_context.session()));
  if (result == kSendOk) m_qos.countAudioSent();
  return result;
}

int VosClient::sendVideoPacket(const VideoLinkPacket& packet) {
  if (!m_isJoined) return -kErrorNotReady;
  if (!wantsVideo() || m_context.parameters().video.muteMe()) return -kErrorRefused;
  m_answers.countFreshVideo(packet.payload.size());
  const int result = send(videoMessage<VosVideoPacket>(packet, m_context.session()));
  if (result == kSendOk) m_qos.countVideoSent();
  return result;
}

int VosClient::sendVideoRexferRequest(uint32_t user, uint32_t requestTimeMs, const std::set<uint16_t>& seqs,
                                      uint8_t streamType) {
  VosVideoRexferRequest request;
  request.cid = m_context.session().channelId;
  request.uid = m_context.session().uid;
  request.user = user;
  request.seqs = seqs;
  request.requestTimeMs = requestTimeMs;
  request.streamType = streamType;
  log(kLogDebug, "[ch%d] send video rexfer data from user %u to %u", m_id, request.uid, user);
  return send(request);
}

int VosClient::sendRtcp(std::string_view rtcp) {
  VosRtcpToVos message;
  message.cid = m_context.session().channelId;
  message.uid = m_context.session().uid;
  message.rtcp = rtcp;
  return sendWhenJoined(message);
}

// --- Incoming packets

template <class M>
void VosClient::onAudio(const M& message) {
  if (!wantsAudio()) return;
  AudioLinkPacket packet = toAudioPacket(message, 1, arrival());
  // The server counts what it sent afresh, not what it sent again.
  if (std::is_same_v<M, VosAudioPacket>) m_qos.countAudioReceived();
  const uint16_t seq = packet.seq;
  m_manager.onAudioPacket(packet);
  packet.seq = seq;
  uint16_t& lastSeq = m_lastAudioSeqs.try_emplace(packet.uid, SeqHistory::kNone).first->second;
  requestLostAudio(packet, lastSeq);
  lastSeq = seq;
}
template void VosClient::onAudio(const VosAudioPacket&);

void VosClient::requestLostAudio(const AudioLinkPacket& packet, uint16_t lastSeq) {
  IPeerManager* peers = m_context.peerManager();
  VosAudioRexferRequest request;
  if (!peers || !peers->collectLostAudioSeqs(packet, lastSeq, request.seqs)) return;
  request.cid = m_context.session().channelId;
  request.uid = m_context.session().uid;
  request.user = packet.uid;
  sendWhenJoined(request);
}

void VosClient::onVideo(const VosVideoPacket& message) {
  if (!wantsVideo()) {
    syncStreamType();
    return;
  }
  VideoLinkPacket packet = toVideoPacket(message, arrival());
  m_qos.countVideoReceived();
  m_manager.onVideoPacket(packet);
  requestWantedStream(packet);
}

template <class M>
void VosClient::onVideoOfStream(const M& message) {
  if (!wantsVideo()) {
    syncStreamType();
    return;
  }
  VideoLinkPacket packet = toVideoPacket(message, arrival());
  m_manager.onVideoPacket(packet);
  requestWantedStream(packet);
}

// The server may go on with the stream that it sent before it was asked for another one. Over standard RTP,
// VP8 has only one, and each request costs its sender a key frame.
void VosClient::requestWantedStream(const VideoLinkPacket& packet) {
  if (packet.codec == media::IVideoListener::PacketInfo::kStandardVp8) return;
  IPeerManager* peers = m_context.peerManager();
  int wanted = IPeerManager::kNoStreamRequested;
  if (!peers || !peers->getRequestedVideoStreamType(packet.uid, wanted)) return;
  if (wanted != IPeerManager::kNoStreamRequested && wanted != packet.streamType) {
    requestVideoStream(packet.uid, static_cast<uint32_t>(wanted));
  }
}

void VosClient::onVideoAnswer(const VosVideoRexferPacket& message) {
  log(kLogDebug, "[ch%d] receive video resend response from user %u", m_id, message.uid);
  IPeerManager* peers = m_context.peerManager();
  int current = 0;
  if (!peers || !peers->getVideoStreamType(message.uid, current) || current != message.info.streamType())
    return;
  VideoLinkPacket packet = toVideoPacket(message, arrival());
  packet.receiveFlags = VideoLinkPacket::kResent | VideoLinkPacket::kRequestTimeKnown;
  packet.requestTimeMs = message.requestTimeMs;
  m_qos.countVideoReceived();
  m_manager.onVideoPacket(packet);
}

// --- Packets that others ask for again

void VosClient::onAudioRexferRequest(const VosAudioRexferRequest& request) {
  if (!wantsAudio()) {
    syncStreamType();
    return;
  }
  const RexferCache* cache = m_manager.audioCache();
  if (!cache || m_context.parameters().audio.muteMe()) return;
  int answers = 0;
  for (uint16_t seq : request.seqs) {
    const AudioLinkPacket* packet = cache->find(seq);
    if (!packet || m_answers.holds(PacedAnswers::Media::kAudio, seq)) continue;
    if (++answers > SeqHistory::kMaxLoss) return;
    const auto answer = audioMessage<VosAudioRexferPacket>(*packet, m_context.session());
    if (isLive()) {
      m_answers.addAudio(seq, packet->payload.size(), packed(answer));
    } else if (send(answer) == kSendOk) {
      m_qos.countAudioSent();
    }
  }
}

void VosClient::onVideoRexferRequest(const VosVideoRexferRequest& request) {
  log(kLogDebug, "[ch%d] receive video resend request from user %u to %u", m_id, request.uid, request.user);
  const VideoRexferCache* cache = m_manager.videoCache();
  if (!cache || !wantsVideo() || m_context.parameters().video.muteMe()) return;
  for (uint16_t seq : request.seqs) {
    const VideoLinkPacket* packet = cache->find(request.streamType, seq);
    const uint32_t key = videoKey(request.streamType, seq);
    if (!packet || m_answers.holds(PacedAnswers::Media::kVideo, key)) continue;
    if (m_answers.isVideoFull(packet->payload.size())) return;
    auto answer = videoMessage<VosVideoRexferPacket>(*packet, m_context.session());
    answer.requestTimeMs = request.requestTimeMs;
    m_answers.addVideo(key, packet->payload.size(), packed(answer));
  }
}

void VosClient::sendAnswer(PacedAnswers::Media media, std::span<const uint8_t> datagram) {
  if (m_udp.send_buffer(m_server, datagram) != kSendOk) return;
  media == PacedAnswers::Media::kAudio ? m_qos.countAudioSent() : m_qos.countVideoSent();
}

void VosClient::onPacerTick() {
  int resendKbps = 0;
  if (!m_answers.tick(resendKbps)) return;
  if (MediaEngineControl* media = m_context.mediaEngine()) media->setActualSendBitrate(-1, resendKbps);
}

}  // namespace vocta::rtc
