#pragma once

#include <cstdint>

#include "common_audio/routing_mode.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

// Where a device's audio comes from and goes to. A frame here is one sample of each channel, 16 bits each,
// interleaved; blocks hold 10 ms. Calls never overlap.
class AudioTransport {
 public:
  // Takes a recorded block. `new_mic_level` arrives as 0 and asks for that microphone level when it leaves as
  // another. Returns 0, or -1 on failure.
  virtual int32_t RecordedDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                          uint8_t channels, uint32_t sample_rate_hz, uint32_t total_delay_ms,
                                          int32_t clock_drift, uint32_t current_mic_level, bool key_pressed,
                                          uint32_t& new_mic_level) = 0;
  // Writes the next block to play, `frames` * `bytes_per_frame` bytes at most. Returns 0 on success.
  virtual int32_t NeedMorePlayData(uint32_t frames, uint8_t bytes_per_frame, uint8_t channels,
                                   uint32_t sample_rate_hz, int16_t* samples, uint32_t& frames_written) = 0;
  // Takes a block of what the whole machine plays.
  virtual int32_t LoopbackDataIsAvailable(const int16_t* samples, uint32_t frames, uint8_t bytes_per_frame,
                                          uint8_t channels, uint32_t sample_rate_hz) = 0;
  virtual int32_t OnDataAvailable(const int* channel_list, int channel_count, const int16_t* audio,
                                  int sample_rate_hz, int audio_channels, int frames, int audio_delay_ms,
                                  int current_volume, bool key_pressed, bool need_audio_processing) {
    return 0;
  }
  virtual ~AudioTransport() = default;
};

// Called by the module's Process, at most once a second.
class AudioDeviceObserver {
 public:
  enum EventCode : int32_t {
    kRecordingError = 0,
    kPlayoutError = 1,
    kRecordingWarning = 2,
    kPlayoutWarning = 3,
  };

  virtual void OnErrorIsReported(EventCode error) = 0;
  virtual void OnWarningIsReported(EventCode warning) = 0;
  virtual void OnDeviceChange() = 0;
  virtual void OnDataSourceChange(RoutingMode mode) = 0;

 protected:
  virtual ~AudioDeviceObserver() = default;
};

// What a device tells of its streams. No device of this platform fills it.
struct AudioParameters;

// The voice engine's one handle on audio hardware: a platform device, or the external device, which only
// keeps the time for an application that brings its own audio.
//
// Operations return 0 on success and -1 on failure, unless said otherwise; most fail before Init. Start with:
// RegisterEventObserver, RegisterAudioCallback, SetExternalDevice, Init, then for each direction
// SetPlayoutDevice, InitSpeaker, SetStereoPlayout, InitPlayout, StartPlayout.
class AudioDeviceModule : public RefCountedModule {
 public:
  enum AudioLayer : int32_t {
    kPlatformDefaultAudio = 0,
    kWindowsWaveAudio = 1,
    kWindowsCoreAudio = 2,
    kLinuxAlsaAudio = 3,
    kDummyAudio = 5,
  };
  enum WindowsDeviceType : int32_t { kDefaultCommunicationDevice = -1, kDefaultDevice = -2 };
  enum BufferType : int32_t { kFixedBufferSize = 0, kAdaptiveBufferSize = 1 };
  enum ChannelType : int32_t { kChannelLeft = 0, kChannelRight = 1, kChannelBoth = 2 };

  // What the lifecycle steps return when the device fails.
  enum Error : int32_t {
    kDeviceError = 1005,
    kInitPlayoutError = 1008,
    kStartPlayoutError = 1009,
    kStopPlayoutError = 1010,
    kInitRecordingError = 1011,
    kStartRecordingError = 1012,
    kStopRecordingError = 1013,
    kInitLoopbackError = 1022,
    kStartLoopbackError = 1023,
    kStopLoopbackError = 1024,
  };

  // Texts for names and identifiers of devices have this size.
  static constexpr int kMaxDeviceNameSize = 128;

  virtual int32_t ActiveAudioLayer(AudioLayer* layer) const = 0;
  // Switches between the platform's and the external device. An initialised module initialises the other
  // device at once; streams must be initialised anew. Fails while the platform's device plays
  // or records.
  virtual int32_t SetExternalDevice(bool external) = 0;
  // Returns 1 after a call that missed its buffer for a name.
  virtual int32_t LastError() const = 0;
  // Null takes the registered one away; afterwards it isn't called any more.
  virtual int32_t RegisterEventObserver(AudioDeviceObserver* observer) = 0;
  virtual int32_t RegisterAudioCallback(AudioTransport* transport) = 0;

  virtual int32_t Init() = 0;
  virtual int32_t Terminate() = 0;
  virtual bool Initialized() const = 0;

  // Returns the number of devices, or -1 on failure. The first is the system's default.
  virtual int16_t PlayoutDevices() = 0;
  virtual int16_t RecordingDevices() = 0;
  // `id` may be null.
  virtual int32_t PlayoutDeviceName(uint16_t index, char name[kMaxDeviceNameSize],
                                    char id[kMaxDeviceNameSize]) = 0;
  virtual int32_t RecordingDeviceName(uint16_t index, char name[kMaxDeviceNameSize],
                                      char id[kMaxDeviceNameSize]) = 0;
  virtual int32_t CurrentPlayoutDevice(char device[kMaxDeviceNameSize]) = 0;
  virtual int32_t CurrentRecordingDevice(char device[kMaxDeviceNameSize]) = 0;
  virtual int32_t CurrentPlayoutDeviceName(char name[kMaxDeviceNameSize]) = 0;
  virtual int32_t CurrentRecordingDeviceName(char name[kMaxDeviceNameSize]) = 0;
  virtual int32_t SetPlayoutDevice(uint16_t index) = 0;
  virtual int32_t SetPlayoutDevice(WindowsDeviceType device) = 0;
  virtual int32_t SetPlayoutDevice(const char* id) = 0;
  virtual int32_t SetRecordingDevice(uint16_t index) = 0;
  virtual int32_t SetRecordingDevice(WindowsDeviceType device) = 0;
  virtual int32_t SetRecordingDevice(const char* id) = 0;

  virtual int32_t PlayoutIsAvailable(bool* available) = 0;
  virtual int32_t InitPlayout() = 0;
  virtual bool PlayoutIsInitialized() const = 0;
  virtual int32_t RecordingIsAvailable(bool* available) = 0;
  virtual int32_t InitRecording() = 0;
  virtual bool RecordingIsInitialized() const = 0;

  virtual int32_t SetAudioDeviceVPIOState(bool enable) = 0;
  virtual int32_t SetAudioEarsBack(bool enable) = 0;
  virtual void EnableLoopbackRecording(bool enable) = 0;
  virtual int32_t InitLoopbackRecording() = 0;
  virtual int32_t StartLoopbackRecording() = 0;
  virtual int32_t StopLoopbackRecording() = 0;

  virtual int32_t StartPlayout() = 0;
  virtual int32_t StopPlayout() = 0;
  virtual bool Playing() const = 0;
  virtual int32_t StartRecording() = 0;
  virtual int32_t StopRecording() = 0;
  virtual bool Recording() const = 0;

  // Lets the transport steer the microphone's level.
  virtual int32_t SetAGC(bool enable) = 0;
  virtual bool AGC() const = 0;

  virtual int32_t SetWaveOutVolume(uint16_t left, uint16_t right) = 0;
  virtual int32_t WaveOutVolume(uint16_t* left, uint16_t* right) const = 0;

  virtual int32_t SpeakerIsAvailable(bool* available) = 0;
  virtual int32_t InitSpeaker() = 0;
  virtual bool SpeakerIsInitialized() const = 0;
  virtual int32_t MicrophoneIsAvailable(bool* available) = 0;
  virtual int32_t InitMicrophone() = 0;
  virtual bool MicrophoneIsInitialized() const = 0;

  virtual int32_t SpeakerVolumeIsAvailable(bool* available) = 0;
  virtual int32_t SetSpeakerVolume(uint32_t volume) = 0;
  virtual int32_t SpeakerVolume(uint32_t* volume) const = 0;
  virtual int32_t MaxSpeakerVolume(uint32_t* volume) const = 0;
  virtual int32_t MinSpeakerVolume(uint32_t* volume) const = 0;
  virtual int32_t SpeakerVolumeStepSize(uint16_t* step) const = 0;

  virtual int32_t MicrophoneVolumeIsAvailable(bool* available) = 0;
  virtual int32_t SetMicrophoneVolume(uint32_t volume) = 0;
  virtual int32_t MicrophoneVolume(uint32_t* volume) const = 0;
  virtual int32_t MaxMicrophoneVolume(uint32_t* volume) const = 0;
  virtual int32_t MinMicrophoneVolume(uint32_t* volume) const = 0;
  virtual int32_t MicrophoneVolumeStepSize(uint16_t* step) const = 0;

  virtual int32_t SpeakerMuteIsAvailable(bool* available) = 0;
  virtual int32_t SetSpeakerMute(bool enable) = 0;
  virtual int32_t SpeakerMute(bool* enabled) const = 0;
  virtual int32_t MicrophoneMuteIsAvailable(bool* available) = 0;
  virtual int32_t SetMicrophoneMute(bool enable) = 0;
  virtual int32_t MicrophoneMute(bool* enabled) const = 0;
  virtual int32_t MicrophoneBoostIsAvailable(bool* available) = 0;
  virtual int32_t SetMicrophoneBoost(bool enable) = 0;
  virtual int32_t MicrophoneBoost(bool* enabled) const = 0;

  virtual int32_t StereoPlayoutIsAvailable(bool* available) const = 0;
  virtual int32_t SetStereoPlayout(bool enable) = 0;
  virtual int32_t StereoPlayout(bool* enabled) const = 0;
  virtual int32_t StereoRecordingIsAvailable(bool* available) const = 0;
  virtual int32_t SetStereoRecording(bool enable) = 0;
  virtual int32_t StereoRecording(bool* enabled) const = 0;
  // Chooses which side of a stereo recording is delivered.
  virtual int32_t SetRecordingChannel(ChannelType channel) = 0;
  virtual int32_t RecordingChannel(ChannelType* channel) const = 0;

  // A fixed size is 10 to 250 ms.
  virtual int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms = 0) = 0;
  virtual int32_t PlayoutBuffer(BufferType* type, uint16_t* size_ms) const = 0;
  virtual int32_t PlayoutDelay(uint16_t* delay_ms) const = 0;
  virtual int32_t RecordingDelay(uint16_t* delay_ms) const = 0;

  virtual int32_t GetPlayoutAudioParameters(AudioParameters* parameters) const = 0;
  virtual int32_t GetRecordAudioParameters(AudioParameters* parameters) const = 0;
  virtual int32_t CPULoad(uint16_t* load) const = 0;

  // These append what is played or recorded to a file, as bare 16-bit samples.
  virtual int32_t StartRawOutputFileRecording(const char* path) = 0;
  virtual int32_t StopRawOutputFileRecording() = 0;
  virtual int32_t StartRawInputFileRecording(const char* path) = 0;
  virtual int32_t StopRawInputFileRecording() = 0;

  virtual int32_t SetRecordingSampleRate(uint32_t sample_rate_hz) = 0;
  virtual int32_t RecordingSampleRate(uint32_t* sample_rate_hz) const = 0;
  virtual int32_t SetPlayoutSampleRate(uint32_t sample_rate_hz) = 0;
  virtual int32_t PlayoutSampleRate(uint32_t* sample_rate_hz) const = 0;

  virtual int32_t ResetAudioDevice() = 0;
  virtual int32_t NotifyLoudspeakerStatus(bool enable) = 0;
  virtual int32_t SetLoudspeakerStatus(bool enable) = 0;
  virtual int32_t GetLoudspeakerStatus(bool* enabled) const = 0;
  virtual int32_t QueryLoudspeakerStatus(int* status) const = 0;
  virtual int32_t BackupAudioSessionCategory(const char* category) = 0;
  virtual int32_t BackupAudioSessionMode(const char* mode) = 0;
  virtual int32_t SoundDeviceControl(uint32_t code, void* in, uint32_t in_length, void* out,
                                     uint32_t* out_length) = 0;

  virtual bool BuiltInAECIsAvailable() const = 0;
  virtual int32_t EnableBuiltInAEC(bool enable) = 0;
  virtual bool BuiltInAECIsEnabled() const = 0;
  virtual int32_t SetAudioMode(int mode) = 0;
  virtual int32_t GetAudioMode() const = 0;

  // Blocks handed to and taken from the transport so far.
  virtual uint32_t GetRecordCount() const = 0;
  virtual uint32_t GetPlayoutCount() const = 0;
};

// Returns null when `layer` isn't one of this platform: kPlatformDefaultAudio, or kDummyAudio for a module
// without devices. The caller takes the first reference with AddRef; the last Release deletes the module.
// `id` tells its lines in the trace apart.
AudioDeviceModule* CreateAudioDeviceModule(int32_t id, AudioDeviceModule::AudioLayer layer);

}  // namespace VoctaRTC
