#include "voice_engine/interfaces/che_volume_control_impl.h"

namespace VoctaRTC {
namespace {

constexpr unsigned kMaxVolume = 255;
constexpr float kMaxScaling = 10;

uint32_t ToDevice(unsigned volume, uint32_t maximum) {
  return (volume * maximum + kMaxVolume / 2) / kMaxVolume;
}

unsigned FromDevice(uint32_t volume, uint32_t maximum) {
  return maximum > 0 ? (volume * kMaxVolume + maximum / 2) / maximum : 0;
}

bool IsShare(float value) { return value >= 0 && value <= 1; }

}  // namespace

ChEVolumeControlImpl::ChEVolumeControlImpl(SharedData& shared) : EngineInterface(shared) {
  shared_.AddTrace(kTraceMemory, "ChEVolumeControlImpl::ChEVolumeControlImpl() - ctor");
}

ChEVolumeControlImpl::~ChEVolumeControlImpl() {
  shared_.AddTrace(kTraceMemory, "ChEVolumeControlImpl::~ChEVolumeControlImpl() - dtor");
}

bool ChEVolumeControlImpl::Begin(const char* operation) {
  shared_.AddTrace(kTraceApiCall, "%s()", operation);
  return shared_.RequireInit(operation);
}

int ChEVolumeControlImpl::SetSpeakerVolume(unsigned volume) {
  if (!Begin("SetSpeakerVolume")) return -1;
  if (volume > kMaxVolume) return shared_.Fail(kInvalidArgument, "SetSpeakerVolume() invalid argument");
  uint32_t maximum = 0;
  if (shared_.device->MaxSpeakerVolume(&maximum) != 0) {
    return shared_.Fail(kVolumeError, "SetSpeakerVolume() failed to get max volume");
  }
  return shared_.Answer(shared_.device->SetSpeakerVolume(ToDevice(volume, maximum)), kVolumeError,
                        "SetSpeakerVolume() failed to set speaker volume");
}

int ChEVolumeControlImpl::GetSpeakerVolume(unsigned& volume) {
  if (!Begin("GetSpeakerVolume")) return -1;
  uint32_t device_volume = 0;
  uint32_t maximum = 0;
  if (shared_.device->SpeakerVolume(&device_volume) != 0) {
    return shared_.Fail(kCannotReadVolume, "GetSpeakerVolume() unable to get speaker volume");
  }
  if (shared_.device->MaxSpeakerVolume(&maximum) != 0) {
    return shared_.Fail(kCannotReadVolume, "GetSpeakerVolume() unable to get max speaker volume");
  }
  volume = FromDevice(device_volume, maximum);
  shared_.AddTrace(kTraceInfo, "GetSpeakerVolume() => volume=%d", volume);
  return 0;
}

int ChEVolumeControlImpl::SetSystemOutputMute(bool mute) {
  if (!Begin("SetSystemOutputMute")) return -1;
  return shared_.Answer(shared_.device->SetSpeakerMute(mute), kCannotReadVolume,
                        "SpeakerMute() unable to Set speaker mute");
}

int ChEVolumeControlImpl::GetSystemOutputMute(bool& muted) {
  if (!Begin("GetSystemOutputMute")) return -1;
  if (shared_.device->SpeakerMute(&muted) != 0) {
    return shared_.Fail(kCannotReadVolume, "SpeakerMute() unable to get speaker mute state");
  }
  shared_.AddTrace(kTraceInfo, "GetSystemOutputMute() => %d", muted);
  return 0;
}

int ChEVolumeControlImpl::SetMicVolume(unsigned volume) {
  if (!Begin("SetMicVolume")) return -1;
  if (volume > kMaxVolume) return shared_.Fail(kInvalidArgument, "SetMicVolume() invalid argument");
  uint32_t maximum = 0;
  if (shared_.device->MaxMicrophoneVolume(&maximum) != 0) {
    return shared_.Fail(kVolumeError, "SetMicVolume() failed to get max volume");
  }
  if (volume == kMaxVolume) {
    // Some microphones stand above their maximum. Full volume doesn't turn them down.
    uint32_t current = 0;
    if (shared_.device->MicrophoneVolume(&current) != 0) {
      return shared_.Fail(kCannotReadVolume, "SetMicVolume() unable to get microphone volume");
    }
    if (current >= maximum) return 0;
  }
  return shared_.Answer(shared_.device->SetMicrophoneVolume(ToDevice(volume, maximum)), kVolumeError,
                        "SetMicVolume() failed to set mic volume");
}

int ChEVolumeControlImpl::GetMicVolume(unsigned& volume) {
  if (!Begin("GetMicVolume")) return -1;
  uint32_t device_volume = 0;
  uint32_t maximum = 0;
  if (shared_.device->MicrophoneVolume(&device_volume) != 0) {
    return shared_.Fail(kCannotReadVolume, "GetMicVolume() unable to get microphone volume");
  }
  if (shared_.device->MaxMicrophoneVolume(&maximum) != 0) {
    return shared_.Fail(kCannotReadVolume, "GetMicVolume() unable to get max microphone volume");
  }
  volume = device_volume < maximum ? FromDevice(device_volume, maximum) : kMaxVolume;
  shared_.AddTrace(kTraceInfo, "GetMicVolume() => volume=%d", volume);
  return 0;
}

int ChEVolumeControlImpl::SetSystemInputMute(bool mute) {
  if (!Begin("SetSystemInputMute")) return -1;
  return shared_.Answer(shared_.device->SetMicrophoneMute(mute), kCannotReadVolume,
                        "MicrophoneMute() unable to set microphone mute state");
}

int ChEVolumeControlImpl::GetSystemInputMute(bool& muted) {
  if (!Begin("GetSystemInputMute")) return -1;
  if (shared_.device->MicrophoneMute(&muted) != 0) {
    return shared_.Fail(kCannotReadVolume, "MicrophoneMute() unable to get microphone mute state");
  }
  shared_.AddTrace(kTraceInfo, "GetSystemInputMute() => %d", muted);
  return 0;
}

int ChEVolumeControlImpl::SetInputMute(bool mute) { return Begin("SetInputMute") ? 0 : -1; }

int ChEVolumeControlImpl::GetInputMute(bool& muted) { return Begin("GetInputMute") ? 0 : -1; }

int ChEVolumeControlImpl::GetSpeechInputLevel(unsigned& level) {
  if (!Begin("GetSpeechInputLevel")) return -1;
  level = 0;
  shared_.AddTrace(kTraceInfo, "GetSpeechInputLevel() => %d", level);
  return 0;
}

int ChEVolumeControlImpl::GetSpeechInputLevelFullRange(unsigned& level) {
  if (!Begin("GetSpeechInputLevelFullRange")) return -1;
  level = 0;
  shared_.AddTrace(kTraceInfo, "GetSpeechInputLevelFullRange() => %d", level);
  return 0;
}

int ChEVolumeControlImpl::GetSpeechOutputLevel(unsigned& level) {
  return Begin("GetSpeechOutputLevel") ? 0 : -1;
}

int ChEVolumeControlImpl::GetSpeechOutputLevelFullRange(unsigned& level) {
  Begin("GetSpeechOutputLevelFullRange");
  return -1;
}

int ChEVolumeControlImpl::SetChannelOutputVolumeScaling(float scaling) {
  if (Begin("SetChannelOutputVolumeScaling") && !(scaling >= 0 && scaling <= kMaxScaling)) {
    shared_.Fail(kInvalidArgument, "SetChannelOutputVolumeScaling() invalid parameter");
  }
  return -1;
}

int ChEVolumeControlImpl::GetChannelOutputVolumeScaling(float& scaling) {
  Begin("GetChannelOutputVolumeScaling");
  return -1;
}

int ChEVolumeControlImpl::SetOutputVolumePan(float left, float right) {
  if (!Begin("SetOutputVolumePan")) return -1;
  if (HasStereoPlayout("SetOutputVolumePan() stereo playout not supported") &&
      !(IsShare(left) && IsShare(right))) {
    shared_.Fail(kInvalidArgument, "SetOutputVolumePan() invalid parameter");
  }
  return -1;
}

int ChEVolumeControlImpl::GetOutputVolumePan(float& left, float& right) {
  if (Begin("GetOutputVolumePan")) HasStereoPlayout("GetOutputVolumePan() stereo playout not supported");
  return -1;
}

bool ChEVolumeControlImpl::HasStereoPlayout(const char* refusal) {
  bool available = false;
  shared_.device->StereoPlayoutIsAvailable(&available);
  if (!available) shared_.Fail(kNoStereoPlayout, refusal);
  return available;
}

}  // namespace VoctaRTC
