#pragma once

#include <cstdint>

#include "common/signal.h"
#include "context/event_queue.h"

namespace vocta::rtc {

class CallContext;
class RtcContext;
class TaskContext;
struct PeerNetStat;
struct VideoStatsReport;
struct VocsResult;
struct VosAudioReceiveReport;

// The engine's one way to tell the application something: whatever is reported here by an operation of
// IRtcEngineEventHandler reaches the application's handler on the notification thread. The notifier also
// listens to the signals of the call. Any thread may report, except where it says "engine thread".
class EventNotifier : public NotificationThreadEventHandler {
 public:
  EventNotifier(RtcContext& context, IRtcEngineEventHandler* handler, bool isExHandler)
      : NotificationThreadEventHandler(handler, isExHandler), m_context(context) {}

  // For as long as a scope lives, it decides whether the application is told the results of API calls and
  // parameters. Engine thread.
  class SilentScope {
   public:
    SilentScope(EventNotifier& notifier, bool silent) : m_notifier(notifier), m_before(notifier.m_silent) {
      notifier.m_silent = silent;
    }
    ~SilentScope() { m_notifier.m_silent = m_before; }
    SilentScope(const SilentScope&) = delete;
    SilentScope& operator=(const SilentScope&) = delete;

   private:
    EventNotifier& m_notifier;
    const bool m_before;
  };

  // Engine thread: the call context comes and goes, and its calls start and end.
  void onTaskContextReset(TaskContext& added);
  void onTaskContextRemoved(TaskContext& removed);
  void connectCallSignals(CallContext& call);
  void disconnectCallSignals(CallContext& call);

  // Engine thread. A link to the media servers is joined: the application hears that the user joined or,
  // after an interruption, rejoined. Further links change nothing.
  void onJoinChannelSuccess();
  void onConnectionInterrupted() override;
  void onLeaveChannel(const RtcStats& stats) override;
  void clearJoinState() { m_joinState = JoinState::kNotJoined; }

  // Engine thread. Both are also noted in the call's quality report. An error of the channel key makes the
  // application be asked for a new one.
  void onError(int code, const char* message) override;
  void onWarning(int code, const char* message) override;

  // Engine thread. `result` is what the call returned, negative for an error.
  void onApiCallExecuted(const char* api, int result) override;

  // The first takes an EngineEventId of the media engine's life, the second an event code of the media
  // engine's own.
  void onMediaEngineEvent(int code, const char* message);
  void onChatEngineEvent(int code);

  void onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsed) override;
  void onStreamMessage(uint32_t uid, int streamId, const char* data, size_t length) override;

 private:
  enum class JoinState { kNotJoined, kJoined, kRejoined, kInterrupted };

  using NotificationThreadEventHandler::onJoinChannelSuccess;

  void noteInQualityReport(int code);
  void onVocsResult(const VocsResult& result);
  void onAudioStats(const VosAudioReceiveReport& report);
  void onVideoStats(const VideoStatsReport& report);
  void onFirstVideoFrame(bool local, uint32_t uid, int width, int height, int elapsed);

  RtcContext& m_context;
  JoinState m_joinState = JoinState::kNotJoined;
  bool m_silent = false;
  SlotOwner m_contextSlots;  // from the start of the engine to its stop
  SlotOwner m_callSlots;     // during a call
};

}  // namespace vocta::rtc
