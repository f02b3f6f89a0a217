#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "mediacore/i_chat_engine.h"

namespace VoctaRTC {
class I420VideoFrame;
class VoEVideoSync;
}  // namespace VoctaRTC

namespace vocta::media {

// The video engine as the media engine's settings reach it. Results are those of IVideoEngine.
class VideoEngine : public IVideoEngine {
 public:
  static constexpr int kMaxDeviceName = 128;

  // The role decides what is sent and received; without `videoEnabled` the new role only counts from the next
  // start.
  virtual int setClientRole(IChatEngine::MEDIA_ENGINE_ROLE_TYPE role, bool videoEnabled) = 0;

  // Switches the camera, or another source of pictures.
  virtual int EnableLocalVideoCapture(bool enable) = 0;
  virtual const char* getCaptureDeviceId() = 0;
  // Whether pictures are cut to the shape that is sent. On at first.
  virtual void EnableCropping(bool enable) = 0;
  virtual int setCaptureRotation(int degrees) = 0;
  // Cameras have no parameters here: both do nothing.
  virtual int setCameraParameter(const std::string& name, const std::string& value) = 0;
  virtual int getCameraParameter(const std::string& name, std::string& value) = 0;
  virtual int StartVideoFile(const char* file) = 0;
  virtual int StopVideoFile() = 0;

  // A window has to be chosen first.
  virtual int startDesktopCapture(bool window) = 0;
  virtual int stopDesktopCapture() = 0;
  virtual int setWindowSharingID(int window) = 0;

  // What is sent.
  virtual void enableLocalVideoSend(bool enable) = 0;
  // Sends a picture that the platform holds; only H.264 takes it.
  virtual int DeliverTexture(VoctaRTC::I420VideoFrame& frame) = 0;
  virtual int adjustCodecFrameRates(int frameRate) = 0;
  virtual int EnableLowBitRateStream(bool enable) = 0;
  virtual int EnableAutoVideoResize(bool enable) = 0;
  virtual int setSendFecLevel(uint32_t level) = 0;
  virtual int setFecMode(int mode, int parameter) = 0;
  virtual int SwitchServerMode(bool mosaic) = 0;

  // What is received and shown. User 0 is the local one.
  virtual int enableLocalVideoRender(bool enable) = 0;
  virtual int EnableLocalViewMirror(bool enable) = 0;
  virtual bool isLocalRendering() = 0;
  // The first leaves the user's video decoded, the second ends it.
  virtual int stopRemoteRenderWithUid(uint32_t uid) = 0;
  virtual int stopRemoteVideo(uint32_t uid) = 0;
  virtual void EnableRemoteVideo(uint32_t uid, bool enable) = 0;
  virtual void SetUserStream(uint32_t uid, int type) = 0;
  virtual int SwitchViewByUid(uint32_t uid, uint32_t other) = 0;
  virtual int setRenderMode(uint32_t uid, int mode) = 0;
  virtual int setRenderRotation(int degrees) = 0;
  virtual int setViewOrientation(uint32_t uid, int orientation) = 0;
  virtual int setViewLayoutType(int type) = 0;
  virtual int enableAvSync(bool enable) = 0;
  virtual int setDefaultLiveVideoDelay(int delayMs) = 0;

  virtual int SetVideoQosInterval(int seconds) = 0;
  virtual void EnableManyParties(bool enable) = 0;
  // The first gives a line about one user, the second one for each of at most 60 users and the send settings.
  // Each text is good until the same operation is called again. Reading restarts the count of rendered
  // pictures.
  virtual const char* getUserParams(uint32_t uid) = 0;
  virtual const char* getUserParams() = 0;
};

// Both may be null, and must outlive the engine. The participants and the back channel belong to the process:
// it can have one video engine at a time.
std::unique_ptr<VideoEngine> createVideoEngine(IChatEngineObserver* observer, VoctaRTC::VoEVideoSync* sync);

}  // namespace vocta::media
