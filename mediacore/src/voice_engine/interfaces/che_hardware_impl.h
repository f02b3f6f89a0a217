#pragma once

#include <functional>

#include "voice_engine/interfaces/che_hardware.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

class ChEHardwareImpl final : public EngineInterface<ChEHardware> {
 public:
  explicit ChEHardwareImpl(SharedData& shared);
  ~ChEHardwareImpl();

  int GetNumOfRecordingDevices(int& devices) override;
  int GetNumOfPlayoutDevices(int& devices) override;
  int GetRecordingDeviceName(int index, char* name, char* id) override;
  int GetPlayoutDeviceName(int index, char* name, char* id) override;
  int GetRecordingDeviceStatus(bool& available) override;
  int GetPlayoutDeviceStatus(bool& available) override;
  int SetRecordingDevice(int index, StereoChannel channel, bool dual_microphone) override;
  int SetRecordingDevice(const char* id, StereoChannel channel, bool dual_microphone) override;
  int SetPlayoutDevice(int index) override;
  int SetPlayoutDevice(const char* id) override;
  int GetCurrentRecordingDevice(char* id) override;
  int GetCurrentPlayoutDevice(char* id) override;
  int SetAudioDeviceLayer(int layer) override;
  int GetAudioDeviceLayer(int& layer) override;
  int SetAudioDeviceVPIOState(bool enable) override;
  int SetAudioEarsBack(bool enable) override { return Device("SetAudioEarsBack").SetAudioEarsBack(enable); }
  int SetAudioExternalDevice(bool enable) override {
    return Device("SetAudioExternalDevice").SetExternalDevice(enable);
  }
  int GetSpeakerVolume(unsigned& volume) override {
    return Speaker("GetSpeakerVolume").SpeakerVolume(&volume);
  }
  int GetMicrophoneVolume(unsigned& volume) override {
    return Microphone("GetMicrophoneVolume").MicrophoneVolume(&volume);
  }
  int SetSpeakerVolume(unsigned volume) override {
    return Speaker("SetSpeakerVolume").SetSpeakerVolume(volume);
  }
  int SetMicrophoneVolume(unsigned volume) override {
    return Microphone("SetMicrophoneVolume").SetMicrophoneVolume(volume);
  }
  int GetCPULoad(int& percent) override;
  int NotifyLoudspeakerStatus(bool enable) override;
  int BackupAudioSessionCategory(const char* category) override;
  int BackupAudioSessionMode(const char* mode) override;
  int ResetAudioDevice() override;
  int AudioDeviceControl(int par1, int par2, int par3) override;
  int SetLoudspeakerStatus(bool enable) override;
  int GetLoudspeakerStatus(bool& enabled) override;
  int SetRecordingSampleRate(unsigned sample_rate_hz) override;
  int RecordingSampleRate(unsigned& sample_rate_hz) override;
  int SetPlayoutSampleRate(unsigned sample_rate_hz) override;
  int PlayoutSampleRate(unsigned& sample_rate_hz) override;
  bool BuiltInAECIsAvailable() override;
  int EnableBuiltInAEC(bool enable) override;
  bool BuiltInAECIsEnabled() override;
  int SetAudioMode(int mode) override;
  int GetAudioMode() override;

 private:
  // Selects a device; returns 0 on success.
  using Select = std::function<int(AudioDeviceModule&)>;

  // Traces the call.
  AudioDeviceModule& Device(const char* operation);
  // Both do that too, and see to it that the volume is the selected device's, unless another one still runs.
  AudioDeviceModule& Speaker(const char* operation);
  AudioDeviceModule& Microphone(const char* operation);
  // Traces the call too. Returns false, with the error recorded, before ChEBase::Init.
  bool Begin(const char* operation);
  int Unsupported(const char* operation, const char* message);
  // Both change the device under a running call.
  int SwitchRecordingDevice(StereoChannel channel, const Select& select);
  int SwitchPlayoutDevice(const Select& select);
};

}  // namespace VoctaRTC
