/*
 * Reads and writes the audio devices' settings as named engine parameters through
 * DeviceParameters, whose error codes are passed on unchanged; only enumerating replaces the code
 * with a null. Where one method serves both kinds of device, a `playback` flag picks the key.
 * Enumerating copies the engine's list into a new collection that the caller ends with release().
 * Choosing from that collection calls back into the manager, so the manager has to outlive it.
 */
#include "objc/devices/audio_device_manager.h"

namespace vocta::rtc {
namespace {

// Remembers which kind of device it lists, because an id alone doesn't tell: the id "4" may be in
// both lists, and this flag decides whether it is written as the playback or the recording device.
class AudioDeviceCollection final : public DeviceList {
 public:
  AudioDeviceCollection(AudioDeviceManager& manager, bool playback, std::vector<DeviceEntry> entries)
      : DeviceList(std::move(entries)), m_manager(manager), m_playback(playback) {}

  int setDevice(const char* deviceId) override {
    return m_playback ? m_manager.setPlaybackDevice(deviceId) : m_manager.setRecordingDevice(deviceId);
  }

 private:
  AudioDeviceManager& m_manager;
  const bool m_playback;
};

}  // namespace

// Null stands alike for a failed read, an answer that is no array and an empty array. An array
// whose devices all lack an id, such as [[0]], still gives a collection, with a count of 0.
DeviceCollection* AudioDeviceManagerImpl::enumerate(const char* key, bool playback) {
  auto entries = m_parameters.getList(key);
  return entries ? new AudioDeviceCollection(*this, playback, std::move(*entries)) : nullptr;
}

DeviceCollection* AudioDeviceManagerImpl::enumeratePlaybackDevices() {
  return enumerate("che.audio.enum_playback", /*playback=*/true);
}

DeviceCollection* AudioDeviceManagerImpl::enumerateRecordingDevices() {
  return enumerate("che.audio.enum_recording", /*playback=*/false);
}

int AudioDeviceManagerImpl::setPlaybackDevice(const char* deviceId) {
  return m_parameters.setString("che.audio.set_playback_device", deviceId);
}

int AudioDeviceManagerImpl::getPlaybackDevice(char deviceId[kDeviceTextSize]) {
  return m_parameters.getId("che.audio.get_playback_device", deviceId);
}

// The range isn't checked here: the number goes to the engine as given. The getter reads the same
// key back.
int AudioDeviceManagerImpl::setPlaybackDeviceVolume(int volume) {
  return m_parameters.setInt("che.audio.output.volume", volume);
}

int AudioDeviceManagerImpl::getPlaybackDeviceVolume(int* volume) {
  return m_parameters.getInt("che.audio.output.volume", volume);
}

int AudioDeviceManagerImpl::setRecordingDevice(const char* deviceId) {
  return m_parameters.setString("che.audio.set_recording_device", deviceId);
}

int AudioDeviceManagerImpl::getRecordingDevice(char deviceId[kDeviceTextSize]) {
  return m_parameters.getId("che.audio.get_recording_device", deviceId);
}

int AudioDeviceManagerImpl::setRecordingDeviceVolume(int volume) {
  return m_parameters.setInt("che.audio.input.volume", volume);
}

int AudioDeviceManagerImpl::getRecordingDeviceVolume(int* volume) {
  return m_parameters.getInt("che.audio.input.volume", volume);
}

int AudioDeviceManagerImpl::startPlaybackDeviceTest(const char* testAudioFilePath) {
  return m_parameters.setString("che.audio.test.start_playback_device", testAudioFilePath);
}

int AudioDeviceManagerImpl::stopPlaybackDeviceTest() {
  return m_parameters.trigger("che.audio.test.stop_playback_device");
}

int AudioDeviceManagerImpl::startRecordingDeviceTest(int indicationInterval) {
  return m_parameters.setInt("che.audio.test.start_recording_device", indicationInterval);
}

int AudioDeviceManagerImpl::stopRecordingDeviceTest() {
  return m_parameters.trigger("che.audio.test.stop_recording_device");
}

// This is the engine's own count. It can exceed getCount() of an enumerated collection, which
// leaves out devices without an id.
int AudioDeviceManagerImpl::getDeviceCount(int* count, bool playback) {
  return m_parameters.getInt(
      playback ? "che.audio.get_playback_device_count" : "che.audio.get_recording_device_count", count);
}

int AudioDeviceManagerImpl::getDeviceName(int index, char name[kDeviceTextSize], char id[kDeviceTextSize],
                                          bool playback) {
  return m_parameters.getDescription(
      playback ? "che.audio.get_playback_device_name" : "che.audio.get_recording_device_name", index, name,
      id);
}

}  // namespace vocta::rtc
