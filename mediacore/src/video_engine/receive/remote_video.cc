#include "video_engine/receive/remote_video.h"

#include <utility>

#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "system_wrappers/logging/jtag.h"
#include "video_engine/frame_observer.h"
#include "video_engine/participants/participant_manager.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

constexpr int kUnknownCodec = -1;
constexpr uint8_t kStandardVp8Type = 100;
constexpr uint8_t kStandardH264Type = 107;
constexpr uint8_t kSentH264Type = 127;
// The two low bits of these hold the rotation.
constexpr uint8_t kEvpVp8Types = 36;
constexpr uint8_t kEvpH264Types = 40;

uint8_t payloadTypeOf(const IVideoListener::PacketInfo& packet) {
  return packet.bytes()[1] & kRtpPayloadTypeMask;
}

int FindCodecType(const IVideoListener::PacketInfo& packet) {
  const uint8_t type = payloadTypeOf(packet);
  const int evpTypes = type & ~3;
  if (type == kStandardVp8Type || evpTypes == kEvpVp8Types) return kVideoCodecVP8;
  const bool isH264 =
      evpTypes == kEvpH264Types || type == kSentH264Type || (type == kStandardH264Type && !g_tv_fec);
  return isH264 ? kVideoCodecH264 : kUnknownCodec;
}

bool suitsTransport(uint32_t uid, const IVideoListener::PacketInfo& packet) {
  using enum IVideoListener::PacketInfo::Codec;
  const bool isStandard = packet.codec == kStandardVp8 || packet.codec == kStandardH264;
  if (isStandard != g_tv_fec) return true;
  videoTrace(kTraceWarning,
             isStandard ? "%s: recv standard codec pkgs from %u but engine configured for evp codec"
                        : "%s: recv evp pkgs from %u but engine configured for standard codec",
             "receiveNetPacket", uid);
  return false;
}

// Whether the packet belongs to the user's other stream, of which nothing can be decoded yet. What has come
// of the former is shown meanwhile.
bool isAheadOfKeyFrame(uint32_t uid, const IVideoListener::PacketInfo& packet) {
  const LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  return participant && participant->pipeline && participant->currentStream != packet.stream() &&
         packet.frameKind != IVideoListener::PacketInfo::kKeyFrame;
}

std::shared_ptr<ReceivePipeline> pipelineOf(uint32_t uid) {
  const LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  return participant ? participant->pipeline : nullptr;
}

// Answers the remote users.
std::vector<uint32_t> beginToStopAll() {
  std::vector<uint32_t> users = gParticipantsManager.GetRemoteParticipantList();
  for (const uint32_t uid : users) {
    if (const auto pipeline = pipelineOf(uid)) pipeline->beginToStop();
  }
  return users;
}

}  // namespace

RemoteVideo::RemoteVideo(VideoContext& context, ViEUnpacker& unpacker, VideoEncoding& encoding,
                         UserViews& views, VideoStatistics& statistics, VideoQualityListener& qualityListener,
                         VoEVideoSync* voice)
    : m_context(context),
      m_unpacker(unpacker),
      m_encoding(encoding),
      m_views(views),
      m_statistics(statistics),
      m_qualityListener(qualityListener),
      m_voice(voice),
      m_sync(this, voice) {
  m_unpacker.RegisterReceiver(this);
}

RemoteVideo::~RemoteVideo() { m_unpacker.DeregisterReceiver(); }

// --- Packets

int RemoteVideo::receiveNetPacket(uint32_t uid, const PacketInfo& packet) {
  if (uid == kLocalUid || !packet.data || packet.length < 2) return -1;
  jtagRecvVideoPacket(uid, packet.bytes());
  m_statistics.onPacketReceived(uid, packet, m_unpacker.GetLossRateAfterFec(uid));
  if (!suitsTransport(uid, packet)) return -1;
  if (!g_tv_fec && isAheadOfKeyFrame(uid, packet)) return 0;

  const int codecType = FindCodecType(packet);
  const Pipeline pipeline = GetCodingModule(uid, packet.stream());
  if (!pipeline) {
    return videoTrace.Fail("%s: failed to get video conding module uid %u type %d", __func__, uid, codecType);
  }
  noteVideo(uid);
  m_unpacker.HandleStreamTypeChange(uid, packet.stream());

  ViEUnpacker* const unpacker = g_tv_fec ? &m_unpacker : pipeline->unpacker();
  if (!unpacker) return -1;
  const auto unpack = [&] {
    return unpacker->ReceivedRTPPacket(uid, withUsualPayloadType(packet), TickTime::Milliseconds(),
                                       requestedStream(uid));
  };
  const int status = unpack();
  if (status != FecDecoder::kSenderRestarted) return status;
  if (codecType == kVideoCodecH264) pipeline->coding().ResetDecoder();
  return unpack();
}

IVideoListener::PacketInfo RemoteVideo::withUsualPayloadType(const PacketInfo& packet) {
  if (payloadTypeOf(packet) != kSentH264Type) return packet;
  m_rewrittenPacket.assign(packet.bytes().begin(), packet.bytes().end());
  m_rewrittenPacket[1] = (m_rewrittenPacket[1] & kRtpMarkerBit) | kStandardH264Type;
  PacketInfo rewritten = packet;
  rewritten.data = m_rewrittenPacket.data();
  return rewritten;
}

void RemoteVideo::noteVideo(uint32_t uid) {
  LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  participant->lastVideoMs = TickTime::Milliseconds();
  const bool isShown = participant->boundView && participant->enabled;
  participant.UnlockParameters();
  if (!isShown || m_views.hasRenderer(uid)) return;
  videoTrace(kTraceInfo, "Auto start remote renderer\n");
  m_views.startRemoteRender(uid);
}

// Only the H.264 encoder tells its receivers apart by their streams.
int RemoteVideo::requestedStream(uint32_t uid) const {
  const LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  return participant && m_encoding.isH264() ? participant->streamRequestedByUser : kLargeStream;
}

int RemoteVideo::receiveRtcpPacket(uint32_t uid, std::span<const uint8_t> packet) {
  meet(uid);
  if (g_tv_fec) return m_unpacker.ReceivedRTCPPacket(uid, packet, requestedStream(uid));
  if (IsLiveBroadcasting()) return m_unpacker.ReceivedRTCPPacket(uid, packet, kLargeStream);
  const Pipeline pipeline = pipelineOf(uid);
  ViEUnpacker* const unpacker = pipeline ? pipeline->unpacker() : nullptr;
  return unpacker ? unpacker->ReceivedRTCPPacket(uid, packet, kLargeStream) : 0;
}

// --- Pipelines

void RemoteVideo::meet(uint32_t uid) {
  if (gParticipantsManager.CreateUser(uid)) {
    m_unpacker.StartReceive();
    m_encoding.coding().ForceQuickEncKeyFrame(true);
    m_sync.ConfigureSync(uid, m_voice);
  }
  const LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  participant->lastPacketMs = TickTime::Milliseconds();
  // A user who comes back would be seen with the last picture of the earlier stay.
  if (std::exchange(participant->isGone, false)) participant->forgetLastFrame();
}

RemoteVideo::Pipeline RemoteVideo::GetCodingModule(uint32_t uid, int stream) {
  meet(uid);
  Pipeline pipeline = pipelineOf(uid);
  if (!pipeline) pipeline = createPipeline(uid);
  if (!pipeline) {
    videoTrace(kTraceError, "%s: failed to video decode module uid %u", __func__, uid);
    return nullptr;
  }
  const int before = std::exchange(gParticipantsManager.LockParameters(uid)->currentStream, stream);
  if (stream != before && g_tv_fec) {
    videoTrace(kTraceInfo, "video stream type (%d) changed, reset decoder, uid %u", stream, uid);
    pipeline->coding().ResetDecoder();
  }
  return pipeline;
}

RemoteVideo::Pipeline RemoteVideo::createPipeline(uint32_t uid) {
  const Pipeline pipeline = ReceivePipeline::create(
      {.uid = uid, .cores = m_context.cores(), .audienceDelayMs = m_audienceDelayMs}, *this);
  if (!pipeline) return nullptr;
  pipeline->coding().SetListener(&m_qualityListener);
  m_unpacker.StartReceive();
  m_keyFrameIntervalStartMs = TickTime::Milliseconds();
  // A user who begins to send has probably just come, and needs a key frame. In the evp mode that user asks
  // for it.
  if (!g_tv_fec) m_encoding.coding().ForceQuickEncKeyFrame(true);

  const LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  participant->pipeline = pipeline;
  participant->file = pipeline->file();
  participant->rotation = Participant::kUnknown;
  return pipeline;
}

// Encoder and decoder read the user's back-channel manager, so that goes last.
void RemoteVideo::deletePipeline(uint32_t uid) {
  m_encoding.coding().DeRegisterEncoderBcManager(uid);
  if (!m_unpacker.StopDecodeThread(uid)) {
    videoTrace(kTraceError, "uid (%u) disconnect, stop its decode thread false", uid);
  }
  if (const Pipeline pipeline = pipelineOf(uid)) pipeline->stop();
  Pipeline ended;
  if (const LockedParticipant participant = gParticipantsManager.LockParameters(uid)) {
    ended = participant->deletePipeline();
  }
  m_unpacker.RemoveRemoteVideo(uid);
}

void RemoteVideo::deletePipelines() {
  for (const uint32_t uid : beginToStopAll()) deletePipeline(uid);
  deletePipeline(kLocalUid);  // the server's messages come under this id
}

int RemoteVideo::stopRemoteVideo(uint32_t uid) {
  videoTrace(kTraceInfo, "%s: uid=%d", __func__, uid);
  if (m_views.hasRenderer(uid)) m_views.stopRemoteRenderWithUid(uid);
  deletePipeline(uid);
  if (const LockedParticipant participant = gParticipantsManager.LockParameters(uid)) {
    participant->isGone = true;
    participant->forgetLastFrameIfGone();
  }
  m_sync.RemoveUser(uid);
  m_statistics.removeRemoteStat(uid);
  if (!gParticipantsManager.hasPipelines()) {
    m_unpacker.StopReceive();
    m_views.updateRemoteRendering();
    m_encoding.coding().ForceQuickEncKeyFrame(true);
  }
  return 0;
}

void RemoteVideo::stopAll() {
  for (const uint32_t uid : beginToStopAll()) stopRemoteVideo(uid);
  deletePipeline(kLocalUid);
}

int RemoteVideo::setDefaultLiveVideoDelay(int delayMs) {
  constexpr int kMinMs = 200, kMaxMs = 10000;
  if (delayMs < kMinMs || delayMs > kMaxMs) {
    return videoTrace.Fail("%s: invalid default live video delay: %d", __func__, delayMs);
  }
  m_audienceDelayMs = delayMs;
  return 0;
}

// --- With each report

void RemoteVideo::checkUsers(int64_t nowMs) {
  for (const uint32_t uid : gParticipantsManager.GetRemoteParticipantList()) checkUser(uid, nowMs);
}

void RemoteVideo::checkUser(uint32_t uid, int64_t nowMs) {
  LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  const int64_t lastPacketMs = participant->lastPacketMs, lastVideoMs = participant->lastVideoMs;
  const auto isLongAgo = [&](int64_t timeMs) {
    return timeMs != 0 && nowMs - timeMs > Participant::kSilenceMs;
  };
  if (isLongAgo(lastVideoMs)) participant->decoded = false;
  participant.UnlockParameters();

  if (isLongAgo(lastPacketMs)) {
    videoTrace(kTraceInfo, "uid (%u) disconnect, %lld - %lld = %lld", uid, static_cast<long long>(nowMs),
               static_cast<long long>(lastPacketMs), static_cast<long long>(nowMs - lastPacketMs));
    m_views.stopRemoteRenderWithUid(uid);
    deletePipeline(uid);
    m_statistics.removeRemoteStat(uid);
  } else if (IVideoListener* const listener = m_context.listener(); listener && isLongAgo(lastVideoMs)) {
    listener->onRemoteVideoInterrupted(uid, static_cast<uint32_t>(nowMs - lastVideoMs));
  }
}

void RemoteVideo::requestPeriodicKeyFrame(int64_t nowMs) {
  constexpr int64_t kIntervalMs = 30000;
  if (m_keyFrameIntervalStartMs == 0 || nowMs - m_keyFrameIntervalStartMs < kIntervalMs) return;
  m_keyFrameIntervalStartMs = nowMs;
  const std::vector<uint32_t> users = gParticipantsManager.GetRemoteParticipantList();
  videoTrace(kTraceInfo, "Request Periodic KeyFrame from %d users", static_cast<int>(users.size()));
  for (const uint32_t uid : users) m_unpacker.RequestRemoteKeyFrame(uid);
}

// --- Payloads and frames

int32_t RemoteVideo::OnReceivePayload(uint32_t uid, std::span<const uint8_t> payload,
                                      const VrtcRTPHeader& header) {
  LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  if (!participant)
    return videoTrace.Fail("%s: failed to get participant for uid %u OnReceivePayload", __func__, uid);
  const Pipeline pipeline = participant->pipeline;
  participant.UnlockParameters();
  if (!pipeline) {
    return videoTrace.Fail("%s: failed to get video conding module for uid %u OnReceivePayload", __func__,
                           uid);
  }
  return pipeline->coding().IncomingPacket(payload.data(), static_cast<uint32_t>(payload.size()), header);
}

void RemoteVideo::RegisterDecoderBcManager(uint32_t uid, BcManager* manager) {
  if (const Pipeline pipeline = pipelineOf(uid)) pipeline->coding().RegisterDecoderBcManager(manager);
}

int32_t RemoteVideo::FrameToRender(uint32_t uid, I420VideoFrame& frame) {
  if (const auto observer = ExternalVideoFrameObserver.Hold()) {
    ExternalVideoFrame described = describeFrame(frame, frame.get_rotation());
    if (!observer->deliverRemoteFrame(uid, described)) return -1;
  }
  if (m_enhancesColors && !frame.native_handle()) VideoProcessingModule::ColorEnhancement(&frame);
  videoTrace(kTraceStream, "%s(timestamp:%u)", __func__, frame.timestamp());
  m_statistics.onFrameDecoded(uid);

  LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  const bool isFirst = participant && !std::exchange(participant->decoded, true);
  participant.UnlockParameters();
  if (IVideoListener* const listener = m_context.listener(); listener && isFirst) {
    listener->onRemoteFirstFrameDecoded(uid, frame.width(), frame.height());
  }

  jtagDecoderOutputOneFrame(uid);
  const std::vector<uint32_t> csrcs = m_unpacker.GetCsrcs();
  const uint32_t ssrc = m_unpacker.GetRemoteSsrc();
  m_views.decodedFrames().DeliverFrame(frame, uid, csrcs.empty() ? std::span(&ssrc, 1) : std::span(csrcs));
  return 0;
}

// --- In step with the voice

int RemoteVideo::GetVideoDelayInMs(uint32_t uid) {
  if (g_tv_fec) {
    return get(profile::kVideoRecording) ? m_unpacker.GetFecDecoderDelayInMs(uid)
                                         : m_views.renderDelayMs(uid);
  }
  LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  const Pipeline pipeline = participant && participant->decoded ? participant->pipeline : nullptr;
  participant.UnlockParameters();
  return pipeline ? pipeline->coding().Delay() : 0;
}

int RemoteVideo::SetVideoMinimumDelay(uint32_t uid, int delayMs) {
  constexpr uint32_t kPlayoutRangeMs = 150;
  if (g_tv_fec) {
    if (get(profile::kVideoRecording)) m_unpacker.SetFecDecoderDelayInMs(uid, delayMs);
    return m_views.setRenderDelayMs(uid, delayMs);
  }
  m_views.setRenderDelayMs(uid, 0);
  videoTrace(kTraceDebugInfo, "Prepare to set video delay: %d for user %d", delayMs, uid);
  if (const Pipeline pipeline = pipelineOf(uid)) {
    videoTrace(kTraceDebugInfo, "Set video delay: %d for user %d", delayMs, uid);
    pipeline->coding().SetMinimumPlayoutDelay(delayMs);
    pipeline->coding().SetMaximumPlayoutDelay(delayMs + kPlayoutRangeMs);
  }
  return gParticipantsManager.LockParameters(uid) ? 0 : -1;
}

std::vector<uint32_t> RemoteVideo::GetRemoteUserListForSync() {
  return gParticipantsManager.GetRemoteParticipantList();
}

}  // namespace vocta::media
