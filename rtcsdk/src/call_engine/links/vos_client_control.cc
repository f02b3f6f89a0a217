// What a link carries besides media: messages between peers, data streams, the choice of video streams, and
// roles.

#include "call_engine/call_manager.h"
#include "call_engine/links/vos_client.h"
#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"

namespace vocta::rtc {
namespace {

constexpr uint64_t kRequestIntervalMs = 2000;
constexpr uint32_t kRoleRequestMs = 1000;
constexpr int kRoleRequestRepeats = 5;

}  // namespace

void VosClient::registerControlHandlers() {
  handle(&VosClient::onPeerMessage);
  handle(&VosClient::onCompatPeerMessage);
  handle(&VosClient::onStreamResendRequest);
  handle(&VosClient::onLiveStreamResponse);
  handle(&VosClient::onClientRoleResponse);
  handle(&VosClient::onKeyFrameRequest);
  m_dispatcher.registerHandler<VosStreamMessage>(
      [this](const VosStreamMessage& message, const SocketAddress&, uint8_t) {
        StreamLinkPacket packet = toStreamPacket(message, arrival());
        m_manager.onStreamMessage(packet);
      });
  m_dispatcher.registerHandler<VosStreamMessageResend>(
      [this](const VosStreamMessageResend& message, const SocketAddress&, uint8_t) {
        StreamLinkPacket packet = toStreamPacket(message, arrival());
        m_manager.onStreamMessageResend(packet);
      });
  m_dispatcher.registerHandler<VosStreamSync>(
      [this](const VosStreamSync& sync, const SocketAddress&, uint8_t) {
        if (IPeerManager* peers = m_context.peerManager()) peers->onStreamSync(sync);
      });
  m_dispatcher.registerHandler<VosSetParameters>(
      [this](const VosSetParameters& message, const SocketAddress&, uint8_t) {
        m_context.engineContext().parameterRegistry().setServerParameters(message.json.c_str());
      });
  const auto ignore = [](const Packet&, const SocketAddress&, uint8_t) {};
  m_dispatcher.registerHandler<VosNotice83>(ignore);
  m_dispatcher.registerHandler<VosNotice95>(ignore);
}

// --- Peers

int VosClient::sendPeerMessage(const PeerLinkPacket& packet) {
  if (!m_isJoined) return -kErrorNotReady;
  if (!packet.allowedForAudience && m_context.isLiveAudience()) {
    log(kLogWarning, "[vos] audience should not broadcast stuff");
    return -kErrorRefused;
  }
  return sendToPeers(peerMessage(packet, m_context.session()));
}

int VosClient::sendCompatPeerMessage(std::string_view packed) {
  if (!m_isJoined) return -kErrorNotReady;
  if (m_context.isLiveAudience()) return -kErrorRefused;
  VosCompatPeerMessage message;
  message.cid = m_context.session().channelId;
  message.uid = m_context.session().uid;
  message.message = packed;
  return sendToPeers(message);
}

// What the members tell each other is counted with everything that carries it.
int VosClient::sendToPeers(const Packet& message) {
  size_t size = 0;
  const int result = m_udp.send_message(m_server, message, &size);
  if (result == kSendOk) m_manager.countPeerBytesSent(size + TrafficCounters::kUdpHeaders);
  return result;
}

void VosClient::countPeerBytesReceived() {
  m_manager.countPeerBytesReceived(m_context.engineContext().networkEngine().traffic().lastRxSize);
}

int VosClient::sendEnveloped(const Packet& inner) {
  Packer packer;
  const std::span<const uint8_t> bytes = inner.pack(packer);
  VosEnvelope envelope;
  envelope.cid = m_context.session().channelId;
  envelope.uid = m_context.session().uid;
  envelope.message = {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  return sendWhenJoined(envelope);
}

int VosClient::sendPacket(const Packet& message) { return sendWhenJoined(message); }

int VosClient::sendPacked(std::string_view message) {
  if (!m_isJoined) return -kErrorNotReady;
  return m_udp.send_buffer(m_server,
                           std::span(reinterpret_cast<const uint8_t*>(message.data()), message.size()));
}

void VosClient::onPeerMessage(const VosPeerMessage& message) {
  if (!message.uid) return;
  countPeerBytesReceived();
  PeerLinkPacket packet = toPeerPacket(message, arrival());
  m_manager.onPeerMessage(packet);
}

void VosClient::onCompatPeerMessage(const VosCompatPeerMessage& message) {
  if (!message.uid) return;
  countPeerBytesReceived();
  auto packet = arrivedPacket<PeerLinkPacket>(message.uid, message.message, arrival());
  m_manager.onCompatPeerMessage(packet);
}

// --- Data streams

int VosClient::sendStreamMessage(const StreamLinkPacket& packet) {
  return sendWhenJoined(streamMessage<VosStreamMessage>(packet, m_context.session()));
}

int VosClient::sendStreamSync(uint16_t streamId, uint32_t counter, uint32_t lastSeq) {
  return sendWhenJoined(streamSync(streamId, counter, lastSeq, m_context.session()));
}

void VosClient::onStreamResendRequest(const VosStreamResendRequest& request) {
  answerResendRequest(request, m_manager.streamCache(), m_context.session(),
                      [this](const Packet& answer) { send(answer); });
}

// --- Choice of streams

void VosClient::onSwitchVideoStream(uint32_t user, int streamType) {
  if (isLive()) {
    ++m_liveRequestId;
    m_liveRequestMs = steadyMs();
    m_liveResponseMs = 0;
    m_context.signals().videoStreamSwitchEvent(
        {VideoStreamSwitchEvent::kRequested, user, streamType, m_liveRequestId, m_liveRequestMs, 0});
  }
  requestVideoStream(user, static_cast<uint32_t>(streamType));
}

int VosClient::requestVideoStream(uint32_t user, uint32_t streamType) {
  constexpr uint64_t kUnansweredMs = 9999;
  if (!m_isJoined) return -kErrorNotReady;
  const uint64_t now = steadyMs();
  // Only a repetition has to wait: when another user speaks, two streams are asked for at once.
  std::erase_if(m_streamRequestMs,
                [&](const auto& request) { return now - request.second >= kRequestIntervalMs; });
  if (m_streamRequestMs.contains({user, streamType})) return -kErrorTooOften;

  int result;
  if (isLive()) {
    VosLiveVideoStreamRequest request;
    request.cid = m_context.session().channelId;
    request.uid = m_context.session().uid;
    request.user = user;
    request.requestId = m_liveRequestId;
    request.streamType = static_cast<uint8_t>(streamType);
    log(kLogDebug, "[ch%d] request live video stream %d request id %d for user %u", m_id, request.streamType,
        request.requestId, user);
    result = send(request);
    if (m_liveRequestMs && !m_liveResponseMs && now - m_liveRequestMs > kUnansweredMs) {
      m_liveResponseMs = now;
      m_context.signals().videoStreamSwitchEvent({VideoStreamSwitchEvent::kUnanswered, user,
                                                  static_cast<int32_t>(streamType), m_liveRequestId,
                                                  m_liveRequestMs, now});
    }
  } else {
    VosVideoStreamRequest request;
    request.cid = m_context.session().channelId;
    request.uid = m_context.session().uid;
    request.user = user;
    request.streamType = streamType;
    log(kLogDebug, "[ch%d] request video stream %d for user %u", m_id, static_cast<int>(streamType), user);
    result = send(request);
  }
  if (result == kSendOk) m_streamRequestMs[{user, streamType}] = now;
  return result;
}

void VosClient::onLiveStreamResponse(const VosLiveVideoStreamResponse& response) {
  log(kLogDebug, "[ch%d] switch live video stream response code %d", m_id, static_cast<int>(response.code));
  if (response.code || m_liveResponseMs) return;
  m_liveResponseMs = steadyMs();
  m_context.signals().videoStreamSwitchEvent({VideoStreamSwitchEvent::kAnswered, response.user,
                                              response.streamType, response.requestId, m_liveRequestMs,
                                              m_liveResponseMs});
}

void VosClient::onVideoEnabled(bool enabled) {
  const uint32_t before = m_streamFlags;
  if (enabled) {
    m_streamFlags |= VosStreamTypeSync::kHighVideo;
  } else {
    m_streamFlags &= VosStreamTypeSync::kAudio;
  }
  if (m_streamFlags != before) syncStreamType();
}

void VosClient::syncStreamType() {
  if (isLive()) {
    log(kLogDebug, "[ch%d] omit sync stream, for live broadcasting", m_id);
    return;
  }
  const uint64_t now = steadyMs();
  if (now - m_lastStreamSyncMs < kRequestIntervalMs) return;
  log(kLogDebug, "[ch%d] sync stream type to %s", m_id, streamFlagsText().c_str());
  VosStreamTypeSync sync;
  sync.cid = m_context.session().channelId;
  sync.uid = m_context.session().uid;
  sync.streamFlags = m_streamFlags;
  send(sync);
  m_lastStreamSyncMs = now;
}

void VosClient::onKeyFrameRequest(const VosKeyFrameRequest& request) {
  if (request.target != m_context.session().uid) return;
  log(kLogDebug, "[ch%d] receive key frame request from user %u to %u", m_id, request.requester,
      request.target);
  if (MediaEngineControl* media = m_context.mediaEngine()) {
    media->switchVideoStream(request.requester, request.streamType);
  }
}

// --- Roles

int VosClient::sendClientRoleRequest() {
  if (!m_isJoined) return -kErrorNotReady;
  if (!m_roleRequestTimer) {
    m_roleRequestTimer = m_context.engineContext().networkEngine().createTimer(
        [this] { onRoleRequestTick(); }, kRoleRequestMs, true);
  }
  sendRoleRequest();
  return 0;
}

void VosClient::sendRoleRequest() {
  const ClientRoleChoice& choice = m_context.parameters().session.clientRole();
  VosClientRoleRequest request;
  request.cid = m_context.session().channelId;
  request.uid = m_context.session().uid;
  request.wallClockMs = wallClockMs();
  request.seq = ++m_roleRequestSeq;
  request.role = static_cast<uint16_t>(choice.role);
  request.permissionKey = choice.permissionKey;
  log(kLogInfo, "[ch%d] change client role by VOS (cid:%u, uid:%u, ts:%llu,seq: %d) %d: %s", m_id,
      request.cid, request.uid, static_cast<unsigned long long>(request.wallClockMs), request.seq,
      request.role, m_server.text().c_str());
  send(request);
}

void VosClient::onRoleRequestTick() {
  sendRoleRequest();
  if (++m_roleResendCount < kRoleRequestRepeats) return;
  m_roleResendCount = 0;
  m_roleRequestTimer.reset();
  m_context.engineContext().eventNotifier().onWarning(kWarningRoleNotConfirmed, nullptr);
}

// Only the answer to the latest request counts, and only if the application still wants that role.
void VosClient::onClientRoleResponse(const VosClientRoleResponse& response) {
  const int wanted = m_context.parameters().session.clientRole().role;
  if (response.code || response.seq != m_roleRequestSeq || response.role != wanted) return;
  m_roleRequestTimer.reset();
  m_roleResendCount = 0;
  m_context.setClientRole(response.role);
}

}  // namespace vocta::rtc
