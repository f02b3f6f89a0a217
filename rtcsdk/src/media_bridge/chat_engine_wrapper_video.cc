// Local video, its profile and codec, and what the call asks of the video engine.

#include <algorithm>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "media_bridge/chat_engine_wrapper.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

// Pairs a codec's name with the engine's type for it. Names are compared exactly, so "VP8" finds
// nothing, and two names may share a type, as "evp" and "default" do.
struct VideoCodec {
  std::string_view name;
  media::IVideoEngine::VideoCodecType type;
};
constexpr VideoCodec kVideoCodecs[] = {
    {"vp8", media::IVideoEngine::kCodecVp8},   {"h264", media::IVideoEngine::kCodecH264},
    {"evp", media::IVideoEngine::kCodecEvp},   {"default", media::IVideoEngine::kCodecEvp},
    {"e264", media::IVideoEngine::kCodecE264},
};

}  // namespace

// Makes and prepares the video engine once; later calls return 0 at once. A failure leaves
// m_videoEngine null, so the next call tries again. The result tells a missing chat engine from
// one that gave no video engine.
int ChatEngineWrapper::initVideo() {
  if (m_videoEngine) return 0;
  if (m_chatEngine) makeVideoEngine();
  if (!m_videoEngine) {
    m_context.engineContext().eventNotifier().onWarning(kErrorInitVideo, nullptr);
    return m_chatEngine ? -kErrorFailed : -kErrorNotInitialized;
  }
  m_videoEngine->setListener(this);
  // Set before prepareCapture, which then sees no change of codec and doesn't terminate and init
  // the new engine.
  m_videoCodec = wantedCodec();
  prepareCapture();  // a stored parameter may start the camera
  tellNetworkType();
  useChosenDevice(kCameraId);
  m_context.engineContext().parameterRegistry().replay(kParameterPrefix);
  return 0;
}

// The media engine may replace its voice engine meanwhile: nobody may use the old one.
void ChatEngineWrapper::makeVideoEngine() {
  // The worker is taken away before the engine is touched, and started again at the end only if
  // there was one, also after a failure.
  const bool hadWorker = std::exchange(m_audioWorker, nullptr) != nullptr;
  const media::IAudioEngine* const before = m_audioEngine;
  const int error = m_chatEngine->initVideo();
  // Runs before the error is looked at, since even a failed start may have changed the voice
  // engine. The old pointer is only compared, not used; a new engine in a running call gets the
  // audio settings again.
  registerAudioEngine();
  if (m_audioEngine != before && isCalling()) applyAudioSettings();
  if (error) {
    log(kLogError, "failed to initialize chat engine video engine");
  } else {
    m_videoEngine = m_chatEngine->getVideoEngine();
  }
  if (hadWorker) startWorker(m_audioWorker, "RtcAudioThread");
}

void ChatEngineWrapper::tellNetworkType() {
  if (m_videoEngine) m_videoEngine->notifyNetworkType(/*uid=*/0, m_context.getNetworkType());
}

int ChatEngineWrapper::enableVideo() {
  if (initVideo()) return -kErrorFailed;
  return isVideoWanted() ? startLocalVideo() : 0;
}

// Also while a call is still being joined.
bool ChatEngineWrapper::isVideoWanted() const {
  return m_context.state() != CallState::kIdle || m_context.parameters().video.preview();
}

int ChatEngineWrapper::startLocalVideo() {
  if (!m_context.parameters().video.enabled()) return -kErrorNotInitialized;
  // Stays the answer when there is no video engine. The packet worker, if needed, is started
  // whatever the result is, and a failure gives a warning on top of what startCapture reported.
  int result = -kErrorNotInitialized;
  if (m_videoEngine) result = startCapture();
  if (m_context.isPacketProcessingNeeded()) startWorker(m_videoWorker, "RtcVideoThread");
  if (result) m_context.engineContext().eventNotifier().onWarning(kErrorInitVideo, nullptr);
  return result;
}

int ChatEngineWrapper::startCapture() {
  // A changed codec counts as not running: with m_videoCodec at kCodecVp8 and the parameter now
  // "h264", the full start below is taken and prepareCapture restarts the engine.
  const bool isRunning = m_videoEngine->isCapturing() && m_videoCodec == wantedCodec();
  if (!m_context.parameters().video.capture()) {
    log(kLogInfo, "[che] local video capture is disabled");
    if (!isRunning) prepareCapture();  // the others' video comes by the codec's transport
    return 0;
  }
  if (isRunning) {
    log(kLogInfo, "[che] startLocalVideo: video capture has been enabled");
    if (!m_localVideoStartMs) m_localVideoStartMs = steadyMs();
    return m_videoEngine->startCapture(nullptr);  // if it is a share that runs, the camera comes after it
  }
  if (const int error = beginCapture()) return error;
  const int result = m_videoEngine->startLocalRender();
  if (result) {
    log(kLogError, "[che] Unable to start render local video, res=%d", result);
    m_context.engineContext().eventNotifier().onWarning(kErrorInvalidView, "invalid view for local video");
  }
  return result;
}

void ChatEngineWrapper::prepareCapture() {
  const int codec = wantedCodec();
  if (std::exchange(m_videoCodec, codec) != codec) {
    // The video engine begins anew: with its own codec, and without what it knows of the users who received
    // the former one.
    m_videoEngine->terminate();
    m_videoEngine->init();
  }
  // Also marks local video as started: stopVideo takes any value but 0 as a reason to call
  // stopCapture.
  m_localVideoStartMs = steadyMs();
  if (codec != kNoVideoCodec)
    m_videoEngine->setCodec(static_cast<media::IVideoEngine::VideoCodecType>(codec));
  // Comes after init and setCodec, so the profile meets the engine in its new state and a codec in
  // the profile has the last word. The result isn't looked at: a refused profile doesn't keep the
  // camera from starting.
  applyVideoProfile();
}

int ChatEngineWrapper::beginCapture() {
  EventNotifier& notifier = m_context.engineContext().eventNotifier();
  prepareCapture();
  const int result = m_videoEngine->startCapture(nullptr);
  if (!result) {
    // Success alone isn't enough for the event: the engine must also say that it is capturing.
    if (m_videoEngine->isCapturing()) notifier.onMediaEngineEvent(kEventCameraReady, "start camera success");
    return 0;
  }
  log(kLogError, "[che] Unable to start capture video, res=%d", result);
  if (result == media::IVideoEngine::kNoCameraPermission) {
    notifier.onError(kErrorCameraPermission, "no right to access camera");
  } else {
    notifier.onError(kErrorStartCamera, "start camera error");
  }
  return result;
}

int ChatEngineWrapper::stopVideo() {
  if (!m_chatEngine) return -kErrorNotInitialized;
  // Asked before anything is stopped, since the answers may change below. The event at the end
  // goes out only if a capture or a remote render was running.
  const bool wasRunning =
      m_videoEngine && (m_videoEngine->isCapturing() || m_videoEngine->isRemoteRendering());
  if (m_videoEngine) {
    // A share may run without the camera. The preview ends with either.
    if (m_localVideoStartMs.exchange(0) || m_videoEngine->isCapturing()) m_videoEngine->stopCapture();
    m_chatEngine->setBoolParameter("che.video.peer.stop_all_renders", true);
  }
  stopVideoPackets();
  if (wasRunning) {
    m_context.engineContext().eventNotifier().onMediaEngineEvent(kEventVideoStopped, "video disabled");
  }
  return 0;
}

// A change while the camera runs begins the camera's video anew.
void ChatEngineWrapper::onVideoCaptureChanged(bool enabled) {
  if (!m_videoEngine) return;
  log(kLogInfo, "[che] enable local video: %s", enabled ? "true" : "false");
  m_videoEngine->stopCapture();
  if (enabled && isVideoWanted()) startLocalVideo();
}

// --- Profile and codec

int ChatEngineWrapper::applyVideoProfile() {
  VideoSettings settings;
  if (!m_context.getVideoProfile(settings)) {
    log(kLogError, "[che] cannot setVideoProfile: getVideoProfileOptions() returns false");
    return -kErrorNotSupported;
  }
  log(kLogInfo, "[che] setVideoProfile: %dx%d %d fps %d kbps", settings.width, settings.height,
      settings.frameRate, settings.bitrateKbps);
  const int error = setVideoSettings(settings);
  m_context.signals().videoProfileApplied(settings);
  return error;
}

// A codec that was asked for by number wins over the name in the parameters. An unknown name gives
// kNoVideoCodec; prepareCapture then skips setCodec and leaves the engine its own choice.
int ChatEngineWrapper::wantedCodec() const {
  if (m_askedCodec != kNoVideoCodec) return m_askedCodec;
  const std::string name = m_context.parameters().video.codec();
  const auto codec = std::find_if(std::begin(kVideoCodecs), std::end(kVideoCodecs),
                                  [&](const VideoCodec& each) { return each.name == name; });
  return codec == std::end(kVideoCodecs) ? kNoVideoCodec : codec->type;
}

// Counts for the rest of the call, also for video that is switched on later.
int ChatEngineWrapper::useAskedCodec(int codec) {
  // Kept even without an engine: the caller then gets an error, but initVideo later finds the
  // codec through wantedCodec.
  m_askedCodec = codec;
  if (!m_videoEngine) return -kErrorNotInitialized;
  // Kept in step with the engine, else the next prepareCapture would see a change and restart it.
  m_videoCodec = codec;
  return m_videoEngine->setCodec(static_cast<media::IVideoEngine::VideoCodecType>(codec));
}

// Stops at the first setting that fails.
int ChatEngineWrapper::setVideoSettings(const VideoSettings& settings) {
  if (!m_chatEngine) return -kErrorNotInitialized;
  // Below 0 means unset for the codec, FEC, resize and low-bitrate settings, so their 0 is passed
  // on. Size, bitrate and frame rate are skipped at 0 too.
  if (settings.codec >= 0) {
    if (const int error = useAskedCodec(settings.codec)) return error;
  }
  // Checked once for size and bitrate, so that neither is reached without an engine. A profile
  // with only a frame rate needs none and goes on; 640x0 counts as no size.
  const bool needsVideoEngine = (settings.width > 0 && settings.height > 0) || settings.bitrateKbps > 0;
  if (needsVideoEngine && !m_videoEngine) return -kErrorNotInitialized;
  if (settings.width > 0 && settings.height > 0) {
    if (const int error = m_videoEngine->setCodecResolution(settings.width, settings.height)) return error;
  }
  if (settings.bitrateKbps > 0) {
    // The engine gets bits per second: 500 kbps becomes 500000.
    if (const int error = m_videoEngine->setMaxVideoBitrate(settings.bitrateKbps * 1000)) return error;
  }
  if (settings.frameRate > 0) {
    const int error = m_chatEngine->setIntParameter("che.video.local.adjust.frame_rate", settings.frameRate);
    if (error) return error;
  }
  if (settings.fecLevel >= 0) {
    const int error = m_chatEngine->setIntParameter("che.video.set_send_fec_level", settings.fecLevel);
    if (error) return error;
  }
  if (settings.autoResize >= 0) {
    const int error = m_chatEngine->setBoolParameter("che.video.enableAutoVideoResize", settings.autoResize);
    if (error) return error;
  }
  if (settings.lowBitrateStream < 0) return 0;
  log(kLogInfo, "[che] set video stream dual mode: low-bitrate %s",
      settings.lowBitrateStream ? "true" : "false");
  return m_chatEngine->setBoolParameter("che.video.enableLowBitRateStream", settings.lowBitrateStream);
}

// --- What the call asks

int ChatEngineWrapper::startRender(uint32_t uid) {
  if (!m_videoEngine) return -kErrorNotInitialized;
  // Uid 0 is the local user here, but in stopPeerRender it means all remote users.
  return uid ? m_videoEngine->startRemoteRender(uid) : m_videoEngine->startLocalRender();
}

int ChatEngineWrapper::stopPeerRender(uint32_t uid) {
  if (!m_videoEngine) return 0;
  // The parameter takes an int, so a uid above 2147483647 arrives as a negative number with the
  // same bits: 4294967295 as -1.
  return uid ? m_chatEngine->setIntParameter("che.video.peer.stop_render", static_cast<int>(uid))
             : m_chatEngine->setBoolParameter("che.video.peer.stop_all_renders", true);
}

int ChatEngineWrapper::requestKeyFrame(uint32_t uid) {
  return m_videoEngine ? m_videoEngine->RequestSendKeyFrame(uid) : -kErrorNotInitialized;
}

int ChatEngineWrapper::getSendTargetBitrate(int32_t& bitrate) {
  if (!m_videoEngine) return -kErrorNotInitialized;
  bitrate = m_videoEngine->getSendTargetBitRate();
  return 0;
}

int ChatEngineWrapper::switchVideoStream(uint32_t uid, uint32_t streamType) {
  if (!m_videoEngine) return -kErrorNotInitialized;
  log(kLogDebug, "[che] request switch video stream");
  if (streamType > media::kMediumStream) return -kErrorInvalidArgument;
  return m_videoEngine->requestEncodeStreamByUser(uid, static_cast<media::VideoStreamType>(streamType));
}

int ChatEngineWrapper::setVideoMinimumPlayout(uint32_t uid, int32_t delayMs) {
  return m_videoEngine ? m_videoEngine->setVideoMinimumPlayout(uid, delayMs) : -kErrorNotInitialized;
}

int ChatEngineWrapper::setActualSendBitrate(int32_t freshKbps, int32_t resentKbps) {
  return m_videoEngine ? m_videoEngine->setActualSendBitrate(freshKbps, resentKbps) : -kErrorNotInitialized;
}

int ChatEngineWrapper::muteLocalVideo(bool mute) {
  // The parameter says whether to send, hence the negation. It needs only the chat engine, so it
  // can be set before video is initialized.
  return m_chatEngine ? m_chatEngine->setBoolParameter("che.video.local.send", !mute) : -kErrorNotInitialized;
}

}  // namespace vocta::rtc
