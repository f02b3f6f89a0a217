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

// The name passed on when nobody has specified a codec. The mode may then still choose another
// one.
constexpr const char* kDefaultCodec = "RYXA";

// A key, and the function that serves it.
template <class Engine, class Value>
struct Parameter {
  ParameterKey key;
  // A plain function pointer, so that the tables can be constexpr. Lambdas without captures turn
  // into one, which lets a row carry its own small function.
  int (*apply)(Engine&, Value);
};

// Both ends of the range belong to it, and without them any int is accepted. For the rows of the
// voice engine setIntParameter looks at min alone, and none of them gives a max.
template <class Engine>
struct IntParameter {
  ParameterKey key;
  int (*apply)(Engine&, int);
  int min = std::numeric_limits<int>::min();
  int max = std::numeric_limits<int>::max();
};

// An operation of the engine that takes the value, and gives the answer.
template <auto kOperation, class Engine, class Value>
int answer(Engine& engine, Value value) {
  // The operation is a template argument, so each instance is a function of its own whose address
  // fits into a row. Engine and Value follow from the type of the row.
  return (engine.*kOperation)(value);
}

// The same, but the answer is 0.
template <auto kOperation, class Engine, class Value>
int tell(Engine& engine, Value value) {
  (engine.*kOperation)(value);
  // Fits operations that return nothing, and also those whose result the caller isn't meant to
  // see.
  return 0;
}

// Returns the first row with this key, or null. The tables are constants of the whole program, so
// the pointer stays good. Any row type will do as long as it has a member named key.
auto find(const auto& table, std::string_view key) {
  const auto row = std::ranges::find_if(table, [key](const auto& each) { return each.key == key; });
  return row == std::end(table) ? nullptr : &*row;
}

// --- Switches

struct Command {
  ParameterKey key;
  int (Audio::*run)();
};

// Carried out by true; false is refused.
constexpr Command kAudioCommands[] = {
    {forServers("che.audio.recap.start_play"), &Audio::startRecapPlaying},
    {forServers("che.audio.stop_recording"), &Audio::stopCallRecording},
    {forServers("che.audio.stop_nearend_recording"), &Audio::stopNearEndRecording},
    {forServers("che.audio.stop_farend_recording"), &Audio::stopFarEndRecording},
    {forServers("che.audio.stop_debug_recording"), &Audio::stopDebugRecording},
    {notSecret("che.audio.stop_file_as_playout"), &Audio::stopRenderFarendAudioFile},
    {forServers("che.audio.stop_record_intro"), &Audio::stopRecordIntro},
    {forServers("che.audio.stop_playout_intro"), &Audio::stopDecodeRecording},
    {forServers("che.audio.test.stop_playback_device"), &Audio::stopSpeakerTest},
    {forServers("che.audio.test.stop_recording_device"), &Audio::stopMicrophoneTest},
};

// These switches go into the profile and touch no engine, so they can be set before there is one.
struct ProfileSwitch {
  ParameterKey key;
  Setting<bool> setting;
};

constexpr ProfileSwitch kProfileSwitches[] = {
    {forServers("che.audio.keep.audiosession"), {"keepAudiosession"}},
    {forServers("che.audio.use.remoteio"), {"useRemoteIO"}},
    {forServers("che.audio.use.vpio"), {"useVPIO"}},
    {forServers("che.audio.mute.speakerphone"), {"muteSpeakerphone"}},  // the jitter buffers are emptied once
    {forServers("che.audio.enable.builtin.aec"), {"useBuiltinAEC"}},
    {forServers("che.audio.external.to.apm"), {"externalToApm"}},
    {forServers("che.audio.noaec.with.headset"), {"noaecWithHeadset"}},
};

template <Audio::ApmModule kModule>
int enableModule(Audio& audio, bool enable) {
  // The modules index this array, so its order has to follow that of ApmModule from
  // kEchoCancellation on: with gain control one place further, the index is 1 and picks kAgcOn.
  // Setting kOverrideApm as well keeps a later change of route from undoing the user's choice.
  constexpr Setting<bool> kSettings[] = {profile::kAecOn, profile::kAgcOn, profile::kNsOn};
  set(kSettings[kModule - Audio::kEchoCancellation], enable);
  set(profile::kOverrideApm, true);
  return audio.enableAPMmodules(kModule, enable);
}

// The setting is stored first, because neither restart nor setCodec is told of it and both have to
// find it in the profile. During a call the engine is restarted and its result returned; otherwise
// choosing the codec anew is enough, and the answer is 0.
int useStereoCodec(Audio& audio, bool enable) {
  log(kTraceInfo, "SetCodec stereo mode = (%d)", enable);
  set(profile::kStereoAudioCodec, enable);
  if (audio.isCalling()) return audio.restart();
  audio.setCodec(-1);
  return 0;
}

// Unlike the stereo switch this one chooses the codec anew even during a call, without a restart,
// and passes on the result.
int useFullbandCodec(Audio& audio, bool enable) {
  log(kTraceInfo, "SetCodec fullband mode = (%d)", enable);
  set(profile::kFullbandAudioCodec, enable);
  return audio.setCodec(-1);
}

int disableAudio(Audio& audio, bool disable) {
  set(profile::kDisableAudio, disable);
  // Restarts when the state of the call doesn't fit the new setting. Disabling during a call gives
  // true == true and restarts; so does enabling without one, false == false, which lets a call
  // that waits for its devices go on. In the other two cases there is nothing to change.
  return audio.isCalling() == disable ? audio.restart() : 0;
}

// The mode has to be stored and applied before the codec is asked for, because the choice depends
// on it. The default name leaves that choice to the mode.
int useAlternativeMode(Audio& audio, bool enable) {
  set(profile::kExtendedMode, enable);
  log(kTraceInfo, "alternative mode is %s", enable ? "activated" : "deactivated");
  audio.setAppModeForEngine();
  audio.setCodecByName(kDefaultCodec);
  return 0;
}

// For most rows both values mean something. The restart at the end is the exception: false does
// nothing and is answered with 0, whereas the commands above refuse false.
constexpr Parameter<Audio, bool> kAudioSwitches[] = {
    {notSecret("che.audio.pause_file_as_playout"), answer<&Audio::pauseRenderFarendAudioFile>},
    {forServers("che.audio.set_file_as_playout_replace", "true"),
     answer<&Audio::setRenderFarendAudioFileMode>},
    {forServers("che.audio.mute_me", "true"), answer<&Audio::setMuteStatus>},
    {forServers("che.audio.mute_output"), answer<&Audio::setMuteOutput>},
    {forServers("che.audio.use.dualmic"), answer<&Audio::setDualMic>},
    {forServers("che.audio.bss_status"), answer<&Audio::setBssStatus>},
    {forServers("che.audio.bwe_status"), answer<&Audio::setBweEnable>},
    {forServers("che.audio.transient_status"), answer<&Audio::setTransientSuppressorEnable>},
    {forServers("che.audio.intelligibility_status"), answer<&Audio::setIntelligibilityEnable>},
    {forServers("che.audio.listening_enhancement"), answer<&Audio::setSpeakerCompressionStatus>},
    {forServers("che.audio.external_device", "true"), answer<&Audio::setAudioExternalDevice>},
    {forServers("che.audio.headset.monitoring"), answer<&Audio::setAudioEarsBack>},
    {forServers("che.audio.enable.aec"), enableModule<Audio::kEchoCancellation>},
    {forServers("che.audio.enable.agc"), enableModule<Audio::kGainControl>},
    {forServers("che.audio.enable.ns"), enableModule<Audio::kNoiseSuppression>},
    {forServers("che.audio.stereo.codec"), useStereoCodec},
    {forServers("che.audio.fullband.codec"), useFullbandCodec},
    {forServers("che.audio.alternative.mode"), useAlternativeMode},
    {forServers("che.disable.audio", "true"), disableAudio},
    {forServers("che.audio.restart"),
     [](Audio& audio, bool restart) { return restart ? audio.restart() : 0; }},
};

// Known, but other platforms' business.
struct ForeignSwitch {
  // Logged as a warning when someone switches it on. The answer is 0 either way, so that settings
  // shared between platforms don't fail here.
  ParameterKey key;
  const char* refusal;
};

constexpr ForeignSwitch kForeignSwitches[] = {
    {forServers("che.audio.postpone.setmode"), "postpone.setmode is not supported on current platform"},
    {forServers("che.audio.do.setmode"), "do.setmode is not supported on current platform"},
};

// The rows that stop the video file and the screen capture ignore the value, so false stops them
// too. Stopping all remote renders does need true.
constexpr Parameter<Video, bool> kVideoSwitches[] = {
    {forServers("che.video.local.capture", "false"), tell<&Video::EnableLocalVideoCapture>},
    {forServers("che.video.local.render", "false"), tell<&Video::enableLocalVideoRender>},
    {forServers("che.video.local.send", "false"), tell<&Video::enableLocalVideoSend>},
    {forServers("che.video.enableLocalViewMirror"), tell<&Video::EnableLocalViewMirror>},
    {forServers("che.video.enableAutoVideoResize"), tell<&Video::EnableAutoVideoResize>},
    {notSecret("che.video.server_mode"), tell<&Video::SwitchServerMode>},
    {notSecret("che.video.stopVideoFile"),
     [](Video& video, bool) {
       video.StopVideoFile();
       return 0;
     }},
    {notSecret("che.video.stop_screen_capture"),
     [](Video& video, bool) {
       video.stopDesktopCapture();
       return 0;
     }},
    {forServers("che.video.peer.stop_all_renders"),
     [](Video& video, bool stop) { return stop ? video.stopRemoteRender() : 0; }},
};

// --- Numbers

int setCodecBitrate(Audio& audio, int bitrate) {
  // The bitrate is stored before the codec is chosen, since it takes part in the choice: in
  // applicationMode 1 a value of 47999 leads to HEAAC instead of HWAAC. The result of setCodec
  // isn't passed on.
  log(kTraceInfo, "SetCodec audio bitrate = (%d) bps", bitrate);
  set(profile::kAudioCodecBitrate, bitrate);
  audio.setCodec(-1);
  return 0;
}

// The engine takes an enum, so the number has to be cast. Negative numbers don't get here, as the
// row for this key starts at 0.
int setRouting(Audio& audio, int routing) {
  return audio.setAudioOutputRouting(static_cast<IAudioEngine::AUDIO_OUTPUT_ROUTING>(routing));
}

// The frame and interleave rows each pass -1 for the other value, which the engine reads as "keep
// it". After 2 and 0, a frame number of 3 gives 3 and 0. Their minimum of 0 keeps a caller from
// sending -1 himself. The preferred device frequency is accepted without any effect.
constexpr IntParameter<Audio> kAudioNumbers[] = {
    {forServers("che.audio.output.routing"), setRouting, 0},
    {forServers("che.audio.notify.routing"), answer<&Audio::notifyAudioOutputRouting>, 0},
    {forServers("che.audio.input.volume"), answer<&Audio::setMicrophoneDeviceVolume>, 0},
    {forServers("che.audio.output.volume"), answer<&Audio::setSpeakerDeviceVolume>, 0},
    {forServers("che.audio.microphone.sensitivity"), answer<&Audio::setMicSensitivity>, 0},
    {forServers("che.audio.record.signal.volume"), answer<&Audio::setRecordSignalMultiplier>, 0},
    {forServers("che.audio.playout.signal.volume"), answer<&Audio::setPlayoutSignalMultiplier>, 0},
    {forServers("che.audio.recap.interval"), answer<&Audio::setRecapStatus>, 0},
    {notSecret("che.audio.test.start_recording_device"), answer<&Audio::startMicrophoneTest>, 0},
    {forServers("che.audio.set_file_as_playout_volume"), answer<&Audio::setRenderFarendAudioFileVolume>, 0},
    {forServers("che.audio.set_capture_raw_audio_interval"), answer<&Audio::setCaptureRawDataInterval>, 1},
    {forServers("che.audio.set_render_raw_audio_interval"), answer<&Audio::setRenderRawDataInterval>, 1},
    {forServers("che.audio.frame.number"),
     [](Audio& audio, int n) { return audio.setMultiFrameInterleave(n, -1); }, 0},
    {forServers("che.audio.interleave.number"),
     [](Audio& audio, int n) { return audio.setMultiFrameInterleave(-1, n); }, 0},
    {forServers("che.audio.codec.bitrate"), setCodecBitrate},
    {forServers("che.audio.set_preferred_audio_device_frequency"), [](Audio&, int) { return 0; }},
};

// Written out because setCaptureDevice takes an index here and a text in setStringParameter, and
// tell can't pick one of several functions with the same name.
int setCamera(Video& video, int index) {
  video.setCaptureDevice(index);
  return 0;
}

// 0 is the whole screen.
int shareWindow(Video& video, int window) {
  // The window is set before the capture starts, so that the start finds it. A window of 0 turns
  // into false, any other number into true.
  video.setWindowSharingID(window);
  return video.startDesktopCapture(window != 0);
}

// The range is tested by setIntParameter before a row is applied. The delay for live video accepts
// 200 and 10000 themselves, while 199 and 10001 are refused.
constexpr IntParameter<Video> kVideoNumbers[] = {
    {notSecret("che.video.local.camera_index"), setCamera},
    {notSecret("che.video.set_screen_capture_window"), answer<&Video::setWindowSharingID>},
    {notSecret("che.video.start_screen_capture"), shareWindow},
    {notSecret("che.video.window_share.window_id"), answer<&Video::setWindowSharingID>},
    {forServers("che.video.local.max_bitrate"), tell<&Video::setMaxVideoBitrate>},
    {forServers("che.video.local.adjust.frame_rate"), tell<&Video::adjustCodecFrameRates>},
    {forServers("che.video.capture.rotate"), answer<&Video::setCaptureRotation>},
    {forServers("che.video.render.rotate"), answer<&Video::setRenderRotation>},
    {forServers("che.video.peer.stop_render"), answer<&Video::stopRemoteVideo>},
    {forServers("che.video.LogcatVideoQoS"), tell<&Video::SetVideoQosInterval>},
    {forServers("che.video.set_send_fec_level"), tell<&Video::setSendFecLevel>},
    {forServers("che.video.fec.mode"),
     [](Video& video, int mode) {
       // A plain number has no room for the interval, so 1000 is used. The object with the same
       // key, served by setFecMode, gives both values.
       video.setFecMode(mode, 1000);
       return 0;
     }},
    {forServers("che.video.layout.type"), tell<&Video::setViewLayoutType>},
    {forServers("che.video.live.default_min_delay"), tell<&Video::setDefaultLiveVideoDelay>, 200, 10000},
};

// --- Texts

struct KeyAlone {
  // A row with nothing but a key, so that find and keyIn can search these tables like the others.
  ParameterKey key;
};

// Accepted and answered with 0, whatever the text is, even a null pointer.
constexpr KeyAlone kIgnoredTexts[] = {
    {forServers("che.channel_name")}, {forServers("che.record_folder")}, {forServers("che.rtmp.url")}};

// The rows get neither null nor an empty text, as setStringParameter refuses both beforehand. Two
// of the keys also exist as objects, which let the caller choose what is fixed here: a file for
// playout runs with cycle -1, no loopback and no replacing, whereas the object's cycle is 1 unless
// it says otherwise.
constexpr Parameter<Audio, const char*> kAudioTexts[] = {
    {forServers("che.audio.codec.name"), answer<&Audio::setCodecByName>},
    {notSecret("che.audio.start_recording"), answer<&Audio::startCallRecording>},
    {notSecret("che.audio.start_nearend_recording"), answer<&Audio::startNearEndRecording>},
    {notSecret("che.audio.start_farend_recording"), answer<&Audio::startFarEndRecording>},
    {notSecret("che.audio.start_debug_recording"), answer<&Audio::startDebugRecording>},
    {notSecret("che.audio.test.start_playback_device"), answer<&Audio::startSpeakerTest>},
    {forServers("che.audio.backup_audio_session_category"), answer<&Audio::backupAudioSessionCategory>},
    {forServers("che.audio.backup_audio_session_mode"), answer<&Audio::backupAudioSessionMode>},
    {notSecret("che.audio.set_playback_device"),
     [](Audio& audio, const char* id) { return audio.setPlayoutDevice(id); }},
    {notSecret("che.audio.set_recording_device"),
     [](Audio& audio, const char* id) { return audio.setRecordingDevice(id); }},
    {notSecret("che.audio.start_record_intro"),
     [](Audio& audio, const char* file) { return audio.startRecordIntro(file, 8000, 1000); }},
    {notSecret("che.audio.start_playout_intro"),
     [](Audio& audio, const char* file) { return audio.startDecodeRecording(file, 48000); }},
    {notSecret("che.audio.start_file_as_playout"),
     [](Audio& audio, const char* file) { return audio.startPlayoutFarendAudioFile(file, -1, true, false); }},
    {notSecret("che.audio.start_file_as_record"),
     [](Audio& audio, const char* file) { return audio.startPlayoutNearendAudioFile(file, -1); }},
};

// An empty name gives the choice back to the mode.
int specifyCodec(Audio& audio, const char* name) {
  // Null and the empty text both end the specification. The profile is changed before
  // setCodecByName, so that the engine already sees whether the name is binding.
  const bool isSpecified = name && *name;
  set(profile::kSpecifyCodec, isSpecified);
  // Dropped just when the choice goes back to the mode; a name that is specified leaves the flag
  // as it is.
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
  // Both members are required, for the default of -1 is itself refused. An interval of 0 with a
  // smoothing of 10 passes, a smoothing of 11 doesn't.
  constexpr int kMaxSmoothing = 10;
  const int interval = object.getIntValue("interval", -1);
  const int smoothing = object.getIntValue("smooth", -1);
  if (interval < 0 || smoothing < 0 || smoothing > kMaxSmoothing) return kInvalidParameter;
  return audio.setSpeakersReportStatus(interval, smoothing);
}

int playFile(Audio& audio, const JsonWrapper& object) {
  const char* const file = object.getStringValue("filePath", "");
  // Without a path the request ends here and the engine isn't bothered. The loopback flag is
  // passed on inverted: when it is left out, the engine gets true, as from the text with the same
  // key.
  if (!*file) return kInvalidParameter;
  return audio.startPlayoutFarendAudioFile(file, object.getIntValue("cycle", 1),
                                           !object.getBooleanValue("loopback", false),
                                           object.getBooleanValue("replace", false));
}

// One body for the capture and the render side, which differ in the operation alone. A sample rate
// that was left out goes to the engine as -1, and its answer is returned.
template <int (Audio::*kOperation)(int, int, int)>
int setRawFormat(Audio& audio, const JsonWrapper& object) {
  return (audio.*kOperation)(object.getIntValue("sampleRate", -1), object.getIntValue("channelCnt", 1),
                             object.getIntValue("mode", 0));
}

// An absent file name reaches the engine as an empty text, so the answer is the engine's own and
// not kInvalidParameter from here.
int speakFile(Audio& audio, const JsonWrapper& object) {
  return audio.startPlayoutNearendAudioFile(object.getStringValue("file", ""), object.getIntValue("loop", 1));
}

// All four members have to be there. The test stops at the first that can't be read, and the
// variables are used just when all were filled. Voice comes before video in the call, as in the
// names.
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
    {forServers("che.audio.volume_indication"), reportSpeakers},
    {notSecret("che.audio.start_file_as_playout"), playFile},
    {notSecret("che.audio.start_file_as_record"), speakFile},
    {notSecret("che.audio.set_capture_raw_audio_format"), setRawFormat<&Audio::setCaptureRawDataFormat>},
    {forServers("che.audio.set_render_raw_audio_format"), setRawFormat<&Audio::setRenderRawDataFormat>},
    {forServers("che.audio.network_jitter"), setJitter},
};

int setResolution(Video& video, const JsonWrapper& object) {
  int width, height;
  // Width and height are only useful together, so one alone is refused and the old resolution
  // stays.
  if (!object.tryGetIntValue("width", width) || !object.tryGetIntValue("height", height)) {
    return kInvalidParameter;
  }
  log(kTraceInfo, "ChatEngineParameterHelper::setResolution %d * %d", width, height);
  return video.setCodecResolution(static_cast<uint16_t>(width), static_cast<uint16_t>(height));
}

int setVideoBitrate(Video& video, const JsonWrapper& object) {
  int bitrate, frameRate;
  // Both rates are set in one call, so an object with just one of them is refused rather than
  // completed with a guess.
  if (!object.tryGetIntValue("bitrate", bitrate) || !object.tryGetIntValue("frame_rate", frameRate)) {
    return kInvalidParameter;
  }
  log(kTraceInfo, "ChatEngineParameterHelper::setVideoBitrate b/f %d/%d", bitrate, frameRate);
  return video.setCodecRates(static_cast<uint32_t>(bitrate), static_cast<uint32_t>(frameRate));
}

int setRenderMode(Video& video, const JsonWrapper& object) {
  uint32_t uid;
  int mode;
  // The mode belongs to one user's picture, hence the uid is as necessary as the mode itself.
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
  // Needs both users, since the exchange has two sides.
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
  // The engine's call gives nothing back to the caller here: once both members were read the
  // answer is 0.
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
  // Here the caller has to name the interval too, where the number with the same key settles it at
  // 1000.
  if (!object.tryGetIntValue("mode", mode) || !object.tryGetIntValue("interval", interval)) {
    return kInvalidParameter;
  }
  return video.setFecMode(mode, interval);
}

int syncWithVoice(Video& video, const JsonWrapper& object) {
  bool enabled;
  // A flag that is absent is an error and doesn't count as false, so that an empty object can't
  // switch the synchronization off.
  return object.tryGetBooleanValue("enabled", enabled) ? video.enableAvSync(enabled) : kInvalidParameter;
}

// Each function reads its members itself and answers kInvalidParameter if one is lacking. A new
// row needs no change in setObjectParameter, which looks through this table.
constexpr Parameter<Video, const JsonWrapper&> kVideoObjects[] = {
    {forServers("che.video.local.resolution"), setResolution},
    {forServers("che.video.local.bitrate"), setVideoBitrate},
    {forServers("che.video.render_mode"), setRenderMode},
    {forServers("che.video.view_orientation"), setViewOrientation},
    {forServers("che.video.switch_view_by_uid"), switchViews},
    {forServers("che.video.peer.receive"), receivePeer},
    {forServers("che.video.setstream"), setStream},
    {forServers("che.video.fec.mode"), setFecMode},
    {forServers("che.video.avsync"), syncWithVoice},
};

// --- What stands in no table

constexpr ParameterKey kLowBitRateStream = forServers("che.video.enableLowBitRateStream");
constexpr ParameterKey kSpecifiedCodec = forServers("che.audio.specify.codec");
constexpr ParameterKey kVideoFile = notSecret("che.video.start_video_file");
constexpr ParameterKey kCameraId = notSecret("che.video.local.camera_id");
constexpr ParameterKey kEngineMode = notSecret("che.engine_mode");
constexpr ParameterKey kProfile = notSecret("che.profile");
// This table serves findParameterKey alone; the setters compare these keys one by one. A further
// single key has to be entered here too, or it would be settable but unknown to the lookup.
constexpr KeyAlone kSingleKeys[] = {{kLowBitRateStream}, {kSpecifiedCodec}, {kVideoFile},
                                    {kCameraId},         {kEngineMode},     {kProfile}};

// The devices whose music is streamed while others speak too.
bool streamsMusic(int magicId) {
  // Asked for kRoleBroadcaster only. Single broadcasters and the audience stream music on any
  // device, so a magicId of 9 makes a difference just for a broadcaster among others.
  constexpr int kDevices[] = {8, 9, 11, 21, 151, 152, 170, 180, 801};
  return std::ranges::find(kDevices, magicId) != std::end(kDevices);
}

// Goes through the tables in the order given and stops at the first hit, through the || of the
// fold. A key that stands in two tables, such as che.video.fec.mode as number and object, yields
// the row of the earlier one, so both rows should describe the key alike.
const ParameterKey* keyIn(std::string_view key, const auto&... tables) {
  const ParameterKey* found = nullptr;
  const auto search = [&](const auto& table) {
    const auto* const row = find(table, key);
    return row ? &row->key : nullptr;
  };
  ((found = search(tables)) || ...);
  return found;
}

}  // namespace

// Tells what is known of a key regardless of the type of its value, or returns null if it can't be
// set at all. Each new table has to be added to this list.
const ParameterKey* findParameterKey(std::string_view key) {
  return keyIn(key, kAudioCommands, kProfileSwitches, kAudioSwitches, kForeignSwitches, kVideoSwitches,
               kAudioNumbers, kVideoNumbers, kIgnoredTexts, kAudioTexts, kAudioObjects, kVideoObjects,
               kSingleKeys);
}

int ChatEngineParameterHelper::setBoolParameter(const char* key, bool value) {
  // Checked first, because find makes a string_view of the key, and that must not be done with
  // null.
  if (!key) return kInvalidParameter;
  if (const auto* const row = find(kAudioCommands, key)) {
    // A command with false is refused before the engine is looked for, so the caller learns of the
    // wrong value even when there is no engine.
    if (!value) return kInvalidParameter;
    return m_audio ? (m_audio->*row->run)() : kNoAudioEngine;
  }
  // Needs no engine, so it succeeds at any time.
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
  // Stored in every case, so that a video engine made later can find it in the profile. One that
  // is already running is told directly.
  if (kLowBitRateStream == key) {
    set(profile::kEnableDualStream, value);
    if (m_video) m_video->EnableLowBitRateStream(value);
    return 0;
  }
  return kInvalidParameter;
}

int ChatEngineParameterHelper::setIntParameter(const char* key, int value) {
  if (!key) return kInvalidParameter;
  if (const auto* const row = find(kAudioNumbers, key)) {
    // For voice the value is judged before the engine: -1 as output volume gives kInvalidParameter
    // even without one. For video it is the other way round, and a lacking engine is reported
    // first.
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

// No parameter takes a fraction, so each key is refused.
int ChatEngineParameterHelper::setNumberParameter(const char*, double) { return kInvalidParameter; }

int ChatEngineParameterHelper::setStringParameter(const char* key, const char* value) {
  if (!key) return kInvalidParameter;
  if (find(kIgnoredTexts, key)) return 0;
  const bool hasText = value && *value;
  if (const auto* const row = find(kAudioTexts, key)) {
    if (!hasText) return kInvalidParameter;
    return m_audio ? row->apply(*m_audio, value) : kNoAudioEngine;
  }
  // Stands outside the table because an empty text has a meaning here: it takes the specification
  // back.
  if (kSpecifiedCodec == key) {
    return m_audio ? specifyCodec(*m_audio, value) : kNoAudioEngine;
  }
  const bool isVideoFile = kVideoFile == key;
  // Unknown keys are sorted out before the engine is looked for. Otherwise a misspelt key without
  // a video engine would be reported as kNoVideoEngine.
  if (!isVideoFile && kCameraId != key) return kInvalidParameter;
  if (!m_video) {
    log(kTraceError, "setStringParameter('%s''): video engine not ready", key);
    return kNoVideoEngine;
  }
  // A camera needs an id, but a video file may come without a name: null is turned into an empty
  // text and the answer is 0.
  if (!isVideoFile) return hasText ? m_video->setCaptureDevice(value) : kInvalidParameter;
  m_video->StartVideoFile(value ? value : "");
  return 0;
}

int ChatEngineParameterHelper::setObjectParameter(const char* key, const char* value) {
  if (!key) return kInvalidParameter;
  // These two keys are handled before the text is parsed below, since both pass on the raw text
  // and need no engine.
  if (kEngineMode == key) return applyMediaEngineMode(value);
  if (kProfile == key) {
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

// Turns a role into profile settings and then tells the engines. The profile is written first, so
// that the engines find the new settings when they take on the role, and so that it also works
// before there are any engines.
int ChatEngineParameterHelper::applyMediaEngineMode(const char* text) {
  log(kTraceInfo, "ChatEngineParameterHelper::applyMediaEngineMode: %s", text ? text : "");
  JsonWrapper mode(text);
  int number;
  // A role that is absent or out of range ends here, before anything has been written, so a
  // refused call leaves the profile as it was.
  if (!mode.tryGetIntValue("mode", number) || number < IChatEngine::kRoleCommunication ||
      number > IChatEngine::kRoleAudience) {
    return kInvalidParameter;
  }
  const auto role = static_cast<IChatEngine::MEDIA_ENGINE_ROLE_TYPE>(number);

  set(profile::kApplicationMode,
      role == IChatEngine::kRoleCommunication ? kCommunication : kLiveBroadcasting);
  // Both answers are also needed for the log, so they are fetched once and the same values are
  // stored below.
  const bool encodes = profile::canUseHardwareEncoder();
  const bool decodes = profile::canUseHardwareDecoder();
  log(kTraceInfo, "applyMediaEngineMode(): Hardware encoding %s Hardware decoding %s",
      encodes ? "true" : "false", decodes ? "true" : "false");

  if (role == IChatEngine::kRoleCommunication) {
    // The object may bring a profile of its own, which is taken out of it and handed over. This
    // happens in communication alone; the live roles get fixed settings instead.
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
  // The audience sends no picture, so the second stream and the mirroring are left as they are for
  // it.
  if (role == IChatEngine::kRoleBroadcaster || role == IChatEngine::kRoleSingleBroadcaster) {
    set(profile::kEnableDualStream, mode.getBooleanValue("dualStream", false));
    // Without the member the local picture is mirrored, while the second stream above is off
    // unless it is asked for.
    const bool mirrored = mode.getBooleanValue("localMirrored", true);
    // A running video engine doesn't read the profile again.
    if (m_video && mirrored != get(profile::kLocalVideoMirroring)) m_video->EnableLocalViewMirror(mirrored);
    set(profile::kLocalVideoMirroring, mirrored);
  }

  // Both engines are told of the role. If there is a video engine, its answer is the one returned;
  // otherwise it is that of the voice engine, or 0 when there is neither.
  const int result = m_audio ? m_audio->setClientRole(role) : 0;
  return m_video ? m_video->setClientRole(role, mode.getBooleanValue("videoEnabled", false)) : result;
}

}  // namespace vocta::media
