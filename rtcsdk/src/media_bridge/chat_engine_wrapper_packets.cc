// Packets between the media engine and the call, and the reports that go with them.

#include <system_error>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "context/report_counters.h"
#include "context/video_stats_report.h"
#include "media_bridge/chat_engine_wrapper.h"
#include "protocol/peer_messages.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

constexpr int kHarmlessLoss = 2;  // percent; radio links lose as much now and then

std::string bytes(const void* data, size_t length) { return {static_cast<const char*>(data), length}; }

// Copies a payload and leaves room for the encryption, which must not move it.
std::string payloadOf(const void* data, size_t length) {
  std::string payload;
  payload.reserve(length + kMaxEncryptionGrowth);
  payload.append(static_cast<const char*>(data), length);
  return payload;
}

// From here on the receivers reckon how long the packet was on its way.
void stamp(LinkPacket& packet) {
  packet.createTimeMs = steadyMs();
  packet.senderClock = static_cast<uint16_t>(packet.createTimeMs);
}

// There is no worker while the own video is off, yet what comes in is played: it must not stay encrypted.
void runOn(AsyncTaskWorker* worker, AsyncTaskWorker::Task task) {
  worker ? worker->post(std::move(task)) : task();
}

media::IVideoListener::PacketInfo packetInfo(const VideoLinkPacket& packet) {
  return {.data = packet.payload.data(),
          .length = static_cast<uint32_t>(packet.payload.size()),
          .frameNumber = packet.frameNumber,
          .framePackets = packet.framePackets,
          .packetIndex = packet.packetIndex,
          .codec = packet.codec,
          .frameKind = packet.frameKind,
          .streamType = packet.streamType,
          .flags = packet.flags,
          .version = packet.version};
}

// These give rates of the video over an interval, or 0 when there was no interval.
uint32_t perSecond(int64_t count, int64_t intervalMs) {
  return static_cast<uint32_t>(intervalMs > 0 ? (count * 1000 + 1000) / intervalMs : 0);
}
uint32_t kbps(int64_t bytes, int64_t intervalMs) {
  return static_cast<uint32_t>(intervalMs > 0 ? bytes * 8 / intervalMs : 0);
}

VideoStatsReport describeSent(const media::IVideoListener::LocalVideoStat& stat) {
  const int32_t intervalMs = stat.intervalMs;
  return {.sentKbps = kbps(stat.high.bytes, intervalMs),
          .sentFrameRate = perSecond(stat.high.frames, intervalMs),
          .sentPacketRate = perSecond(stat.high.packets, intervalMs),
          .smallSentKbps = kbps(stat.low.bytes, intervalMs),
          .smallSentFrameRate = perSecond(stat.low.frames, intervalMs),
          .smallSentPacketRate = perSecond(stat.low.packets, intervalMs),
          .raw = stat};
}

VideoStatsReport::Remote describeReceived(const media::IVideoListener::RemoteVideoStat& stat) {
  const int32_t intervalMs = stat.intervalMs;
  return {.uid = stat.uid,
          .delayMs = static_cast<uint32_t>(stat.delayMs),
          .receivedKbps = kbps(stat.bytes, intervalMs),
          .receivedFrameRate = perSecond(stat.renderedFrames, intervalMs),
          .width = static_cast<uint16_t>(stat.width),
          .height = static_cast<uint16_t>(stat.height),
          .receivedPacketRate = perSecond(stat.packets, intervalMs),
          .decodedFrameRate = perSecond(stat.decodedFrames, intervalMs),
          .raw = stat};
}

}  // namespace

void ChatEngineWrapper::sendVideo(bool on) {
  const std::lock_guard lock(m_sendVideoLock);
  m_sendsVideo = on;
}

PacketProcessor* ChatEngineWrapper::packetProcessor() const {
  ICallManager* call = m_context.callManager();
  return call ? call->packetProcessor() : nullptr;
}

// When there is no thread to be had, the engine thread does the work.
void ChatEngineWrapper::startWorker(std::unique_ptr<AsyncTaskWorker>& worker, const char* name) try {
  if (!worker) {
    worker = std::make_unique<AsyncTaskWorker>(name);
  } else {
    worker->start();
  }
} catch (const std::system_error& error) {
  log(kLogError, "%s: %s", name, error.what());
}

void ChatEngineWrapper::stopWorker(std::unique_ptr<AsyncTaskWorker>& worker, TaskQueue& queue) {
  queue.discard();
  worker.reset();
}

void ChatEngineWrapper::stopVideoPackets() {
  stopWorker(m_videoWorker, m_videoQueue);
  m_videoSpreader.clear();
}

// --- Outgoing packets

int ChatEngineWrapper::sendPacket(const void* payload, uint16_t length, uint32_t payloadType, int kind,
                                  uint32_t timestamp, uint16_t sequence) {
  if (!m_context.isJoined()) return -kErrorNotReady;
  const uint64_t now = steadyMs();
  m_audioGap.measure(now);
  if (!payload || !length) return 0;
  // What is muted takes no number, or the others would count it as lost.
  const bool isMuted = m_context.parameters().audio.muteMe();
  const uint16_t step = sequence - std::exchange(m_lastVoiceSequence, sequence);
  if (!isMuted) m_voiceSequence += step;
  const auto packet = std::make_shared<AudioLinkPacket>();
  packet->seq = m_voiceSequence;
  packet->createTimeMs = now;
  packet->length = length;
  packet->payload = payloadOf(payload, length);
  packet->timestamp = timestamp;
  packet->kind = static_cast<uint8_t>(kind);
  packet->payloadType = static_cast<uint8_t>(payloadType);
  PacketProcessor* processor = packetProcessor();
  if ((processor && processor->onAudioPacket(*packet)) || isMuted) return 0;
  m_audioQueue.push([this, packet] {
    stamp(*packet);
    if (ICallManager* call = m_context.callManager()) call->sendAudioPacket(*packet);
  });
  return 0;
}

int ChatEngineWrapper::sendVideoPacket(const PacketInfo& info) {
  if (!info.data || !info.length) return 0;
  const std::lock_guard lock(m_sendVideoLock);
  if (!m_sendsVideo || !m_context.isJoined()) return -kErrorNotReady;
  const uint64_t now = steadyMs();
  m_videoGap.measure(now);
  const auto packet = std::make_shared<VideoLinkPacket>();
  packet->seq = m_videoSequence;
  packet->createTimeMs = now;
  packet->payload = payloadOf(info.data, info.length);
  packet->frameNumber = info.frameNumber & 0xffffff;
  packet->frameKind = static_cast<uint8_t>(info.frameKind);
  packet->streamType = static_cast<uint8_t>(info.streamType);
  packet->framePackets = info.framePackets;
  packet->packetIndex = info.packetIndex;
  packet->codec = static_cast<uint8_t>(info.codec);
  packet->flags = static_cast<uint8_t>(info.flags);
  packet->version = static_cast<uint8_t>(info.version);
  PacketProcessor* processor = packetProcessor();
  if (processor && processor->onVideoPacket(*packet)) return 0;
  if (m_context.parameters().video.muteMe()) return 0;
  ++m_videoSequence;  // only now: the relay counts as lost what has a number and doesn't come
  m_videoQueue.push([this, packet] { m_videoSpreader.add(packet); });
  return 0;
}

void ChatEngineWrapper::sendOnLinks(VideoLinkPacket& packet) {
  stamp(packet);
  if (ICallManager* call = m_context.callManager()) call->sendVideoPacket(packet);
}

int ChatEngineWrapper::sendVideoRtcpPacket(uint32_t uid, const void* data, uint16_t length, bool toServer) {
  if (!m_context.isJoined()) return -kErrorNotReady;
  PeerEngineMessage message;
  message.target = uid;
  message.message = {static_cast<const char*>(data), length};
  Packer packer;
  const std::span<const uint8_t> packed = message.pack(packer);
  m_videoQueue.push([this, toServer, text = bytes(packed.data(), packed.size())] {
    if (ICallManager* call = m_context.callManager()) call->sendEngineMessage(text, toServer);
  });
  return length;
}

// --- Incoming packets

void ChatEngineWrapper::playAudio(AudioLinkPacket& packet) {
  packet.result = m_audioEngine->receiveNetPacket(packet.uid, packet.payload.data(),
                                                  static_cast<uint16_t>(packet.payload.size()),
                                                  packet.payloadType, packet.timestamp, packet.seq);
}

int ChatEngineWrapper::playVideo(const VideoLinkPacket& packet) {
  return m_videoEngine->receiveNetPacket(packet.uid, packetInfo(packet));
}

int ChatEngineWrapper::onAudioPacket(AudioLinkPacket& packet) {
  packet.result = 0;
  if (!m_audioEngine) return 0;
  if (!m_audioWorker && !packetProcessor()) {
    playAudio(packet);
    return 0;
  }
  runOn(m_audioWorker.get(), [this, copy = std::make_shared<AudioLinkPacket>(packet)] {
    PacketProcessor* processor = copy->isPlayedStream ? nullptr : packetProcessor();
    if (!processor || !processor->onAudioPacket(*copy)) playAudio(*copy);
  });
  return 0;
}

int ChatEngineWrapper::onVideoPacket(VideoLinkPacket& packet) {
  if (!m_videoEngine) return 0;
  // An old release that sends evp is answered in evp. A broadcast has standard RTP alone.
  const bool asksForEvp = !packet.version && packet.codec == PacketInfo::kEvpVp8 &&
                          engineMode() == media::IChatEngine::kRoleCommunication;
  if (asksForEvp && m_askedCodec == kNoVideoCodec) useAskedCodec(media::IVideoEngine::kCodecEvp);
  packet.flags &= static_cast<uint8_t>(~VideoLinkPacket::kMark);
  if (!m_videoWorker && !packetProcessor()) {
    playVideo(packet);
    return 0;
  }
  runOn(m_videoWorker.get(), [this, copy = std::make_shared<VideoLinkPacket>(packet)] {
    PacketProcessor* processor = copy->isPlayedStream ? nullptr : packetProcessor();
    if (!processor || !processor->onVideoPacket(*copy)) playVideo(*copy);
  });
  return 0;
}

int ChatEngineWrapper::onEngineMessage(uint32_t uid, std::string& message, bool fromServer) {
  if (!m_videoEngine) return -kErrorNotInitialized;
  const auto receive = [engine = m_videoEngine, uid, fromServer](const std::string& text) {
    return engine->receiveRtcpPacket(uid, text.data(), static_cast<uint32_t>(text.size()), fromServer);
  };
  if (!m_videoWorker) return receive(message);
  m_videoWorker->post([receive, text = std::move(message)] { receive(text); });
  message.clear();
  return 0;
}

// --- Reports

int ChatEngineWrapper::onJitterStatistics(int32_t uid, const media::JitterStatistics& statistics) {
  if (!m_context.isJoined()) return -kErrorNotReady;
  if (!statistics.maxBufferMs) return 0;
  m_audioQueue.push([this, uid, statistics, now = wallClockMs()] {
    reportAudio(static_cast<uint32_t>(uid), statistics, now);
  });
  return 0;
}

void ChatEngineWrapper::reportAudio(uint32_t uid, const media::JitterStatistics& statistics,
                                    uint64_t timeMs) {
  constexpr uint32_t kUnknown = 0xffffffff;
  IPeerManager* peers = m_context.peerManager();
  uint16_t peerDelayMs = 0;
  if (peers && peers->getPeerDelay(uid, peerDelayMs)) {
    const CallSession& session = m_context.session();
    const uint32_t first = statistics.firstSequence;
    VosAudioReceiveReport report;
    report.cid = session.channelId;
    report.uid = session.uid;
    report.user = uid;
    report.window = {first, static_cast<uint16_t>(first == kUnknown ? 0 : statistics.lastSequence - first),
                     statistics.periodMs, timeMs - statistics.periodMs};
    report.networkDelayMs =
        static_cast<uint16_t>(statistics.baseDelayMs + peerDelayMs + session.linkRttMs / 2);
    report.bufferDelayMs = static_cast<uint16_t>(statistics.maxBufferMs);
    report.lostPercent = statistics.lostFrames;
    report.longestLossBurst = static_cast<uint16_t>(statistics.longestLossBurst);
    report.longLossBursts = statistics.longLossBursts;
    report.longLossBurstsMs = static_cast<int16_t>(statistics.longLossBurstsMs);
    m_context.signals().audioStats(report);
  }
  if (ICallManager* call = m_context.callManager()) {
    call->onRemoteAudioStat({statistics.missingRedundantFrames, statistics.distinctPackets,
                             statistics.insertedPackets, statistics.latePackets, statistics.decodeCalls,
                             statistics.decodeCallsWithOutput, statistics.periodMs});
  }
}

int ChatEngineWrapper::onRecapStatistics(const uint8_t* data, int length) {
  return data && length > 0 ? 0 : -kErrorInvalidArgument;
}

int ChatEngineWrapper::onSpeakersReport(const media::SpeakerVolume* speakers, int count, int totalVolume) {
  const bool hasSpeakers = speakers && count > 0;
  if (!hasSpeakers && !totalVolume) return -kErrorInvalidArgument;
  std::vector<AudioVolumeInfo> volumes;
  for (int i = 0; hasSpeakers && i < count; ++i) {
    volumes.push_back({static_cast<uint32_t>(speakers[i].uid), static_cast<uint32_t>(speakers[i].volume)});
  }
  m_context.engineContext().eventNotifier().onAudioVolumeIndication(
      volumes.data(), static_cast<uint32_t>(volumes.size()), totalVolume);
  return 0;
}

void ChatEngineWrapper::onVideoStat(const LocalVideoStat& local, const RemoteVideoStat* remotes, int count) {
  if (!m_context.isJoined()) return;
  const auto report = std::make_shared<VideoStatsReport>(describeSent(local));
  for (int i = 0; remotes && i < count; ++i) {
    const VideoStatsReport::Remote remote = describeReceived(remotes[i]);
    if (remote.uid) report->remotes.push_back(remote);
  }
  m_audioQueue.push([this, report] { reportVideo(report); });
}

void ChatEngineWrapper::reportVideo(const std::shared_ptr<VideoStatsReport>& report) {
  IPeerManager* peers = m_context.peerManager();
  if (!peers) return;
  const bool losesAll = peers->peerCount() && !report->raw.rttMs;  // nobody has confirmed a picture
  m_videoSpreader.setLossy(losesAll || report->raw.lossPercent > kHarmlessLoss);
  std::erase_if(report->remotes, [&](VideoStatsReport::Remote& remote) {
    if (!peers->hasVideoMark(remote.uid, remote.hasVideoMark)) return true;
    peers->getVideoStreamType(remote.uid, remote.streamType);
    return false;
  });
  m_context.signals().videoStats(report);
  if (ICallManager* call = m_context.callManager()) call->onVideoCodecStat(*report);
}

void ChatEngineWrapper::collectSendStats(QueueStats& stats) {
  stats += m_audioQueue.takeStats();
  stats += m_videoQueue.takeStats();
  if (reportCounters().empty()) return;
  setReportCounter(counter::kLongestAudioGapMs, static_cast<int32_t>(m_audioGap.takeLongest()));
  if (m_context.parameters().video.enabled()) {
    setReportCounter(counter::kLongestVideoGapMs, static_cast<int32_t>(m_videoGap.takeLongest()));
  }
}

void ChatEngineWrapper::collectReceiveStats(QueueStats& stats) {
  for (const auto* worker : {&m_audioWorker, &m_videoWorker}) {
    if (*worker) stats += (*worker)->takeStats();
  }
}

// --- First pictures

void ChatEngineWrapper::onRemoteFirstFrameDrawed(int, uint32_t uid, int width, int height) {
  if (!m_context.isJoined()) return;
  m_audioQueue.push([this, uid, width, height] {
    if (!m_context.peerManager() || !m_context.peerManager()->hasPeer(uid)) return;
    const auto elapsedMs = static_cast<int>(steadyMs() - m_context.session().joinTimeMs);
    m_context.signals().firstVideoFrame(false, uid, width, height, elapsedMs);
  });
}

void ChatEngineWrapper::onLocalFirstFrameDrawed(int width, int height) {
  m_audioQueue.push([this, width, height] {
    const auto elapsedMs = static_cast<int>(steadyMs() - m_localVideoStartMs);
    m_context.signals().firstVideoFrame(true, 0, width, height, elapsedMs);
  });
}

void ChatEngineWrapper::onRemoteFirstFrameDecoded(uint32_t uid, int width, int height) {
  if (!m_context.isJoined()) return;
  m_audioQueue.push([this, uid, width, height] {
    if (!m_context.peerManager() || !m_context.peerManager()->hasPeer(uid)) return;
    const auto elapsedMs = static_cast<int>(steadyMs() - m_context.session().joinTimeMs);
    m_context.signals().firstRemoteVideoDecoded(uid, width, height, elapsedMs);
    startRender(uid);
    m_context.engineContext().eventNotifier().onFirstRemoteVideoDecoded(uid, width, height, elapsedMs);
  });
}

void ChatEngineWrapper::onRemoteVideoInterrupted(uint32_t uid, uint32_t) {
  log(kLogInfo, "[che] remote video interrupted, uid %u", uid);
}

void ChatEngineWrapper::onVideoViewSizeChanged(int uid, int width, int height) {
  log(kLogInfo, "[che] user %u view size change to: %d x %d", uid, width, height);
}

void ChatEngineWrapper::switchVideoStream(uint32_t uid, media::VideoStreamType type) {
  if (type > media::kMediumStream || !m_context.isJoined()) return;
  m_audioQueue.push([this, uid, type] { m_context.switchRemoteVideoStream(uid, type); });
}

}  // namespace vocta::rtc
