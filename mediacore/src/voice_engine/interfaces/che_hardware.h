#pragma once

#include <cstdint>

#include "modules/audio_device/audio_device_module.h"

namespace VoctaRTC {

class AudioEngine;

// Which side of a stereo microphone is used.
enum StereoChannel : int32_t { kStereoLeft = 0, kStereoRight = 1, kStereoBoth = 2 };

// Lists, selects and sets the audio devices. Operations return 0, or -1 when they fail, which
// ChEBase::LastError explains. Texts have room for 128 bytes.
class ChEHardware {
 public:
  // Returns null for null.
  static ChEHardware* GetInterface(AudioEngine* engine);
  virtual int Release() = 0;

  virtual int GetNumOfRecordingDevices(int& devices) = 0;
  virtual int GetNumOfPlayoutDevices(int& devices) = 0;
  // `id` may be null.
  virtual int GetRecordingDeviceName(int index, char* name, char* id) = 0;
  virtual int GetPlayoutDeviceName(int index, char* name, char* id) = 0;
  virtual int GetRecordingDeviceStatus(bool& available) = 0;
  virtual int GetPlayoutDeviceStatus(bool& available) = 0;

  // A device is chosen by index or by id. A running device is replaced without ending the call. Indexes -1
  // and -2 are the system's choices. See ChEBase::Init for `dual_microphone`.
  virtual int SetRecordingDevice(int index, StereoChannel channel, bool dual_microphone) = 0;
  virtual int SetRecordingDevice(const char* id, StereoChannel channel, bool dual_microphone) = 0;
  virtual int SetPlayoutDevice(int index) = 0;
  virtual int SetPlayoutDevice(const char* id) = 0;
  virtual int GetCurrentRecordingDevice(char* id) = 0;
  virtual int GetCurrentPlayoutDevice(char* id) = 0;

  // May only be called before ChEBase::Init.
  virtual int SetAudioDeviceLayer(int layer) = 0;
  virtual int GetAudioDeviceLayer(int& layer) = 0;

  virtual int SetAudioDeviceVPIOState(bool enable) = 0;
  virtual int SetAudioEarsBack(bool enable) = 0;
  // The application brings and takes the sound.
  virtual int SetAudioExternalDevice(bool enable) = 0;

  // These volumes are on the device's own scale.
  virtual int GetSpeakerVolume(unsigned& volume) = 0;
  virtual int GetMicrophoneVolume(unsigned& volume) = 0;
  virtual int SetSpeakerVolume(unsigned volume) = 0;
  virtual int SetMicrophoneVolume(unsigned volume) = 0;

  virtual int GetCPULoad(int& percent) = 0;

  virtual int NotifyLoudspeakerStatus(bool enable) = 0;
  virtual int BackupAudioSessionCategory(const char* category) = 0;
  virtual int BackupAudioSessionMode(const char* mode) = 0;

  // Not supported: returns -1.
  virtual int ResetAudioDevice() = 0;
  virtual int AudioDeviceControl(int par1, int par2, int par3) = 0;
  virtual int SetLoudspeakerStatus(bool enable) = 0;
  virtual int GetLoudspeakerStatus(bool& enabled) = 0;

  virtual int SetRecordingSampleRate(unsigned sample_rate_hz) = 0;
  virtual int RecordingSampleRate(unsigned& sample_rate_hz) = 0;
  virtual int SetPlayoutSampleRate(unsigned sample_rate_hz) = 0;
  virtual int PlayoutSampleRate(unsigned& sample_rate_hz) = 0;

  virtual bool BuiltInAECIsAvailable() = 0;
  virtual int EnableBuiltInAEC(bool enable) = 0;
  virtual bool BuiltInAECIsEnabled() = 0;
  virtual int SetAudioMode(int mode) = 0;
  virtual int GetAudioMode() = 0;

 protected:
  ~ChEHardware() = default;
};

}  // namespace VoctaRTC
