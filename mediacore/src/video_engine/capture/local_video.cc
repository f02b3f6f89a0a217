#include "video_engine/capture/local_video.h"

#include <algorithm>

#include "chat_engine/profile/device_profile.h"
#include "common_video/video_mode.h"
#include "video_engine/capture/pipeline_manager.h"
#include "video_engine/participants/participant_manager.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

VideoCaptureCapability toModuleCapability(const IVideoEngine::CaptureCapability& capability) {
  return {.width = capability.width,
          .height = capability.height,
          .maxFrameRate = capability.maxFPS,
          .expectedCaptureDelay = capability.expectedCaptureDelay,
          .rawType = static_cast<RawVideoType>(capability.rawType),
          .codecType = static_cast<VideoCodecType>(capability.codecType),
          .interlaced = capability.interlaced};
}

}  // namespace

SharingFormat chooseSharingSize(PictureSize size) {
  constexpr int kLongestSide = 1280;
  constexpr int64_t kUnitArea = 640 * 360;
  constexpr int kUnitBitrate = 300000;
  const bool isWide = size.width >= size.height;
  int& longer = isWide ? size.width : size.height;
  int& shorter = isWide ? size.height : size.width;
  if (longer > kLongestSide) {
    shorter = static_cast<int>(static_cast<float>(shorter) / static_cast<float>(longer) * kLongestSide);
    longer = kLongestSide;
  }
  size = {size.width & ~3, size.height & ~3};
  return {size, static_cast<int>(size.Area() / kUnitArea) * kUnitBitrate};
}

// --- Starting

int LocalVideo::startCapture(const IVideoEngine::CaptureCapability* capability) {
  if (!m_isEnabled) {
    videoTrace(kTraceError, "Enable local video capture first!");
    return 0;
  }
  followExternalSource();
  gParticipantsManager.CreateUser(kLocalUid);
  videoTrace(kTraceInfo, "%s: device? %d init? %d local enabled? %d capturing? %d rendering? %d", __func__,
             m_device.index(), m_context.isInitialized(), m_isEnabled, m_device.isCapturing(),
             m_views.isLocalRendering());
  if (!m_context.requireInit(__func__)) return -1;
  if (get(profile::kAudienceMode)) {
    videoTrace(kTraceInfo, "%s: Receive Only Mode, capture turned off.", __func__);
    return m_context.answer(VideoStatus::kCaptureRefusedToAudience, 0);
  }
  if (m_device.isCapturing()) return m_context.answer(VideoStatus::kCaptureRuns, 0);

  if (const int error = m_device.open()) return error;
  if (startDevice(capability)) {
    closeDevice();
    return -1;
  }
  videoTrace(kTraceInfo, "%s: startCapture success", __func__);
  m_device.setCapturing(true);
  beginSending();
  return 0;
}

// The application's source takes the place of whatever is chosen, for as long as it is registered.
void LocalVideo::followExternalSource() {
  const bool isExternal = m_device.index() == CaptureDevice::kExternal;
  if (thePipelineManager.ExistsExtSource()) {
    videoTrace(kTraceInfo, "Use external video source");
    if (isExternal) return;
    videoTrace(kTraceError, "Assert external camera failed! Force using 1024");
    m_indexBeforeSource = m_device.index();
    m_device.setIndex(CaptureDevice::kExternal);
  } else if (m_indexBeforeSource && !m_device.isCapturing()) {
    if (isExternal) m_device.setIndex(*m_indexBeforeSource);
    m_indexBeforeSource.reset();
  }
}

int LocalVideo::startDevice(const IVideoEngine::CaptureCapability* capability) {
  ViECapturer* const capturer = m_device.capturer();
  if (!capturer) {
    m_context.report(VideoStatus::kNoCapturerToStart);
    return videoTrace.Fail("%s: Capture device %d doesn't exist", "startCapture", m_device.captureId());
  }
  if (!thePipelineManager.ExistsExtSource() && connectEncoder(*capturer)) return -1;
  if (capturer->Start(capability ? toModuleCapability(*capability) : capabilityForTarget()) == 0) return 0;
  m_context.report(VideoStatus::kCapturerNotStarted);
  return videoTrace.Fail("%s: Capture device start failed", "startCapture");
}

int LocalVideo::connectEncoder(ViECapturer& capturer) {
  videoTrace(kTraceInfo, "Enable camera ...");
  if (capturer.RegisterFrameCallback(kEncoderFeedId, &m_feed)) {
    m_context.report(VideoStatus::kEncoderFeedNotRegistered);
    return videoTrace.Fail("%s: Capture device RegisterFrameCallback failed", "startCapture");
  }
  const bool isDesktop = CaptureDevice::isDesktop(m_device.index());
  if (isDesktop) {
    PictureSize desktop;
    capturer.GetWindowSize(desktop);
    const SharingFormat format = chooseSharingSize(desktop);
    if (!format.size.IsSet()) return m_context.answer(VideoStatus::kCaptureDeviceNotCreated, -1);
    m_encoding.setTarget(format.size, format.bitrate);
  }
  m_encoding.applyTarget(isDesktop ? m_device.index() : gApplicationMode.load());
  capturer.EnableCapturePreDecimator(true);
  m_device.chooseBaseRotation();
  return 0;
}

VideoCaptureCapability LocalVideo::capabilityForTarget() const {
  constexpr PictureSize kPresets[] = {{640, 480}, {1280, 720}};
  constexpr PictureSize kLargest = {1920, 1080};
  const auto fitting = std::ranges::find_if(
      kPresets, [&](PictureSize preset) { return m_encoding.targetSize().Area() <= preset.Area(); });
  const PictureSize size = fitting == std::end(kPresets) ? kLargest : *fitting;
  videoTrace(kTraceInfo, "Wanted %dx%d @%d fps", size.width, size.height, m_encoding.frameRate());
  return toModuleCapability({.width = size.width, .height = size.height, .maxFPS = m_encoding.frameRate()});
}

void LocalVideo::beginSending() {
  m_sender.restartStreams();
  m_encoding.beginSending();
  m_views.startLocalRender();
}

// --- Stopping

int LocalVideo::stopCapture() {
  if (!m_context.requireInit(__func__)) return -1;
  if (!m_device.isCapturing()) {
    videoTrace(kTraceWarning, "%s: VideoEngine haven't startCapture", __func__);
    return m_context.answer(VideoStatus::kNoCaptureToStop, 0);
  }
  if (stopDevice()) return -1;
  if (CaptureDevice::isDesktop(m_device.index())) {
    m_device.setWindowId(0);
    endShare();
  }
  return 0;
}

int LocalVideo::stopDevice() {
  ViECapturer* const capturer = m_device.capturer();
  if (!capturer) {
    m_context.report(VideoStatus::kNoCapturerToStop);
    return videoTrace.Fail("%s: Capture device %d doesn't exist", "stopCapture", m_device.captureId());
  }
  if (capturer->Stop()) {
    m_context.report(VideoStatus::kCapturerNotStopped);
    videoTrace(kTraceWarning, "%s: Capture device stop failed", "stopCapture");
  }
  if (m_views.isLocalRendering()) m_views.stopLocalRender();
  closeDevice();
  videoTrace(kTraceInfo, "%s: stopCapture success", "stopCapture");
  m_encoding.endSending();
  return 0;
}

void LocalVideo::closeDevice() {
  ViECapturer* const capturer = m_device.capturer();
  if (capturer && capturer->IsFrameCallbackRegistered(&m_feed)) capturer->DeregisterFrameCallback(&m_feed);
  m_device.close();
}

int LocalVideo::EnableLocalVideoCapture(bool enable) {
  videoTrace(kTraceInfo, "%s: enable=%d", __func__, enable);
  m_isEnabled = enable;
  m_context.report(enable ? VideoStatus::kCaptureEnabled : VideoStatus::kCaptureDisabled);
  return enable ? startCapture() : stopCapture();
}

// --- Changing the source

int LocalVideo::setCaptureDevice(int index) {
  videoTrace(kTraceInfo, "%s: index=%d", __func__, index);
  const bool runs = m_device.followCamera();
  if (index == m_device.index() && runs) return 0;
  const bool wasCapturing = m_device.isCapturing();
  if (!CaptureDevice::isDesktop(index)) {
    if (wasCapturing) stopCapture();
    endShare();
  } else {
    if (!m_beforeShare) {
      m_beforeShare = Saved{m_device.index(), wasCapturing, m_encoding.targetSize(), m_encoding.bitrate()};
    }
    if (wasCapturing) stopDevice();
  }
  m_device.setIndex(index);
  return wasCapturing ? startCapture() : 0;
}

void LocalVideo::endShare() {
  if (!m_beforeShare) return;
  m_device.setIndex(m_beforeShare->index);
  m_encoding.setTarget(m_beforeShare->size, m_beforeShare->bitrate);
  m_beforeShare.reset();
}

int LocalVideo::startDesktopCapture(bool window) {
  if (m_beforeShare && m_device.isCapturing()) stopDevice();  // it may be another window
  int result = setCaptureDevice(window ? CaptureDevice::kWindow : CaptureDevice::kScreen);
  if (result == 0 && !m_device.isCapturing()) result = startCapture();
  if (result) stopDesktopCapture();
  return result;
}

int LocalVideo::stopDesktopCapture() {
  if (!m_beforeShare) return 0;
  const bool wasCapturing = m_beforeShare->wasCapturing;
  const int result = m_device.isCapturing() ? stopCapture() : 0;
  endShare();
  return wasCapturing ? startCapture() : result;
}

}  // namespace vocta::media
