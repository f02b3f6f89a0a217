#pragma once

#include <AudioToolbox/AudioToolbox.h>
#include <CoreAudio/CoreAudio.h>
#include <mach/mach.h>

#include <array>
#include <atomic>
#include <boost/lockfree/spsc_queue.hpp>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/audio_device_generic.h"
#include "modules/audio_device/mac/audio_mixer_manager_mac.h"
#include "modules/audio_device/mac/conversion_mac.h"
#include "modules/audio_device/mac/stream_texts_mac.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {

// The devices of a Mac.
//
// The hardware calls an IO procedure on its own thread with each buffer. That one never waits: it moves
// samples between the buffer and two rings, from which two workers serve the engine, in blocks of 10 ms at 32
// kHz:
//
//   microphone -> capture ring (device's format) -> converter -> capture worker -> AudioDeviceBuffer
//   loudspeaker <- converter <- render ring (engine's format) <- render worker <- AudioDeviceBuffer
//
// If one device does both, a single procedure serves it.
class AudioDeviceMac final : public AudioDeviceGeneric {
 public:
  explicit AudioDeviceMac(int32_t id);
  ~AudioDeviceMac() override;

  int32_t ActiveAudioLayer(AudioLayer& layer) const override;
  int32_t Init() override;
  int32_t Terminate() override;
  bool Initialized() const override { return initialized_; }
  void AttachAudioBuffer(AudioDeviceBuffer* buffer) override;

  int16_t PlayoutDevices() override { return CountDevices(playout_); }
  int16_t RecordingDevices() override { return CountDevices(recording_); }
  int32_t PlayoutDeviceName(uint16_t index, char* name, char* id) override {
    return ReadName(playout_, index, name, id);
  }
  int32_t RecordingDeviceName(uint16_t index, char* name, char* id) override {
    return ReadName(recording_, index, name, id);
  }
  int32_t CurrentPlayoutDevice(char* device) override {
    return ReadName(playout_, std::nullopt, device, nullptr);
  }
  int32_t CurrentRecordingDevice(char* device) override {
    return ReadName(recording_, std::nullopt, device, nullptr);
  }
  using AudioDeviceGeneric::SetPlayoutDevice;
  using AudioDeviceGeneric::SetRecordingDevice;
  int32_t SetPlayoutDevice(uint16_t index) override { return SelectDevice(playout_, index); }
  int32_t SetPlayoutDevice(const char* id) override { return SelectDevice(playout_, id); }
  int32_t SetRecordingDevice(uint16_t index) override { return SelectDevice(recording_, index); }
  int32_t SetRecordingDevice(const char* id) override { return SelectDevice(recording_, id); }
  // Works also while the direction is initialised. The choice counts from the next initialisation on.
  int32_t SetPlayoutDeviceWoCheck(uint16_t index) { return SelectDeviceWoCheck(playout_, index); }
  int32_t SetRecordingDeviceWoCheck(uint16_t index) { return SelectDeviceWoCheck(recording_, index); }

  int32_t PlayoutIsAvailable(bool& available) override { return SpeakerIsAvailable(available); }
  int32_t InitPlayout() override;
  bool PlayoutIsInitialized() const override { return playout_.initialized; }
  int32_t StartPlayout() override { return StartStream(playout_); }
  int32_t StopPlayout() override { return StopStream(playout_); }
  bool Playing() const override { return playout_.running; }
  int32_t RecordingIsAvailable(bool& available) override { return MicrophoneIsAvailable(available); }
  int32_t InitRecording() override;
  bool RecordingIsInitialized() const override { return recording_.initialized; }
  int32_t StartRecording() override { return StartStream(recording_); }
  int32_t StopRecording() override { return StopStream(recording_); }
  bool Recording() const override { return recording_.running; }
  int32_t PlayoutDelay(uint16_t& delay_ms) const override;
  int32_t RecordingDelay(uint16_t& delay_ms) const override;
  int32_t QueryLoudspeakerStatus(int* status) const override { return 0; }

  int32_t SpeakerIsAvailable(bool& available) override;
  int32_t InitSpeaker() override;
  bool SpeakerIsInitialized() const override { return mixer_.SpeakerIsInitialized(); }
  int32_t MicrophoneIsAvailable(bool& available) override;
  int32_t InitMicrophone() override;
  bool MicrophoneIsInitialized() const override { return mixer_.MicrophoneIsInitialized(); }

  int32_t SpeakerVolumeIsAvailable(bool& available) override { return SpeakerIsAvailable(available); }
  int32_t SetSpeakerVolume(uint32_t volume) override;
  int32_t SpeakerVolume(uint32_t& volume) const override { return mixer_.SpeakerVolume(volume); }
  int32_t MaxSpeakerVolume(uint32_t& volume) const override { return mixer_.MaxSpeakerVolume(volume); }
  int32_t MinSpeakerVolume(uint32_t& volume) const override { return mixer_.MinSpeakerVolume(volume); }
  int32_t SpeakerVolumeStepSize(uint16_t& step) const override { return mixer_.SpeakerVolumeStepSize(step); }
  int32_t MicrophoneVolumeIsAvailable(bool& available) override { return MicrophoneIsAvailable(available); }
  int32_t SetMicrophoneVolume(uint32_t volume) override { return mixer_.SetMicrophoneVolume(volume); }
  int32_t MicrophoneVolume(uint32_t& volume) const override;
  int32_t MaxMicrophoneVolume(uint32_t& volume) const override { return mixer_.MaxMicrophoneVolume(volume); }
  int32_t MinMicrophoneVolume(uint32_t& volume) const override { return mixer_.MinMicrophoneVolume(volume); }
  int32_t MicrophoneVolumeStepSize(uint16_t& step) const override {
    return mixer_.MicrophoneVolumeStepSize(step);
  }

  int32_t SpeakerMuteIsAvailable(bool& available) override;
  int32_t SetSpeakerMute(bool enable) override { return mixer_.SetSpeakerMute(enable); }
  int32_t SpeakerMute(bool& enabled) const override { return mixer_.SpeakerMute(enabled); }
  int32_t MicrophoneMuteIsAvailable(bool& available) override;
  int32_t SetMicrophoneMute(bool enable) override { return mixer_.SetMicrophoneMute(enable); }
  int32_t MicrophoneMute(bool& enabled) const override { return mixer_.MicrophoneMute(enabled); }
  int32_t MicrophoneBoostIsAvailable(bool& available) override;
  int32_t SetMicrophoneBoost(bool enable) override { return mixer_.SetMicrophoneBoost(enable); }
  int32_t MicrophoneBoost(bool& enabled) const override { return mixer_.MicrophoneBoost(enabled); }

  int32_t StereoPlayoutIsAvailable(bool& available) override;
  int32_t SetStereoPlayout(bool enable) override { return SetStereo(playout_, enable); }
  int32_t StereoPlayout(bool& enabled) const override {
    enabled = playout_.channels == 2;
    return 0;
  }
  int32_t StereoRecordingIsAvailable(bool& available) override;
  int32_t SetStereoRecording(bool enable) override { return SetStereo(recording_, enable); }
  int32_t StereoRecording(bool& enabled) const override {
    enabled = recording_.channels == 2;
    return 0;
  }
  int32_t SetAGC(bool enable) override;
  bool AGC() const override { return agc_; }

  int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) override;
  int32_t PlayoutBuffer(BufferType& type, uint16_t& size_ms) const override;
  int32_t GetPlayoutAudioParameters(AudioParameters* parameters) const override { return NotSupported(); }
  int32_t GetRecordAudioParameters(AudioParameters* parameters) const override { return NotSupported(); }
  int32_t CPULoad(uint16_t& load) const override { return NotSupported(); }

  bool PlayoutWarning() const override { return false; }
  bool PlayoutError() const override { return playout_.error; }
  bool RecordingWarning() const override { return false; }
  bool RecordingError() const override { return recording_.error; }
  void ClearPlayoutWarning() override {}
  void ClearPlayoutError() override { playout_.error = false; }
  void ClearRecordingWarning() override {}
  void ClearRecordingError() override { recording_.error = false; }
  bool DataSourceChange(RoutingMode& mode) override;

 private:
  // One direction.
  struct Stream {
    const UInt32 scope;
    const StreamTextsMac& texts;
    const char* const direction;    // of its device, in the trace
    std::atomic<uint8_t> channels;  // 2 asks for stereo, until the device turns out to have none

    std::atomic<bool> selected = false;
    // What was selected, since places in the list change; unknown for the system's default device.
    std::atomic<AudioDeviceID> selection = kAudioObjectUnknown;
    std::atomic<AudioDeviceID> device = kAudioObjectUnknown;
    std::atomic<bool> alive = false;  // until the device is removed
    std::atomic<bool> error = false;

    std::atomic<bool> initialized = false;
    std::atomic<bool> running = false;
    AudioDeviceIOProcID io_proc = nullptr;
    // Asks the IO procedure to confirm, with its next call, that it has left a stream that isn't running.
    std::atomic<bool> leaves = false;
    const std::unique_ptr<EventWrapper> left = EventWrapper::Create();

    std::mutex format_lock{};  // held while `conversion` changes
    CurrentConversionMac conversion{};
    std::atomic<uint32_t> buffer_ms = 0;  // of the hardware
    std::unique_ptr<ThreadWrapper> worker{};
    semaphore_t samples_moved = nullptr;  // by the IO procedure
    // When the engine's next block sounds, or was recorded, in host time and but for the latency. It moves on
    // with each block.
    std::atomic<int64_t> next_block_us = 0;
    std::atomic<int> delay_us = 0;    // how far off that was at the last buffer
    std::atomic<int> latency_us = 0;  // of the hardware, beside its buffers
  };

  int32_t Fail(const char* message, OSStatus error) const;
  bool CreateWorker(Stream& stream, const char* name, bool (AudioDeviceMac::*run)());
  int32_t NotSupported() const;

  // Devices
  int16_t CountDevices(const Stream& stream) const;
  // Without an index it reads those of the selected device.
  int32_t ReadName(const Stream& stream, std::optional<uint16_t> index, char* name, char* id) const;
  int32_t SelectDevice(Stream& stream, uint16_t index);
  int32_t SelectDevice(Stream& stream, const char* id);
  int32_t SelectDeviceWoCheck(Stream& stream, uint16_t index);
  bool FindDevice(Stream& stream);

  // Streams
  int32_t SetStereo(Stream& stream, bool enable);
  bool OpenStream(Stream& stream, uint32_t buffer_ms);
  void CloseStream(Stream& stream, bool has_worker_ended);
  int32_t StartStream(Stream& stream);
  int32_t StopStream(Stream& stream);
  bool FollowFormat(Stream& stream);
  bool UpdateConversion(Stream& stream);
  bool IsUsable(const Stream& stream, const AudioStreamBasicDescription& format) const;
  bool SetHardwareBuffer(const Stream& stream) const;
  bool ReadLatency(Stream& stream);
  bool CreateIoProc(Stream& stream);
  bool LeaveIoProc(Stream& stream);
  void EndIoProc(Stream& stream, bool has_left);
  Stream& Other(const Stream& stream) { return &stream == &playout_ ? recording_ : playout_; }
  bool SharesIoProc(const Stream& stream);

  // What the hardware reports, on a thread of its own
  static OSStatus objectListenerProc(AudioObjectID object, UInt32 count,
                                     const AudioObjectPropertyAddress* addresses, void* client);
  void HandleDeviceChange(Stream& stream);
  void HandleFormatChange(AudioObjectID device, UInt32 scope);
  bool HasDataSource() const;
  // Returns null when the device doesn't answer.
  std::optional<RoutingMode> ReadDataSource();
  void HandleDataSourceChange();

  // The running audio
  static OSStatus deviceIOProc(AudioObjectID device, const AudioTimeStamp* now, const AudioBufferList* input,
                               const AudioTimeStamp* input_time, AudioBufferList* output,
                               const AudioTimeStamp* output_time, void* client);
  void Capture(const AudioBuffer& input, const AudioTimeStamp& time);
  void Render(AudioBufferList& output, const AudioTimeStamp& time);
  static OSStatus outConverterProc(AudioConverterRef converter, UInt32* packets, AudioBufferList* data,
                                   AudioStreamPacketDescription** descriptions, void* client);
  static OSStatus inConverterProc(AudioConverterRef converter, UInt32* packets, AudioBufferList* data,
                                  AudioStreamPacketDescription** descriptions, void* client);
  static bool WaitForSamples(const Stream& stream);
  bool RunRender();
  bool RunCapture();
  void DeliverWithMicLevel();
  // Returns 0 for the blocks between those that ask for it.
  uint32_t ReadMicLevel();
  void WakeWorker(const Stream& stream);
  bool KeyPressed();

  static constexpr size_t kRenderRingSamples = 32768;  // the longest hardware buffer, twice
  static constexpr size_t kCaptureRingSamples = 65536;
  static constexpr int kKeys = 93;

  const int32_t id_;
  AudioDeviceBuffer* buffer_ = nullptr;
  AudioMixerManagerMac mixer_;

  // Guards selection, initialisation, start and stop. Neither the IO procedure nor the workers nor the
  // hardware's notifications take it.
  CriticalSection lock_;
  std::atomic<bool> initialized_ = false;
  Stream playout_ = {kAudioDevicePropertyScopeOutput, kPlayoutTexts, "output", 2};
  Stream recording_ = {kAudioDevicePropertyScopeInput, kRecordingTexts, "input", 1};
  std::atomic<uint16_t> playout_buffer_ms_ = 20;
  std::atomic<bool> agc_ = false;

  // These tell where a laptop's sound comes out.
  bool is_macbook_ = false;
  std::atomic<bool> pan_right_ = false;
  std::atomic<RoutingMode> routing_mode_ = kRoutingSpeakerphone;
  std::atomic<bool> data_source_changed_ = false;
  int64_t last_routing_change_ms_ = 0;

  // How many blocks the hardware takes at once. Its buffer may be longer than was asked for.
  std::atomic<size_t> hardware_blocks_ = 0;
  boost::lockfree::spsc_queue<int16_t, boost::lockfree::capacity<kRenderRingSamples>> render_ring_;
  boost::lockfree::spsc_queue<float, boost::lockfree::capacity<kCaptureRingSamples>> capture_ring_;

  // Used by the IO procedure alone. The converter reads from the first.
  std::array<int16_t, AudioDeviceBuffer::kMaxBufferSizeBytes / sizeof(int16_t)> render_input_;
  uint32_t render_channels_ = 1;  // of the engine, in the current call

  // Used by the capture worker alone.
  std::array<float, 4096> capture_input_;
  const ConversionMac* capture_conversion_ = nullptr;
  int blocks_until_mic_level_ = 0;
  std::array<bool, kKeys> keys_down_ = {};
};

}  // namespace VoctaRTC
