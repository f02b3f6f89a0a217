#pragma once

#include <atomic>
#include <cstdint>

#include "video_engine/capture/vie_input_manager.h"
#include "video_engine/video_context.h"

namespace vocta::media {

// The one source that runs, or ran last: which it is, its capturer while it is open, and how its pictures are
// turned. For one thread at a time, but for `index`, `isSource`, `isCapturing`, `crops` and
// `GetVideoSourceRotation`.
class CaptureDevice {
 public:
  // The indices below these are the cameras'.
  enum Index : int { kExternal = 1024, kScreen = 2048, kWindow = 2049 };
  static bool isDesktop(int index) { return index == kScreen || index == kWindow; }

  CaptureDevice(const VideoContext& context, VoctaRTC::ProcessThread& processThread)
      : m_context(context), m_inputs(VoctaRTC::kVideoEngineId, processThread) {}

  VoctaRTC::ViEInputManager& inputs() { return m_inputs; }

  // Returns the index of a camera, or -1. Null means the first camera.
  int findCamera(const char* uniqueId);
  // Returns the camera's id, which is good until the next call or `open`.
  const char* uniqueId(int index);
  // The new id counts from the next `open` on.
  void setWindowId(int id) { m_windowId = id; }

  // --- The capturer
  // The application's source takes a camera's place; index -1 is a camera that is gone. Returns 0, -1, or
  // IVideoEngine::kNoCameraPermission.
  int open(int index);
  void close();
  int index() const { return m_index; }
  // Whether the pictures are the application's own, which don't come through the capturer.
  bool isSource() const { return m_isSource; }
  // Returns -1 while closed.
  int captureId() const { return m_captureId; }
  // Returns null while closed; the capturer is good until `close`.
  VoctaRTC::ViECapturer* capturer();
  // Returns null unless a camera is capturing, though it may have ended by itself.
  VoctaRTC::ViECapturer* camera();
  bool isCapturing() const { return m_isCapturing; }
  void setCapturing(bool capturing) { m_isCapturing = capturing; }
  // Gives the open camera its new index, when others have come or gone. Returns false when it has ended by
  // itself.
  bool followCamera();
  // Whether the open camera has ended by itself, as it does when it is unplugged, and is there again.
  bool isCameraBack();

  bool crops() const { return m_crops; }
  void EnableCropping(bool enable) { m_crops = enable; }
  // Has the open capturer cut its pictures to the shape that is sent, while cropping is on. To be called
  // again when the rotation has changed.
  void cropTo(PictureSize size);

  // --- Rotation
  // Chooses the rotation with which the open camera or external device tags its pictures.
  void chooseBaseRotation();
  int baseRotation() const { return m_baseRotation; }
  int captureRotation() const { return m_captureRotation; }
  void setCaptureRotation(int degrees) { m_captureRotation = degrees; }
  // Returns the quarter turns, 0 to 3, that make the pictures upright.
  int GetVideoSourceRotation() const;
  // Returns the size of what is sent as it is before the turn: a broadcast's pictures are turned only on
  // their way to the encoder.
  PictureSize beforeTurn(PictureSize sent) const;

 private:
  int openCamera();
  int createDevice(int result, const char* complaint);

  const VideoContext& m_context;
  VoctaRTC::ViEInputManager m_inputs;
  std::atomic<int> m_index = 0;
  std::atomic<bool> m_isSource = false;
  int m_windowId = 0;
  char m_uniqueId[VoctaRTC::kVideoCaptureUniqueNameLength] = "";
  int m_captureId = -1;
  std::atomic<bool> m_isCapturing = false;
  std::atomic<bool> m_crops = true;
  std::atomic<int> m_baseRotation = 90;
  std::atomic<int> m_captureRotation = 0;
};

}  // namespace vocta::media
