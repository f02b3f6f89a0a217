#pragma once

#include <cstddef>

// What an application manages its audio and its video devices with: IRtcEngine::queryInterface makes them.
// While one lives, the media engine stays loaded, also between calls.
//
//   void* found = nullptr;
//   if (engine->queryInterface(kAudioDeviceManager, &found) != 0) return;
//   AutoPtr<AudioDeviceManager> manager(static_cast<AudioDeviceManager*>(found));
//   AutoPtr<DeviceCollection> loudspeakers(manager->enumeratePlaybackDevices());
//
// The application releases a list before its manager, and the managers before the engine. Operations answer 0
// or a negated ErrorCode. As with ParameterAccessor, those that set something only hand it over, and those
// that get something wait for the engine.
//
// Without a new interface version only operations are added here, at the end of a class.
namespace vocta::rtc {

// The room for a device's name or id: UTF-8, cut between two characters, and a terminator.
constexpr size_t kDeviceTextSize = 128;

// The devices as they were when the list was made.
class DeviceCollection {
 public:
  virtual int getCount() = 0;
  // Returns -2 for an index outside the list.
  virtual int getDevice(int index, char name[kDeviceTextSize], char id[kDeviceTextSize]) = 0;
  // Chooses among the devices of this list's kind.
  virtual int setDevice(const char* deviceId) = 0;
  virtual void release() = 0;

 protected:
  ~DeviceCollection() = default;
};

// Devices may be chosen at any time, also during a call, and later calls use them too. The first device of a
// list stands for the system's default one, whichever that is when a call begins. After the errors
// kErrorPlayout and kErrorRecording the device in use is gone: the call is without one until the application
// chooses another. Volumes go from 0 to 255. When a getter fails, an id stays as it was and a volume is 0.
class AudioDeviceManager {
 public:
  // Null when there are none.
  virtual DeviceCollection* enumeratePlaybackDevices() = 0;
  virtual DeviceCollection* enumerateRecordingDevices() = 0;

  virtual int setPlaybackDevice(const char* deviceId) = 0;
  virtual int getPlaybackDevice(char deviceId[kDeviceTextSize]) = 0;
  virtual int setPlaybackDeviceVolume(int volume) = 0;
  virtual int getPlaybackDeviceVolume(int* volume) = 0;

  virtual int setRecordingDevice(const char* deviceId) = 0;
  virtual int getRecordingDevice(char deviceId[kDeviceTextSize]) = 0;
  virtual int setRecordingDeviceVolume(int volume) = 0;
  virtual int getRecordingDeviceVolume(int* volume) = 0;

  // Both tests work only outside calls. This one plays the file on the loudspeaker.
  virtual int startPlaybackDeviceTest(const char* testAudioFilePath) = 0;
  virtual int stopPlaybackDeviceTest() = 0;
  // Leads to onAudioVolumeIndication with the microphone's level, as of uid 0xffffffff, every so many ms.
  virtual int startRecordingDeviceTest(int indicationInterval) = 0;
  virtual int stopRecordingDeviceTest() = 0;

  virtual void release() = 0;

 protected:
  ~AudioDeviceManager() = default;
};

// Cameras are known only while video is enabled. Before that there is no list, and a choice waits. Later
// calls use the chosen camera too, if it is there.
class VideoDeviceManager {
 public:
  // Null when there are none.
  virtual DeviceCollection* enumerateVideoDevices() = 0;
  virtual int setDevice(const char* deviceId) = 0;
  // Always returns 0: when the camera isn't known, the id stays as it was.
  virtual int getDevice(char deviceId[kDeviceTextSize]) = 0;

  // Enables video and shows the camera in the view. Stopping ends the preview alone.
  virtual int startDeviceTest(void* view) = 0;
  virtual int stopDeviceTest() = 0;

  virtual void release() = 0;

 protected:
  ~VideoDeviceManager() = default;
};

}  // namespace vocta::rtc
