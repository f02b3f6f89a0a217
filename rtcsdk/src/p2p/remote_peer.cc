#include "p2p/remote_peer.h"

#include <algorithm>

#include "common/clock.h"
#include "common/data_stream_registry.h"
#include "common/log.h"
#include "context/call_context.h"
#include "mediacore/i_video_engine.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

constexpr uint64_t kVoiceKeptMs = 3000;  // by the sender, for answers

}  // namespace

// The sender's clock has 16 bits, so it tells what is older only for a while.
bool PeerMoment::hasOvertaken(uint16_t otherClock) const {
  constexpr uint64_t kStragglerMs = 1000;
  if (!receivedMs || steadyMs() >= receivedMs + kStragglerMs) return false;
  return !senderClock || static_cast<int16_t>(otherClock - *senderClock) <= 0;
}

RemotePeer::RemotePeer(CallContext& context, uint32_t uid) : m_context(context), m_uid(uid) {
  requestedStreamType = isLive() ? IPeerManager::kNoStreamRequested : 0;
}

// Returns three times the way between the two users, whose queues may be long: an answer takes two, and waits
// for its turn.
uint16_t RemotePeer::requestIntervalMs() const {
  constexpr int kMinIntervalMs = 100;
  const int wayMs = delayMs + m_context.session().linkRttMs / 2;
  return static_cast<uint16_t>(std::clamp(3 * wayMs, kMinIntervalMs, int{UINT16_MAX}));
}

bool RemotePeer::isLive() const {
  return m_context.parameters().session.channelProfile() == kChannelLiveBroadcasting;
}

bool RemotePeer::isAudioMuted() const {
  return state[kLocalAudioMuted] || m_context.parameters().audio.mutePeers();
}

// --- Packets

int RemotePeer::onAudioPacket(const AudioLinkPacket& packet) {
  lastActivityMs = packet.receiveTimeMs;
  if (isAudioMuted()) {
    m_audioStat.reset();  // what isn't listened to isn't lost
    return 1;
  }
  if (!packet.kind) return 0;  // silence has the number of the last voice packet
  if (m_audioHistory.insert(packet.seq, packet.receiveTimeMs) || isOutdatedAnswer(packet)) return 1;
  m_audioStat.addPacket(packet.seq, packet.senderClock, packet.receiveTimeMs, packet.payload.size());
  return 0;
}

// The lost end of a phrase is missed only when the next phrase begins, and the first words of a long gap only
// at its end. Nobody waits for them by then, and both our statistics and the jitter buffer would take their
// age for jitter and hold back all that follows.
bool RemotePeer::isOutdatedAnswer(const AudioLinkPacket& packet) const {
  constexpr int kTolerableMs = 500;
  const auto request = m_audioRequests.find(packet.seq);
  if (request == m_audioRequests.end()) return false;
  const uint16_t ageMs = request->second.senderClock - packet.senderClock;  // when it was missed
  return ageMs - kTolerableMs > std::max(m_context.parameters().audio.minPlayoutDelay(), 0);
}

// A late packet opens the gap behind it once more. Asking for all of it each time would multiply the traffic
// of a network that is in trouble already, and so would asking again before an answer can be there.
std::vector<uint16_t> RemotePeer::detectAudioLoss(const AudioLinkPacket& packet, uint16_t lastSeq) {
  // An answer can be lost, too. The audience of a broadcast hears it a second late, which leaves time to ask
  // again.
  constexpr uint64_t kAudienceDelayMs = 1000;
  constexpr uint64_t kAudiencePatienceMs = 400;
  // Muted voice doesn't enter the history: each answer would show a new gap, without end.
  if (isAudioMuted()) return {};
  const uint64_t nowMs = packet.receiveTimeMs;
  std::erase_if(m_audioRequests,
                [&](const auto& request) { return request.second.firstMs + kVoiceKeptMs < nowMs; });
  if (const auto request = m_audioRequests.find(packet.seq); request != m_audioRequests.end()) {
    m_audioAnswerMs = nowMs - request->second.firstMs;
    m_audioRequests.erase(request);
  }
  std::vector<uint16_t> missing = m_audioHistory.detectLoss(packet.linkId, lastSeq, packet.seq);
  uint64_t patienceMs = requestIntervalMs();
  if (m_context.isLiveAudience()) {
    patienceMs = kAudiencePatienceMs;
    for (const auto& [seq, request] : m_audioRequests) {
      if (nowMs < request.firstMs + kAudienceDelayMs) missing.push_back(seq);
    }
  }
  const uint64_t intervalMs = std::max(patienceMs, m_audioAnswerMs);
  std::erase_if(missing, [&](uint16_t seq) {
    const auto [request, isFirst] =
        m_audioRequests.try_emplace(seq, Request{nowMs, nowMs, packet.senderClock});
    if (!isFirst && request->second.lastMs + intervalMs > nowMs) return true;
    request->second.lastMs = nowMs;
    return false;
  });
  return missing;
}

int RemotePeer::onVideoPacket(const VideoLinkPacket& packet) {
  lastActivityMs = packet.receiveTimeMs;
  if (m_videoStream && m_videoStream->hasReplaced(packet)) return 1;
  switchVideoStream(packet.streamType);
  state[kVideoMark] = packet.flags & VideoLinkPacket::kMark;
  if (state[kLocalVideoMuted] || m_context.parameters().video.mutePeers()) {
    m_videoStat.reset();
    return 1;
  }
  if (isLive()) {
    if (!m_videoStream) m_videoStream = std::make_unique<VideoStream>(m_context, packet.streamType, m_uid);
    if (!m_videoStream->onPacket(packet)) return 1;
  } else if (m_videoHistory.insert(packet.seq, packet.receiveTimeMs)) {
    return 1;
  }
  m_videoStat.addPacket(packet.seq, packet.senderClock, packet.receiveTimeMs, packet.payload.size(),
                        countOthersBefore(packet));
  return 0;
}

// A sender counts the packets of both its streams together, and only one of these comes here. Returns how
// many numbers between the newest packet and this one belong to the other. Frames that are missing as a whole
// are taken to be as long as this one.
uint32_t RemotePeer::countOthersBefore(const VideoLinkPacket& packet) {
  constexpr int kMaxAge = 1024;        // a sender who began anew counts from 0
  if (!packet.framePackets) return 0;  // the older form
  const VideoPlace last = m_newestVideo;
  const int lead = static_cast<int16_t>(packet.seq - last.seq);
  if (last.framePackets && lead <= 0 && lead > -kMaxAge) return 0;
  m_newestVideo = {packet.seq, packet.frameNumber, packet.framePackets, packet.packetIndex};
  if (packet.flags & media::IVideoListener::PacketInfo::kSingleStream) return 0;
  const int64_t frames = packet.frameNumber - last.frameNumber;
  const int64_t own =
      last.framePackets - last.packetIndex + (frames - 1) * packet.framePackets + packet.packetIndex;
  return static_cast<uint32_t>(std::max<int64_t>(lead - own, 0));
}

void RemotePeer::switchVideoStream(int type) {
  if (m_videoStream && m_videoStream->streamType() != type) {
    m_videoStream = std::make_unique<VideoStream>(m_context, type, m_uid);
  }
  if (type == requestedStreamType && type != currentStreamType) {
    m_videoHistory = {};
    m_videoStat.reset();
  }
  currentStreamType = type;
}

void RemotePeer::resetVideoStream() {
  if (!isLive()) {
    log(kLogWarning, "[pm] resetVideoStream expects role of %u but %u detected", kChannelLiveBroadcasting,
        m_context.parameters().session.channelProfile());
  } else if (!m_videoStream) {
    log(kLogInfo, "[pm] resetVideoStream is not necessary.");
  } else {
    m_videoStream = std::make_unique<VideoStream>(m_context, m_videoStream->streamType(), m_uid);
    m_videoStat.reset();
  }
}

void RemotePeer::setVideoStreamDelay(int baseMs) {
  constexpr int kMinDelayMs = 200;
  if (m_videoStream) m_videoStream->setBaseDelay(std::max(baseMs, kMinDelayMs));
}

int RemotePeer::onPeerMessage(const PeerLinkPacket& packet) {
  lastActivityMs = packet.receiveTimeMs;
  lastMessage = {packet.receiveTimeMs, packet.senderClock};
  return m_messageHistory.insert(packet.seq, packet.receiveTimeMs) ? 1 : 0;
}

// --- Data streams

// A message without data ends its stream. The stream stays known, or a late copy of its last message would
// begin another one.
int RemotePeer::onStreamMessage(const StreamLinkPacket& packet) {
  if (packet.payload.empty() && !m_dataStreams.contains(packet.streamId)) return 1;
  const int result = screen(packet, false);
  return packet.payload.empty() ? 1 : result;
}

int RemotePeer::onStreamMessageResend(const StreamLinkPacket& packet) { return screen(packet, true); }

int RemotePeer::screen(const StreamLinkPacket& packet, bool isResent) {
  lastActivityMs = packet.receiveTimeMs;
  if (!DataStreamRegistry::isStreamId(packet.streamId)) return 1;
  DataStream& stream =
      m_dataStreams.try_emplace(packet.streamId, m_context, m_uid, packet.streamId).first->second;
  const auto verdict = stream.screener.onDataPacket(packet, isResent);
  stream.stat.addPacket(packet.streamSeq, packet.sendTimeMs, packet.receiveTimeMs, packet.payload.size());
  return verdict == StreamMessageScreener::Verdict::kDeliver ? 0 : 1;
}

// Shows a user who has just come where the stream stands. Else nobody would notice the loss of the first
// message after that.
void RemotePeer::onStreamSync(uint16_t streamId, uint32_t lastSeq) {
  if (!DataStreamRegistry::isStreamId(streamId)) return;
  m_dataStreams.try_emplace(streamId, m_context, m_uid, streamId).first->second.screener.onSyncSeq(lastSeq);
}

void RemotePeer::sendStreamResendRequests(uint64_t nowMs) {
  ICallManager* call = m_context.callManager();
  if (!call) return;
  for (auto& [streamId, stream] : m_dataStreams) {
    if (stream.screener.filterNextBroken(nowMs)) continue;
    VosStreamResendRequest request;
    request.seqs = stream.screener.getResendSeqList(nowMs, requestIntervalMs());
    if (request.seqs.empty()) continue;
    request.cid = m_context.session().channelId;
    request.uid = m_context.session().uid;
    request.user = m_uid;
    request.streamId = streamId;
    request.requestWord = static_cast<uint32_t>(nowMs);
    Packer packer;
    const auto bytes = request.pack(packer);
    call->sendStreamResendRequest({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  }
}

// --- Every second

void RemotePeer::houseKeep(uint64_t nowMs, bool thorough) {
  // A late packet opens a gap that lies further back. What has come since then isn't lost.
  m_audioHistory.houseKeep(nowMs - kVoiceKeptMs, true);
  m_videoHistory.houseKeep(nowMs, thorough);
  m_messageHistory.houseKeep(nowMs, thorough);
  for (auto& [streamId, stream] : m_dataStreams) stream.screener.houseKeep(nowMs, thorough);
}

void RemotePeer::reportStats(uint64_t nowMs) {
  constexpr int kUnknown = -1;
  CallSignals& signals = m_context.signals();
  const uint16_t rttMs = m_context.session().linkRttMs;
  int audioJitterMs = kUnknown, videoJitterMs = kUnknown;
  if (const auto stat = m_audioStat.calculate(nowMs, rttMs, delayMs)) {
    audioJitterMs = stat->jitter95;
    audioLateRate = stat->lossOver800Ms;
    signals.peerAudioTransportStats(m_uid, *stat);
  }
  if (const auto stat = m_videoStat.calculate(nowMs, rttMs, delayMs)) {
    videoJitterMs = stat->jitter95;
    signals.peerVideoTransportStats(m_uid, *stat);
  }
  if (audioJitterMs != kUnknown || videoJitterMs != kUnknown) {
    signals.peerNetworkJitter(m_uid, audioJitterMs, videoJitterMs);
  }
  for (auto& [streamId, stream] : m_dataStreams) {
    if (const auto stat = stream.stat.calculate(nowMs, rttMs, delayMs)) {
      signals.peerCounters(m_uid, streamId, *stat);
    }
  }
}

}  // namespace vocta::rtc
