// How the engine sets up its modules, and lets go of them.
#include <strings.h>

#include <mutex>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/log_message.h"
#include "voice_engine/interfaces/che_base_impl.h"

namespace VoctaRTC {
namespace {

constexpr int kDeviceSampleRateHz = 48000;
constexpr int kProcessingSampleRateHz = 16000;
constexpr int kMinVolumeLevel = 0;
constexpr int kMaxVolumeLevel = 255;
constexpr uint16_t kDefaultDevice = 0;

}  // namespace

int ChEBaseImpl::Init(bool dual_microphone) {
  shared_.AddTrace(kTraceApiCall, "Init()");
  std::scoped_lock hold(shared_.api_lock);
  VrtcSpl_Init();
  if (shared_.statistics.Initialized()) return 0;

  if (shared_.process_thread->Start() != 0) {
    return shared_.Fail(kThreadError, "Init() failed to start module process thread");
  }
  const auto fail = [this](VoiceError error, const char* message) {
    ReleaseModules();
    return shared_.Fail(error, message);
  };
  if (!InitDevice()) return fail(kDeviceInitFailed, "Init() failed to initialize Audio Device Module");
  if (!InitProcessing()) {
    return fail(kProcessingInitFailed, "Init() failed to initialize Audio Processing Module");
  }
  if (!InitCoding()) return fail(kCodingInitFailed, "Init() failed to initialize Audio Coding Module");
  shared_.mixer.set_neteq_statistics(shared_.neteq.Hold().get());
  shared_.statistics.SetInitialized();
  return 0;
}

bool ChEBaseImpl::InitDevice() {
  AudioDeviceModule& device = *shared_.device;
  shared_.Check(device.RegisterEventObserver(this), kDeviceModuleError,
                "InitADM() failed to register event observer for the ADM", kTraceWarning);
  shared_.Check(device.RegisterAudioCallback(this), kDeviceModuleError,
                "InitADM() failed to register audio callback for the ADM", kTraceWarning);
  device.SetExternalDevice(AudioProfile::Current().GetBool("useAudioExternalDevice", false));
  if (const int error = device.Init(); error != 0) {
    if (auto observer = shared_.observer.Hold()) observer->OnError(error);
    return shared_.Check(error, kDeviceModuleError, "InitADM() failed to initialize the ADM");
  }
  if (!shared_.Check(shared_.process_thread->RegisterModule(&device), kDeviceModuleError,
                     "InitADM() failed to register the ADM")) {
    return false;
  }
  constexpr DevicePurpose kCall{.caller = "InitADM()", .device = "default", .level = kTraceError};
  InitSpeaker(kCall, playout_device_);
  InitMicrophone(kCall, recording_device_);
  InitStereo();
  return true;
}

// The engine runs without a speaker, a microphone or stereo: what is missing is only recorded.

void ChEBaseImpl::InitSpeaker(const DevicePurpose& purpose, const std::string& id) {
  AudioDeviceModule& device = *shared_.device;
  const std::string caller = purpose.caller;
  const int selected =
      id.empty() ? device.SetPlayoutDevice(kDefaultDevice) : device.SetPlayoutDevice(id.c_str());
  shared_.Check(selected, kDeviceModuleError,
                caller + " failed to set the " + purpose.device + " output device", kTraceDebugInfo);
  if (selected != 0 && !id.empty()) device.SetPlayoutDevice(kDefaultDevice);  // the chosen one is gone
  bool available = false;
  if (shared_.Check(device.SpeakerIsAvailable(&available), kNoSpeaker,
                    caller + " failed to check speaker availability, trying to initialize speaker anyway",
                    kTraceDebugInfo)) {
    shared_.Check(available ? 0 : -1, kNoSpeaker,
                  caller + " speaker not available, trying to initialize speaker anyway", purpose.level);
  }
  shared_.Check(device.InitSpeaker(), kNoSpeaker, caller + " failed to initialize the speaker",
                purpose.level);
}

void ChEBaseImpl::InitMicrophone(const DevicePurpose& purpose, const std::string& id) {
  AudioDeviceModule& device = *shared_.device;
  const std::string caller = purpose.caller;
  const int selected =
      id.empty() ? device.SetRecordingDevice(kDefaultDevice) : device.SetRecordingDevice(id.c_str());
  shared_.Check(selected, kDeviceSelectionError,
                caller + " failed to set the " + purpose.device + " input device", kTraceDebugInfo);
  if (selected != 0 && !id.empty()) device.SetRecordingDevice(kDefaultDevice);
  bool available = false;
  if (shared_.Check(
          device.MicrophoneIsAvailable(&available), kNoMicrophone,
          caller + " failed to check microphone availability, trying to initialize microphone anyway",
          kTraceDebugInfo)) {
    shared_.Check(available ? 0 : -1, kNoMicrophone,
                  caller + " microphone not available, trying to initialize microphone anyway",
                  purpose.level);
  }
  shared_.Check(device.InitMicrophone(), kNoMicrophone, caller + " failed to initialize the microphone",
                purpose.level);
}

void ChEBaseImpl::InitStereo() {
  AudioDeviceModule& device = *shared_.device;
  bool available = false;
  shared_.Check(device.StereoPlayoutIsAvailable(&available), kDeviceSelectionError,
                "InitADM() failed to query stereo playout mode", kTraceWarning);
  shared_.AddTrace(kTraceInfo, "%s:SetStereoPlayout, stereo playout=%d", "InitADM", available);
  shared_.Check(device.SetStereoPlayout(available), kDeviceSelectionError,
                "InitADM() failed to set mono/stereo playout mode", kTraceWarning);
  available = false;
  device.StereoRecordingIsAvailable(&available);
  shared_.AddTrace(kTraceInfo, "%s:SetStereoRecording, stereo recording=%d", "InitADM", available);
  shared_.Check(device.SetStereoRecording(available), kDeviceSelectionError,
                "InitADM() failed to set mono/stereo recording mode", kTraceWarning);
}

bool ChEBaseImpl::InitProcessing() {
  if (!InitNearEndProcessing()) return false;
  InitFarEndProcessing();
  return true;
}

bool ChEBaseImpl::InitNearEndProcessing() {
  AudioProcessing& processing = *shared_.near_end;
  GainControl& gain = processing.gain_control();
  const struct {
    int result;
    const char* operation;
    const char* name;
    int value;
  } settings[] = {
      {processing.echo_cancellation().set_device_sample_rate_hz(kDeviceSampleRateHz),
       "set_device_sample_rate_hz", "48000", kDeviceSampleRateHz},
      {processing.set_sample_rate_hz(kProcessingSampleRateHz), "set_sample_rate_hz", "16000",
       kProcessingSampleRateHz},
      {processing.set_num_channels(1, 1), "set_num_channels", "1", 1},
      {processing.set_num_reverse_channels(1), "set_num_reverse_channels", "1", 1},
      {processing.high_pass_filter().Enable(true), "high_pass_filter()->Enable", "kDefaultHpState", true},
      {processing.echo_cancellation().enable_drift_compensation(false), "enable_drift_compensation", "false",
       false},
      {processing.noise_suppression().set_level(NoiseSuppression::kModerate),
       "noise_suppression()->set_level", "kDefaultNsMode", NoiseSuppression::kModerate},
      {processing.noise_suppression2().set_level(NoiseSuppression::kModerate),
       "noise_suppression2()->set_level", "kDefaultNsMode", NoiseSuppression::kModerate},
      {gain.set_analog_level_limits(kMinVolumeLevel, kMaxVolumeLevel), "set_analog_level_limits",
       "kMaxVolumeLevel", kMaxVolumeLevel},
      {gain.set_mode(kAgcAdaptiveAnalog), "gain_control()->set_mode", "kDefaultAgcMode", kAgcAdaptiveAnalog},
      {gain.Enable(true), "gain_control()->Enable", "kDefaultAgcState", true},
      {processing.level_estimator().Enable(true), "level_estimator()->Enable", "kDefaultLeState", true},
      {processing.exception_detection().Enable(true), "exception_detection()->Enable", "kDefaultEdState",
       true},
  };
  for (const auto& [result, operation, name, value] : settings) {
    if (result == 0) continue;
    VRTC_LOG(kLogError) << operation << " failed: " << name << "=" << value;
    return false;
  }

  shared_.statistics.SetLastError(kNoError);
  const bool steers_microphone = gain.is_enabled() && gain.mode() == kAgcAdaptiveAnalog;
  if (!shared_.Check(shared_.device->SetAGC(steers_microphone), kDeviceModuleError, "InitAPM",
                     kTraceWarning)) {
    VRTC_LOG(kLogError) << "audio_device()->SetAGC failed: agc_enabled=" << steers_microphone;
  }
  return true;
}

void ChEBaseImpl::InitFarEndProcessing() {
  AudioProcessing& processing = *shared_.far_end;
  const struct {
    int result;
    VoiceError error;
    const char* message;
  } settings[] = {
      {processing.set_num_channels(1, 1), kDeviceSelectionError,
       "InitAPM()  failed to set channels for the primary audio stream"},
      {processing.high_pass_filter().Enable(false), kProcessingError,
       "InitAPM() failed to set the high-pass filter for far-end AP module"},
      {processing.noise_suppression().set_level(NoiseSuppression::kModerate), kProcessingError,
       "InitAPM()  failed to set noise reduction level for far-end AP module"},
      {processing.noise_suppression().Enable(false), kProcessingError,
       "InitAPM()  failed to set noise reduction state for far-end AP module"},
      {processing.gain_control().set_mode(kAgcAdaptiveDigital), kProcessingError,
       "InitAPM()  failed to set AGC mode for far-end AP module"},
      {processing.gain_control().Enable(false), kProcessingError,
       "InitAPM()  failed to set AGC state for far-end AP module"},
      {processing.level_estimator().Enable(true), kProcessingError,
       "InitAPM()  failed to set LE state for far-end AP module"},
  };
  for (const auto& [result, error, message] : settings) shared_.Check(result, error, message, kTraceWarning);
}

bool ChEBaseImpl::InitCoding() {
  AudioCodingModule& coding = *shared_.coding;
  if (coding.InitializeReceiver() != 0 || coding.InitializeSender() != 0) {
    shared_.Fail(kCodingModuleError, "Init() unable to initialize the ACM - 1");
    return false;
  }
  if (!shared_.Check(coding.RegisterTransportCallback(&packet_writer_), kCodingCallbackError,
                     "Init() ACM callbacks not registered")) {
    return false;
  }
  if (!RegisterFirstCodecs()) return false;
  packet_writer_.Flush();
  return true;
}

// What goes with every codec that is chosen later, and a send codec for the time before.
bool ChEBaseImpl::RegisterFirstCodecs() {
  AudioCodingModule& coding = *shared_.coding;
  CodecInst codec;
  for (int i = 0; AudioCodingModule::Codec(i, &codec) == 0; ++i) {
    if (strcasecmp(codec.name, "PCMU") == 0 && codec.channels == 1 && coding.RegisterSendCodec(codec) != 0) {
      shared_.AddTrace(kTraceError, "InitACMAndRtpRtcp() failed to register codec to ACM");
      return false;
    }
    if (strcasecmp(codec.name, "CN") == 0 &&
        (coding.RegisterSendCodec(codec) != 0 || coding.RegisterReceiveCodec(codec) != 0)) {
      shared_.AddTrace(kTraceWarning, "InitACMAndRtpRtcp() failed to register CN (%d/%d) correctly - 1",
                       codec.payload_type, codec.frequency);
    }
    if (strcasecmp(codec.name, "RED") == 0 && coding.RegisterReceiveCodec(codec) != 0) {
      shared_.AddTrace(kTraceWarning, "InitACMAndRtpRtcp() failed to register RED (%d/%d) correctly",
                       codec.payload_type, codec.frequency);
    }
  }
  return true;
}

int ChEBaseImpl::Terminate() {
  shared_.AddTrace(kTraceApiCall, "Terminate()");
  TerminateInternal();
  return 0;
}

void ChEBaseImpl::TerminateInternal() {
  std::scoped_lock hold(shared_.api_lock);
  if (!shared_.statistics.Initialized()) return;
  StopSend();
  StopPlayout();
  ReleaseModules();
  shared_.statistics.SetUnInitialized();
}

void ChEBaseImpl::ReleaseModules() {
  AudioDeviceModule& device = *shared_.device;
  if (shared_.coding->RegisterTransportCallback(nullptr) != 0) {
    shared_.AddTrace(kTraceWarning,
                     "TerminateInternal() failed to de-register transport callback (Audio coding module)");
  }
  shared_.Check(shared_.process_thread->DeRegisterModule(&device), kThreadError,
                "TerminateInternal() failed to deregister ADM");
  shared_.Check(shared_.process_thread->Stop(), kThreadError,
                "TerminateInternal() failed to stop module process thread");
  shared_.Check(device.StopPlayout(), kDeviceSelectionError, "TerminateInternal() failed to stop playout",
                kTraceWarning);
  shared_.Check(device.StopRecording(), kDeviceSelectionError, "TerminateInternal() failed to stop recording",
                kTraceWarning);
  shared_.Check(device.RegisterEventObserver(nullptr), kDeviceModuleError,
                "TerminateInternal() failed to de-register event observer for the ADM", kTraceWarning);
  shared_.Check(device.RegisterAudioCallback(nullptr), kDeviceModuleError,
                "TerminateInternal() failed to de-register audio callback for the ADM", kTraceWarning);
  shared_.Check(device.Terminate(), kDeviceModuleError, "TerminateInternal() failed to terminate the ADM");
}

}  // namespace VoctaRTC
