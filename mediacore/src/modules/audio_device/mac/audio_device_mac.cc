// Devices and their controls. The streams are in audio_device_mac_streams.cc, the running audio in
// audio_device_mac_io.cc.
#include "modules/audio_device/mac/audio_device_mac.h"

#include <sys/sysctl.h>

#include <cstdio>
#include <mutex>
#include <string_view>

#include "modules/audio_device/mac/audio_property_mac.h"
#include "modules/audio_device/mac/device_list_mac.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// Lies beyond a real device count, so SelectDeviceWoCheck rejects it like other indexes that are
// out of range.
constexpr uint16_t kNoIndex = 0xFFFF;

// Shared by Init and Terminate, so that the listener is removed from the same property it was
// added to.
const AudioPropertyMac kAllDevices(kAudioObjectSystemObject, kAudioHardwarePropertyDevices);

}  // namespace

AudioDeviceMac::AudioDeviceMac(int32_t id) : id_(id), mixer_(id) {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id_, "%s created", "AudioDeviceMac");
}

// The streams stop first, because Terminate refuses while one is running. Each worker is gone
// before its semaphore is destroyed, so no thread can still be using it.
AudioDeviceMac::~AudioDeviceMac() {
  StopPlayout();
  StopRecording();
  Terminate();
  for (Stream* const stream : {&playout_, &recording_}) {
    stream->worker.reset();  // waits for one that hangs
    if (stream->samples_moved != nullptr) semaphore_destroy(mach_task_self(), stream->samples_moved);
  }
}

// Always returns -1, so a caller can log and leave in one statement. Init also calls it just for
// the log, where an error isn't fatal.
int32_t AudioDeviceMac::Fail(const char* message, OSStatus error) const {
  Trace::Add(kTraceError, kTraceAudioDevice, id_, "%s: %d", message, error);
  return -1;
}

// The buffer must not be null and isn't owned. It takes over the channel counts that SetStereo has
// stored up to now.
void AudioDeviceMac::AttachAudioBuffer(AudioDeviceBuffer* buffer) {
  std::scoped_lock hold(lock_);
  buffer_ = buffer;
  buffer_->SetRecordingSampleRate(kEngineSampleRateHz);
  buffer_->SetPlayoutSampleRate(kEngineSampleRateHz);
  buffer_->SetRecordingChannels(recording_.channels);
  buffer_->SetPlayoutChannels(playout_.channels);
}

int32_t AudioDeviceMac::ActiveAudioLayer(AudioLayer& layer) const {
  layer = AudioDeviceModule::kPlatformDefaultAudio;
  return 0;
}

// A second call does nothing. Failing to make a worker or to set the run loop ends in -1 with
// initialized_ still false, so Init can be tried again. A missing listener or model name is just
// logged.
int32_t AudioDeviceMac::Init() {
  std::scoped_lock hold(lock_);
  if (initialized_) return 0;
  if (!CreateWorker(playout_, "RenderWorkerThread", &AudioDeviceMac::RunRender) ||
      !CreateWorker(recording_, "CaptureWorkerThread", &AudioDeviceMac::RunCapture)) {
    return -1;
  }

  // Without a run loop of ours, the hardware notifies on its own thread.
  const AudioPropertyMac run_loop(kAudioObjectSystemObject, kAudioHardwarePropertyRunLoop);
  if (const OSStatus error = run_loop.Set(CFRunLoopRef{})) {
    return Fail(
        "Error in AudioObjectSetPropertyData(kAudioObjectSystemObject, &propertyAddress, 0, NULL, "
        "size, &runLoop)",
        error);
  }
  if (const OSStatus error = kAllDevices.AddListener(objectListenerProc, this)) {
    Fail("Error in AudioObjectAddPropertyListener()", error);
  }

  // Zeroed, so that if the query fails the text matches neither prefix below and is_macbook_
  // becomes false.
  char model[128] = {};
  size_t size = sizeof model;
  if (const int error = sysctlbyname("hw.model", model, &size, nullptr, 0)) {
    Fail(" Error in sysctlbyname()", error);
  }
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_, " Hardware model: %s", model);
  is_macbook_ =
      std::string_view(model).starts_with("MacBookPro") || std::string_view(model).starts_with("MacBookAir");

  // Clears errors left from an earlier session before the device counts as initialised.
  playout_.error = false;
  recording_.error = false;
  initialized_ = true;
  return 0;
}

// The worker stays for the next Init.
bool AudioDeviceMac::CreateWorker(Stream& stream, const char* name, bool (AudioDeviceMac::*run)()) {
  if (!stream.worker) {
    // The thread calls back into this object through the captured pointer, so the destructor must
    // end it before the members go.
    stream.worker =
        ThreadWrapper::CreateThread([this, run] { return (this->*run)(); }, kRealtimePriority, name);
  }
  if (!stream.worker) {
    Trace::Add(kTraceFatal, kTraceAudioDevice, id_, "%s", stream.texts.no_worker);
    return false;
  }
  // A semaphore from an earlier Init is reused, like the thread.
  if (stream.samples_moved != nullptr) return true;
  // Starts at 0, so a wait blocks until the first signal. Waiting threads are served in the order
  // of their arrival.
  const kern_return_t error = semaphore_create(mach_task_self(), &stream.samples_moved, SYNC_POLICY_FIFO, 0);
  if (error != KERN_SUCCESS) {
    Trace::Add(kTraceFatal, kTraceAudioDevice, id_, " semaphore_create() error: %d", error);
  }
  return error == KERN_SUCCESS;
}

// Both streams must have stopped: a running one gives -1 and leaves the mixer, listener and state
// as they were.
int32_t AudioDeviceMac::Terminate() {
  if (!initialized_) return 0;
  for (const Stream* stream : {&recording_, &playout_}) {
    if (!stream->running) continue;
    Trace::Add(kTraceError, kTraceAudioDevice, id_, " %s must be stopped",
               stream == &recording_ ? "Recording" : "Playback");
    return -1;
  }
  std::scoped_lock hold(lock_);
  mixer_.Close();
  if (const OSStatus error = kAllDevices.RemoveListener(objectListenerProc, this)) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "Error in AudioObjectRemovePropertyListener(): %d",
               error);
  }
  // The state below is reset whatever this returns, so after an error here the result is -1 but
  // the device is no longer initialised. Devices also have to be selected again.
  const OSStatus error = AudioHardwareUnload();
  initialized_ = false;
  playout_.selected = false;
  recording_.selected = false;
  return error ? Fail("Error in AudioHardwareUnload()", error) : 0;
}

// Devices

int16_t AudioDeviceMac::CountDevices(const Stream& stream) const {
  const auto devices = DeviceListMac::Read(id_, stream.scope);
  return devices ? static_cast<int16_t>(devices->size()) : -1;
}

// Without an index, this names the device that is selected now. Both name and id, if given, must
// have room for kMaxDeviceNameSize bytes; longer text is cut and still terminated.
int32_t AudioDeviceMac::ReadName(const Stream& stream, std::optional<uint16_t> index, char* name,
                                 char* id) const {
  constexpr size_t kSize = AudioDeviceModule::kMaxDeviceNameSize;
  const auto devices = DeviceListMac::Read(id_, stream.scope);
  if (name == nullptr || !devices) return -1;
  const uint16_t place = index.value_or(devices->Find(stream.selection));
  if (place >= devices->size()) return -1;
  const auto display_name = devices->DisplayName(place);
  if (!display_name) return -1;
  std::snprintf(name, kSize, "%s", display_name->c_str());
  if (id != nullptr) std::snprintf(id, kSize, "%s", devices->Identifier(place).c_str());
  return 0;
}

// Takes the lock and turns down an initialised stream, the two things that SelectDeviceWoCheck
// leaves to its callers.
int32_t AudioDeviceMac::SelectDevice(Stream& stream, uint16_t index) {
  std::scoped_lock hold(lock_);
  return stream.initialized ? -1 : SelectDeviceWoCheck(stream, index);
}

int32_t AudioDeviceMac::SelectDevice(Stream& stream, const char* id) {
  std::scoped_lock hold(lock_);
  const auto devices = DeviceListMac::Read(id_, stream.scope);
  if (stream.initialized || !devices || id == nullptr) return -1;
  uint16_t match = kNoIndex;
  for (uint16_t i = 0; i < devices->size(); ++i) {
    // The search goes on after a match, so the last one wins if an identifier occurs twice.
    if (devices->Identifier(i) == id) match = i;
  }
  return SelectDeviceWoCheck(stream, match);
}

// Call with lock_ held and the stream not initialised. The list is read again here, so the index
// is tested against the devices present now.
int32_t AudioDeviceMac::SelectDeviceWoCheck(Stream& stream, uint16_t index) {
  const auto devices = DeviceListMac::Read(id_, stream.scope);
  const int count = devices ? devices->size() : -1;
  Trace::Add(kTraceDebug, kTraceAudioDevice, id_, "  number of availiable waveform-audio %s devices is %u",
             stream.direction, count);
  // The index is widened to int, so the comparison is signed. A failed read gives a count of -1
  // and an empty list 0, and both reject even index 0.
  if (index >= count) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "  device index is out of range [0,%u]", count - 1);
    return -1;
  }
  // Index 0 is the entry for the default device. It is stored as kAudioObjectUnknown, so the
  // choice isn't tied to the device that is the default at this moment.
  stream.selection = index == 0 ? kAudioObjectUnknown : (*devices)[index];
  stream.selected = true;
  return 0;
}

// Takes the selected device for a stream that isn't initialised.
bool AudioDeviceMac::FindDevice(Stream& stream) {
  const auto devices = DeviceListMac::Read(id_, stream.scope);
  if (!devices) return false;
  if (devices->size() == 0) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "InitDevice(): No devices");
    return false;
  }
  const uint16_t index = devices->Find(stream.selection);
  if (index == 0 && !devices->HasDefault()) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, " No default device exists");
  }
  const AudioDeviceID device = (*devices)[index];
  const auto name = ReadDeviceText(device, kAudioDevicePropertyDeviceName, stream.scope);
  const auto maker = ReadDeviceText(device, kAudioDevicePropertyDeviceManufacturer, stream.scope);
  // The texts are used just for the log line, but a device that can't supply them is refused.
  if (!name || !maker) return false;
  Trace::Add(kTraceInfo, kTraceAudioDevice, id_, " %s device: %s %s",
             &stream == &playout_ ? "Output" : "Input", maker->c_str(), name->c_str());
  // An initialised stream keeps the device it was set up with, even if the lookup now finds
  // another.
  if (!stream.initialized) {
    stream.device = device;
    stream.alive = true;
  }
  return true;
}

// Fails while playout runs. The mixer opens playout_.device, which FindDevice has just set unless
// the stream was initialised already.
int32_t AudioDeviceMac::InitSpeaker() {
  std::scoped_lock hold(lock_);
  if (playout_.running || !FindDevice(playout_)) return -1;
  return mixer_.OpenSpeaker(playout_.device);
}

int32_t AudioDeviceMac::InitMicrophone() {
  std::scoped_lock hold(lock_);
  if (recording_.running || !FindDevice(recording_)) return -1;
  return mixer_.OpenMicrophone(recording_.device);
}

// Controls. A side that isn't open is opened for the question.

int32_t AudioDeviceMac::SpeakerIsAvailable(bool& available) {
  available = mixer_.SpeakerIsInitialized() || InitSpeaker() == 0;
  return 0;
}

int32_t AudioDeviceMac::MicrophoneIsAvailable(bool& available) {
  available = mixer_.MicrophoneIsInitialized() || InitMicrophone() == 0;
  return 0;
}

// If the speaker can't be opened, available is already false and the mixer isn't asked. The other
// queries of this kind follow the same two steps.
int32_t AudioDeviceMac::SpeakerMuteIsAvailable(bool& available) {
  SpeakerIsAvailable(available);
  if (available) mixer_.SpeakerMuteIsAvailable(available);
  return 0;
}

int32_t AudioDeviceMac::MicrophoneMuteIsAvailable(bool& available) {
  MicrophoneIsAvailable(available);
  if (available) mixer_.MicrophoneMuteIsAvailable(available);
  return 0;
}

int32_t AudioDeviceMac::MicrophoneBoostIsAvailable(bool& available) {
  MicrophoneIsAvailable(available);
  if (available) mixer_.MicrophoneBoostIsAvailable(available);
  return 0;
}

int32_t AudioDeviceMac::StereoPlayoutIsAvailable(bool& available) {
  SpeakerIsAvailable(available);
  if (available) mixer_.StereoPlayoutIsAvailable(available);
  return 0;
}

int32_t AudioDeviceMac::StereoRecordingIsAvailable(bool& available) {
  MicrophoneIsAvailable(available);
  if (available) mixer_.StereoRecordingIsAvailable(available);
  return 0;
}

// Volume 0 also mutes, and other values lift the mute, even one set through SetSpeakerMute. Only
// the volume's own result is returned.
int32_t AudioDeviceMac::SetSpeakerVolume(uint32_t volume) {
  mixer_.SetSpeakerMute(volume == 0);
  return mixer_.SetSpeakerVolume(volume);
}

int32_t AudioDeviceMac::MicrophoneVolume(uint32_t& volume) const {
  if (mixer_.MicrophoneVolume(volume) == 0) return 0;
  Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "  failed to retrive current microphone level");
  return -1;
}

// Just stores the count. AttachAudioBuffer hands it to the buffer, so a buffer attached earlier
// isn't updated here.
int32_t AudioDeviceMac::SetStereo(Stream& stream, bool enable) {
  stream.channels = enable ? 2 : 1;
  return 0;
}

// Records the wish without touching the hardware.
int32_t AudioDeviceMac::SetAGC(bool enable) {
  agc_ = enable;
  return 0;
}

// A refused adaptive type leaves the earlier size in place. The size itself isn't tested here; the
// module's tests expect fixed sizes outside 10 to 250 ms to be rejected.
int32_t AudioDeviceMac::SetPlayoutBuffer(BufferType type, uint16_t size_ms) {
  if (type == AudioDeviceModule::kAdaptiveBufferSize) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, " Adaptive buffer size not supported on this platform");
    return -1;
  }
  playout_buffer_ms_ = size_ms;
  return 0;
}

int32_t AudioDeviceMac::PlayoutBuffer(BufferType& type, uint16_t& size_ms) const {
  type = AudioDeviceModule::kFixedBufferSize;
  size_ms = playout_buffer_ms_;
  return 0;
}

// Gives unsupported operations one common answer, a warning and -1.
int32_t AudioDeviceMac::NotSupported() const {
  Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "  API call not supported on this platform");
  return -1;
}

// Reading and clearing the flag is one atomic step, so a change is reported once, and one that
// arrives just afterwards is kept for the next poll. The mode is written only when there is a
// change.
bool AudioDeviceMac::DataSourceChange(RoutingMode& mode) {
  if (!data_source_changed_.exchange(false)) return false;
  mode = routing_mode_;
  return true;
}

}  // namespace VoctaRTC
