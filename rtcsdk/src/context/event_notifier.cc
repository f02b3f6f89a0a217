/*
 * Turns the signals of the call context and of a running call into the application's callbacks,
 * which go out through the base class `QueuedEventHandler`. Slots come in two groups: those for
 * the call context are tied when it is set and cut when it is removed, and those for a single call
 * lie between `connectCallSignals` and `disconnectCallSignals`. A join state kept across the
 * callbacks tells a first join from a rejoin. Errors and warnings also leave their code in the
 * counters of the quality report on the way.
 */
#include "context/event_notifier.h"

#include <algorithm>
#include <cstdlib>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/report_counters.h"
#include "context/rtc_context.h"
#include "context/video_stats_report.h"
#include "protocol/call_events.h"
#include "protocol/peer_net_stat.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

constexpr int kAudioMixingFinished = 10;  // an event of the media engine

// These codes make `onError` ask the application for a new channel key as well as reporting the
// error.
bool isChannelKeyError(int code) {
  return code == kErrorChannelKeyExpired || code == kErrorInvalidChannelKey;
}

// Decides in `onVocsResult` between an error, for these codes, and a mere warning for the other
// failures.
bool needsTheApplication(int code) {
  return code == kErrorInvalidAppId || code == kErrorInvalidChannelName || isChannelKeyError(code);
}

// Returns a grade from 1, the best, to 5.
int gradeAudioLoss(uint16_t lostPercent) {
  // Upper limits of grades 1 to 4, each inclusive; they must stay ascending for the binary search.
  // A loss of 10 finds index 1 and gets grade 2, 11 finds index 2 and gets grade 3, and 60 is past
  // the last limit, so index 4 gives grade 5.
  constexpr uint16_t kUpTo[] = {0, 10, 30, 50};
  return 1 + static_cast<int>(std::ranges::lower_bound(kUpTo, lostPercent) - std::begin(kUpTo));
}

uint16_t transportDelay(const PeerNetStat& stat) { return static_cast<uint16_t>(stat.jitter95 + stat.delay); }

}  // namespace

void EventNotifier::onTaskContextReset(TaskContext& added) {
  // The cast below relies on this check: contexts with another id are not a `CallContext`.
  if (added.getTaskContextId() != kCallContextId) return;
  CallSignals& signals = static_cast<CallContext&>(added).signals();
  signals.lastmileQuality.connect(&m_contextSlots, [this](int grade) { onLastmileQuality(grade); });
  signals.vocsResult.connect(&m_contextSlots, [this](const VocsResult& result) { onVocsResult(result); });
  signals.vosLoginResult.connect(&m_contextSlots, [this](const VosLoginResult& result) {
    // Code 0 means success and stays silent; a failed login is reported as a warning, not as an
    // error.
    if (result.code) onWarning(result.code, nullptr);
  });
}

void EventNotifier::onTaskContextRemoved(TaskContext& removed) {
  if (removed.getTaskContextId() == kCallContextId) m_contextSlots.disconnectAll();
}

// The slots keep references to the call and to its session parameters, so `disconnectCallSignals`
// has to run before the call is destroyed.
void EventNotifier::connectCallSignals(CallContext& call) {
  CallSignals& signals = call.signals();
  signals.peerOnline.connect(&m_callSlots, [this](uint32_t uid, int elapsed) { onUserJoined(uid, elapsed); });
  signals.peerOffline.connect(&m_callSlots, [this, &call](uint32_t uid, int reason) {
    // Users who go offline while the call isn't joined are not reported to the application.
    if (call.isJoined()) onUserOffline(uid, reason);
  });
  signals.peerAudioMuted.connect(&m_callSlots,
                                 [this](uint32_t uid, bool muted) { onUserMuteAudio(uid, muted); });
  signals.peerVideoMuted.connect(&m_callSlots,
                                 [this](uint32_t uid, bool muted) { onUserMuteVideo(uid, muted); });
  signals.peerVideoEnabled.connect(&m_callSlots,
                                   [this](uint32_t uid, bool on) { onUserEnableVideo(uid, on); });

  const SessionParameters& settings = call.parameters().session;
  signals.peerAudioTransportStats.connect(
      &m_callSlots, [this, &settings](uint32_t uid, const PeerNetStat& stat) {
        // Read at each signal rather than once at connecting, so a change of the setting during
        // the call takes effect with the next report.
        if (!settings.transportQualityIndication()) return;
        onAudioTransportQuality(uid, stat.bitrateKbps, transportDelay(stat), stat.loss);
      });
  signals.peerVideoTransportStats.connect(
      &m_callSlots, [this, &settings](uint32_t uid, const PeerNetStat& stat) {
        if (!settings.transportQualityIndication()) return;
        onVideoTransportQuality(uid, stat.bitrateKbps, transportDelay(stat), stat.loss);
      });
  signals.audioStats.connect(&m_callSlots, [this, &settings](const VosAudioReceiveReport& report) {
    if (settings.audioQualityIndication()) onAudioStats(report);
  });
  signals.videoStats.connect(
      &m_callSlots, [this](const std::shared_ptr<VideoStatsReport>& report) { onVideoStats(*report); });
  signals.firstVideoFrame.connect(&m_callSlots,
                                  [this](bool local, uint32_t uid, int width, int height, int elapsed) {
                                    onFirstVideoFrame(local, uid, width, height, elapsed);
                                  });
  signals.streamMessageError.connect(&m_callSlots, [this](const StreamMessageError& error) {
    onStreamMessageError(error.uid, error.streamId, error.error, error.missed, error.cached);
  });
}

// Cuts the slots of whatever call is connected, without looking at the argument.
void EventNotifier::disconnectCallSignals(CallContext&) { m_callSlots.disconnectAll(); }

void EventNotifier::onJoinChannelSuccess() {
  // Repeated successes are swallowed here, so the application hears of one join until the
  // connection is interrupted or the channel is left.
  if (m_joinState == JoinState::kJoined || m_joinState == JoinState::kRejoined) return;
  const bool again = m_joinState == JoinState::kInterrupted;
  m_joinState = again ? JoinState::kRejoined : JoinState::kJoined;

  const CallContext* call = m_context.getTaskContext();
  if (!call) return;
  const CallSession& session = call->session();
  const char* channel = session.channelName.c_str();
  // Counts from the session's join time for a rejoin too, not from the interruption.
  const auto elapsed = static_cast<int>(steadyMs() - session.joinTimeMs);
  if (again) {
    log(kLogInfo, "rejoin channel success: cname '%s' uid %u", channel, session.uid);
    onRejoinChannelSuccess(channel, session.uid, elapsed);
  } else {
    log(kLogInfo, "join channel success: cname '%s' uid %u elapsed %d", channel, session.uid, elapsed);
    onJoinChannelSuccess(channel, session.uid, elapsed);
  }
}

void EventNotifier::onConnectionInterrupted() {
  // Makes the next join success count as a rejoin.
  m_joinState = JoinState::kInterrupted;
  QueuedEventHandler::onConnectionInterrupted();
}

void EventNotifier::onLeaveChannel(const RtcStats& stats) {
  // Makes the next join success count as a first join again.
  m_joinState = JoinState::kNotJoined;
  QueuedEventHandler::onLeaveChannel(stats);
}

void EventNotifier::noteInQualityReport(int code) {
  const CallContext* call = m_context.getTaskContext();
  if (!call || !call->callManager()) return;
  const std::span<int32_t> counters = call->callManager()->reportCounters();
  // The counters are empty when the call isn't reported, hence the check of the length. A newer
  // code overwrites the older one.
  if (counters.size() > counter::kLastCode) counters[counter::kLastCode] = code;
}

void EventNotifier::onError(int code, const char* message) {
  const CallContext* call = m_context.getTaskContext();
  // Errors are noted only once the call is joined, whereas `onWarning` notes its code in any state
  // of the call.
  if (call && call->isJoined()) noteInQualityReport(code);
  QueuedEventHandler::onError(code, message);
  // The request for a key follows the error that explains it, and is left out when there is no
  // call or the connection was aborted.
  if (isChannelKeyError(code) && call && call->session().connectionState != ConnectionState::kAborted)
    onRequestChannelKey();
}

void EventNotifier::onWarning(int code, const char* message) {
  noteInQualityReport(code);
  QueuedEventHandler::onWarning(code, message);
}

void EventNotifier::onApiCallExecuted(const char* api, int result) {
  if (m_silent) return;
  // Results are negated error codes, but the application gets them positive: -7 is passed on as 7.
  const int error = std::abs(result);
  log(kLogDebug, "api call executed: %s err %d", api, error);
  QueuedEventHandler::onApiCallExecuted(api, error);
}

// Translates the engine's codes into separate callbacks; codes without a case are dropped, and the
// message is ignored.
void EventNotifier::onMediaEngineEvent(int code, const char*) {
  switch (code) {
    case kEventMediaEngineLoadSuccess:
      return onMediaEngineLoadSuccess();
    case kEventCameraReady:
      return onCameraReady();
    case kEventMediaEngineStartCallSuccess:
      return onMediaEngineStartCallSuccess();
    case kEventVideoStopped:
      return onVideoStopped();
  }
}

void EventNotifier::onChatEngineEvent(int code) {
  if (code == kAudioMixingFinished) onAudioMixingFinished();
}

void EventNotifier::onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsed) {
  log(kLogInfo, "onRemoteFirstFrameDecoded user %u resolution %d * %d, elapsed %u", uid, width, height,
      elapsed);
  QueuedEventHandler::onFirstRemoteVideoDecoded(uid, width, height, elapsed);
}

void EventNotifier::onStreamMessage(uint32_t uid, int streamId, const char* data, size_t length) {
  // Keeps the low 16 bits of the stream id, the width that stream ids have when messages are sent.
  QueuedEventHandler::onStreamMessage(uid, static_cast<uint16_t>(streamId), data, length);
}

void EventNotifier::onVocsResult(const VocsResult& result) {
  // An invalid app id, for example, arrives as an error, while a code outside that group becomes a
  // warning and 0 reports nothing.
  if (needsTheApplication(result.error)) {
    onError(result.error, nullptr);
  } else if (result.error) {
    onWarning(result.error, nullptr);
  }
}

void EventNotifier::onAudioStats(const VosAudioReceiveReport& report) {
  // The application gets one delay, the time on the network plus the time in the buffer: 80 and
  // 120 ms give 200.
  const auto delay = static_cast<uint16_t>(report.networkDelayMs + report.bufferDelayMs);
  onAudioQuality(report.user, gradeAudioLoss(report.lostPercent), delay, report.lostPercent);
}

void EventNotifier::onVideoStats(const VideoStatsReport& report) {
  // One report gives one local callback, followed by one for each remote user in it; without
  // remote users only the local one is made.
  onLocalVideoStats({static_cast<int32_t>(report.sentKbps), static_cast<int32_t>(report.sentFrameRate)});
  for (const VideoStatsReport::Remote& remote : report.remotes) {
    onRemoteVideoStats({.uid = remote.uid,
                        .delay = static_cast<int32_t>(remote.delayMs),
                        .width = remote.width,
                        .height = remote.height,
                        .receivedBitrate = static_cast<int32_t>(remote.receivedKbps),
                        .receivedFrameRate = static_cast<int32_t>(remote.receivedFrameRate),
                        .rxStreamType = remote.streamType});
  }
}

void EventNotifier::onFirstVideoFrame(bool local, uint32_t uid, int width, int height, int elapsed) {
  log(kLogInfo, "onFirstVideoFrame %s %u resolution %d * %d, elapsed %u", local ? "local" : "remote", uid,
      width, height, elapsed);
  // The uid reaches the application only for remote frames; for a local one it is merely logged.
  if (local) {
    onFirstLocalVideoFrame(width, height, elapsed);
  } else {
    onFirstRemoteVideoFrame(uid, width, height, elapsed);
  }
}

}  // namespace vocta::rtc
