#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Without a new interface version only constants are added here, and fields at the end of the stats: programs
// that were built before lack a new event.
namespace vocta::rtc {

// How well the network carries the call.
enum NetworkQuality : int32_t {
  kQualityUnknown = 0,
  kQualityExcellent = 1,
  kQualityGood = 2,
  kQualityPoor = 3,  // users notice
  kQualityBad = 4,
  kQualityVeryBad = 5,
  kQualityDown = 6,
};

enum UserOfflineReason : int32_t {
  kUserQuit = 0,
  kUserDropped = 1,         // nothing was heard of the user for a while
  kUserBecameAudience = 2,  // of a live broadcast
};

// Figures of the call since it was joined. Rates are those of the last two seconds.
struct RtcStats {
  uint32_t duration = 0;  // s
  uint32_t txBytes = 0;
  uint32_t rxBytes = 0;
  uint16_t txKBitrate = 0;
  uint16_t rxKBitrate = 0;
  uint16_t rxAudioKBitrate = 0;
  uint16_t txAudioKBitrate = 0;
  uint16_t rxVideoKBitrate = 0;
  uint16_t txVideoKBitrate = 0;
  uint32_t users = 0;      // in the channel, without the other listeners of a live broadcast
  double cpuAppUsage = 0;  // both are 0 in events
  double cpuTotalUsage = 0;
};

struct LocalVideoStats {
  int32_t sentBitrate = 0;    // kbit/s
  int32_t sentFrameRate = 0;  // per second
};

struct RemoteVideoStats {
  uint32_t uid = 0;
  int32_t delay = 0;  // always 0: it isn't measured
  int32_t width = 0;  // size and frame rate are those of what is shown: 0 without a view
  int32_t height = 0;
  int32_t receivedBitrate = 0;    // kbit/s
  int32_t receivedFrameRate = 0;  // per second
  int32_t rxStreamType = 0;       // 0 the large stream, 1 the small one
};

struct AudioVolumeInfo {
  uint32_t uid = 0;     // 0 the local user
  uint32_t volume = 0;  // 0 to 255
};

// What `onEvent` gets: the id of an event and its data as a record. A record starts with its own length
// (u16); then come the arguments of the event's operation, little-endian and without gaps. A text or a block
// of bytes is its length (u16) and its bytes. Deviations are noted.
enum EngineEventId : int32_t {
  kEventError = 101,
  kEventWarning = 102,
  kEventMediaEngineLoadSuccess = 1002,
  kEventCameraReady = 1005,
  kEventMediaEngineStartCallSuccess = 1006,
  kEventVideoStopped = 1007,
  kEventAudioMixingFinished = 1008,
  kEventTransportQuality = 1101,  // first a byte: 1 audio, 0 video
  kEventAudioQuality = 1102,
  kEventAudioDeviceStateChanged = 1105,
  kEventApiCallExecuted = 1106,
  kEventVideoDeviceStateChanged = 1107,
  kEventRequestChannelKey = 1108,
  kEventJoinChannel = 13001,  // last a byte: 1 joined, 0 rejoined
  // This record holds the duration; then, sent before received, bytes and the bit rates of all, of audio and
  // of video; 12 zero bytes; and the number of users.
  kEventLeaveChannel = 13006,
  kEventNetworkQuality = 13007,
  kEventUserOffline = 13008,
  kEventRtcStats = 13010,  // as kEventLeaveChannel
  kEventUserJoined = 13013,
  kEventUserMuteAudio = 13014,
  kEventUserMuteVideo = 13015,
  kEventUserEnableVideo = 13016,
  kEventLastmileQuality = 13017,
  kEventRawMessage = 14000,
  kEventAudioVolumeIndication = 14001,  // total volume, count (u16), speakers
  kEventFirstRemoteVideoFrame = 14002,
  kEventLocalVideoStats = 14003,
  kEventRemoteVideoStats = 14004,
  kEventFirstLocalVideoFrame = 14005,
  kEventFirstRemoteVideoDecoded = 14007,
  kEventConnectionLost = 14008,
  kEventStreamMessage = 14009,
  kEventConnectionInterrupted = 14010,
  kEventRefreshRecordingServiceStatus = 14011,
  kEventStreamMessageError = 14012,
};

// Applications may compile with all warnings.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// What the engine tells the application, which overrides what it wants to hear. All calls come one after the
// other on a thread of their own. Pointers and references hold until the operation returns. `elapsed` is in
// milliseconds since joinChannel; for the user's own first picture, since video was started.
//
// Don't call IRtcEngine::release(true) in here: it waits for this very call to end.
class IRtcEngineEventHandler {
 public:
  virtual ~IRtcEngineEventHandler() = default;

  // The user is in the channel, under this uid. An echo test has no name.
  virtual void onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) {}
  // The user is back after onConnectionInterrupted.
  virtual void onRejoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) {}

  // The engine goes on by itself. The code is an ErrorCode, here and below; `message` may be null.
  virtual void onWarning(int code, const char* message) {}
  // The application, or its user, has to do something.
  virtual void onError(int code, const char* message) {}

  // How a remote user is heard: from 1, best, to 5. `delay` in ms, of which 130 are allowed for the sound
  // devices; `lost` in percent.
  virtual void onAudioQuality(uint32_t uid, int quality, uint16_t delay, uint16_t lost) {}
  // Who speaks, and how loud: the local user in one call, the others in another. Whoever of them has been
  // silent for a second comes once more, with volume 0. Needs the parameter "che.audio.volume_indication".
  virtual void onAudioVolumeIndication(const AudioVolumeInfo* speakers, uint32_t speakerCount,
                                       int totalVolume) {}

  // The rates of audio and of video are 0 here.
  virtual void onLeaveChannel(const RtcStats& stats) {}
  // Called every two seconds during a call.
  virtual void onRtcStats(const RtcStats& stats) {}

  // Only the Objective-C kit watches the devices: in C++ this is never called. Types: 0 audio recording, 1
  // audio playout, 3 video capture. States: 0 added, 1 removed.
  virtual void onAudioDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) {}
  virtual void onAudioMixingFinished() {}
  // The same for cameras.
  virtual void onVideoDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) {}

  // `txQuality` and `rxQuality` are each a NetworkQuality: of what the user sends, and of what the user
  // receives. uid 0 is the local user. A user who joins a live broadcast as audience isn't told, not even
  // after becoming a broadcaster.
  virtual void onNetworkQuality(uint32_t uid, int txQuality, int rxQuality) {}
  // `quality` is a NetworkQuality, as IRtcEngine::enableLastmileTest measures it outside calls.
  virtual void onLastmileQuality(int quality) {}

  // Called only in a call, and not when a preview runs already.
  virtual void onFirstLocalVideoFrame(int width, int height, int elapsed) {}
  virtual void onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsed) {}
  virtual void onFirstRemoteVideoFrame(uint32_t uid, int width, int height, int elapsed) {}

  // Somebody else is in the channel. Of a live broadcast's audience, only a listener who writes on a data
  // stream is announced, and counts as here until 20 s after the last message. With more than 20 others in
  // the channel, a muted user may never be announced.
  virtual void onUserJoined(uint32_t uid, int elapsed) {}
  // `reason` is a UserOfflineReason. With more than 20 others in the channel it comes 20 s after the user
  // left, and is kUserDropped.
  virtual void onUserOffline(uint32_t uid, int reason) {}
  virtual void onUserMuteAudio(uint32_t uid, bool muted) {}
  virtual void onUserMuteVideo(uint32_t uid, bool muted) {}
  virtual void onUserEnableVideo(uint32_t uid, bool enabled) {}

  // A call to the engine, or a parameter, took effect (error 0) or failed.
  virtual void onApiCallExecuted(const char* api, int error) {}

  virtual void onLocalVideoStats(const LocalVideoStats& stats) {}
  virtual void onRemoteVideoStats(const RemoteVideoStats& stats) {}
  virtual void onCameraReady() {}
  virtual void onVideoStopped() {}

  // No server was reached for "rtc.connection_lost_period", ten seconds. The engine keeps trying.
  virtual void onConnectionLost() {}
  virtual void onConnectionInterrupted() {}

  // The answer to "rtc.api.query_recording_service_status".
  virtual void onRefreshRecordingServiceStatus(int status) {}

  // An empty message is the end of the stream.
  virtual void onStreamMessage(uint32_t uid, int streamId, const char* data, size_t length) {}
  // Messages of a reliable stream didn't arrive: `missed` are lost, `cached` wait to be put in order. Both
  // are 0 when nothing at all came for five seconds: what was sent meanwhile may still come.
  virtual void onStreamMessageError(uint32_t uid, int streamId, int error, int missed, int cached) {}

  virtual void onMediaEngineLoadSuccess() {}
  virtual void onMediaEngineStartCallSuccess() {}

  // The channel key has expired: give the engine a new one with IRtcEngine::renewChannelKey.
  // Only the directory's refusal leads here: a media server that refuses the login gives warning 109 alone.
  virtual void onRequestChannelKey() {}

  // What follows is only for extended handlers (RtcEngineContextEx::isExHandler).

  // How a remote user's packets arrive: rate in kbit/s, delay in ms, loss in percent. Needs the parameter
  // "rtc.transport_quality_indication".
  virtual void onAudioTransportQuality(uint32_t uid, uint32_t rate, uint16_t delay, uint16_t lost) {}
  virtual void onVideoTransportQuality(uint32_t uid, uint32_t rate, uint16_t delay, uint16_t lost) {}
  // Never called.
  virtual void onRawMessage(const char* data, int length) {}

  // Called for every event, with an EngineEventId and its record (null when it has no data), before its
  // operation above is called. Returning true keeps the operation from being called.
  virtual bool onEvent(int eventId, const std::string* record) { return false; }
  // Called with each line of the engine's log, on the log's own thread, while
  // IRtcEngineEx::enableTraceCallback is on. `length` includes the zero at the end.
  virtual void onLogEvent(int level, const char* message, int length) {}
};

#pragma GCC diagnostic pop

}  // namespace vocta::rtc
