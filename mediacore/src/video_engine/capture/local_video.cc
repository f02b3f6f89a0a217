#include "video_engine/capture/local_video.h"

#include <algorithm>

#include "profile/device_profile.h"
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

// --- What the application chooses

int LocalVideo::startCapture(const IVideoEngine::CaptureCapability* capability) {
  if (!m_isEnabled) {
    videoTrace(kTraceError, "Enable local video capture first!");
    return 0;
  }
  m_isWanted = true;
  return start(capability);
}

int LocalVideo::stopCapture() {
  m_isWanted = m_hasCameraRun = false;
  forgetShare();
  return suspend();
}

int LocalVideo::EnableLocalVideoCapture(bool enable) {
  videoTrace(kTraceInfo, "%s: enable=%d", __func__, enable);
  m_isEnabled = enable;
  m_context.report(enable ? VideoStatus::kCaptureEnabled : VideoStatus::kCaptureDisabled);
  return enable ? startCapture() : stopCapture();
}

int LocalVideo::setCaptureDevice(int index) {
  videoTrace(kTraceInfo, "%s: index=%d", __func__, index);
  const bool runs = m_device.followCamera() && index == m_share.value_or(camera());
  if (CaptureDevice::isDesktop(index)) {
    m_share = index;
  } else {
    m_camera = index;
    m_cameraId = index < m_device.inputs().NumberOfCaptureDevices() ? m_device.uniqueId(index) : "";
    if (!m_isWanted) return 0;
    forgetShare();
  }
  if (m_device.isCapturing()) {
    if (runs) return 0;
    suspend();
  }
  return m_context.isInitialized() ? resume() : 0;
}

// The index of the chosen camera, which changes when others come and go; -1 while it is unplugged.
int LocalVideo::camera() {
  if (!m_cameraId.empty()) {
    m_camera = m_device.findCamera(m_cameraId.c_str());
  } else if (m_device.isCapturing() && m_device.index() < CaptureDevice::kExternal) {
    m_device.followCamera();
    m_camera = m_device.index();
  }
  return m_camera;
}

const char* LocalVideo::cameraId() {
  return m_cameraId.empty() ? m_device.uniqueId(camera()) : m_cameraId.c_str();
}

int LocalVideo::startDesktopCapture(bool window) {
  m_share = window ? CaptureDevice::kWindow : CaptureDevice::kScreen;
  if (m_device.isCapturing()) suspend();
  const int result = resume();
  if (result) stopDesktopCapture();
  return result;
}

int LocalVideo::stopDesktopCapture() {
  if (!m_share) return 0;
  forgetShare();
  const int result = m_device.isCapturing() ? suspend() : 0;
  return m_isWanted ? resume() : result;
}

void LocalVideo::forgetShare() {
  if (m_share) m_device.setWindowId(0);
  m_share.reset();
}

// --- Starting

int LocalVideo::resume() { return m_isEnabled && (m_isWanted || m_share) ? start(nullptr) : 0; }

void LocalVideo::startWhatWaits() {
  if (!m_context.isInitialized() || get(profile::kAudienceMode)) return;
  if (m_device.isCameraBack()) return reopenCamera();
  const bool isCameraLost = m_hasCameraRun && !m_device.isCapturing();
  const bool waits = m_share || (m_isWanted && (isCameraLost || thePipelineManager.ExistsExtSource()));
  if (!waits) return;
  if (m_device.isCapturing()) {
    if (m_device.followCamera()) return;
    suspend();
  }
  if (resume()) stopDesktopCapture();
}

// The encoder goes on as after a pause. If it began anew, its low first rate would pass for a narrow line's.
void LocalVideo::reopenCamera() {
  const int index = camera();
  if (m_views.isLocalRendering()) m_views.stopLocalRender();
  m_device.capturer()->DeregisterFrameCallback(&m_feed);
  m_device.close();
  if (m_device.open(index) || startDevice(nullptr)) return closeDevice();
  m_device.setCapturing(true);
  m_views.startLocalRender();
}

int LocalVideo::start(const IVideoEngine::CaptureCapability* capability) {
  constexpr char kOperation[] = "startCapture";
  const int index = m_share.value_or(camera());
  gParticipantsManager.CreateUser(kLocalUid);
  videoTrace(kTraceInfo, "%s: device? %d init? %d local enabled? %d capturing? %d rendering? %d", kOperation,
             index, m_context.isInitialized(), m_isEnabled, m_device.isCapturing(),
             m_views.isLocalRendering());
  if (!m_context.requireInit(kOperation)) return -1;
  if (get(profile::kAudienceMode)) {
    videoTrace(kTraceInfo, "%s: Receive Only Mode, capture turned off.", kOperation);
    return m_context.answer(VideoStatus::kCaptureRefusedToAudience, 0);
  }
  if (m_device.isCapturing()) return m_context.answer(VideoStatus::kCaptureRuns, 0);

  if (const int error = m_device.open(index)) return error;
  if (startDevice(capability)) {
    closeDevice();
    return -1;
  }
  videoTrace(kTraceInfo, "%s: startCapture success", kOperation);
  m_device.setCapturing(true);
  if (!m_share) m_hasCameraRun = true;
  m_sender.restartStreams();
  m_encoding.beginSending();
  m_views.startLocalRender();
  return 0;
}

int LocalVideo::startDevice(const IVideoEngine::CaptureCapability* capability) {
  ViECapturer* const capturer = m_device.capturer();
  if (!capturer) {
    m_context.report(VideoStatus::kNoCapturerToStart);
    return videoTrace.Fail("%s: Capture device %d doesn't exist", "startCapture", m_device.captureId());
  }
  if (prepareEncoder(*capturer) || (!m_device.isSource() && connectEncoder(*capturer))) return -1;
  if (capturer->Start(capability ? toModuleCapability(*capability) : capabilityForTarget()) == 0) return 0;
  m_context.report(VideoStatus::kCapturerNotStarted);
  return videoTrace.Fail("%s: Capture device start failed", "startCapture");
}

int LocalVideo::prepareEncoder(ViECapturer& capturer) {
  if (!CaptureDevice::isDesktop(m_device.index())) {
    m_device.chooseBaseRotation();  // first, for its pictures are cut by it
    m_encoding.prepareCamera();
    return 0;
  }
  PictureSize desktop;
  capturer.GetWindowSize(desktop);
  if (m_encoding.prepareDesktop(m_device.index(), desktop)) return 0;
  return m_context.answer(VideoStatus::kCaptureDeviceNotCreated, -1);
}

int LocalVideo::connectEncoder(ViECapturer& capturer) {
  videoTrace(kTraceInfo, "Enable camera ...");
  if (capturer.RegisterFrameCallback(kEncoderFeedId, &m_feed)) {
    m_context.report(VideoStatus::kEncoderFeedNotRegistered);
    return videoTrace.Fail("%s: Capture device RegisterFrameCallback failed", "startCapture");
  }
  capturer.EnableCapturePreDecimator(true);
  return 0;
}

VideoCaptureCapability LocalVideo::capabilityForTarget() const {
  constexpr PictureSize kPresets[] = {{640, 480}, {1280, 720}};
  constexpr PictureSize kLargest = {1920, 1080};
  const PictureSize target = m_encoding.sizes().target;
  const auto fitting =
      std::ranges::find_if(kPresets, [&](PictureSize preset) { return target.Area() <= preset.Area(); });
  const PictureSize size = fitting == std::end(kPresets) ? kLargest : *fitting;
  videoTrace(kTraceInfo, "Wanted %dx%d @%d fps", size.width, size.height, m_encoding.frameRate());
  return toModuleCapability({.width = size.width, .height = size.height, .maxFPS = m_encoding.frameRate()});
}

// A camera that gives more than is wanted goes on with that: each change makes it stop for a moment.
void LocalVideo::followTarget() {
  ViECapturer* const camera = m_device.camera();
  if (!camera || !camera->Started()) return;
  const VideoCaptureCapability given = camera->RequestedCapability();
  VideoCaptureCapability wanted = capabilityForTarget();
  if (wanted.width <= given.width) return;
  wanted.maxFrameRate = given.maxFrameRate;  // fewer pictures may be sent for a while
  camera->Start(wanted);
}

// --- Stopping

int LocalVideo::suspend() {
  constexpr char kOperation[] = "stopCapture";
  if (!m_context.requireInit(kOperation)) return -1;
  if (!m_device.isCapturing()) {
    videoTrace(kTraceWarning, "%s: VideoEngine haven't startCapture", kOperation);
    return m_context.answer(VideoStatus::kNoCaptureToStop, 0);
  }
  ViECapturer* const capturer = m_device.capturer();
  if (!capturer) {
    m_context.report(VideoStatus::kNoCapturerToStop);
    return videoTrace.Fail("%s: Capture device %d doesn't exist", kOperation, m_device.captureId());
  }
  if (capturer->Stop()) {
    m_context.report(VideoStatus::kCapturerNotStopped);
    videoTrace(kTraceWarning, "%s: Capture device stop failed", kOperation);
  }
  if (m_views.isLocalRendering()) m_views.stopLocalRender();
  closeDevice();
  videoTrace(kTraceInfo, "%s: stopCapture success", kOperation);
  return 0;
}

void LocalVideo::closeDevice() {
  ViECapturer* const capturer = m_device.capturer();
  if (capturer && capturer->IsFrameCallbackRegistered(&m_feed)) capturer->DeregisterFrameCallback(&m_feed);
  m_device.close();
  m_encoding.endSending();
}

}  // namespace vocta::media
