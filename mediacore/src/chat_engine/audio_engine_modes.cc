// What the application's mode, the device and the way the sound leaves it mean for the voice engine.
#include <algorithm>
#include <span>

#include "chat_engine/aec_delay_offset.h"
#include "chat_engine/application_mode.h"
#include "chat_engine/audio_engine_wrapper.h"
#include "chat_engine/log.h"
#include "profile/device_profile.h"
#include "voice_engine/engine_event_data.h"

namespace vocta::media {

using namespace VoctaRTC;
using profile::get;
using profile::set;

namespace {

// Models, by the fixed numbers that "magicId" in the profile gives them.
constexpr int kLoudDevice = 990;  // treated as an earpiece whatever it plays through

// Devices whose microphone hears the game's sound, by "magicId": fixed tables of the tuning, gaps included.
constexpr int kGameDevices[] = {1,   9,   11,  13,  14,  20,  21,  23,  46,  47,  48,  49,  51,  57, 60,
                                61,  62,  63,  64,  65,  69,  70,  71,  72,  75,  92,  93,  94,  98, 131,
                                134, 135, 136, 139, 151, 152, 170, 179, 180, 201, 202, 203, 300, 308};
constexpr int kGameDevicesWithoutStream[] = {9, 11, 13, 14, 20, 21, 23};
constexpr int kGameDevicesOnMicrophone1[] = {92, 93, 94, 98};

bool contains(std::span<const int> devices, int magicId) {
  return std::ranges::find(devices, magicId) != devices.end();
}

bool isHeadset(int routing) {
  return routing == IAudioEngine::kRoutingHeadset || routing == IAudioEngine::kRoutingHeadsetNoMic;
}

void setProcessing(bool enable) {
  set(profile::kAecOn, enable);
  set(profile::kAgcOn, enable);
  set(profile::kNsOn, enable);
}

const char* onOff(bool on) { return on ? "on" : "off"; }

}  // namespace

// --- Modes

void AudioEngineWrapper::setAppModeForEngine() {
  const int applicationMode = get(profile::kApplicationMode);
  const bool isExtended = get(profile::kExtendedMode);
  switch (applicationMode) {
    case kCommunication:
      set(profile::kAppMode, isExtended ? kAppModeCommunicationExtended : kAppModeCommunication);
      break;
    case kLiveBroadcasting:
      set(profile::kAppMode, get(profile::kAudienceMode) ? kAppModeAudience
                             : isExtended                ? kAppModeLiveExtended
                                                         : kAppModeLive);
      setLiveProcessing();
      break;
    case kGame:
      set(profile::kAppMode, isExtended ? kAppModeGameExtended : kAppModeGame);
      set(profile::kRecordingDevice, profile::kRecordingDevice.absent);
      set(profile::kAudioMode, profile::kAudioMode.absent);
      set(profile::kAudioSampleRate, 16000);
      break;
    case kEmbeddedSolution:
      set(profile::kAppMode, kAppModeCommunication);
      break;
  }
  if (applicationMode >= kLiveBroadcasting && applicationMode <= kEmbeddedSolution) {
    set(profile::kAesForSpeaker, false);
    set(profile::kHowlingControlOn, false);
  }

  m_isAudience = get(profile::kAppMode) == kAppModeAudience;

  bool needsGameSound = true;
  queryGameSoundStatus(needsGameSound);
  log(kTraceInfo, "Set Application Mode in RTC Engine to No. %d", get(profile::kAppMode));
  log(kTraceInfo, "Set Application Mode details solo %d, extend %d, audience %d, require %d, br %d",
      get(profile::kSoloMode), isExtended, get(profile::kAudienceMode), needsGameSound,
      get(profile::kAudioCodecBitrate));
}

// A user who doesn't hear others while speaking has no echo, and wants the sound as it is.
void AudioEngineWrapper::setLiveProcessing() {
  const bool isAudience = get(profile::kAudienceMode);
  if (isAudience) set(profile::kStreamMusic, true);
  if (isAudience || get(profile::kSoloMode)) {
    setProcessing(false);
    m_clientRole = IChatEngine::kRoleSingleBroadcaster;
    return;
  }
  set(profile::kHeadsetQualityMode, isHeadset(m_routing));
  set(profile::kAudioSampleRate, get(profile::kOriginalAudioSampleRate));
  set(profile::kRecordingDevice, get(profile::kOriginalRecordingDevice));
  set(profile::kAudioMode, get(profile::kOriginalAudioMode));
  if (!get(profile::kOverrideApm)) setProcessing(true);
}

int AudioEngineWrapper::setClientRole(IChatEngine::MEDIA_ENGINE_ROLE_TYPE role) {
  if (role == m_clientRole) {
    log(kTraceDebugInfo, "Set Application Specific Mode already in mode %d", role);
    return 0;
  }
  setAppModeForEngine();
  if (!m_isCalling) setCodec(-1);  // as a restart does: the audience has chosen none
  const int result = restart();    // a call that can't go on is no success
  m_clientRole = role;
  log(kTraceDebugInfo, "Set Application Specific Mode to No. %d, audience mode %d, solo mode %d", role,
      get(profile::kAudienceMode), get(profile::kSoloMode));
  return result;
}

int AudioEngineWrapper::queryGameSoundStatus(bool& required) {
  if (!m_voice) return -1;
  if (get(profile::kApplicationMode) != kGame) {
    log(kTraceInfo, "queryGameSoundStatus API is disabled in current mode");
    return -1;
  }
  const int magicId = get(profile::kMagicId);
  required = contains(kGameDevices, magicId);
  if (contains(kGameDevicesOnMicrophone1, magicId)) set(profile::kRecordingDevice, 1);
  set(profile::kStreamMusic, required && !contains(kGameDevicesWithoutStream, magicId));
  log(kTraceInfo, "device %d %s game sound suppression via audio engine", magicId,
      required ? "require" : "does not require");
  return 0;
}

// --- Routing

int AudioEngineWrapper::setAudioOutputRouting(AUDIO_OUTPUT_ROUTING routing) {
  m_routing = routing;
  const int magicId = get(profile::kMagicId);
  StoreEvent(GetEngineEventData().outputRouting, routing);
  StoreEvent(GetEngineEventData().magicId, magicId);
  m_isAecOn = get(profile::kAecOn);
  m_isAgcOn = m_isNsOn = true;
  m_isExceptionDetectionOn = false;
  if (!m_voice) return 0;

  ChEAudioProcessing& processing = *m_voice->processing;
  m_voice->base->SetAudioRouting(routing);
  const int processingRoute = magicId == kLoudDevice ? kRoutingEarpiece : routing;
  processing.SetAPMMagicIDRouting(magicId, static_cast<RoutingMode>(processingRoute));
  if (!get(profile::kOverrideApm)) {
    configureEchoCancellation(aecDelayOffset(magicId, get(profile::kUseOpensl)));
    processing.SetNearendNsStatus(true, kNsHighSuppression, magicId);
    processing.SetNearendAgcStatus(true, kAgcAdaptiveAnalog);
    configureGainControl(3);
  }
  const bool separatesTalker = get(profile::kBssOn) && m_isVideoOn && routing > kRoutingHeadsetNoMic;
  configureTwoMicrophones(separatesTalker);

  const int appMode = get(profile::kAppMode);
  const bool carriesMusic =
      appMode == kAppModeCommunicationExtended || appMode == kAppModeLive || appMode == kAppModeAudience;
  if (get(profile::kCpuPower) != 0 || carriesMusic) processing.EnableVoiceDetection(false);
  processing.EnableNearEndExceptionDetection(false);
  log(kTraceInfo, "Application Config module:  Route %d, NS on, AEC C, AGC on, BSS %s", processingRoute,
      onOff(separatesTalker));
  log(kTraceInfo, "MID = %d, Routing = %d", magicId, routing);
  setAudioEarsBack(m_isEarsBackWanted);
  return 0;
}

void AudioEngineWrapper::configureEchoCancellation(int delayOffsetMs) {
  ChEAudioProcessing& processing = *m_voice->processing;
  setEchoCanceller(kAecFull);
  processing.SetEcMetricsStatus(true);
  processing.SetDelayOffsetMs(delayOffsetMs);
  processing.EnableAutoDelayOffset(true);
  processing.SetAECSpecialConfig(get(profile::kMagicId), get(profile::kHwApm), delayOffsetMs);
}

void AudioEngineWrapper::configureGainControl(int gainDb) {
  m_voice->processing->SetNearendAgcConfig({.targetLeveldBOv = 3,
                                            .digitalCompressionGaindB = static_cast<uint16_t>(gainDb),
                                            .limiterEnable = true});
}

void AudioEngineWrapper::configureTwoMicrophones(bool enable) {
  ChEAudioProcessing& processing = *m_voice->processing;
  m_voice->base->SetDualChannelProcessing(enable);
  processing.SetNearendBssStatus(enable);
  if (!enable) return;
  processing.SetBssTargetAngle(static_cast<float>(get(profile::kTargetAngle)));
  processing.SetBssMicrophoneSpacing(static_cast<float>(get(profile::kMicSpacing)));
  processing.SetBssDoaTrackingStatus(false);
}

int AudioEngineWrapper::notifyAudioOutputRouting(int routing) {
  const bool isLoud = routing == kRoutingSpeakerphone || routing == kRoutingLoudspeaker;
  return m_voice ? m_voice->hardware->NotifyLoudspeakerStatus(isLoud) : -1;
}

// --- What the user asks for

int AudioEngineWrapper::enableAPMmodules(ApmModule module, bool enable) {
  if (!m_voice) return -1;
  ChEAudioProcessing& processing = *m_voice->processing;
  switch (module) {
    case kEchoCancellation:
      m_isAecOn = enable;
      if (enable) {
        configureEchoCancellation(get(profile::kAecDelayOffset));
      } else {
        setEchoCanceller(kAecNone);
      }
      break;
    case kGainControl:
      m_isAgcOn = enable;
      if (enable) configureGainControl(9);
      processing.SetNearendAgcStatus(enable, kAgcFixedDigital);
      break;
    case kNoiseSuppression:
      m_isNsOn = enable;
      processing.SetNearendNsStatus(enable, kNsHighSuppression, get(profile::kMagicId));
      break;
  }
  log(kTraceWarning, "APM is overrided, aec %d, ns %d, agc %d", m_isAecOn.load(), m_isNsOn.load(),
      m_isAgcOn.load());
  return 0;
}

int AudioEngineWrapper::setAecType(AEC_TYPE type) {
  m_aecType = type;
  if (!m_isCalling) return -1;
  setEchoCanceller(type);
  return 0;
}

void AudioEngineWrapper::setEchoCanceller(AEC_TYPE type) {
  const bool enable = type != kAecNone;
  m_voice->processing->SetEcStatus(enable, static_cast<EcModes>(enable ? type : kAecUnchanged));
}

int AudioEngineWrapper::setAgcStatus(bool enable) {
  m_isAgcOn = enable;
  log(kTraceInfo, "setAGC, AGC %s, Gain = %d dB", enable ? "On" : "Off", m_agcGainDb);
  if (!m_isCalling) return -1;
  m_voice->processing->SetNearendAgcStatus(enable, kAgcAdaptiveAnalog);
  return 0;
}

int AudioEngineWrapper::setNsStatus(bool enable) {
  m_isNsOn = enable;
  if (!m_isCalling) return -1;
  m_voice->processing->SetNearendNsStatus(enable, kNsUnchanged, 0);
  return 0;
}

int AudioEngineWrapper::setBssStatus(bool enable) {
  return m_isCalling ? m_voice->processing->SetNearendBssStatus(enable && m_isVideoOn) : -1;
}

int AudioEngineWrapper::setMuteStatus(bool mute) {
  m_isMuted = mute;
  if (m_voice) {
    m_voice->processing->EnableNearEndExceptionDetection(!mute && m_isExceptionDetectionOn);
    m_voice->base->setMuteStatus(mute);
  }
  log(kTraceInfo, "setMuteStatus, muted: %s", mute ? "On" : "Off");
  return 0;
}

int AudioEngineWrapper::setMicSensitivity(int level) {
  constexpr int kMaxLevel = 10;
  log(kTraceApiCall, "setMicSensitivity, Gain = %lld dB", 2LL * level);
  if (level < 0 || level > kMaxLevel) {
    log(kTraceWarning, "setMicSensitivity failed, legal values are between [0, 10]");
    return -1;
  }
  if (!m_voice) return -1;
  AgcConfig config;
  m_voice->processing->GetNearendAgcConfig(config);
  config.digitalCompressionGaindB = static_cast<uint16_t>(2 * level);
  m_voice->processing->SetNearendAgcConfig(config);
  return 0;
}

int AudioEngineWrapper::setAudioEarsBack(bool enable) {
  m_isEarsBackWanted = enable;
  return m_voice ? m_voice->hardware->SetAudioEarsBack(enable && isHeadset(m_routing)) : -1;
}

}  // namespace vocta::media
