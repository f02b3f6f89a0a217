/*
 * Runs the notifier inside a real RtcContext and CallContext, with a mocked call manager, and
 * checks the lines that a noting handler writes down for the application. Each test reports
 * through the notifier or fires the call's signals, then compares what was heard or what was left
 * in the counters. Reports cross the notification thread, so heard() must be called to wait for
 * them, and it also clears what came before. Most tests call joinChannel() first, because user
 * events and the quality report depend on the joined state.
 */
#include "context/event_notifier.h"

#include <gmock/gmock.h>

#include <array>

#include "common/errors.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_event_handler.h"
#include "context/video_stats_report.h"
#include "protocol/call_events.h"
#include "protocol/vos_messages.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;
using testing::NiceMock;
using testing::Return;
using testing::StartsWith;

class EventNotifierTest : public testing::Test {
 protected:
  // The notifier under test is the context's own, so it is already wired to the CallContext
  // installed here.
  EventNotifierTest() : context(nullptr, settings(), services()), notifier(context.eventNotifier()) {
    context.resetTaskContext(std::make_unique<CallContext>(context, ""));
  }

  CallContext& call() { return *context.getTaskContext(); }

  // Joins with fixed values that reappear in expected lines as "demo 7". The joined state is then
  // set by hand.
  void joinChannel() {
    JoinChannelCommand request;
    request.timeMs = 1;
    request.channelKey = "key";
    request.channelName = "demo";
    request.uid = 7;
    ASSERT_EQ(call().joinChannel(request), 0);
    call().setJoined(true);
  }

  // What the application heard since the last time.
  std::vector<std::string> heard() {
    // The queue keeps its order, so once this marker arrives everything reported earlier has
    // arrived too. The marker itself is then taken off the end.
    notifier.onCameraReady();
    std::vector<std::string> heard = application.waitFor("camera ready");
    heard.pop_back();
    return heard;
  }

  // The order of the members matters: the context is given the address of the handler and a span
  // over the counters, so both must be built before it and destroyed after it.
  NotingHandler application;
  std::array<int32_t, 38> counters{};
  RtcContext context;
  EventNotifier& notifier;

 private:
  RtcEngineContextEx settings() {
    RtcEngineContextEx settings;
    settings.eventHandler = &application;
    // Transport quality goes to extended handlers alone, so the "a 9 32 100 3" line below depends
    // on this flag.
    settings.isExHandler = true;
    settings.appId = "app";
    return settings;
  }

  CallServices services() {
    CallServices services;
    services.callManager = [this](CallContext&) {
      auto manager = std::make_unique<NiceMock<MockCallManager>>();
      // The span refers to the fixture's array, so a code noted in the report can be read back
      // from counters.
      ON_CALL(*manager, reportCounters).WillByDefault(Return(std::span(counters)));
      return manager;
    };
    return services;
  }
};

// Of two links in a row only the first is told. An interruption turns the next join into a rejoin,
// and leaving makes it a plain join again. The lines are matched by their start because the
// elapsed time varies.
TEST_F(EventNotifierTest, TellsAJoinFromARejoin) {
  joinChannel();
  heard();
  notifier.onJoinChannelSuccess();
  notifier.onJoinChannelSuccess();
  notifier.onConnectionInterrupted();
  notifier.onJoinChannelSuccess();
  notifier.onJoinChannelSuccess();
  notifier.onLeaveChannel({});
  notifier.onJoinChannelSuccess();
  EXPECT_THAT(heard(), ElementsAre(StartsWith("join demo 7 "), "interrupted", StartsWith("rejoin demo 7 "),
                                   StartsWith("leave"), StartsWith("join demo 7 ")));
}

TEST_F(EventNotifierTest, SortsTheDirectorysAnswers) {
  VocsResult result;
  // 0 is no event at all, 103 comes out as a warning and 101 as an error.
  for (int error : {0, 103, 101}) {
    result.error = error;
    call().signals().vocsResult(result);
  }
  EXPECT_THAT(heard(), ElementsAre("warning 103 null", "error 101 null"));

  result.error = kErrorInvalidChannelKey;
  call().signals().vocsResult(result);
  EXPECT_THAT(heard(), ElementsAre("error 110 null", "request key"));
  // With the connection aborted the same error is still reported, but no new key is asked for.
  call().session().connectionState = ConnectionState::kAborted;
  call().signals().vocsResult(result);
  EXPECT_THAT(heard(), ElementsAre("error 110 null"));
}

TEST_F(EventNotifierTest, NotesTheLastCodeForTheQualityReport) {
  joinChannel();
  notifier.onError(kErrorDecrypt, nullptr);
  EXPECT_EQ(counters.back(), kErrorDecrypt);
  // Once the call isn't joined, kErrorFailed leaves the last counter as it was, while
  // kErrorOpenChannelTimedOut is still noted.
  call().setJoined(false);
  notifier.onError(kErrorFailed, nullptr);
  EXPECT_EQ(counters.back(), kErrorDecrypt);
  notifier.onWarning(kErrorOpenChannelTimedOut, nullptr);
  EXPECT_EQ(counters.back(), kErrorOpenChannelTimedOut);
}

TEST_F(EventNotifierTest, SilenceIsForApiResultsAlone) {
  {
    // The nested scope must put back true when it ends, not false, or the next API result would be
    // heard. The warning passes in spite of the silence.
    const EventNotifier::SilentScope silent(notifier, true);
    { const EventNotifier::SilentScope nested(notifier, false); }
    notifier.onApiCallExecuted("rtc.api.rate", 0);
    notifier.onWarning(103, nullptr);
  }
  // The negative result -2 reaches the application as the positive error 2.
  notifier.onApiCallExecuted("rtc.api.rate", -2);
  EXPECT_THAT(heard(), ElementsAre("warning 103 null", "api rtc.api.rate 2"));
}

TEST_F(EventNotifierTest, GradesHowUsersAreHeard) {
  joinChannel();
  heard();
  VosAudioReceiveReport report;
  report.user = 9;
  // The rows sit on both sides of the bounds: no loss gives grade 1, 1 to 10 percent grade 2, 11
  // starts grade 3, 50 is still 4 and 51 is 5.
  const struct {
    uint16_t lost;
    const char* event;
  } rows[] = {{0, "audio quality 9 1 0 0"},   {1, "audio quality 9 2 0 1"},   {10, "audio quality 9 2 0 10"},
              {11, "audio quality 9 3 0 11"}, {50, "audio quality 9 4 0 50"}, {51, "audio quality 9 5 0 51"}};
  for (const auto& row : rows) {
    report.lostPercent = row.lost;
    call().signals().audioStats(report);
    EXPECT_THAT(heard(), ElementsAre(row.event));
  }
}

TEST_F(EventNotifierTest, HearsTheCallWhileItLasts) {
  CallSignals& signals = call().signals();
  signals.peerOnline(9, 100);
  joinChannel();
  heard();

  PeerNetStat network;
  network.bitrateKbps = 32;
  network.jitter95 = 20;
  // The delay told is this one plus the jitter: 80 + 20 = 100. The same statistics are signalled
  // twice but heard once, since the parameter is off the first time.
  network.delay = 80;
  network.loss = 3;
  signals.peerAudioTransportStats(9, network);
  context.parameterRegistry().setParameters(R"({"rtc.transport_quality_indication": true})", false, true);
  signals.peerAudioTransportStats(9, network);

  signals.peerOnline(9, 100);
  signals.firstVideoFrame(false, 9, 640, 360, 12);
  signals.videoStats(std::make_shared<VideoStatsReport>(
      VideoStatsReport{.sentKbps = 400, .sentFrameRate = 15, .remotes = {{9, 1, 2, 3, 4, 5, 0}}}));
  signals.peerOffline(9, kUserQuit);
  call().setJoined(false);
  // User 10 goes offline after the joined state is cleared, so no line is expected for it.
  signals.peerOffline(10, kUserQuit);
  EXPECT_THAT(heard(), ElementsAre("a 9 32 100 3", "user joined 9 100", "remote frame 9 640 360 12",
                                   "local video 400 15", "remote video 9 1 4 5 2 3 0", "user offline 9 0"));

  // After leaving, the signals object can still be fired, but the notifier no longer passes the
  // event on.
  call().leaveChannel();
  heard();
  signals.peerOnline(9, 100);
  EXPECT_THAT(heard(), ElementsAre());
}

}  // namespace
}  // namespace vocta::rtc
