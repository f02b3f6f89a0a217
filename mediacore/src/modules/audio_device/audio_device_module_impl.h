/*
 * Forwards audio calls to the device that active_device_ points at, through private templates that
 * take a pointer to a device method. Call, Try, Step, Is and Get first test initialized_ and
 * differ in how they present a failure, while Read leaves that test out. Device listing and
 * selection reach the device before Init too. Results that come back through pointers go through
 * temporaries in Read, so a failing device leaves the caller's variables alone. The sample
 * counters come from the module's own buffer_ and not from a device.
 */
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <tuple>

#include "modules/audio_device/audio_device_buffer.h"
#include "modules/audio_device/audio_device_external.h"
#include "modules/audio_device/audio_device_generic.h"
#include "modules/audio_device/audio_device_module.h"
#include "modules/audio_device/audio_device_utility.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Hands most operations on to the active device, and tells the observer what that device reports.
class AudioDeviceModuleImpl : public AudioDeviceModule {
 public:
  // Both parts are owned here and can only be moved, so the constructor takes a Platform by value
  // and the caller gives up its pointers.
  struct Platform {
    std::unique_ptr<AudioDeviceUtility> utility;
    std::unique_ptr<AudioDeviceGeneric> device;
  };

  AudioDeviceModuleImpl(int32_t id, Platform platform);

  int32_t ChangeUniqueId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  // Uses Read instead of Get, so the layer can be asked for before Init.
  int32_t ActiveAudioLayer(AudioLayer* layer) const override {
    return Read(&Device::ActiveAudioLayer, layer);
  }
  int32_t SetExternalDevice(bool external) override;
  // Reading doesn't clear the code, so an old error stays visible until something else is stored.
  int32_t LastError() const override { return last_error_; }
  int32_t RegisterEventObserver(AudioDeviceObserver* observer) override;
  int32_t RegisterAudioCallback(AudioTransport* transport) override;
  int32_t Init() override;
  int32_t Terminate() override;
  bool Initialized() const override { return initialized_; }

  // Skips the initialized_ test, as do the names and selections below, so that a device can be
  // listed and chosen before Init.
  int16_t PlayoutDevices() override { return device().PlayoutDevices(); }
  int16_t RecordingDevices() override { return device().RecordingDevices(); }
  // A null name gives -1 without asking the device. The id isn't checked, because it may be null
  // when the caller wants the name alone.
  int32_t PlayoutDeviceName(uint16_t index, char* name, char* id) override {
    return HasBuffer(name) ? device().PlayoutDeviceName(index, name, id) : -1;
  }
  int32_t RecordingDeviceName(uint16_t index, char* name, char* id) override {
    return HasBuffer(name) ? device().RecordingDeviceName(index, name, id) : -1;
  }
  int32_t CurrentPlayoutDevice(char* text) override {
    return HasBuffer(text) ? device().CurrentPlayoutDevice(text) : -1;
  }
  int32_t CurrentRecordingDevice(char* text) override {
    return HasBuffer(text) ? device().CurrentRecordingDevice(text) : -1;
  }
  int32_t CurrentPlayoutDeviceName(char* name) override {
    return HasBuffer(name) ? device().CurrentPlayoutDeviceName(name) : -1;
  }
  int32_t CurrentRecordingDeviceName(char* name) override {
    return HasBuffer(name) ? device().CurrentRecordingDeviceName(name) : -1;
  }
  // The three overloads choose by place in the list, by Windows role or by identifier. The
  // device's result is returned as it is.
  int32_t SetPlayoutDevice(uint16_t index) override { return device().SetPlayoutDevice(index); }
  int32_t SetPlayoutDevice(WindowsDeviceType type) override { return device().SetPlayoutDevice(type); }
  int32_t SetPlayoutDevice(const char* id) override { return device().SetPlayoutDevice(id); }
  int32_t SetRecordingDevice(uint16_t index) override { return device().SetRecordingDevice(index); }
  int32_t SetRecordingDevice(WindowsDeviceType type) override { return device().SetRecordingDevice(type); }
  int32_t SetRecordingDevice(const char* id) override { return device().SetRecordingDevice(id); }

  int32_t PlayoutIsAvailable(bool* available) override { return Get(&Device::PlayoutIsAvailable, available); }
  int32_t InitPlayout() override;
  bool PlayoutIsInitialized() const override { return Is(&Device::PlayoutIsInitialized); }
  int32_t RecordingIsAvailable(bool* available) override {
    return Get(&Device::RecordingIsAvailable, available);
  }
  int32_t InitRecording() override;
  bool RecordingIsInitialized() const override { return Is(&Device::RecordingIsInitialized); }

  // Before Init this returns 0 and the device isn't told, so a caller that needs the setting has
  // to make the call again after Init.
  int32_t SetAudioDeviceVPIOState(bool enable) override {
    return initialized_ ? device().SetAudioDeviceVPIOState(enable) : 0;
  }
  int32_t SetAudioEarsBack(bool enable) override {
    return initialized_ ? device().SetAudioEarsBack(enable) : 0;
  }
  void EnableLoopbackRecording(bool enable) override { device().EnableLoopbackRecording(enable); }
  // Returns 0 before Init, where the start and stop calls below return -1. Once initialised, a
  // device result of -1 becomes kInitLoopbackError.
  int32_t InitLoopbackRecording() override {
    return initialized_ ? Step(&Device::InitLoopbackRecording, kInitLoopbackError) : 0;
  }
  int32_t StartLoopbackRecording() override {
    return Step(&Device::StartLoopbackRecording, kStartLoopbackError);
  }
  int32_t StopLoopbackRecording() override {
    return Step(&Device::StopLoopbackRecording, kStopLoopbackError);
  }

  // Has two kinds of failure: -1 means that the module isn't initialised, and kStartPlayoutError
  // that the device refused. The other start and stop calls keep the same distinction.
  int32_t StartPlayout() override { return Step(&Device::StartPlayout, kStartPlayoutError); }
  int32_t StopPlayout() override { return Step(&Device::StopPlayout, kStopPlayoutError); }
  bool Playing() const override { return Is(&Device::Playing); }
  int32_t StartRecording() override { return Step(&Device::StartRecording, kStartRecordingError); }
  int32_t StopRecording() override { return Step(&Device::StopRecording, kStopRecordingError); }
  bool Recording() const override { return Is(&Device::Recording); }

  int32_t SetAGC(bool enable) override { return Call(&Device::SetAGC, enable); }
  bool AGC() const override { return Is(&Device::AGC); }
  int32_t SetWaveOutVolume(uint16_t left, uint16_t right) override {
    return Call(&Device::SetWaveOutVolume, left, right);
  }
  // Both channels arrive together: if the device returns -1, neither left nor right is written.
  int32_t WaveOutVolume(uint16_t* left, uint16_t* right) const override {
    return Get(&Device::WaveOutVolume, left, right);
  }

  int32_t SpeakerIsAvailable(bool* available) override;
  int32_t InitSpeaker() override { return Call(&Device::InitSpeaker); }
  bool SpeakerIsInitialized() const override { return Is(&Device::SpeakerIsInitialized); }
  int32_t MicrophoneIsAvailable(bool* available) override;
  int32_t InitMicrophone() override { return Call(&Device::InitMicrophone); }
  bool MicrophoneIsInitialized() const override { return Is(&Device::MicrophoneIsInitialized); }

  int32_t SpeakerVolumeIsAvailable(bool* available) override {
    return Get(&Device::SpeakerVolumeIsAvailable, available);
  }
  // Setting and reading the current volume work without Init, while the limits below go through
  // Get and return -1 until then.
  int32_t SetSpeakerVolume(uint32_t volume) override { return device().SetSpeakerVolume(volume); }
  int32_t SpeakerVolume(uint32_t* volume) const override { return Read(&Device::SpeakerVolume, volume); }
  int32_t MaxSpeakerVolume(uint32_t* volume) const override { return Get(&Device::MaxSpeakerVolume, volume); }
  int32_t MinSpeakerVolume(uint32_t* volume) const override { return Get(&Device::MinSpeakerVolume, volume); }
  int32_t SpeakerVolumeStepSize(uint16_t* step) const override;

  int32_t MicrophoneVolumeIsAvailable(bool* available) override {
    return Get(&Device::MicrophoneVolumeIsAvailable, available);
  }
  int32_t SetMicrophoneVolume(uint32_t volume) override { return device().SetMicrophoneVolume(volume); }
  int32_t MicrophoneVolume(uint32_t* volume) const override {
    return Read(&Device::MicrophoneVolume, volume);
  }
  int32_t MaxMicrophoneVolume(uint32_t* volume) const override {
    return Get(&Device::MaxMicrophoneVolume, volume);
  }
  int32_t MinMicrophoneVolume(uint32_t* volume) const override {
    return Get(&Device::MinMicrophoneVolume, volume);
  }
  int32_t MicrophoneVolumeStepSize(uint16_t* step) const override {
    return Get(&Device::MicrophoneVolumeStepSize, step);
  }

  int32_t SpeakerMuteIsAvailable(bool* available) override {
    return Get(&Device::SpeakerMuteIsAvailable, available);
  }
  int32_t SetSpeakerMute(bool enable) override { return Call(&Device::SetSpeakerMute, enable); }
  int32_t SpeakerMute(bool* enabled) const override { return Get(&Device::SpeakerMute, enabled); }
  int32_t MicrophoneMuteIsAvailable(bool* available) override {
    return Get(&Device::MicrophoneMuteIsAvailable, available);
  }
  int32_t SetMicrophoneMute(bool enable) override { return Call(&Device::SetMicrophoneMute, enable); }
  int32_t MicrophoneMute(bool* enabled) const override { return Get(&Device::MicrophoneMute, enabled); }
  int32_t MicrophoneBoostIsAvailable(bool* available) override {
    return Get(&Device::MicrophoneBoostIsAvailable, available);
  }
  int32_t SetMicrophoneBoost(bool enable) override { return Call(&Device::SetMicrophoneBoost, enable); }
  int32_t MicrophoneBoost(bool* enabled) const override { return Get(&Device::MicrophoneBoost, enabled); }

  int32_t StereoPlayoutIsAvailable(bool* available) const override {
    return Get(&Device::StereoPlayoutIsAvailable, available);
  }
  int32_t SetStereoPlayout(bool enable) override;
  int32_t StereoPlayout(bool* enabled) const override { return Get(&Device::StereoPlayout, enabled); }
  int32_t StereoRecordingIsAvailable(bool* available) const override {
    return Get(&Device::StereoRecordingIsAvailable, available);
  }
  int32_t SetStereoRecording(bool enable) override;
  int32_t StereoRecording(bool* enabled) const override { return Get(&Device::StereoRecording, enabled); }
  int32_t SetRecordingChannel(ChannelType channel) override;
  int32_t RecordingChannel(ChannelType* channel) const override;

  int32_t SetPlayoutBuffer(BufferType type, uint16_t size_ms) override;
  int32_t PlayoutBuffer(BufferType* type, uint16_t* size_ms) const override;
  int32_t PlayoutDelay(uint16_t* delay_ms) const override;
  int32_t RecordingDelay(uint16_t* delay_ms) const override;
  // Hands the pointer straight to the device, before Init too, without the temporaries that Get
  // would use.
  int32_t GetPlayoutAudioParameters(AudioParameters* parameters) const override {
    return device().GetPlayoutAudioParameters(parameters);
  }
  int32_t GetRecordAudioParameters(AudioParameters* parameters) const override {
    return device().GetRecordAudioParameters(parameters);
  }
  int32_t CPULoad(uint16_t* load) const override;

  int32_t StartRawOutputFileRecording(const char* path) override;
  int32_t StopRawOutputFileRecording() override;
  int32_t StartRawInputFileRecording(const char* path) override;
  int32_t StopRawInputFileRecording() override;

  // Try folds all failures into -1, so a device result of -2 or 5 reaches the caller as -1.
  int32_t SetRecordingSampleRate(uint32_t sample_rate_hz) override {
    return Try(&Device::SetRecordingSampleRate, sample_rate_hz);
  }
  int32_t RecordingSampleRate(uint32_t* sample_rate_hz) const override;
  int32_t SetPlayoutSampleRate(uint32_t sample_rate_hz) override {
    return Try(&Device::SetPlayoutSampleRate, sample_rate_hz);
  }
  int32_t PlayoutSampleRate(uint32_t* sample_rate_hz) const override;

  // Only -1 counts as a failure here. A device result of -2 would give 0, where Try would give -1.
  int32_t ResetAudioDevice() override { return Call(&Device::ResetAudioDevice) == -1 ? -1 : 0; }
  int32_t NotifyLoudspeakerStatus(bool enable) override {
    return Try(&Device::NotifyLoudspeakerStatus, enable);
  }
  int32_t SetLoudspeakerStatus(bool enable) override { return Try(&Device::SetLoudspeakerStatus, enable); }
  // Get writes the value unless the device returns -1, and then a nonzero result becomes -1. With
  // a device result of 1, the caller therefore sees -1 although enabled was written.
  int32_t GetLoudspeakerStatus(bool* enabled) const override {
    return Get(&Device::GetLoudspeakerStatus, enabled) == 0 ? 0 : -1;
  }
  // Goes through Call because the device method takes the pointer itself. Get would pass it a
  // reference to a temporary.
  int32_t QueryLoudspeakerStatus(int* status) const override {
    return Call(&Device::QueryLoudspeakerStatus, status);
  }
  int32_t BackupAudioSessionCategory(const char* category) override {
    return Try(&Device::BackupAudioSessionCategory, category);
  }
  int32_t BackupAudioSessionMode(const char* mode) override {
    return Try(&Device::BackupAudioSessionMode, mode);
  }
  // The buffers and lengths are passed on unchecked, so their meaning for a given code is between
  // the caller and the device.
  int32_t SoundDeviceControl(uint32_t code, void* in, uint32_t in_length, void* out,
                             uint32_t* out_length) override {
    return Call(&Device::SoundDeviceControl, code, in, in_length, out, out_length);
  }
  bool BuiltInAECIsAvailable() const override { return Is(&Device::BuiltInAECIsAvailable); }
  int32_t EnableBuiltInAEC(bool enable) override { return Call(&Device::EnableBuiltInAEC, enable); }
  bool BuiltInAECIsEnabled() const override { return Is(&Device::BuiltInAECIsEnabled); }
  int32_t SetAudioMode(int mode) override;
  // Gives 0 before Init, which a caller can't tell from a device that answers 0.
  int32_t GetAudioMode() const override { return initialized_ ? device().GetAudioMode() : 0; }

  // Counted in the shared buffer_, so the counters can be read before Init and don't depend on
  // which device is active.
  uint32_t GetRecordCount() const override { return buffer_.GetRecordCount(); }
  uint32_t GetPlayoutCount() const override { return buffer_.GetPlayoutCount(); }

 private:
  using Device = AudioDeviceGeneric;

  // Const methods get a device they can change, since the pointer is what is const here and not
  // its target. The atomic is loaded on each call, so code that needs one device throughout should
  // keep the reference.
  Device& device() const { return *active_device_; }

  // Hands on a call; returns -1 before Init.
  template <typename Operation, typename... Arguments>
  int32_t Call(Operation operation, Arguments... arguments) const {
    // The arguments are copied and the test takes no lock, so it doesn't hold off a Terminate on
    // another thread.
    return initialized_ ? std::invoke(operation, device(), arguments...) : -1;
  }
  // Does the same, but returns any failure as -1.
  template <typename Operation, typename... Arguments>
  int32_t Try(Operation operation, Arguments... arguments) const {
    return Call(operation, arguments...) == 0 ? 0 : -1;
  }
  // Does the same, but returns `error` for the device's failure.
  template <typename Operation>
  int32_t Step(Operation operation, Error error) const {
    // Kept apart from the device's failure, so that a missing Init stays -1 and isn't replaced by
    // the step's code.
    if (!initialized_) return -1;
    const int32_t result = std::invoke(operation, device());
    return result == -1 ? error : result;
  }
  // Answers false before Init without asking the device, so false can mean either "no" or "not
  // initialised".
  template <typename Operation>
  bool Is(Operation operation) const {
    return initialized_ && std::invoke(operation, device());
  }
  // Writes the device's answer, unless it fails.
  template <typename Operation, typename... Values>
  int32_t Read(Operation operation, Values*... out) const {
    // The device methods take references while this interface takes pointers, so the answers are
    // first gathered in zeroed temporaries. The out pointers must not be null, because they are
    // dereferenced once the device has answered.
    std::tuple<Values...> values{};
    // std::apply spreads the tuple into separate lvalues, so one template serves methods with one
    // result, such as SpeakerVolume, and with two, such as WaveOutVolume.
    const int32_t result =
        std::apply([&](Values&... value) { return std::invoke(operation, device(), value...); }, values);
    // Results other than -1 count as an answer here, so the values are copied for a nonzero result
    // such as 1 as well.
    if (result != -1) std::tie(*out...) = values;
    return result;
  }
  // Read with the Init test in front; before Init the out values stay untouched.
  template <typename Operation, typename... Values>
  int32_t Get(Operation operation, Values*... out) const {
    return initialized_ ? Read(operation, out...) : -1;
  }

  // False for null, which makes the calling method return -1. The tests expect LastError to be 1
  // afterwards, so this is more than a plain test of the pointer.
  bool HasBuffer(const char* text);
  int32_t Fail(const char* message) const;
  int32_t OrFail(int32_t result, const char* message) const;
  // Takes the time of the last report by reference, so that playout and recording warnings are
  // held back independently of each other.
  void ReportWarning(AudioDeviceObserver::EventCode code, uint32_t& last_report_ms);
  void ReportError(AudioDeviceObserver::EventCode code);

  // Outlives the devices.
  AudioDeviceBuffer buffer_;

  CriticalSection event_lock_;  // held during the observer's calls too
  // Not owned, so whoever registers an observer must keep it alive while it is registered. Null
  // until then.
  AudioDeviceObserver* observer_ = nullptr;
  // Neither this time nor the next has a default, so a constructor that left them out would make
  // the first interval depend on an indeterminate value.
  uint32_t last_playout_warning_ms_;
  uint32_t last_recording_warning_ms_;

  std::atomic<int32_t> id_;
  std::atomic<int32_t> last_error_ = 0;
  std::atomic<uint32_t> last_process_ms_;
  // Atomic because the helpers read it without a lock. It is the gate for Call, Step, Is and Get.
  std::atomic<bool> initialized_ = false;

  // Const, so the owned device can't be replaced, and a pointer to it in active_device_ stays
  // valid while the module lives.
  const Platform platform_;
  // A plain member that exists whether or not it is in use, so switching to it needs no
  // allocation.
  AudioDeviceExternal external_device_;
  // Refers to a device without owning it. Declared after both possible targets, so they are
  // already constructed when it is initialised.
  std::atomic<Device*> active_device_;
};

}  // namespace VoctaRTC
