/*
 * Declares the audio side of device management, a thin layer that ties an engine reference and a
 * media engine lease to the AudioDeviceManager interface. Callers of the interface get the
 * overrides, while the methods after release() need the concrete type.
 */
#pragma once

#include <memory>

#include "context/media_engine_lease.h"
#include "objc/devices/device_parameters.h"

namespace vocta::rtc {

// The manager has no state of its own: each operation is one parameter of the media engine.
class AudioDeviceManagerImpl final : public AudioDeviceManager {
 public:
  // The engine is kept by reference and must outlive the manager. The lease may be null, since no
  // operation here uses it.
  AudioDeviceManagerImpl(IRtcEngine& engine, std::unique_ptr<MediaEngineLease> lease)
      : m_parameters(engine), m_lease(std::move(lease)) {}

  DeviceCollection* enumeratePlaybackDevices() override;
  DeviceCollection* enumerateRecordingDevices() override;
  int setPlaybackDevice(const char* deviceId) override;
  int getPlaybackDevice(char deviceId[kDeviceTextSize]) override;
  int setPlaybackDeviceVolume(int volume) override;
  int getPlaybackDeviceVolume(int* volume) override;
  int setRecordingDevice(const char* deviceId) override;
  int getRecordingDevice(char deviceId[kDeviceTextSize]) override;
  int setRecordingDeviceVolume(int volume) override;
  int getRecordingDeviceVolume(int* volume) override;
  int startPlaybackDeviceTest(const char* testAudioFilePath) override;
  int stopPlaybackDeviceTest() override;
  int startRecordingDeviceTest(int indicationInterval) override;
  int stopRecordingDeviceTest() override;
  // Requires a manager made with `new`. Collections it has handed out still refer to it, so
  // release those first.
  void release() override { delete this; }

  int setParameters(const char* json) { return m_parameters.setParameters(json); }
  int getDeviceCount(int* count, bool playback);
  int getDeviceName(int index, char name[kDeviceTextSize], char id[kDeviceTextSize], bool playback);

 private:
  DeviceCollection* enumerate(const char* key, bool playback);

  const DeviceParameters m_parameters;
  // Held only for its lifetime: it ends when the manager is deleted.
  const std::unique_ptr<MediaEngineLease> m_lease;
};

}  // namespace vocta::rtc
