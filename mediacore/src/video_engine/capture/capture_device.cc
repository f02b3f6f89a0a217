#include "video_engine/capture/capture_device.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "video_engine/capture/pipeline_manager.h"

namespace vocta::media {

using namespace VoctaRTC;

namespace {

constexpr int kFrontCamera = 0;
constexpr int kBackCamera = 1;

int degreesOfViews(int orientation) {
  constexpr int kDegrees[] = {0, 0, 180, 270, 90};
  return orientation >= 0 && orientation < std::ssize(kDegrees) ? kDegrees[orientation] : 0;
}

int quarterTurns(int64_t degrees) { return static_cast<int>(degrees / 90 & 3); }

}  // namespace

int CaptureDevice::findCamera(const char* uniqueId) {
  const int count = m_inputs.NumberOfCaptureDevices();
  for (int index = 0; index < count; ++index) {
    char name[kVideoCaptureDeviceNameLength] = "", id[kVideoCaptureUniqueNameLength] = "";
    m_inputs.GetDeviceName(index, name, sizeof(name), id, sizeof(id));
    if (!uniqueId || std::string_view(uniqueId) == id) return index;
  }
  return -1;
}

const char* CaptureDevice::uniqueId(int index) {
  char name[kVideoCaptureDeviceNameLength] = "";
  m_inputs.GetDeviceName(index, name, sizeof(name), m_uniqueId, sizeof(m_uniqueId));
  return m_uniqueId;
}

// --- The capturer

int CaptureDevice::open(int index) {
  if (get(profile::kLiveVideoKesu)) {
    videoTrace(kTraceInfo, "%s: For Live video kesu, using External device for capture", "startCapture");
    index = kExternal;
  }
  m_isSource = thePipelineManager.ExistsExtSource() && !isDesktop(index);
  if (m_isSource) videoTrace(kTraceInfo, "Use external video source");
  m_index = m_isSource ? kExternal : index;
  switch (m_index) {
    case kExternal:
      return createDevice(m_inputs.CreateExternalCaptureDevice(m_captureId),
                          "%s: CreateCaptureDevice (%d) failed");
    case kScreen:
      return createDevice(m_inputs.CreateScreenCaptureDevice(m_captureId),
                          "%s: CreateScreenCaptureDevice (%d) failed");
    case kWindow:
      return createDevice(m_inputs.CreateWindowCaptureDevice(m_captureId, m_windowId),
                          "%s: CreateWindowCaptureDevice (%d) failed");
    default:
      return openCamera();
  }
}

int CaptureDevice::createDevice(int result, const char* complaint) {
  if (result == 0) return 0;
  m_context.report(VideoStatus::kCaptureDeviceNotCreated);
  return videoTrace.Fail(complaint, "startCapture", m_index.load());
}

int CaptureDevice::openCamera() {
  if (m_inputs.NumberOfCaptureDevices() == 0) {
    m_context.report(VideoStatus::kNoCamera);
    return videoTrace.Fail("%s: no video capture devices found on this device", "startCapture");
  }
  const int result = m_index < 0 ? kViECaptureDeviceDoesNotExist
                                 : m_inputs.CreateCaptureDevice(uniqueId(m_index), m_captureId);
  if (result == 0) return 0;
  if (result == kViECaptureDeviceNotAccessible) {
    return m_context.answer(VideoStatus::kCameraNotAccessible, IVideoEngine::kNoCameraPermission);
  }
  m_context.report(VideoStatus::kCameraNotCreated);
  return videoTrace.Fail("%s: CreateCaptureDevice (%d : %s) failed", "startCapture", m_index.load(),
                         m_uniqueId);
}

void CaptureDevice::close() {
  m_inputs.DestroyCaptureDevice(std::exchange(m_captureId, -1));
  m_isCapturing = false;
}

// Nobody else destroys capturers.
ViECapturer* CaptureDevice::capturer() { return ViEInputManagerScoped(m_inputs).Capture(m_captureId); }

ViECapturer* CaptureDevice::camera() { return m_index < kExternal && m_isCapturing ? capturer() : nullptr; }

bool CaptureDevice::followCamera() {
  ViECapturer* const open = camera();
  if (!open) return true;
  if (const int index = findCamera(open->CurrentDeviceName()); index >= 0) m_index = index;
  return open->Started();
}

bool CaptureDevice::isCameraBack() {
  ViECapturer* const open = camera();
  return open && !open->Started() && findCamera(open->CurrentDeviceName()) >= 0;
}

void CaptureDevice::cropTo(PictureSize size) {
  // A desktop is shown whole. Beside the application's source, a size would start the external device's black
  // pictures.
  if (!m_crops || isDesktop(m_index) || m_isSource) return;
  ViECapturer* const open = capturer();
  if (!open) return;
  open->SetTargetWidthHeight(beforeTurn(size));
}

// --- Rotation

void CaptureDevice::chooseBaseRotation() {
  int orientation = 0;
  if (m_index == kExternal) {
    if (get(profile::kZelapp)) m_baseRotation = 270;
  } else if (m_inputs.GetOrientation(m_uniqueId, orientation) == 0) {
    m_baseRotation = 0;
  } else {
    videoTrace(kTraceWarning, "%s: GetOrientation %d failed", "startCapture", m_captureId);
  }
  capturer()->SetCaptureRotation(m_baseRotation);
}

int CaptureDevice::GetVideoSourceRotation() const {
  if (get(profile::kLiveVideoKesu)) return 0;
  if (m_isSource) return quarterTurns(thePipelineManager.lastRotation());
  const int index = m_index;
  if (isDesktop(index)) return 0;
  if (get(profile::kCustomRotation)) {
    const int64_t turned = m_captureRotation;
    return quarterTurns((index == kFrontCamera ? 360 - turned : turned) + m_baseRotation);
  }
  const int views = degreesOfViews(gBarOrientation);
  return quarterTurns(m_baseRotation + (index == kBackCamera ? 360 - views : views));
}

PictureSize CaptureDevice::beforeTurn(PictureSize sent) const {
  if (IsLiveBroadcasting() && GetVideoSourceRotation() % 2 != 0) std::swap(sent.width, sent.height);
  return sent;
}

}  // namespace vocta::media
