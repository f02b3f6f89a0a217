/*
 * Turns each report into a packed record and, later, a record back into the call it came from. An
 * operation of QueuedEventHandler packs its arguments and hands them to queue(); the notification
 * thread's version posts them to a worker, which calls replayEvent(). That finds the event's row
 * in kEvents, whose function unpacks the fields and calls the application's handler. The writing
 * and the reading side of an event must therefore agree on the order and types of its fields. The
 * worker and its tasks share the ApplicationHandler, whose stopped flag ends the calls to the
 * application.
 */
#include "context/event_queue.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <tuple>
#include <type_traits>
#include <vector>

namespace vocta::rtc {
namespace {

using Handler = IRtcEngineEventHandler;

// The layout of both the leave and the periodic statistics. Twelve reserved bytes stand between
// the rates and the user count, which makes the record 42 bytes long with its length prefix.
struct StatsRecord : RtcStats {
  std::array<uint8_t, 12> reserved{};

  // The order here is the order in the record, not that of the struct: RtcStats declares the
  // receiving rate of audio and of video before the sending one, the record has sending first. A
  // const record yields const references for packing, a mutable one yields references to fill.
  static auto fields(auto& m) {
    return std::tie(m.duration, m.txBytes, m.rxBytes, m.txKBitrate, m.rxKBitrate, m.txAudioKBitrate,
                    m.rxAudioKBitrate, m.txVideoKBitrate, m.rxVideoKBitrate, m.reserved, m.users);
  }
};

struct LocalVideoRecord : LocalVideoStats {
  static auto fields(auto& m) { return std::tie(m.sentBitrate, m.sentFrameRate); }
};

// The stream type comes last, after the received bitrate and frame rate.
struct RemoteVideoRecord : RemoteVideoStats {
  static auto fields(auto& m) {
    return std::tie(m.uid, m.delay, m.width, m.height, m.receivedBitrate, m.receivedFrameRate,
                    m.rxStreamType);
  }
};

struct SpeakerRecord : AudioVolumeInfo {
  static auto fields(auto& m) { return std::tie(m.uid, m.volume); }
};

// A record has no way to say null, so a missing text is packed as an empty one.
const char* orEmpty(const char* text) { return text ? text : ""; }
// The way back for messages: an empty text becomes null again, which means that a message reported
// as "" also arrives as null. The pointer is good only while the string lives.
const char* orNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

// The type into which an argument of an operation is read; `toArgument` makes the argument of it.
template <class Argument>
using Stored =
    std::conditional_t<std::is_same_v<Argument, const char*>, std::string, std::remove_cvref_t<Argument>>;
// The pointer stays valid during the handler's call because the string is held in the tuple of
// call().
const char* toArgument(const std::string& text) { return text.c_str(); }
// Covers bool and the integers. A struct such as RtcStats fits neither overload, so operations
// that take one need a replay function of their own.
auto toArgument(std::integral auto value) { return value; }

// Replays a record that holds just the arguments of its operation.
template <class... Arguments>
void call(Handler& handler, void (Handler::*operation)(Arguments...), Unpacker& record) {
  // The types come from the operation's own signature, so a changed parameter type also changes
  // what is read here, and the matching post() must follow.
  std::tuple<Stored<Arguments>...> values;
  // The comma fold reads from left to right, so the fields must lie in the record in the order of
  // the parameters.
  std::apply([&](auto&... value) { (record.get(value), ...); }, values);
  // The handler is called only after all fields were read, so a record that can't be unpacked
  // leads to no call rather than one with half its values.
  if (!record.ok()) return;
  std::apply([&](const auto&... value) { (handler.*operation)(toArgument(value)...); }, values);
}

// Makes the operation a template argument, so that each one gets a plain function of the type that
// Event::replay holds.
template <auto kOperation>
void replayArguments(Handler& handler, Unpacker& record) {
  call(handler, kOperation, record);
}

// Record derives from the struct the operation takes, so it is passed on as its base. It lives on
// this stack frame: the reference is good during the call only.
template <auto kOperation, class Record>
void replayStats(Handler& handler, Unpacker& record) {
  const Record stats = record.read<Record>();
  if (record.ok()) (handler.*kOperation)(stats);
}

// Differs from replayArguments in the message alone: without a text the handler gets null here,
// not "".
template <auto kOperation>
void replayCode(Handler& handler, Unpacker& record) {
  const auto code = record.read<int32_t>();
  const auto message = record.read<std::string>();
  if (record.ok()) (handler.*kOperation)(code, orNull(message));
}

// Join and rejoin share one event id and one layout. The flag that tells them apart is the last
// field, so it must be read after the others.
void replayJoin(Handler& handler, Unpacker& record) {
  const auto channel = record.read<std::string>();
  const auto uid = record.read<uint32_t>();
  const auto elapsed = record.read<int32_t>();
  const auto isJoin = record.read<bool>();
  if (!record.ok()) return;
  if (isJoin) {
    handler.onJoinChannelSuccess(channel.c_str(), uid, elapsed);
  } else {
    handler.onRejoinChannelSuccess(channel.c_str(), uid, elapsed);
  }
}

// The flag for audio comes first. Once it is read, call() goes on from there with the four
// arguments, which are the same for both operations.
void replayTransportQuality(Handler& handler, Unpacker& record) {
  const auto isAudio = record.read<bool>();
  call(handler, isAudio ? &Handler::onAudioTransportQuality : &Handler::onVideoTransportQuality, record);
}

void replayVolumes(Handler& handler, Unpacker& record) {
  const auto totalVolume = record.read<int32_t>();
  const auto records = record.read<std::vector<SpeakerRecord>>();
  if (!record.ok()) return;
  // The handler expects an array of AudioVolumeInfo, and a pointer to derived records can't stand
  // in for one, so the base parts are copied out.
  const std::vector<AudioVolumeInfo> speakers(records.begin(), records.end());
  // Without speakers the pointer is explicitly null, since data() of an empty vector may be
  // anything.
  handler.onAudioVolumeIndication(speakers.empty() ? nullptr : speakers.data(),
                                  static_cast<uint32_t>(speakers.size()), totalVolume);
}

void replayStreamMessage(Handler& handler, Unpacker& record) {
  const auto uid = record.read<uint32_t>();
  const auto streamId = record.read<int32_t>();
  // The view points into the record, so the bytes are not copied and may contain zeros. They are
  // gone once the event is done, and a handler that needs them longer must copy them.
  const auto data = record.read<std::string_view>();
  if (record.ok()) handler.onStreamMessage(uid, streamId, data.data(), data.size());
}

void replayRawMessage(Handler& handler, Unpacker& record) {
  const auto data = record.read<std::string_view>();
  if (record.ok()) handler.onRawMessage(data.data(), static_cast<int>(data.size()));
}

// Extended events are replayed only to a handler that was registered as an extended one.
enum Audience : bool { kEveryHandler, kExtendedHandler };

struct Event {
  EngineEventId id;
  void (*replay)(Handler& handler, Unpacker& record);
  Audience audience = kEveryHandler;
};

// One row for each event id. The replay function must read what the operation posting that id
// writes, and an id without a row is dropped by replayEvent after an extended handler has seen it.
constexpr Event kEvents[] = {
    {kEventError, replayCode<&Handler::onError>},
    {kEventWarning, replayCode<&Handler::onWarning>},
    {kEventMediaEngineLoadSuccess, replayArguments<&Handler::onMediaEngineLoadSuccess>},
    {kEventCameraReady, replayArguments<&Handler::onCameraReady>},
    {kEventMediaEngineStartCallSuccess, replayArguments<&Handler::onMediaEngineStartCallSuccess>},
    {kEventVideoStopped, replayArguments<&Handler::onVideoStopped>},
    {kEventAudioMixingFinished, replayArguments<&Handler::onAudioMixingFinished>},
    {kEventTransportQuality, replayTransportQuality, kExtendedHandler},
    {kEventAudioQuality, replayArguments<&Handler::onAudioQuality>},
    {kEventAudioDeviceStateChanged, replayArguments<&Handler::onAudioDeviceStateChanged>},
    {kEventApiCallExecuted, replayArguments<&Handler::onApiCallExecuted>},
    {kEventVideoDeviceStateChanged, replayArguments<&Handler::onVideoDeviceStateChanged>},
    {kEventRequestChannelKey, replayArguments<&Handler::onRequestChannelKey>},
    {kEventJoinChannel, replayJoin},
    {kEventLeaveChannel, replayStats<&Handler::onLeaveChannel, StatsRecord>},
    {kEventNetworkQuality, replayArguments<&Handler::onNetworkQuality>},
    {kEventUserOffline, replayArguments<&Handler::onUserOffline>},
    {kEventRtcStats, replayStats<&Handler::onRtcStats, StatsRecord>},
    {kEventUserJoined, replayArguments<&Handler::onUserJoined>},
    {kEventUserMuteAudio, replayArguments<&Handler::onUserMuteAudio>},
    {kEventUserMuteVideo, replayArguments<&Handler::onUserMuteVideo>},
    {kEventUserEnableVideo, replayArguments<&Handler::onUserEnableVideo>},
    {kEventLastmileQuality, replayArguments<&Handler::onLastmileQuality>},
    {kEventRawMessage, replayRawMessage, kExtendedHandler},
    {kEventAudioVolumeIndication, replayVolumes},
    {kEventFirstRemoteVideoFrame, replayArguments<&Handler::onFirstRemoteVideoFrame>},
    {kEventLocalVideoStats, replayStats<&Handler::onLocalVideoStats, LocalVideoRecord>},
    {kEventRemoteVideoStats, replayStats<&Handler::onRemoteVideoStats, RemoteVideoRecord>},
    {kEventFirstLocalVideoFrame, replayArguments<&Handler::onFirstLocalVideoFrame>},
    {kEventFirstRemoteVideoDecoded, replayArguments<&Handler::onFirstRemoteVideoDecoded>},
    {kEventConnectionLost, replayArguments<&Handler::onConnectionLost>},
    {kEventStreamMessage, replayStreamMessage},
    {kEventConnectionInterrupted, replayArguments<&Handler::onConnectionInterrupted>},
    {kEventRefreshRecordingServiceStatus, replayArguments<&Handler::onRefreshRecordingServiceStatus>},
    {kEventStreamMessageError, replayArguments<&Handler::onStreamMessageError>},
};

}  // namespace

void replayEvent(const ApplicationHandler& application, EngineEventId eventId, const std::string& record) {
  // The names are bound to the members themselves, not to copies, so each test of stopped below
  // reads the atomic anew.
  const auto& [handler, isExHandler, stopped] = application;
  if (stopped) return;
  // An extended handler is asked first, even about ids that have no row. It sees the whole record
  // with its length prefix, or null for an event without data, and ends the matter by returning
  // true.
  if (isExHandler && handler->onEvent(eventId, record.empty() ? nullptr : &record)) return;
  if (stopped) return;  // by the handler itself

  const Event* event = std::ranges::find(kEvents, eventId, &Event::id);
  if (event == std::end(kEvents) || (event->audience == kExtendedHandler && !isExHandler)) return;
  // The first two bytes hold the record's length, so the fields start at offset 2. An empty record
  // has no prefix to skip.
  Unpacker fields(std::span(reinterpret_cast<const uint8_t*>(record.data()), record.size()),
                  record.empty() ? 0 : 2);
  event->replay(*handler, fields);
}

void QueuedEventHandler::onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) {
  post(kEventJoinChannel, orEmpty(channel), uid, elapsed, true);
}

// Uses the id of a join; the false at the end makes replayJoin choose the other operation.
void QueuedEventHandler::onRejoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) {
  post(kEventJoinChannel, orEmpty(channel), uid, elapsed, false);
}

void QueuedEventHandler::onWarning(int code, const char* message) {
  post(kEventWarning, code, orEmpty(message));
}

void QueuedEventHandler::onError(int code, const char* message) { post(kEventError, code, orEmpty(message)); }

void QueuedEventHandler::onAudioQuality(uint32_t uid, int quality, uint16_t delay, uint16_t lost) {
  post(kEventAudioQuality, uid, quality, delay, lost);
}

void QueuedEventHandler::onAudioVolumeIndication(const AudioVolumeInfo* speakers, uint32_t speakerCount,
                                                 int totalVolume) {
  std::vector<SpeakerRecord> records;
  // A null array counts as no speakers whatever speakerCount says: null with a count of 3 is
  // recorded with zero entries.
  for (uint32_t i = 0; speakers && i < speakerCount; ++i) records.push_back({speakers[i]});
  // The total volume is packed first although it is the last parameter, and replayVolumes reads it
  // in that order.
  post(kEventAudioVolumeIndication, totalVolume, records);
}

void QueuedEventHandler::onLeaveChannel(const RtcStats& stats) {
  // The rates of audio and video are of no use after the call.
  StatsRecord record;
  // Copied field by field, so the four rates of audio and video stay 0 while the layout remains
  // the one of onRtcStats.
  record.duration = stats.duration;
  record.txBytes = stats.txBytes;
  record.rxBytes = stats.rxBytes;
  record.txKBitrate = stats.txKBitrate;
  record.rxKBitrate = stats.rxKBitrate;
  record.users = stats.users;
  post(kEventLeaveChannel, record);
}

// Copies the statistics into the base and leaves the reserved bytes zero.
void QueuedEventHandler::onRtcStats(const RtcStats& stats) { post(kEventRtcStats, StatsRecord{stats}); }

void QueuedEventHandler::onAudioDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) {
  post(kEventAudioDeviceStateChanged, orEmpty(deviceId), deviceType, deviceState);
}

// Events without arguments bypass post() and queue an empty record, which an extended handler gets
// as null.
void QueuedEventHandler::onAudioMixingFinished() { queue(kEventAudioMixingFinished, {}); }

void QueuedEventHandler::onVideoDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) {
  post(kEventVideoDeviceStateChanged, orEmpty(deviceId), deviceType, deviceState);
}

void QueuedEventHandler::onNetworkQuality(uint32_t uid, int txQuality, int rxQuality) {
  post(kEventNetworkQuality, uid, txQuality, rxQuality);
}

void QueuedEventHandler::onLastmileQuality(int quality) { post(kEventLastmileQuality, quality); }

void QueuedEventHandler::onFirstLocalVideoFrame(int width, int height, int elapsed) {
  post(kEventFirstLocalVideoFrame, width, height, elapsed);
}

void QueuedEventHandler::onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsed) {
  post(kEventFirstRemoteVideoDecoded, uid, width, height, elapsed);
}

void QueuedEventHandler::onFirstRemoteVideoFrame(uint32_t uid, int width, int height, int elapsed) {
  post(kEventFirstRemoteVideoFrame, uid, width, height, elapsed);
}

void QueuedEventHandler::onUserJoined(uint32_t uid, int elapsed) { post(kEventUserJoined, uid, elapsed); }

void QueuedEventHandler::onUserOffline(uint32_t uid, int reason) { post(kEventUserOffline, uid, reason); }

void QueuedEventHandler::onUserMuteAudio(uint32_t uid, bool muted) { post(kEventUserMuteAudio, uid, muted); }

void QueuedEventHandler::onUserMuteVideo(uint32_t uid, bool muted) { post(kEventUserMuteVideo, uid, muted); }

void QueuedEventHandler::onUserEnableVideo(uint32_t uid, bool enabled) {
  post(kEventUserEnableVideo, uid, enabled);
}

void QueuedEventHandler::onApiCallExecuted(const char* api, int error) {
  post(kEventApiCallExecuted, orEmpty(api), error);
}

void QueuedEventHandler::onLocalVideoStats(const LocalVideoStats& stats) {
  post(kEventLocalVideoStats, LocalVideoRecord{stats});
}

void QueuedEventHandler::onRemoteVideoStats(const RemoteVideoStats& stats) {
  post(kEventRemoteVideoStats, RemoteVideoRecord{stats});
}

void QueuedEventHandler::onCameraReady() { queue(kEventCameraReady, {}); }

void QueuedEventHandler::onVideoStopped() { queue(kEventVideoStopped, {}); }

void QueuedEventHandler::onConnectionLost() { queue(kEventConnectionLost, {}); }

void QueuedEventHandler::onConnectionInterrupted() { queue(kEventConnectionInterrupted, {}); }

void QueuedEventHandler::onRefreshRecordingServiceStatus(int status) {
  post(kEventRefreshRecordingServiceStatus, status);
}

void QueuedEventHandler::onStreamMessage(uint32_t uid, int streamId, const char* data, size_t length) {
  // The length travels with the data, so bytes after a zero are kept.
  post(kEventStreamMessage, uid, streamId, std::string_view(data, length));
}

void QueuedEventHandler::onStreamMessageError(uint32_t uid, int streamId, int error, int missed, int cached) {
  post(kEventStreamMessageError, uid, streamId, error, missed, cached);
}

void QueuedEventHandler::onMediaEngineLoadSuccess() { queue(kEventMediaEngineLoadSuccess, {}); }

void QueuedEventHandler::onMediaEngineStartCallSuccess() { queue(kEventMediaEngineStartCallSuccess, {}); }

void QueuedEventHandler::onRequestChannelKey() { queue(kEventRequestChannelKey, {}); }

void QueuedEventHandler::onAudioTransportQuality(uint32_t uid, uint32_t rate, uint16_t delay, uint16_t lost) {
  // The leading true marks audio. With the length prefix the record takes 2 + 1 + 4 + 4 + 2 + 2 =
  // 15 bytes.
  post(kEventTransportQuality, true, uid, rate, delay, lost);
}

void QueuedEventHandler::onVideoTransportQuality(uint32_t uid, uint32_t rate, uint16_t delay, uint16_t lost) {
  post(kEventTransportQuality, false, uid, rate, delay, lost);
}

void QueuedEventHandler::onRawMessage(const char* data, int length) {
  // The length is checked before the cast, because a negative one would become a huge size. Empty
  // messages are dropped without a trace.
  if (data && length > 0) post(kEventRawMessage, std::string_view(data, static_cast<size_t>(length)));
}

NotificationThreadEventHandler::NotificationThreadEventHandler(IRtcEngineEventHandler* handler,
                                                               bool isExHandler)
    : m_application(std::make_shared<ApplicationHandler>(handler, isExHandler)) {
  // A null m_worker is what the other methods take as the sign that there is no handler.
  // m_application exists in either case, so its accessors need no check.
  if (handler) m_worker = std::make_unique<AsyncTaskWorker>("RtcEngineNotificationThread");
}

void NotificationThreadEventHandler::stopNotificationThread(bool wait) {
  // The flag is set before the worker is told to stop, so that an event it has already taken finds
  // it in replayEvent and leaves the handler alone. The destructor calls this again after an
  // explicit stop, so a second call must do no harm.
  m_application->stopped = true;
  if (m_worker) m_worker->stop(wait);
}

QueueStats NotificationThreadEventHandler::getQueueStats() {
  // Without a worker the statistics are those of an untouched queue.
  return m_worker ? m_worker->takeStats() : QueueStats();
}

void NotificationThreadEventHandler::queue(EngineEventId eventId, std::string record) {
  if (!m_worker) return;
  // The task owns the record and a share of the ApplicationHandler and doesn't capture this, since
  // it may run after the notifier is gone.
  m_worker->post([application = m_application, eventId, record = std::move(record)] {
    replayEvent(*application, eventId, record);
  });
}

}  // namespace vocta::rtc
