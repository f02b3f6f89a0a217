/*
 * Checks the trip of an event from the reporting call through its record to the application's
 * handler. Most tests use ReplayingHandler, which replays on the caller's own stack, so results
 * can be read as soon as the report returns. The queue with its real thread is tested once, with a
 * handler that blocks on promises to fix the timing. The remaining checks cover the exact bytes of
 * records, the rights of extended handlers and the stopped flag.
 */
#include "context/event_queue.h"

#include <gmock/gmock.h>

#include <functional>
#include <future>
#include <vector>

#include "context/test_event_handler.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Replays every event at once.
class ReplayingHandler : public QueuedEventHandler {
 public:
  ReplayingHandler(IRtcEngineEventHandler& handler, bool isExHandler)
      : m_application(&handler, isExHandler) {}

 private:
  // Takes the place of the worker: no thread is involved, but the record goes through the same
  // replayEvent.
  void queue(EngineEventId eventId, std::string record) override {
    replayEvent(m_application, eventId, record);
  }

  ApplicationHandler m_application;
};

using Handler = IRtcEngineEventHandler;

// The values all differ, so two fields swapped between packing and unpacking would show up in the
// comparison.
constexpr RtcStats kStats = {.duration = 1,
                             .txBytes = 2,
                             .rxBytes = 3,
                             .txKBitrate = 4,
                             .rxKBitrate = 5,
                             .rxAudioKBitrate = 6,
                             .txAudioKBitrate = 7,
                             .rxVideoKBitrate = 8,
                             .txVideoKBitrate = 9,
                             .users = 10};

TEST(EventQueueTest, EventsArriveAsTheyWereReported) {
  constexpr AudioVolumeInfo kSpeakers[] = {{1, 200}, {2, 90}};
  // Each entry is run twice, once straight on a noting handler and once through a record, and both
  // must note the same lines. The values are picked for what could get lost: a uid above the
  // signed 32-bit range, negative numbers, a null message, and data with zero bytes inside.
  const std::function<void(Handler&)> events[] = {
      [](Handler& h) { h.onJoinChannelSuccess("demo", 7, 250); },
      [](Handler& h) { h.onRejoinChannelSuccess("demo", 7, 250); },
      [](Handler& h) { h.onWarning(103, nullptr); },
      [](Handler& h) { h.onError(1002, "start call error"); },
      [](Handler& h) { h.onAudioQuality(3000000000, 2, 300, 4); },
      [&](Handler& h) { h.onAudioVolumeIndication(kSpeakers, 2, 150); },
      [](Handler& h) { h.onAudioVolumeIndication(nullptr, 0, 40); },
      [](Handler& h) { h.onRtcStats(kStats); },
      [](Handler& h) { h.onAudioDeviceStateChanged("mic", 0, 1); },
      [](Handler& h) { h.onAudioMixingFinished(); },
      [](Handler& h) { h.onVideoDeviceStateChanged("camera", 3, 1); },
      [](Handler& h) { h.onNetworkQuality(7, 1, 6); },
      [](Handler& h) { h.onLastmileQuality(5); },
      [](Handler& h) { h.onFirstLocalVideoFrame(640, 360, 12); },
      [](Handler& h) { h.onFirstRemoteVideoDecoded(7, 640, 360, 12); },
      [](Handler& h) { h.onFirstRemoteVideoFrame(7, 640, 360, 12); },
      [](Handler& h) { h.onUserJoined(7, -1); },
      [](Handler& h) { h.onUserOffline(7, kUserDropped); },
      [](Handler& h) { h.onUserMuteAudio(7, true); },
      [](Handler& h) { h.onUserMuteVideo(7, false); },
      [](Handler& h) { h.onUserEnableVideo(7, true); },
      [](Handler& h) { h.onApiCallExecuted("rtc.api.leave_channel", 18); },
      [](Handler& h) {
        h.onLocalVideoStats({400, 15});
      },
      [](Handler& h) {
        h.onRemoteVideoStats({7, 1, 2, 3, 4, 5, -1});
      },
      [](Handler& h) { h.onCameraReady(); },
      [](Handler& h) { h.onVideoStopped(); },
      [](Handler& h) { h.onConnectionLost(); },
      [](Handler& h) { h.onConnectionInterrupted(); },
      [](Handler& h) { h.onRefreshRecordingServiceStatus(2); },
      [](Handler& h) { h.onStreamMessage(7, 49153, "a\0b", 3); },
      [](Handler& h) { h.onStreamMessageError(7, 49153, 112, 3, 4); },
      [](Handler& h) { h.onMediaEngineLoadSuccess(); },
      [](Handler& h) { h.onMediaEngineStartCallSuccess(); },
      [](Handler& h) { h.onRequestChannelKey(); },
      [](Handler& h) { h.onAudioTransportQuality(7, 32, 100, 1); },
      [](Handler& h) { h.onVideoTransportQuality(7, 400, 100, 1); },
      [](Handler& h) { h.onRawMessage("\1\0\2", 3); },
  };
  NotingHandler expected, heard;
  // Extended, because the transport qualities and raw messages in the list would otherwise not be
  // replayed.
  ReplayingHandler queue(heard, true);
  for (const auto& event : events) {
    event(expected);
    event(queue);
  }
  // Compared in one go, so a missing, doubled or reordered event fails as well as a changed value.
  EXPECT_EQ(heard.take(), expected.take());
}

TEST(EventQueueTest, LeavingTellsOfTheWholeCallOnly) {
  NotingHandler application;
  ReplayingHandler(application, false).onLeaveChannel(kStats);
  // The four zeros are the rates of audio and video, set to 6 through 9 in kStats but left out
  // when leaving.
  EXPECT_THAT(application.take(), ElementsAre("leave 1 2 3 4 5 0 0 0 0 10"));
}

// Extended handlers of applications read the records, byte for byte.
TEST(EventQueueTest, RecordLayouts) {
  // Numbers are stored with the low byte first and without padding, and the leading two bytes
  // count the whole record including themselves. For the join that is 2 for the length, 2 + 4 for
  // "demo" with its own length, 4 for the uid, 4 for the elapsed time and 1 for the flag: 17. A
  // change of these bytes breaks applications that parse them.
  const struct {
    std::function<void(Handler&)> event;
    std::vector<uint8_t> record;
  } rows[] = {
      {[](Handler& h) { h.onJoinChannelSuccess("demo", 7, 250); },
       {17, 0, 4, 0, 'd', 'e', 'm', 'o', 7, 0, 0, 0, 250, 0, 0, 0, 1}},
      {[](Handler& h) { h.onRtcStats(kStats); },
       {42, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 5, 0,  7, 0, 6,
        0,  9, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 10, 0, 0, 0}},
      {[](Handler& h) { h.onAudioTransportQuality(7, 32, 100, 2); },
       {15, 0, 1, 7, 0, 0, 0, 32, 0, 0, 0, 100, 0, 2, 0}},
      {[](Handler& h) { h.onAudioVolumeIndication(nullptr, 3, 40); }, {8, 0, 40, 0, 0, 0, 0, 0}},
      {[](Handler& h) { h.onCameraReady(); }, {'n', 'o', 'n', 'e'}},
  };
  NotingHandler application;
  ReplayingHandler queue(application, true);
  for (const auto& row : rows) {
    row.event(queue);
    // The camera event has no record, and the noting handler shows that null as "none".
    EXPECT_EQ(std::vector<uint8_t>(application.lastRecord.begin(), application.lastRecord.end()), row.record);
  }
}

TEST(EventQueueTest, ExtendedHandlersMayKeepAnEventAndOthersNeverSeeTheExtendedOnes) {
  NotingHandler extended;
  // The handler claims the join in onEvent, so the operation itself must not be called any more.
  extended.consumedEvent = kEventJoinChannel;
  ReplayingHandler(extended, true).onJoinChannelSuccess("demo", 7, 250);
  EXPECT_THAT(extended.take(), IsEmpty());

  NotingHandler plain;
  // This has no effect on a plain handler: it is never asked through onEvent, so the user's
  // joining is still heard.
  plain.consumedEvent = kEventUserJoined;
  ReplayingHandler queue(plain, false);
  queue.onAudioTransportQuality(7, 32, 100, 2);
  queue.onVideoTransportQuality(7, 32, 100, 2);
  queue.onRawMessage("x", 1);
  queue.onUserJoined(7, 0);
  EXPECT_THAT(plain.take(), ElementsAre("user joined 7 0"));
}

// The first event blocks the notification thread while 1,499 qualities and one final event pile
// up. Of these 1,500 the newest 1,001 stay: the final one and the qualities from 500 to 1499,
// which makes 1,000.
TEST(EventQueueTest, ASlowApplicationGetsTheNewestEventsInOrder) {
  struct SlowHandler : IRtcEngineEventHandler {
    void onCameraReady() override {
      // Tells the test that the thread is inside the handler, then holds it there until goOn is
      // set. A promise can be set only once, so the test must report this event a single time.
      busy.set_value();
      goOn.get_future().wait();
    }
    void onLastmileQuality(int quality) override { heard.push_back(quality); }
    void onVideoStopped() override { done.set_value(); }

    std::promise<void> busy, goOn, done;
    std::vector<int> heard;
  } application;
  NotificationThreadEventHandler events(&application, false);
  events.onCameraReady();
  // Without this wait the camera event might still be in the queue and be counted or pushed out
  // with the rest.
  application.busy.get_future().wait();
  for (int i = 1; i < 1500; ++i) events.onLastmileQuality(i);
  events.onVideoStopped();
  EXPECT_EQ(events.getQueueStats().waiting, 1001u);
  application.goOn.set_value();
  // The final event is replayed after the qualities, so once it has come the list is complete.
  application.done.get_future().wait();
  events.stopNotificationThread(true);  // the handler may still be returning
  ASSERT_EQ(application.heard.size(), 1000u);
  EXPECT_EQ(application.heard.front(), 500);
  EXPECT_EQ(application.heard.back(), 1499);
}

// The application may release the engine in the middle of an event, and delete the handler then.
TEST(EventQueueTest, NothingIsCalledOnceStopped) {
  struct ReleasingHandler : NotingHandler {
    bool onEvent(int, const std::string*) override {
      // Stands for an application that releases the engine inside onEvent. Returning false leaves
      // the event unclaimed, so it is the second look at stopped in replayEvent that keeps the
      // camera operation from being called.
      application.stopped = true;
      return false;
    }
    // Must be extended, or onEvent would not be asked and the flag never set.
    ApplicationHandler application{this, true};
  } handler;
  replayEvent(handler.application, kEventCameraReady, "");
  EXPECT_THAT(handler.take(), IsEmpty());
}

}  // namespace
}  // namespace vocta::rtc
