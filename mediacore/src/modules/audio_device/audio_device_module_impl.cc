#include "modules/audio_device/audio_device_module_impl.h"

#include <mutex>
#include <utility>

#include "modules/audio_device/audio_device_dummy.h"
#include "modules/audio_device/mac/audio_device_mac.h"
#include "modules/audio_device/mac/audio_device_utility_mac.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kProcessIntervalMs = 1000;
constexpr uint32_t kMinWarningIntervalMs = 5000;
constexpr int32_t kNoBufferError = 1;
constexpr int32_t kStereoNotForUsToSet = -2;

constexpr const char* kLayerNames[] = {"kPlatformDefaultAudio",
                                       "kWindowsWaveAudio",
                                       "kWindowsCoreAudio",
                                       "kLinuxAlsaAudio",
                                       nullptr,
                                       "kDummyAudio"};
constexpr const char* kEventNames[] = {"kRecordingError", "kPlayoutError", "kRecordingWarning",
                                       "kPlayoutWarning"};

// Deletes itself with its last reference.
class RefCountImpl final : public AudioDeviceModuleImpl {
 public:
  using AudioDeviceModuleImpl::AudioDeviceModuleImpl;

  int32_t AddRef() override { return ++references_; }
  int32_t Release() override {
    const int32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }

 private:
  std::atomic<int32_t> references_ = 0;
};

void TraceLayer(int32_t id, AudioDeviceModule::AudioLayer layer) {
  const size_t index = static_cast<size_t>(layer);
  const char* name = index < std::size(kLayerNames) ? kLayerNames[index] : nullptr;
  Trace::Add(name ? kTraceInfo : kTraceWarning, kTraceAudioDevice, id, "output: %s", name ? name : "INVALID");
}

}  // namespace

AudioDeviceModule* CreateAudioDeviceModule(int32_t id, AudioDeviceModule::AudioLayer layer) {
  TraceLayer(id, layer);
  AudioDeviceModuleImpl::Platform platform;
  switch (layer) {
    case AudioDeviceModule::kPlatformDefaultAudio:
      platform = {std::make_unique<AudioDeviceUtilityMac>(id), std::make_unique<AudioDeviceMac>(id)};
      break;
    case AudioDeviceModule::kDummyAudio:
      platform = {std::make_unique<AudioDeviceUtilityDummy>(), std::make_unique<AudioDeviceDummy>()};
      break;
    default:
      Trace::Add(kTraceFatal, kTraceAudioDevice, id,
                 "unable to create the platform specific audio device implementation");
      return nullptr;
  }
  return new RefCountImpl(id, std::move(platform));
}

AudioDeviceModuleImpl::AudioDeviceModuleImpl(int32_t id, Platform platform)
    : last_playout_warning_ms_(AudioDeviceUtility::GetTimeInMS() - kMinWarningIntervalMs - 1),
      last_recording_warning_ms_(last_playout_warning_ms_),
      id_(id),
      last_process_ms_(AudioDeviceUtility::GetTimeInMS()),
      platform_(std::move(platform)),
      external_device_(id),
      active_device_(platform_.device.get()) {
  buffer_.SetId(id);
  platform_.device->AttachAudioBuffer(&buffer_);
  external_device_.AttachAudioBuffer(&buffer_);
}

int32_t AudioDeviceModuleImpl::ChangeUniqueId(int32_t id) {
  id_ = id;
  return 0;
}

int32_t AudioDeviceModuleImpl::TimeUntilNextProcess() {
  return static_cast<int32_t>(last_process_ms_ + kProcessIntervalMs - AudioDeviceUtility::GetTimeInMS());
}

int32_t AudioDeviceModuleImpl::Process() {
  last_process_ms_ = AudioDeviceUtility::GetTimeInMS();
  std::scoped_lock hold(event_lock_);
  Device& device = this->device();
  if (device.PlayoutWarning()) {
    ReportWarning(AudioDeviceObserver::kPlayoutWarning, last_playout_warning_ms_);
    device.ClearPlayoutWarning();
  }
  if (device.PlayoutError()) {
    ReportError(AudioDeviceObserver::kPlayoutError);
    device.ClearPlayoutError();
  }
  if (device.RecordingWarning()) {
    ReportWarning(AudioDeviceObserver::kRecordingWarning, last_recording_warning_ms_);
    device.ClearRecordingWarning();
  }
  if (device.RecordingError()) {
    ReportError(AudioDeviceObserver::kRecordingError);
    device.ClearRecordingError();
  }
  if (device.DeviceChange()) {
    if (observer_ != nullptr) {
      Trace::Add(kTraceError, kTraceAudioDevice, id_, "=> OnDeviceChange()");
      observer_->OnDeviceChange();
    }
    device.ClearDeviceChange();
  }
  if (RoutingMode mode; device.DataSourceChange(mode)) {
    Trace::Add(kTraceInfo, kTraceAudioDevice, id_, "=> OnDataSourceChange()");
    if (observer_ != nullptr) observer_->OnDataSourceChange(mode);
  }
  return 0;
}

void AudioDeviceModuleImpl::ReportWarning(AudioDeviceObserver::EventCode code, uint32_t& last_report_ms) {
  if (observer_ == nullptr) return;
  Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "=> OnWarningIsReported(%s)", kEventNames[code]);
  const uint32_t now_ms = AudioDeviceUtility::GetTimeInMS();
  if (now_ms - last_report_ms <= kMinWarningIntervalMs) return;
  last_report_ms = now_ms;
  observer_->OnWarningIsReported(code);
}

void AudioDeviceModuleImpl::ReportError(AudioDeviceObserver::EventCode code) {
  if (observer_ == nullptr) return;
  Trace::Add(kTraceError, kTraceAudioDevice, id_, "=> OnErrorIsReported(%s)", kEventNames[code]);
  observer_->OnErrorIsReported(code);
}

int32_t AudioDeviceModuleImpl::SetExternalDevice(bool external) {
  Device* const wanted = external ? static_cast<Device*>(&external_device_) : platform_.device.get();
  if (wanted == active_device_) return 0;
  const bool was_initialized = initialized_;
  if (Terminate() != 0) return -1;
  active_device_ = wanted;
  return was_initialized ? Init() : 0;
}

int32_t AudioDeviceModuleImpl::RegisterEventObserver(AudioDeviceObserver* observer) {
  std::scoped_lock hold(event_lock_);
  observer_ = observer;
  return 0;
}

int32_t AudioDeviceModuleImpl::RegisterAudioCallback(AudioTransport* transport) {
  return buffer_.RegisterAudioCallback(transport);
}

int32_t AudioDeviceModuleImpl::Init() {
  if (initialized_) return 0;
  platform_.utility->Init();
  const int32_t result = device().Init();
  initialized_ = result == 0;
  return result == -1 ? kDeviceError : result;
}

int32_t AudioDeviceModuleImpl::Terminate() {
  if (!initialized_) return 0;
  const int32_t result = device().Terminate();
  if (result < 0) return result;
  initialized_ = false;
  return 0;
}

bool AudioDeviceModuleImpl::HasBuffer(const char* text) {
  if (text == nullptr) last_error_ = kNoBufferError;
  return text != nullptr;
}

int32_t AudioDeviceModuleImpl::Fail(const char* message) const {
  Trace::Add(kTraceError, kTraceAudioDevice, id_, "%s", message);
  return -1;
}

int32_t AudioDeviceModuleImpl::OrFail(int32_t result, const char* message) const {
  return result == -1 ? Fail(message) : result;
}

int32_t AudioDeviceModuleImpl::InitPlayout() {
  buffer_.InitPlayout();
  return Step(&Device::InitPlayout, kInitPlayoutError);
}

int32_t AudioDeviceModuleImpl::InitRecording() {
  buffer_.InitRecording();
  return Step(&Device::InitRecording, kInitRecordingError);
}

int32_t AudioDeviceModuleImpl::SpeakerIsAvailable(bool* available) {
  const int32_t result = Get(&Device::SpeakerIsAvailable, available);
  if (result == 0 && !*available) Fail("speaker is not available");
  return result;
}

int32_t AudioDeviceModuleImpl::MicrophoneIsAvailable(bool* available) {
  const int32_t result = Get(&Device::MicrophoneIsAvailable, available);
  if (result == 0 && !*available) Fail("microphone is not available");
  return result;
}

int32_t AudioDeviceModuleImpl::SpeakerVolumeStepSize(uint16_t* step) const {
  return OrFail(Get(&Device::SpeakerVolumeStepSize, step), "failed to retrieve the speaker-volume step size");
}

int32_t AudioDeviceModuleImpl::SetStereoPlayout(bool enable) {
  if (!initialized_) return -1;
  if (PlayoutIsInitialized()) return Fail("unable to set stereo mode while playing side is initialized");
  const int32_t result = device().SetStereoPlayout(enable);
  if (result == kStereoNotForUsToSet) {
    Trace::Add(kTraceInfo, kTraceAudioDevice, id_, "stereo playout not supported on this platform");
    return 0;
  }
  if (result == -1) return Fail("failed to enable stereo playout");
  buffer_.SetPlayoutChannels(enable ? 2 : 1);
  return 0;
}

int32_t AudioDeviceModuleImpl::SetStereoRecording(bool enable) {
  if (!initialized_) return -1;
  if (RecordingIsInitialized()) return Fail("recording in stereo is not supported");
  const int32_t result = device().SetStereoRecording(enable);
  if (result == kStereoNotForUsToSet) {
    Trace::Add(kTraceInfo, kTraceAudioDevice, id_, "stereo recording not supported on this platform");
    return 0;
  }
  if (result == -1) return Fail("failed to enable stereo recording");
  buffer_.SetRecordingChannels(enable ? 2 : 1);
  return 0;
}

int32_t AudioDeviceModuleImpl::SetRecordingChannel(ChannelType channel) {
  bool stereo;
  if (StereoRecording(&stereo) == -1) return Fail("recording in stereo is not supported");
  return buffer_.SetRecordingChannel(channel);
}

int32_t AudioDeviceModuleImpl::RecordingChannel(ChannelType* channel) const {
  return initialized_ ? buffer_.RecordingChannel(*channel) : -1;
}

int32_t AudioDeviceModuleImpl::SetPlayoutBuffer(BufferType type, uint16_t size_ms) {
  if (!initialized_) return -1;
  if (PlayoutIsInitialized()) {
    return Fail("unable to modify the playout buffer while playing side is initialized");
  }
  if (type == kFixedBufferSize && (size_ms < 10 || size_ms > 250)) {
    return Fail("size parameter is out of range");
  }
  const int32_t result = device().SetPlayoutBuffer(type, size_ms);
  if (result == -1) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "failed to set the playout buffer (error: %d)",
               LastError());
  }
  return result;
}

int32_t AudioDeviceModuleImpl::PlayoutBuffer(BufferType* type, uint16_t* size_ms) const {
  return OrFail(Get(&Device::PlayoutBuffer, type, size_ms), "failed to retrieve the buffer type and size");
}

int32_t AudioDeviceModuleImpl::PlayoutDelay(uint16_t* delay_ms) const {
  return OrFail(Get(&Device::PlayoutDelay, delay_ms), "failed to retrieve the playout delay");
}

int32_t AudioDeviceModuleImpl::RecordingDelay(uint16_t* delay_ms) const {
  return OrFail(Get(&Device::RecordingDelay, delay_ms), "failed to retrieve the recording delay");
}

int32_t AudioDeviceModuleImpl::CPULoad(uint16_t* load) const {
  return OrFail(Get(&Device::CPULoad, load), "failed to retrieve the CPU load");
}

int32_t AudioDeviceModuleImpl::StartRawOutputFileRecording(const char* path) {
  return initialized_ && path != nullptr ? buffer_.StartOutputFileRecording(path) : -1;
}

int32_t AudioDeviceModuleImpl::StopRawOutputFileRecording() {
  return initialized_ ? buffer_.StopOutputFileRecording() : -1;
}

int32_t AudioDeviceModuleImpl::StartRawInputFileRecording(const char* path) {
  return initialized_ && path != nullptr ? buffer_.StartInputFileRecording(path) : -1;
}

int32_t AudioDeviceModuleImpl::StopRawInputFileRecording() {
  return initialized_ ? buffer_.StopInputFileRecording() : -1;
}

int32_t AudioDeviceModuleImpl::RecordingSampleRate(uint32_t* sample_rate_hz) const {
  if (!initialized_) return -1;
  *sample_rate_hz = buffer_.RecordingSampleRate();
  return 0;
}

int32_t AudioDeviceModuleImpl::PlayoutSampleRate(uint32_t* sample_rate_hz) const {
  if (!initialized_) return -1;
  *sample_rate_hz = buffer_.PlayoutSampleRate();
  return 0;
}

int32_t AudioDeviceModuleImpl::SetAudioMode(int mode) {
  if (!initialized_) return 0;
  Trace::Add(kTraceInfo, kTraceAudioDevice, id_, "SetAudioMode = %d", mode);
  return device().SetAudioMode(mode);
}

}  // namespace VoctaRTC
