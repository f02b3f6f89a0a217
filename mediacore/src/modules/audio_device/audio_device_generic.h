#pragma once

#include <cstdint>

#include "modules/audio_device/audio_device_module.h"

namespace VoctaRTC {

class AudioDeviceBuffer;

// One kind of audio device behind the module, whose operations of the same name end here. They return 0 on
// success and -1 on failure. What only some devices offer has a body that refuses.
class AudioDeviceGeneric {
 public:
  using AudioLayer = AudioDeviceModule::AudioLayer;
  using WindowsDeviceType = AudioDeviceModule::WindowsDeviceType;
  using BufferType = AudioDeviceModule::BufferType;

  virtual int32_t ActiveAudioLayer(AudioLayer& layer) const = 0;
  virtual int32_t Init() = 0;
  virtual int32_t Terminate() = 0;
  virtual bool Initialized() const = 0;

  virtual int16_t PlayoutDevices() = 0;
  virtual int16_t RecordingDevices() = 0;
  virtual int32_t PlayoutDeviceName(uint16_t index, char* name, char* id) = 0;
  virtual int32_t RecordingDeviceName(uint16_t index, char* name, char* id) = 0;
  virtual int32_t CurrentPlayoutDevice(char* device) = 0;
  virtual int32_t CurrentRecordingDevice(char* device) = 0;
  virtual int32_t CurrentPlayoutDeviceName(char* name) { return 0; }
  virtual int32_t CurrentRecordingDeviceName(char* name) { return 0; }

  virtual int32_t SetPlayoutDevice(uint16_t index) = 0;
  virtual int32_t SetPlayoutDevice(const char* id) = 0;
  virtual int32_t SetRecordingDevice(uint16_t index) = 0;
  virtual int32_t SetRecordingDevice(const char* id) = 0;
  virtual int32_t SetPlayoutDevice(WindowsDeviceType device) { return -1; }
  virtual int32_t SetRecordingDevice(WindowsDeviceType device) { return -1; }

  virtual int32_t PlayoutIsAvailable(bool& available) = 0;
  virtual int32_t InitPlayout() = 0;
  virtual bool PlayoutIsInitialized() const = 0;
  virtual int32_t RecordingIsAvailable(bool& available) = 0;
  virtual int32_t InitRecording() = 0;
  virtual bool RecordingIsInitialized() const = 0;

  virtual int32_t SetAudioDeviceVPIOState(bool enable) { return -1; }
  virtual int32_t SetAudioEarsBack(bool enable) { return -1; }
  virtual void EnableLoopbackRecording(bool enable) {}
  virtual int32_t InitLoopbackRecording() { return -1; }
  virtual int32_t StartLoopbackRecording() { return -1; }
  virtual int32_t StopLoopbackRecording() { return -1; }

  virtual int32_t StartPlayout() = 0;
  virtual int32_t StopPlayout() = 0;
  virtual bool Playing() const = 0;
  virtual int32_t StartRecording() = 0;
  virtual int32_t StopRecording() = 0;
  virtual bool Recording() const = 0;
  virtual int32_t QueryLoudspeakerStatus(int* status) const = 0;

  virtual int32_t SetAGC(bool enable) = 0;
  virtual bool AGC() const = 0;
  virtual int32_t SetWaveOutVolume(uint16_t left, uint16_t right) { return -1; }
  virtual int32_t WaveOutVolume(uint16_t& left, uint16_t& right) const { return -1; }

  virtual int32_t SpeakerIsAvailable(bool& available) = 0;
  virtual int32_t InitSpeaker() = 0;
  virtual bool SpeakerIsInitialized() const = 0;
  virtual int32_t MicrophoneIsAvailable(bool& available) = 0;
  virtual int32_t InitMicrophone() = 0;
  virtual bool MicrophoneIsInitialized() const = 0;

  virtual int32_t SpeakerVolumeIsAvailable(bool& available) = 0;
  virtual int32_t SetSpeakerVolume(uint32_t volume) = 0;
  virtual int32_t SpeakerVolume(uint32_t& volume) const = 0;
  virtual int32_t MaxSpeakerVolume(uint32_t& volume) const = 0;
  virtual int32_t MinSpeakerVolume(uint32_t& volume) const = 0;
  virtual int32_t SpeakerVolumeStepSize(uint16_t& step) const = 0;

  virtual int32_t MicrophoneVolumeIsAvailable(bool& available) = 0;
  virtual int32_t SetMicrophoneVolume(uint32_t volume) = 0;
  virtual int32_t MicrophoneVolume(uint32_t& volume) const = 0;
  virtual int32_t MaxMicrophoneVolume(uint32_t& volume) const = 0;
  virtual int32_t MinMicrophoneVolume(uint32_t& volume) const = 0;
  virtual int32_t MicrophoneVolumeStepSize(uint16_t& step) const = 0;

  virtual int32_t SpeakerMuteIsAvailable(bool& available) = 0;
  virtual int32_t SetSpeakerMute(bool enable) = 0;
  virtual int32_t SpeakerMute(bool& enabled) const = 0;
  virtual int32_t MicrophoneMuteIsAvailable(bool& available) = 0;
  virtual int32_t SetMicrophoneMute(bool enable) = 0;
  virtual int32_t MicrophoneMute(bool& enabled) const = 0;
  virtual int32_t MicrophoneBoostIsAvailable(bool& available) = 0;
  virtual int32_t SetMicrophoneBoost(bool enable) = 0;
  virtual int32_t MicrophoneBoost(bool& enabled) const = 0;

  virtual int32_t StereoPlayoutIsAvailable(bool& available) = 0;
  // Returns -2 where stereo is not for the caller to choose.
  virtual int32_t SetStereoPlayout(bool enable) = 0;
  virtual int32_t StereoPlayout(bool& enabled) const = 0;
  virtual int32_t StereoRecordingIsAvailable(bool& available) = 0;
  virtual int32_t SetStereoRecording(bool enable) = 0;
  virtual int32_t StereoRecording(bool& enabled) const = 0;

  virtual int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) = 0;
  virtual int32_t PlayoutBuffer(BufferType& type, uint16_t& size_ms) const = 0;
  virtual int32_t PlayoutDelay(uint16_t& delay_ms) const = 0;
  virtual int32_t RecordingDelay(uint16_t& delay_ms) const = 0;
  virtual int32_t GetPlayoutAudioParameters(AudioParameters* parameters) const = 0;
  virtual int32_t GetRecordAudioParameters(AudioParameters* parameters) const = 0;
  virtual int32_t CPULoad(uint16_t& load) const = 0;

  virtual int32_t SetRecordingSampleRate(uint32_t sample_rate_hz);
  virtual int32_t SetPlayoutSampleRate(uint32_t sample_rate_hz);
  virtual int32_t NotifyLoudspeakerStatus(bool enable) { return 0; }
  virtual int32_t SetLoudspeakerStatus(bool enable);
  virtual int32_t GetLoudspeakerStatus(bool& enabled) const;
  virtual int32_t BackupAudioSessionCategory(const char* category) { return 0; }
  virtual int32_t BackupAudioSessionMode(const char* mode) { return 0; }
  virtual int32_t ResetAudioDevice();
  virtual int32_t SoundDeviceControl(uint32_t code, void* in, uint32_t in_length, void* out,
                                     uint32_t* out_length);
  virtual bool BuiltInAECIsAvailable() const;
  virtual int32_t EnableBuiltInAEC(bool enable);
  virtual bool BuiltInAECIsEnabled() const;
  virtual int32_t SetAudioMode(int mode);
  virtual int32_t GetAudioMode() const;

  // The module's poll reads these, and clears them.
  virtual bool DeviceChange() const { return false; }
  virtual void ClearDeviceChange() {}
  // Returns true once for each change of the route, which it writes to `mode`.
  virtual bool DataSourceChange(RoutingMode& mode) { return false; }
  virtual bool PlayoutWarning() const = 0;
  virtual bool PlayoutError() const = 0;
  virtual bool RecordingWarning() const = 0;
  virtual bool RecordingError() const = 0;
  virtual void ClearPlayoutWarning() = 0;
  virtual void ClearPlayoutError() = 0;
  virtual void ClearRecordingWarning() = 0;
  virtual void ClearRecordingError() = 0;

  // The device exchanges its audio through `buffer`, which must outlive it.
  virtual void AttachAudioBuffer(AudioDeviceBuffer* buffer) = 0;

  virtual ~AudioDeviceGeneric() = default;
};

}  // namespace VoctaRTC
