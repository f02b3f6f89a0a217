/*
 * Carries the engine's device API to the audio device module in shared_.device. Small helpers
 * cover what the plain calls have in common: Device traces the call, Begin also asks for an
 * initialized engine, and Unsupported refuses. Changing a device takes more: the two Switch
 * methods hold api_lock while they stop a running stream, select and prepare the device, and start
 * the stream again. The public setters differ only in how they select, which they pass in as a
 * function.
 */
#include "voice_engine/interfaces/che_hardware_impl.h"

#include <mutex>

namespace VoctaRTC {
namespace {

// These indexes are negative and must be told apart before the cast to uint16_t, which would turn
// -1 into 65535, an ordinary position in the list.
bool IsSystemChoice(int index) {
  return index == AudioDeviceModule::kDefaultCommunicationDevice ||
         index == AudioDeviceModule::kDefaultDevice;
}

}  // namespace

ChEHardwareImpl::ChEHardwareImpl(SharedData& shared) : EngineInterface(shared) {
  shared_.AddTrace(kTraceMemory, "ChEHardwareImpl() - ctor");
}

ChEHardwareImpl::~ChEHardwareImpl() { shared_.AddTrace(kTraceMemory, "~ChEHardwareImpl() - dtor"); }

// Doesn't ask whether the engine is initialized, so methods that use it directly, such as
// GetCurrentPlayoutDevice, also answer before ChEBase::Init. Those that need the engine go through
// Begin.
AudioDeviceModule& ChEHardwareImpl::Device(const char* operation) {
  shared_.AddTrace(kTraceApiCall, "%s()", operation);
  return *shared_.device;
}

// The result of InitSpeaker isn't looked at: the caller gets the module either way and learns of
// trouble only from its own call.
AudioDeviceModule& ChEHardwareImpl::Speaker(const char* operation) {
  AudioDeviceModule& device = Device(operation);
  device.InitSpeaker();
  return device;
}

// Does for the microphone what Speaker does for the speaker, and also ignores the result.
AudioDeviceModule& ChEHardwareImpl::Microphone(const char* operation) {
  AudioDeviceModule& device = Device(operation);
  device.InitMicrophone();
  return device;
}

// Device is called just for its trace, and before the check, so refused calls show up in the trace
// too. On false the caller returns its failure value without touching the device.
bool ChEHardwareImpl::Begin(const char* operation) {
  Device(operation);
  return shared_.RequireInit(operation);
}

// Fails in both cases, but kFunctionNotSupported is raised only once the engine is initialized.
// Before that, the missing Init is the answer.
int ChEHardwareImpl::Unsupported(const char* operation, const char* message) {
  return Begin(operation) ? shared_.Fail(kFunctionNotSupported, message) : -1;
}

// Has no check for Init, so an application can list the devices before it starts the engine. The
// same holds for the playout count and the names.
int ChEHardwareImpl::GetNumOfRecordingDevices(int& devices) {
  shared_.AddTrace(kTraceApiCall, "GetNumOfRecordingDevices(devices=?)");
  devices = shared_.device->RecordingDevices();
  shared_.AddTrace(kTraceInfo, "  Output: devices=%d", devices);
  return 0;
}

int ChEHardwareImpl::GetNumOfPlayoutDevices(int& devices) {
  shared_.AddTrace(kTraceApiCall, "GetNumOfPlayoutDevices(devices=?)");
  devices = shared_.device->PlayoutDevices();
  shared_.AddTrace(kTraceInfo, "  Output: devices=%d", devices);
  return 0;
}

int ChEHardwareImpl::GetRecordingDeviceName(int index, char* name, char* id) {
  shared_.AddTrace(kTraceApiCall, "GetRecordingDeviceName(index=%d)", index);
  // Only the name is required. It's also traced below with %s, which needs a real string.
  if (name == nullptr) return shared_.Fail(kInvalidArgument, "GetRecordingDeviceName() invalid argument");
  // The index is cast without a look at IsSystemChoice, so -1 reaches the module as 65535.
  if (shared_.device->RecordingDeviceName(static_cast<uint16_t>(index), name, id) != 0) {
    return shared_.Fail(kNoDeviceName, "GetRecordingDeviceName() failed to get device name");
  }
  shared_.AddTrace(kTraceInfo, "  Output: strNameUTF8=%s", name);
  // The id is optional, and a null pointer mustn't reach %s.
  if (id != nullptr) shared_.AddTrace(kTraceInfo, "  Output: strGuidUTF8=%s", id);
  return 0;
}

// Follows GetRecordingDeviceName step by step, for the playout list: the name is required, the id
// may be null.
int ChEHardwareImpl::GetPlayoutDeviceName(int index, char* name, char* id) {
  shared_.AddTrace(kTraceApiCall, "GetPlayoutDeviceName(index=%d)", index);
  if (name == nullptr) return shared_.Fail(kInvalidArgument, "GetPlayoutDeviceName() invalid argument");
  if (shared_.device->PlayoutDeviceName(static_cast<uint16_t>(index), name, id) != 0) {
    return shared_.Fail(kNoDeviceName, "GetPlayoutDeviceName() failed to get device name");
  }
  shared_.AddTrace(kTraceInfo, "  Output: strNameUTF8=%s", name);
  if (id != nullptr) shared_.AddTrace(kTraceInfo, "  Output: strGuidUTF8=%s", id);
  return 0;
}

int ChEHardwareImpl::GetRecordingDeviceStatus(bool& available) {
  if (!Begin("GetRecordingDeviceStatus")) return -1;
  if (shared_.device->RecordingIsAvailable(&available) != 0) {
    return shared_.Fail(kRecordingUnavailable, "  Audio Device error");
  }
  shared_.AddTrace(kTraceInfo, "  Output: isAvailable = %d)", available);
  return 0;
}

int ChEHardwareImpl::GetPlayoutDeviceStatus(bool& available) {
  if (!Begin("GetPlayoutDeviceStatus")) return -1;
  if (shared_.device->PlayoutIsAvailable(&available) != 0) {
    return shared_.Fail(kPlayoutUnavailable, "  Audio Device error");
  }
  shared_.AddTrace(kTraceInfo, "  Output: isAvailable = %d)", available);
  return 0;
}

// ---- Changing the device

int ChEHardwareImpl::SetRecordingDevice(int index, StereoChannel channel, bool dual_microphone) {
  shared_.AddTrace(kTraceApiCall, "SetRecordingDevice(index=%d, recordingChannel=%d)", index, channel);
  return SwitchRecordingDevice(channel, [index](AudioDeviceModule& device) {
    // The cast picks the overload of the module: WindowsDeviceType for the system's choices,
    // uint16_t for a position in the list.
    return IsSystemChoice(index)
               ? device.SetRecordingDevice(static_cast<AudioDeviceModule::WindowsDeviceType>(index))
               : device.SetRecordingDevice(static_cast<uint16_t>(index));
  });
}

int ChEHardwareImpl::SetRecordingDevice(const char* id, StereoChannel channel, bool dual_microphone) {
  // Comes before the trace, which prints the id with %s.
  if (id == nullptr) return shared_.Fail(kInvalidArgument, "SetRecordingDevice() invalid argument");
  shared_.AddTrace(kTraceApiCall, "SetRecordingDevice(id=%s, recordingChannel=%d)", id, channel);
  // The function keeps only the pointer, which is enough because SwitchRecordingDevice runs it
  // before it returns.
  return SwitchRecordingDevice(channel,
                               [id](AudioDeviceModule& device) { return device.SetRecordingDevice(id); });
}

// Returns the result of the selection, unless recording was running and can't be stopped or
// restarted; then it's -1 even if the new device was accepted. Trouble with the channel, the
// microphone or stereo is only a warning and doesn't change the result.
int ChEHardwareImpl::SwitchRecordingDevice(StereoChannel channel, const Select& select) {
  // Held until recording runs again, so no other call that takes api_lock can come between the
  // stop and the restart.
  std::scoped_lock hold(shared_.api_lock);
  AudioDeviceModule& device = *shared_.device;
  // Must be read before StopRecording, since it decides at the end whether to start again.
  const bool was_recording = device.Recording();
  if (was_recording) {
    shared_.AddTrace(kTraceDebugInfo, "SetRecordingDevice() device is modified while recording is active...");
    // The selection comes after the stop. If stopping fails, the method leaves before it has
    // changed the channel or the device.
    if (device.StopRecording() != 0) {
      return shared_.Fail(kDeviceModuleError, "SetRecordingDevice() unable to stop recording");
    }
  }

  // Any value other than left or right counts as both.
  const auto channel_type = channel == kStereoLeft    ? AudioDeviceModule::kChannelLeft
                            : channel == kStereoRight ? AudioDeviceModule::kChannelRight
                                                      : AudioDeviceModule::kChannelBoth;
  shared_.Check(device.SetRecordingChannel(channel_type), kDeviceModuleError,
                "SetRecordingChannel() unable to set the recording channel", kTraceWarning);
  // Where there is no such device, the old one goes on.
  const int result = shared_.Answer(select(device), kDeviceModuleError,
                                    "SetRecordingDevice() unable to set the recording device");

  // From here on the microphone and stereo are set up anew, because what held for the old device
  // needn't hold for the new one.
  shared_.Check(device.InitMicrophone(), kNoMicrophone, "SetRecordingDevice() cannot access microphone",
                kTraceWarning);
  // Starts as false, so recording is set to mono if the query fails without writing a value.
  bool is_stereo = false;
  shared_.Check(device.StereoRecordingIsAvailable(&is_stereo), kDeviceSelectionError,
                "StereoRecordingIsAvailable() failed to query stereo recording", kTraceWarning);
  shared_.Check(device.SetStereoRecording(is_stereo), kDeviceSelectionError,
                "SetRecordingDevice() failed to set mono recording mode", kTraceWarning);
  shared_.AddTrace(kTraceInfo, "%s:SetStereoRecording, stereo recording=%d", "SetRecordingDevice", is_stereo);

  // If nothing was recording, the device is only selected and prepared, and recording stays off.
  if (!was_recording) return result;
  shared_.AddTrace(kTraceDebugInfo, "SetRecordingDevice() recording is now being restored...");
  shared_.NoteMicrophone();
  // Recording has to be initialized again before it can start. A failure in either step leaves it
  // off, although it was running when the call began.
  if (device.InitRecording() != 0) {
    shared_.AddTrace(kTraceError, "SetRecordingDevice() failed to initialize recording");
    return -1;
  }
  if (device.StartRecording() != 0) {
    shared_.AddTrace(kTraceError, "SetRecordingDevice() failed to start recording");
    return -1;
  }
  // Recording runs again, but the selection may still have failed: -1 here means that the
  // microphone is on and wasn't replaced.
  return result;
}

int ChEHardwareImpl::SetPlayoutDevice(int index) {
  shared_.AddTrace(kTraceApiCall, "SetPlayoutDevice(index=%d)", index);
  // Chooses between the module's overloads in the same way as for recording: -1 and -2 go as
  // WindowsDeviceType, 3 as the uint16_t position 3.
  return SwitchPlayoutDevice([index](AudioDeviceModule& device) {
    return IsSystemChoice(index)
               ? device.SetPlayoutDevice(static_cast<AudioDeviceModule::WindowsDeviceType>(index))
               : device.SetPlayoutDevice(static_cast<uint16_t>(index));
  });
}

int ChEHardwareImpl::SetPlayoutDevice(const char* id) {
  if (id == nullptr) return shared_.Fail(kInvalidArgument, "SetPlayoutDevice() invalid argument");
  shared_.AddTrace(kTraceApiCall, "SetPlayoutDevice(id=%s)", id);
  return SwitchPlayoutDevice([id](AudioDeviceModule& device) { return device.SetPlayoutDevice(id); });
}

// The playout side of SwitchRecordingDevice, with the same order and the same rules for the
// result. There is no channel to choose, and a failed selection is reported as
// kDeviceSelectionError instead of kDeviceModuleError.
int ChEHardwareImpl::SwitchPlayoutDevice(const Select& select) {
  std::scoped_lock hold(shared_.api_lock);
  AudioDeviceModule& device = *shared_.device;
  // Noted before the stop, as the restart below depends on it.
  const bool was_playing = device.Playing();
  if (was_playing) {
    shared_.AddTrace(kTraceDebugInfo, "SetPlayoutDevice() device is modified while playout is active...");
    if (device.StopPlayout() != 0) {
      return shared_.Fail(kDeviceModuleError, "SetPlayoutDevice() unable to stop playout");
    }
  }
  const int result = shared_.Answer(select(device), kDeviceSelectionError,
                                    "SetPlayoutDevice() unable to set the playout device");

  shared_.Check(device.InitSpeaker(), kNoSpeaker, "SetPlayoutDevice() cannot access speaker", kTraceWarning);
  // The query's result isn't checked. If it writes nothing, false remains and playout is set to
  // mono.
  bool is_stereo = false;
  device.StereoPlayoutIsAvailable(&is_stereo);
  shared_.Check(device.SetStereoPlayout(is_stereo), kDeviceSelectionError,
                "SetPlayoutDevice() failed to set stereo playout mode", kTraceWarning);

  // A stream that wasn't playing isn't started by a change of device.
  if (!was_playing) return result;
  shared_.AddTrace(kTraceDebugInfo, "SetPlayoutDevice() playout is now being restored...");
  // Also reached when the selection failed, so that a wrong index or id doesn't silence a call
  // that was playing.
  if (device.InitPlayout() != 0) {
    shared_.AddTrace(kTraceError, "SetPlayoutDevice() failed to initialize playout");
    return -1;
  }
  if (device.StartPlayout() != 0) {
    shared_.AddTrace(kTraceError, "SetPlayoutDevice() failed to start playout");
    return -1;
  }
  return result;
}

int ChEHardwareImpl::GetCurrentRecordingDevice(char* id) {
  // The module writes the id into the caller's buffer, so null is refused before the module is
  // asked.
  if (id == nullptr) return shared_.Fail(kInvalidArgument, "GetCurrentRecordingDevice() invalid argument");
  return Device("GetCurrentRecordingDevice").CurrentRecordingDevice(id);
}

int ChEHardwareImpl::GetCurrentPlayoutDevice(char* id) {
  if (id == nullptr) return shared_.Fail(kInvalidArgument, "GetCurrentPlayoutDevice() invalid argument");
  return Device("GetCurrentPlayoutDevice").CurrentPlayoutDevice(id);
}

// ---- The device module

int ChEHardwareImpl::SetAudioDeviceLayer(int layer) {
  shared_.AddTrace(kTraceApiCall, "SetAudioDeviceLayer(audioLayer=%d)", layer);
  // Keeps the check for Init and the change of audio_layer together for other calls that take
  // api_lock.
  std::scoped_lock hold(shared_.api_lock);
  if (shared_.statistics.Initialized()) return shared_.Fail(kAlreadyInitialized, "SetAudioDeviceLayer");
  // Layers 1 to 4 are kept. Others, such as 0 or 7, aren't an error: they become
  // kPlatformDefaultAudio and the call still returns 0.
  const bool is_choice = layer >= 1 && layer <= 4;
  // Only notes the choice in the shared data; the device module that exists now isn't touched.
  shared_.audio_layer = is_choice ? static_cast<AudioDeviceModule::AudioLayer>(layer)
                                  : AudioDeviceModule::kPlatformDefaultAudio;
  return 0;
}

int ChEHardwareImpl::GetAudioDeviceLayer(int& layer) {
  shared_.AddTrace(kTraceApiCall, "GetAudioDeviceLayer(devices=?)");
  AudioDeviceModule::AudioLayer active = AudioDeviceModule::kPlatformDefaultAudio;
  if (shared_.device->ActiveAudioLayer(&active) != 0) {
    return shared_.Fail(kUnknownDeviceLayer, "  Audio Device error");
  }
  // The range starts at 0 here, not at 1 as in SetAudioDeviceLayer. `layer` is written only after
  // both checks, so it keeps its value on failure.
  if (active < 0 || active > 4) return shared_.Fail(kUnknownDeviceLayer, "  unknown audio layer");
  layer = active;
  shared_.AddTrace(kTraceInfo, "  Output: audioLayer=%d", layer);
  return 0;
}

int ChEHardwareImpl::GetCPULoad(int& percent) {
  if (!Begin("GetCPULoad")) return -1;
  // The module fills a uint16_t while the API has an int, so the value goes through a local, and
  // `percent` stays as it was when the query fails.
  uint16_t load = 0;
  if (shared_.device->CPULoad(&load) != 0) {
    return shared_.Fail(kCpuLoadError, "  error getting system CPU load");
  }
  percent = load;
  shared_.AddTrace(kTraceInfo, "  Output: loadPercent = %d", percent);
  return 0;
}

// The call is accepted without effect: it's traced and answered with 0 for both values, even
// before Init.
int ChEHardwareImpl::SetAudioDeviceVPIOState(bool enable) {
  Device("SetAudioDeviceVPIOState");
  return 0;
}

// Has no effect on the device either, but unlike SetAudioDeviceVPIOState it returns -1 before
// Init.
int ChEHardwareImpl::NotifyLoudspeakerStatus(bool enable) {
  return Begin("NotifyLoudspeakerStatus") ? 0 : -1;
}

// The text isn't read, so null does no harm here. The same goes for BackupAudioSessionMode.
int ChEHardwareImpl::BackupAudioSessionCategory(const char* category) {
  return Begin("BackupAudioSessionCategory") ? 0 : -1;
}

int ChEHardwareImpl::BackupAudioSessionMode(const char* mode) {
  return Begin("BackupAudioSessionMode") ? 0 : -1;
}

int ChEHardwareImpl::ResetAudioDevice() {
  return Unsupported("ResetAudioDevice", "  no support for resetting sound device");
}

int ChEHardwareImpl::AudioDeviceControl(int par1, int par2, int par3) {
  return Unsupported("AudioDeviceControl", "  no support for resetting sound device");
}

int ChEHardwareImpl::SetLoudspeakerStatus(bool enable) {
  return Unsupported("SetLoudspeakerStatus", "  no support for setting loudspeaker status");
}

// Refuses without asking for Init, and leaves `enabled` as it was.
int ChEHardwareImpl::GetLoudspeakerStatus(bool& enabled) {
  return shared_.Fail(kFunctionNotSupported, "GetLoudspeakerStatus");
}

// Once the engine is initialized, the module's own result is returned unchanged. The other sample
// rate methods work the same way.
int ChEHardwareImpl::SetRecordingSampleRate(unsigned sample_rate_hz) {
  return Begin("SetRecordingSampleRate") ? shared_.device->SetRecordingSampleRate(sample_rate_hz) : -1;
}

int ChEHardwareImpl::RecordingSampleRate(unsigned& sample_rate_hz) {
  return Begin("RecordingSampleRate") ? shared_.device->RecordingSampleRate(&sample_rate_hz) : -1;
}

int ChEHardwareImpl::SetPlayoutSampleRate(unsigned sample_rate_hz) {
  return Begin("SetPlayoutSampleRate") ? shared_.device->SetPlayoutSampleRate(sample_rate_hz) : -1;
}

int ChEHardwareImpl::PlayoutSampleRate(unsigned& sample_rate_hz) {
  return Begin("PlayoutSampleRate") ? shared_.device->PlayoutSampleRate(&sample_rate_hz) : -1;
}

// False can mean that the engine isn't initialized or that the device has no echo canceller. The
// && keeps the module from being asked before Init.
bool ChEHardwareImpl::BuiltInAECIsAvailable() {
  return Begin("BuiltInAECIsAvailable") && shared_.device->BuiltInAECIsAvailable();
}

int ChEHardwareImpl::EnableBuiltInAEC(bool enable) {
  return Begin("EnableBuiltInAEC") ? shared_.device->EnableBuiltInAEC(enable) : -1;
}

// As with BuiltInAECIsAvailable, false is also the answer before Init.
bool ChEHardwareImpl::BuiltInAECIsEnabled() {
  return Begin("BuiltInAECIsEnabled") && shared_.device->BuiltInAECIsEnabled();
}

int ChEHardwareImpl::SetAudioMode(int mode) {
  return Begin("SetAudioMode") ? shared_.device->SetAudioMode(mode) : -1;
}

// Returns the mode itself rather than a status; before Init it's -1.
int ChEHardwareImpl::GetAudioMode() { return Begin("GetAudioMode") ? shared_.device->GetAudioMode() : -1; }

}  // namespace VoctaRTC
