// The parameters that are set, as tables: each key with what it does. parameter_queries.cc has those that are
// read.
#include "chat_engine/chat_engine_parameter_helper.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <string_view>

#include "chat_engine/application_mode.h"
#include "chat_engine/log.h"
#include "chat_engine/parameter_results.h"
#include "profile/device_profile.h"

namespace vocta::media {

using profile::get;
using profile::set;
using profile::Setting;
using VoctaRTC::JsonWrapper;
using VoctaRTC::kTraceError;
using VoctaRTC::kTraceInfo;
using VoctaRTC::kTraceWarning;

namespace {

using Audio = AudioEngineWrapper;
using Video = VideoEngine;

constexpr const char* kDefaultCodec = "RYXA";

// A key, and the function that serves it.
template <class Engine, class Value>
struct Parameter {
  std::string_view key;
  int (*apply)(Engine&, Value);
};

template <class Engine>
struct IntParameter {
  std::string_view key;
  int (*apply)(Engine&, int);
  int min = std::numeric_limits<int>::min();
  int max = std::numeric_limits<int>::max();
};

// An operation of the engine that takes the value, and gives the answer.
template <auto kOperation, class Engine, class Value>
int answer(Engine& engine, Value value) {
  return (engine.*kOperation)(value);
}

// The same, but the answer is 0.
template <auto kOperation, class Engine, class Value>
int tell(Engine& engine, Value value) {
  (engine.*kOperation)(value);
  return 0;
}

auto find(const auto& table, std::string_view key) {
  const auto row = std::ranges::find_if(table, [key](const auto& each) { return each.key == key; });
  return row == std::end(table) ? nullptr : &*row;
}

// --- Switches

struct Command {
  std::string_view key;
  int (Audio::*run)();
};

// Carried out by true; false is refused.
constexpr Command kAudioCommands[] = {
    {"che.audio.recap.start_play", &Audio::startRecapPlaying},
    {"che.audio.stop_recording", &Audio::stopCallRecording},
    {"che.audio.stop_nearend_recording", &Audio::stopNearEndRecording},
    {"che.audio.stop_farend_recording", &Audio::stopFarEndRecording},
    {"che.audio.stop_debug_recording", &Audio::stopDebugRecording},
    {"che.audio.stop_file_as_playout", &Audio::stopRenderFarendAudioFile},
    {"che.audio.stop_record_intro", &Audio::stopRecordIntro},
    {"che.audio.stop_playout_intro", &Audio::stopDecodeRecording},
    {"che.audio.test.stop_playback_device", &Audio::stopSpeakerTest},
    {"che.audio.test.stop_recording_device", &Audio::stopMicrophoneTest},
};

struct ProfileSwitch {
  std::string_view key;
  Setting<bool> setting;
};

constexpr ProfileSwitch kProfileSwitches[] = {
    {"che.audio.keep.audiosession", {"keepAudiosession"}},
    {"che.audio.use.remoteio", {"useRemoteIO"}},
    {"che.audio.use.vpio", {"useVPIO"}},
    {"che.audio.mute.speakerphone", {"muteSpeakerphone"}},  // the jitter buffers are emptied once
    {"che.audio.enable.builtin.aec", {"useBuiltinAEC"}},
    {"che.audio.external.to.apm", {"externalToApm"}},
    {"che.audio.noaec.with.headset", {"noaecWithHeadset"}},
};

template <Audio::ApmModule kModule>
int enableModule(Audio& audio, bool enable) {
  constexpr Setting<bool> kSettings[] = {profile::kAecOn, profile::kAgcOn, profile::kNsOn};
  set(kSettings[kModule - Audio::kEchoCancellation], enable);
  set(profile::kOverrideApm, true);
  return audio.enableAPMmodules(kModule, enable);
}

int useStereoCodec(Audio& audio, bool enable) {
  log(kTraceInfo, "SetCodec stereo mode = (%d)", enable);
  set(profile::kStereoAudioCodec, enable);
  if (audio.isCalling()) return audio.restart();
  audio.setCodec(-1);
  return 0;
}

int useFullbandCodec(Audio& audio, bool enable) {
  log(kTraceInfo, "SetCodec fullband mode = (%d)", enable);
  set(profile::kFullbandAudioCodec, enable);
  return audio.setCodec(-1);
}

int disableAudio(Audio& audio, bool disable) {
  set(profile::kDisableAudio, disable);
  return audio.isCalling() == disable ? audio.restart() : 0;
}

int useAlternativeMode(Audio& audio, bool enable) {
  set(profile::kExtendedMode, enable);
  log(kTraceInfo, "alternative mode is %s", enable ? "activated" : "deactivated");
  audio.setAppModeForEngine();
  audio.setCodecByName(kDefaultCodec);
  return 0;
}

constexpr Parameter<Audio, bool> kAudioSwitches[] = {
    {"che.audio.pause_file_as_playout", answer<&Audio::pauseRenderFarendAudioFile>},
    {"che.audio.set_file_as_playout_replace", answer<&Audio::setRenderFarendAudioFileMode>},
    {"che.audio.mute_me", answer<&Audio::setMuteStatus>},
    {"che.audio.mute_output", answer<&Audio::setMuteOutput>},
    {"che.audio.use.dualmic", answer<&Audio::setDualMic>},
    {"che.audio.bss_status", answer<&Audio::setBssStatus>},
    {"che.audio.bwe_status", answer<&Audio::setBweEnable>},
    {"che.audio.transient_status", answer<&Audio::setTransientSuppressorEnable>},
    {"che.audio.intelligibility_status", answer<&Audio::setIntelligibilityEnable>},
    {"che.audio.listening_enhancement", answer<&Audio::setSpeakerCompressionStatus>},
    {"che.audio.external_device", answer<&Audio::setAudioExternalDevice>},
    {"che.audio.headset.monitoring", answer<&Audio::setAudioEarsBack>},
    {"che.audio.enable.aec", enableModule<Audio::kEchoCancellation>},
    {"che.audio.enable.agc", enableModule<Audio::kGainControl>},
    {"che.audio.enable.ns", enableModule<Audio::kNoiseSuppression>},
    {"che.audio.stereo.codec", useStereoCodec},
    {"che.audio.fullband.codec", useFullbandCodec},
    {"che.audio.alternative.mode", useAlternativeMode},
    {"che.disable.audio", disableAudio},
    {"che.audio.restart", [](Audio& audio, bool restart) { return restart ? audio.restart() : 0; }},
};

// Known, but other platforms' business.
struct ForeignSwitch {
  std::string_view key;
  const char* refusal;
};

constexpr ForeignSwitch kForeignSwitches[] = {
    {"che.audio.postpone.setmode", "postpone.setmode is not supported on current platform"},
    {"che.audio.do.setmode", "do.setmode is not supported on current platform"},
};

constexpr Parameter<Video, bool> kVideoSwitches[] = {
    {"che.video.local.capture", tell<&Video::EnableLocalVideoCapture>},
    {"che.video.local.render", tell<&Video::enableLocalVideoRender>},
    {"che.video.local.send", tell<&Video::enableLocalVideoSend>},
    {"che.video.enableLocalViewMirror", tell<&Video::EnableLocalViewMirror>},
    {"che.video.enableAutoVideoResize", tell<&Video::EnableAutoVideoResize>},
    {"che.video.server_mode", tell<&Video::SwitchServerMode>},
    {"che.video.stopVideoFile",
     [](Video& video, bool) {
       video.StopVideoFile();
       return 0;
     }},
    {"che.video.stop_screen_capture",
     [](Video& video, bool) {
       video.stopDesktopCapture();
       return 0;
     }},
    {"che.video.peer.stop_all_renders",
     [](Video& video, bool stop) { return stop ? video.stopRemoteRender() : 0; }},
};

// --- Numbers

int setCodecBitrate(Audio& audio, int bitrate) {
  log(kTraceInfo, "SetCodec audio bitrate = (%d) bps", bitrate);
  set(profile::kAudioCodecBitrate, bitrate);
  audio.setCodec(-1);
  return 0;
}

int setRouting(Audio& audio, int routing) {
  return audio.setAudioOutputRouting(static_cast<IAudioEngine::AUDIO_OUTPUT_ROUTING>(routing));
}

constexpr IntParameter<Audio> kAudioNumbers[] = {
    {"che.audio.output.routing", setRouting, 0},
    {"che.audio.notify.routing", answer<&Audio::notifyAudioOutputRouting>, 0},
    {"che.audio.input.volume", answer<&Audio::setMicrophoneDeviceVolume>, 0},
    {"che.audio.output.volume", answer<&Audio::setSpeakerDeviceVolume>, 0},
    {"che.audio.microphone.sensitivity", answer<&Audio::setMicSensitivity>, 0},
    {"che.audio.record.signal.volume", answer<&Audio::setRecordSignalMultiplier>, 0},
    {"che.audio.playout.signal.volume", answer<&Audio::setPlayoutSignalMultiplier>, 0},
    {"che.audio.recap.interval", answer<&Audio::setRecapStatus>, 0},
    {"che.audio.test.start_recording_device", answer<&Audio::startMicrophoneTest>, 0},
    {"che.audio.set_file_as_playout_volume", answer<&Audio::setRenderFarendAudioFileVolume>, 0},
    {"che.audio.set_capture_raw_audio_interval", answer<&Audio::setCaptureRawDataInterval>, 1},
    {"che.audio.set_render_raw_audio_interval", answer<&Audio::setRenderRawDataInterval>, 1},
    {"che.audio.frame.number", [](Audio& audio, int n) { return audio.setMultiFrameInterleave(n, -1); }, 0},
    {"che.audio.interleave.number", [](Audio& audio, int n) { return audio.setMultiFrameInterleave(-1, n); },
     0},
    {"che.audio.codec.bitrate", setCodecBitrate},
    {"che.audio.set_preferred_audio_device_frequency", [](Audio&, int) { return 0; }},
};

int setCamera(Video& video, int index) {
  video.setCaptureDevice(index);
  return 0;
}

// 0 is the whole screen.
int shareWindow(Video& video, int window) {
  video.setWindowSharingID(window);
  return video.startDesktopCapture(window != 0);
}

constexpr IntParameter<Video> kVideoNumbers[] = {
    {"che.video.local.camera_index", setCamera},
    {"che.video.set_screen_capture_window", answer<&Video::setWindowSharingID>},
    {"che.video.start_screen_capture", shareWindow},
    {"che.video.window_share.window_id", answer<&Video::setWindowSharingID>},
    {"che.video.local.max_bitrate", tell<&Video::setMaxVideoBitrate>},
    {"che.video.local.adjust.frame_rate", tell<&Video::adjustCodecFrameRates>},
    {"che.video.capture.rotate", answer<&Video::setCaptureRotation>},
    {"che.video.render.rotate", answer<&Video::setRenderRotation>},
    {"che.video.peer.stop_render", answer<&Video::stopRemoteVideo>},
    {"che.video.LogcatVideoQoS", tell<&Video::SetVideoQosInterval>},
    {"che.video.set_send_fec_level", tell<&Video::setSendFecLevel>},
    {"che.video.fec.mode",
     [](Video& video, int mode) {
       video.setFecMode(mode, 1000);
       return 0;
     }},
    {"che.video.layout.type", tell<&Video::setViewLayoutType>},
    {"che.video.live.default_min_delay", tell<&Video::setDefaultLiveVideoDelay>, 200, 10000},
};

// --- Texts

constexpr std::string_view kIgnoredTexts[] = {"che.channel_name", "che.record_folder", "che.rtmp.url"};

constexpr Parameter<Audio, const char*> kAudioTexts[] = {
    {"che.audio.codec.name", answer<&Audio::setCodecByName>},
    {"che.audio.start_recording", answer<&Audio::startCallRecording>},
    {"che.audio.start_nearend_recording", answer<&Audio::startNearEndRecording>},
    {"che.audio.start_farend_recording", answer<&Audio::startFarEndRecording>},
    {"che.audio.start_debug_recording", answer<&Audio::startDebugRecording>},
    {"che.audio.test.start_playback_device", answer<&Audio::startSpeakerTest>},
    {"che.audio.backup_audio_session_category", answer<&Audio::backupAudioSessionCategory>},
    {"che.audio.backup_audio_session_mode", answer<&Audio::backupAudioSessionMode>},
    {"che.audio.set_playback_device",
     [](Audio& audio, const char* id) { return audio.setPlayoutDevice(id); }},
    {"che.audio.set_recording_device",
     [](Audio& audio, const char* id) { return audio.setRecordingDevice(id); }},
    {"che.audio.start_record_intro",
     [](Audio& audio, const char* file) { return audio.startRecordIntro(file, 8000, 1000); }},
    {"che.audio.start_playout_intro",
     [](Audio& audio, const char* file) { return audio.startDecodeRecording(file, 48000); }},
    {"che.audio.start_file_as_playout",
     [](Audio& audio, const char* file) { return audio.startPlayoutFarendAudioFile(file, -1, true, false); }},
    {"che.audio.start_file_as_record",
     [](Audio& audio, const char* file) { return audio.startPlayoutNearendAudioFile(file, -1); }},
};

// An empty name gives the choice back to the mode.
int specifyCodec(Audio& audio, const char* name) {
  const bool isSpecified = name && *name;
  set(profile::kSpecifyCodec, isSpecified);
  if (!isSpecified) set(profile::kOverrideCodec, false);
  audio.setCodecByName(isSpecified ? name : kDefaultCodec);
  if (isSpecified) {
    log(kTraceInfo, "SetCodec is specified to be %s", name);
  } else {
    log(kTraceInfo, "SetCodec is not specified any more");
  }
  return 0;
}

// --- Objects

int reportSpeakers(Audio& audio, const JsonWrapper& object) {
  constexpr int kMaxSmoothing = 10;
  const int interval = object.getIntValue("interval", -1);
  const int smoothing = object.getIntValue("smooth", -1);
  if (interval < 0 || smoothing < 0 || smoothing > kMaxSmoothing) return kInvalidParameter;
  return audio.setSpeakersReportStatus(interval, smoothing);
}

int playFile(Audio& audio, const JsonWrapper& object) {
  const char* const file = object.getStringValue("filePath", "");
  if (!*file) return kInvalidParameter;
  return audio.startPlayoutFarendAudioFile(file, object.getIntValue("cycle", 1),
                                           !object.getBooleanValue("loopback", false),
                                           object.getBooleanValue("replace", false));
}

template <int (Audio::*kOperation)(int, int, int)>
int setRawFormat(Audio& audio, const JsonWrapper& object) {
  return (audio.*kOperation)(object.getIntValue("sampleRate", -1), object.getIntValue("channelCnt", 1),
                             object.getIntValue("mode", 0));
}

int speakFile(Audio& audio, const JsonWrapper& object) {
  return audio.startPlayoutNearendAudioFile(object.getStringValue("file", ""), object.getIntValue("loop", 1));
}

int setJitter(Audio& audio, const JsonWrapper& object) {
  int audioMs, videoMs;
  uint32_t uid;
  bool hasVideo;
  if (!object.tryGetIntValue("audioJitter", audioMs) || !object.tryGetIntValue("videoJitter", videoMs) ||
      !object.tryGetUIntValue("uid", uid) || !object.tryGetBooleanValue("videoReceived", hasVideo)) {
    return kInvalidParameter;
  }
  return audio.setExternalJitterInfo(uid, audioMs, videoMs, hasVideo);
}

constexpr Parameter<Audio, const JsonWrapper&> kAudioObjects[] = {
    {"che.audio.volume_indication", reportSpeakers},
    {"che.audio.start_file_as_playout", playFile},
    {"che.audio.start_file_as_record", speakFile},
    {"che.audio.set_capture_raw_audio_format", setRawFormat<&Audio::setCaptureRawDataFormat>},
    {"che.audio.set_render_raw_audio_format", setRawFormat<&Audio::setRenderRawDataFormat>},
    {"che.audio.network_jitter", setJitter},
};

int setResolution(Video& video, const JsonWrapper& object) {
  int width, height;
  if (!object.tryGetIntValue("width", width) || !object.tryGetIntValue("height", height)) {
    return kInvalidParameter;
  }
  log(kTraceInfo, "ChatEngineParameterHelper::setResolution %d * %d", width, height);
  return video.setCodecResolution(static_cast<uint16_t>(width), static_cast<uint16_t>(height));
}

int setVideoBitrate(Video& video, const JsonWrapper& object) {
  int bitrate, frameRate;
  if (!object.tryGetIntValue("bitrate", bitrate) || !object.tryGetIntValue("frame_rate", frameRate)) {
    return kInvalidParameter;
  }
  log(kTraceInfo, "ChatEngineParameterHelper::setVideoBitrate b/f %d/%d", bitrate, frameRate);
  return video.setCodecRates(static_cast<uint32_t>(bitrate), static_cast<uint32_t>(frameRate));
}

int setRenderMode(Video& video, const JsonWrapper& object) {
  uint32_t uid;
  int mode;
  if (!object.tryGetUIntValue("uid", uid) || !object.tryGetIntValue("mode", mode)) return kInvalidParameter;
  log(kTraceInfo, "ChatEngineParameterHelper::setRenderMode for uid %u mode %d", uid, mode);
  return video.setRenderMode(uid, mode);
}

int setViewOrientation(Video& video, const JsonWrapper& object) {
  uint32_t uid;
  int orientation;
  if (!object.tryGetUIntValue("uid", uid) || !object.tryGetIntValue("orientation", orientation)) {
    return kInvalidParameter;
  }
  log(kTraceInfo, "ChatEngineParameterHelper::setViewOrientation for uid %u orientation %d", uid,
      orientation);
  return video.setViewOrientation(uid, orientation);
}

int switchViews(Video& video, const JsonWrapper& object) {
  uint32_t uid, other;
  if (!object.tryGetUIntValue("uid1", uid) || !object.tryGetUIntValue("uid2", other)) {
    return kInvalidParameter;
  }
  return video.SwitchViewByUid(uid, other);
}

int receivePeer(Video& video, const JsonWrapper& object) {
  bool enabled;
  uint32_t uid;
  if (!object.tryGetBooleanValue("enabled", enabled) || !object.tryGetUIntValue("uid", uid)) {
    return kInvalidParameter;
  }
  video.EnableRemoteVideo(uid, enabled);
  return 0;
}

int setStream(Video& video, const JsonWrapper& object) {
  uint32_t uid;
  int stream;
  if (!object.tryGetUIntValue("uid", uid) || !object.tryGetIntValue("stream", stream)) {
    return kInvalidParameter;
  }
  video.SetUserStream(uid, stream);
  return 0;
}

int setFecMode(Video& video, const JsonWrapper& object) {
  int mode, interval;
  if (!object.tryGetIntValue("mode", mode) || !object.tryGetIntValue("interval", interval)) {
    return kInvalidParameter;
  }
  return video.setFecMode(mode, interval);
}

int syncWithVoice(Video& video, const JsonWrapper& object) {
  bool enabled;
  return object.tryGetBooleanValue("enabled", enabled) ? video.enableAvSync(enabled) : kInvalidParameter;
}

constexpr Parameter<Video, const JsonWrapper&> kVideoObjects[] = {
    {"che.video.local.resolution", setResolution},
    {"che.video.local.bitrate", setVideoBitrate},
    {"che.video.render_mode", setRenderMode},
    {"che.video.view_orientation", setViewOrientation},
    {"che.video.switch_view_by_uid", switchViews},
    {"che.video.peer.receive", receivePeer},
    {"che.video.setstream", setStream},
    {"che.video.fec.mode", setFecMode},
    {"che.video.avsync", syncWithVoice},
};

// The devices whose music is streamed while others speak too.
bool streamsMusic(int magicId) {
  constexpr int kDevices[] = {8, 9, 11, 21, 151, 152, 170, 180, 801};
  return std::ranges::find(kDevices, magicId) != std::end(kDevices);
}

}  // namespace

int ChatEngineParameterHelper::setBoolParameter(const char* key, bool value) {
  if (!key) return kInvalidParameter;
  if (const auto* const row = find(kAudioCommands, key)) {
    if (!value) return kInvalidParameter;
    return m_audio ? (m_audio->*row->run)() : kNoAudioEngine;
  }
  if (const auto* const row = find(kProfileSwitches, key)) {
    set(row->setting, value);
    log(kTraceInfo, "%s is set to %d", row->setting.key, value);
    return 0;
  }
  if (const auto* const row = find(kAudioSwitches, key)) {
    return m_audio ? row->apply(*m_audio, value) : kNoAudioEngine;
  }
  if (const auto* const row = find(kForeignSwitches, key)) {
    if (value) log(kTraceWarning, "%s", row->refusal);
    return 0;
  }
  if (const auto* const row = find(kVideoSwitches, key)) {
    if (m_video) return row->apply(*m_video, value);
    log(kTraceError, "setBoolParameter('%s'): video engine not ready", key);
    return kNoVideoEngine;
  }
  if (key == std::string_view("che.video.enableLowBitRateStream")) {
    set(profile::kEnableDualStream, value);
    if (m_video) m_video->EnableLowBitRateStream(value);
    return 0;
  }
  return kInvalidParameter;
}

int ChatEngineParameterHelper::setIntParameter(const char* key, int value) {
  if (!key) return kInvalidParameter;
  if (const auto* const row = find(kAudioNumbers, key)) {
    if (value < row->min) return kInvalidParameter;
    return m_audio ? row->apply(*m_audio, value) : kNoAudioEngine;
  }
  if (const auto* const row = find(kVideoNumbers, key)) {
    if (!m_video) {
      log(kTraceError, "setIntParameter('%s''): video engine not ready", key);
      return kNoVideoEngine;
    }
    return value < row->min || value > row->max ? kInvalidParameter : row->apply(*m_video, value);
  }
  return kInvalidParameter;
}

int ChatEngineParameterHelper::setNumberParameter(const char*, double) { return kInvalidParameter; }

int ChatEngineParameterHelper::setStringParameter(const char* key, const char* value) {
  if (!key) return kInvalidParameter;
  if (std::ranges::find(kIgnoredTexts, key) != std::end(kIgnoredTexts)) return 0;
  const bool hasText = value && *value;
  if (const auto* const row = find(kAudioTexts, key)) {
    if (!hasText) return kInvalidParameter;
    return m_audio ? row->apply(*m_audio, value) : kNoAudioEngine;
  }
  if (key == std::string_view("che.audio.specify.codec")) {
    return m_audio ? specifyCodec(*m_audio, value) : kNoAudioEngine;
  }
  const bool isVideoFile = key == std::string_view("che.video.start_video_file");
  if (!isVideoFile && key != std::string_view("che.video.local.camera_id")) return kInvalidParameter;
  if (!m_video) {
    log(kTraceError, "setStringParameter('%s''): video engine not ready", key);
    return kNoVideoEngine;
  }
  if (!isVideoFile) return hasText ? m_video->setCaptureDevice(value) : kInvalidParameter;
  m_video->StartVideoFile(value ? value : "");
  return 0;
}

int ChatEngineParameterHelper::setObjectParameter(const char* key, const char* value) {
  if (!key) return kInvalidParameter;
  if (key == std::string_view("che.engine_mode")) return applyMediaEngineMode(value);
  if (key == std::string_view("che.profile")) {
    if (value) profile::SetProfile(value);
    return kInvalidParameter;  // callers know that it has worked nevertheless
  }
  const JsonWrapper object(value);
  if (const auto* const row = find(kAudioObjects, key)) {
    return m_audio ? row->apply(*m_audio, object) : kNoAudioEngine;
  }
  if (const auto* const row = find(kVideoObjects, key)) {
    if (m_video) return row->apply(*m_video, object);
    log(kTraceError, "setObjectParameter('%s'): video engine not ready", key);
    return kNoVideoEngine;
  }
  return kInvalidParameter;
}

int ChatEngineParameterHelper::applyMediaEngineMode(const char* text) {
  log(kTraceInfo, "ChatEngineParameterHelper::applyMediaEngineMode: %s", text ? text : "");
  JsonWrapper mode(text);
  int number;
  if (!mode.tryGetIntValue("mode", number) || number < IChatEngine::kRoleCommunication ||
      number > IChatEngine::kRoleAudience) {
    return kInvalidParameter;
  }
  const auto role = static_cast<IChatEngine::MEDIA_ENGINE_ROLE_TYPE>(number);

  set(profile::kApplicationMode,
      role == IChatEngine::kRoleCommunication ? kCommunication : kLiveBroadcasting);
  const bool encodes = profile::canUseHardwareEncoder();
  const bool decodes = profile::canUseHardwareDecoder();
  log(kTraceInfo, "applyMediaEngineMode(): Hardware encoding %s Hardware decoding %s",
      encodes ? "true" : "false", decodes ? "true" : "false");

  if (role == IChatEngine::kRoleCommunication) {
    profile::SetProfile(mode.detachNode("profile", JsonWrapper::kObject));
  } else {
    set(profile::kStandardVp8, true);
    set(profile::kVideoCodecIndex, 1);
    set(profile::kH264HardwareEncoding, encodes);
    set(profile::kH264HardwareDecoding, decodes);
    set(profile::kAudienceMode, role == IChatEngine::kRoleAudience);
    set(profile::kSoloMode, role == IChatEngine::kRoleSingleBroadcaster);
    set(profile::kStreamMusic, role != IChatEngine::kRoleBroadcaster || streamsMusic(get(profile::kMagicId)));
  }
  if (role == IChatEngine::kRoleBroadcaster || role == IChatEngine::kRoleSingleBroadcaster) {
    set(profile::kEnableDualStream, mode.getBooleanValue("dualStream", false));
    const bool mirrored = mode.getBooleanValue("localMirrored", true);
    // A running video engine doesn't read the profile again.
    if (m_video && mirrored != get(profile::kLocalVideoMirroring)) m_video->EnableLocalViewMirror(mirrored);
    set(profile::kLocalVideoMirroring, mirrored);
  }

  const int result = m_audio ? m_audio->setClientRole(role) : 0;
  return m_video ? m_video->setClientRole(role, mode.getBooleanValue("videoEnabled", false)) : result;
}

}  // namespace vocta::media
