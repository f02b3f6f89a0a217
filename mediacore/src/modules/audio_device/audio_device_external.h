#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <type_traits>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/audio_device_generic.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {

// A device without hardware, for an application that brings and takes the audio itself: every 10 ms it
// requests a block to play, which it drops, and delivers a silent one, which the voice engine replaces. Mono,
// at the profile's "audioSampleRate" or 48 kHz. What a busy machine delays is made up for at once, up to 100
// ms.
class AudioDeviceExternal final : public AudioDeviceGeneric {
 public:
  explicit AudioDeviceExternal(int32_t id);
  ~AudioDeviceExternal() override;

  int32_t ActiveAudioLayer(AudioLayer& layer) const override;
  int32_t Init() override;
  int32_t Terminate() override;
  bool Initialized() const override { return initialized_; }
  void AttachAudioBuffer(AudioDeviceBuffer* buffer) override;

  // It has as many devices as the selected one's index says.
  int16_t PlayoutDevices() override { return static_cast<int16_t>(playout_.device); }
  int16_t RecordingDevices() override { return static_cast<int16_t>(recording_.device); }
  int32_t PlayoutDeviceName(uint16_t index, char* name, char* id) override;
  int32_t RecordingDeviceName(uint16_t index, char* name, char* id) override;
  int32_t CurrentPlayoutDevice(char* device) override;
  int32_t CurrentRecordingDevice(char* device) override;
  using AudioDeviceGeneric::SetPlayoutDevice;
  using AudioDeviceGeneric::SetRecordingDevice;
  int32_t SetPlayoutDevice(uint16_t index) override { return SelectDevice(playout_, index); }
  int32_t SetPlayoutDevice(const char* id) override { return SelectDevice(playout_, 0); }
  int32_t SetRecordingDevice(uint16_t index) override { return SelectDevice(recording_, index); }
  int32_t SetRecordingDevice(const char* id) override { return SelectDevice(recording_, 0); }

  int32_t PlayoutIsAvailable(bool& available) override { return Answer(available, true); }
  int32_t InitPlayout() override { return InitStream(playout_); }
  bool PlayoutIsInitialized() const override { return playout_.initialized; }
  int32_t StartPlayout() override;
  int32_t StopPlayout() override { return StopStream(playout_); }
  bool Playing() const override { return playout_.running; }
  int32_t RecordingIsAvailable(bool& available) override { return Answer(available, true); }
  int32_t InitRecording() override { return InitStream(recording_); }
  bool RecordingIsInitialized() const override { return recording_.initialized; }
  int32_t StartRecording() override;
  int32_t StopRecording() override { return StopStream(recording_); }
  bool Recording() const override { return recording_.running; }
  int32_t PlayoutDelay(uint16_t& delay_ms) const override { return Answer(delay_ms, 0); }
  int32_t RecordingDelay(uint16_t& delay_ms) const override { return Answer(delay_ms, 0); }
  int32_t QueryLoudspeakerStatus(int* status) const override { return -1; }

  int32_t SpeakerIsAvailable(bool& available) override { return Answer(available, true); }
  int32_t InitSpeaker() override { return 0; }
  bool SpeakerIsInitialized() const override { return true; }
  int32_t MicrophoneIsAvailable(bool& available) override { return Answer(available, true); }
  int32_t InitMicrophone() override { return 0; }
  bool MicrophoneIsInitialized() const override { return true; }

  // Its volume is always full, and nothing can be muted.
  int32_t SpeakerVolumeIsAvailable(bool& available) override { return Answer(available, false); }
  int32_t SetSpeakerVolume(uint32_t volume) override { return 0; }
  int32_t SpeakerVolume(uint32_t& volume) const override { return Answer(volume, kMaxVolume); }
  int32_t MaxSpeakerVolume(uint32_t& volume) const override { return Answer(volume, kMaxVolume); }
  int32_t MinSpeakerVolume(uint32_t& volume) const override { return Answer(volume, 0); }
  int32_t SpeakerVolumeStepSize(uint16_t& step) const override { return Answer(step, 1); }
  int32_t MicrophoneVolumeIsAvailable(bool& available) override { return Answer(available, false); }
  int32_t SetMicrophoneVolume(uint32_t volume) override { return -1; }
  int32_t MicrophoneVolume(uint32_t& volume) const override { return Answer(volume, kMaxVolume); }
  int32_t MaxMicrophoneVolume(uint32_t& volume) const override { return Answer(volume, kMaxVolume); }
  int32_t MinMicrophoneVolume(uint32_t& volume) const override { return Answer(volume, 0); }
  int32_t MicrophoneVolumeStepSize(uint16_t& step) const override { return Answer(step, 1); }
  int32_t SpeakerMuteIsAvailable(bool& available) override { return Answer(available, false); }
  int32_t SetSpeakerMute(bool enable) override { return -1; }
  int32_t SpeakerMute(bool& enabled) const override { return Answer(enabled, false); }
  int32_t MicrophoneMuteIsAvailable(bool& available) override { return Answer(available, false); }
  int32_t SetMicrophoneMute(bool enable) override { return -1; }
  int32_t MicrophoneMute(bool& enabled) const override { return Answer(enabled, false); }
  int32_t MicrophoneBoostIsAvailable(bool& available) override { return Answer(available, false); }
  int32_t SetMicrophoneBoost(bool enable) override { return -1; }
  int32_t MicrophoneBoost(bool& enabled) const override { return Answer(enabled, false); }
  int32_t SetAGC(bool enable) override { return -1; }
  bool AGC() const override { return false; }

  int32_t StereoPlayoutIsAvailable(bool& available) override { return Answer(available, false); }
  int32_t SetStereoPlayout(bool enable) override { return -1; }
  int32_t StereoPlayout(bool& enabled) const override { return Answer(enabled, false); }
  int32_t StereoRecordingIsAvailable(bool& available) override { return Answer(available, false); }
  int32_t SetStereoRecording(bool enable) override { return -1; }
  int32_t StereoRecording(bool& enabled) const override { return Answer(enabled, false); }

  int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) override { return 0; }
  int32_t PlayoutBuffer(BufferType& type, uint16_t& size_ms) const override { return 0; }
  int32_t GetPlayoutAudioParameters(AudioParameters* parameters) const override { return 0; }
  int32_t GetRecordAudioParameters(AudioParameters* parameters) const override { return 0; }
  int32_t CPULoad(uint16_t& load) const override { return Answer(load, 0); }

  bool PlayoutWarning() const override { return false; }
  bool PlayoutError() const override { return false; }
  bool RecordingWarning() const override { return false; }
  bool RecordingError() const override { return false; }
  void ClearPlayoutWarning() override {}
  void ClearPlayoutError() override {}
  void ClearRecordingWarning() override {}
  void ClearRecordingError() override {}

 private:
  static constexpr uint32_t kMaxVolume = 255;

  // One direction. The worker starts it when asked, with its next tick.
  struct Stream {
    std::atomic<uint16_t> device = 0;
    std::atomic<bool> initialized = false;
    std::atomic<bool> running = false;
    std::atomic<bool> start_requested = false;
    const std::unique_ptr<EventWrapper> started = EventWrapper::Create();
  };

  template <typename T>
  static int32_t Answer(T& out, std::type_identity_t<T> value) {
    out = value;
    return 0;
  }

  int32_t SelectDevice(Stream& stream, uint16_t index);
  int32_t InitStream(Stream& stream);
  int32_t StartStream(Stream& stream, const char* unanswered, const char* refused);
  int32_t StopStream(Stream& stream);

  bool StartThread();
  bool RunWorker();
  static void StartIfRequested(Stream& stream);
  int64_t TicksDue() const;
  void Tick();
  void Play();
  void Record();

  const int32_t id_;
  CriticalSection lock_;
  AudioDeviceBuffer* buffer_ = nullptr;
  const std::unique_ptr<EventWrapper> timer_ = EventWrapper::Create();
  int64_t start_ms_ = 0;
  int64_t ticks_ = 0;  // since start_ms_
  std::atomic<bool> initialized_ = false;
  Stream playout_;
  Stream recording_;
  std::unique_ptr<ThreadWrapper> thread_;  // last: its end waits for the thread, which uses the others
};

}  // namespace VoctaRTC
