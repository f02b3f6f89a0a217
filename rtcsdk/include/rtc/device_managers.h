#pragma once

namespace vocta::rtc {

// What an application manages its audio and its video devices with: IRtcEngine::queryInterface makes them.
// While one lives, the media engine stays loaded, also between calls.
//
// The application ends them with `release`, before it releases the engine.
class AudioDeviceManager {
 public:
  virtual void release() = 0;

 protected:
  ~AudioDeviceManager() = default;
};

class VideoDeviceManager {
 public:
  virtual void release() = 0;

 protected:
  ~VideoDeviceManager() = default;
};

}  // namespace vocta::rtc
