#include <functional>
#include <thread>

#include "objc/testing/kit_fixture.h"

namespace vocta::rtc {
namespace {

using namespace ::testing;
using Handler = IRtcEngineEventHandler;

// Calls the slot with copies of the arguments, which are gone when it returns.
std::function<void(Handler&)> slot(auto operation, auto... arguments) {
  return [=](Handler& handler) {
    std::apply([&](auto... copies) { (handler.*operation)(copies...); }, std::tuple(arguments...));
  };
}

constexpr RtcStats kStats = {5, 6, 7, 8, 9, 10, 11, 12, 13, 14};
constexpr RtcStats kShortCall = {0, 6, 7, 8, 9, 10, 11, 12, 13, 14};
constexpr AudioVolumeInfo kSpeakers[] = {{3, 30}, {1, 10}, {2, 20}};
constexpr const char* kNoText = nullptr;

const struct {
  std::function<void(Handler&)> call;
  const char* toDelegate;         // null for nobody
  const char* toBlock = nullptr;  // null when it has none
} kSlots[] = {
    {slot(&Handler::onJoinChannelSuccess, "room", 4000000000u, -2), "didJoinChannel room 4000000000 -2",
     "join room 4000000000 -2"},
    {slot(&Handler::onJoinChannelSuccess, "", 1u, 2), "didJoinChannel  1 2", "join  1 2"},
    {slot(&Handler::onJoinChannelSuccess, kNoText, 1u, 2), nullptr},
    {slot(&Handler::onRejoinChannelSuccess, "room", 1u, 2), "didRejoinChannel room 1 2", "rejoin room 1 2"},
    {slot(&Handler::onWarning, 3, kNoText), "didOccurWarning 3"},
    {slot(&Handler::onWarning, 0, kNoText), nullptr},
    {slot(&Handler::onError, 4, kNoText), "didOccurError 4", "error 4"},
    {slot(&Handler::onError, 0, kNoText), nullptr},
    {slot(&Handler::onAudioQuality, 1u, 2, 3, 4), "audioQualityOfUid 1 2 3 4", "audio quality 1 2 3 4"},
    {slot(&Handler::onAudioVolumeIndication, &kSpeakers[0], 3u, 9),
     "reportAudioVolumeIndicationOfSpeakers (3,30)(1,10)(2,20) 9", "volumes (3,30)(1,10)(2,20) 9"},
    {slot(&Handler::onAudioVolumeIndication, &kSpeakers[0], 0u, 9), nullptr},
    {slot(&Handler::onAudioVolumeIndication, nullptr, 1u, 9), nullptr},
    {slot(&Handler::onLeaveChannel, kStats), "didLeaveChannelWithStats (5,6,7,0,0,0,0,14)",
     "leave (5,6,7,0,0,0,0,14)"},
    {slot(&Handler::onLeaveChannel, kShortCall), "didLeaveChannelWithStats (0,0,0,0,0,0,0,0)",
     "leave (0,0,0,0,0,0,0,0)"},
    {slot(&Handler::onRtcStats, kStats), "reportRtcStats (5,6,7,11,10,13,12,14)",
     "stats (5,6,7,11,10,13,12,14)"},
    {slot(&Handler::onAudioDeviceStateChanged, "4", 1, 0), "device 4 1 0"},
    {slot(&Handler::onAudioDeviceStateChanged, "", 1, 0), nullptr},
    {slot(&Handler::onAudioMixingFinished), "rtcEngineMediaEngineDidAudioMixingFinish"},
    {slot(&Handler::onVideoDeviceStateChanged, "eye", 3, 1), "device eye 3 1"},
    {slot(&Handler::onVideoDeviceStateChanged, kNoText, 3, 1), nullptr},
    {slot(&Handler::onNetworkQuality, 1u, 2, 3), "networkQuality 1 2 3", "network 1 2 3"},
    {slot(&Handler::onLastmileQuality, 5), "lastmileQuality 5", "last mile 5"},
    {slot(&Handler::onFirstLocalVideoFrame, 2, 3, 4), "firstLocalVideoFrameWithSize (2,3) 4", "local 2 3 4"},
    {slot(&Handler::onFirstRemoteVideoDecoded, 1u, 2, 3, 4), "firstRemoteVideoDecodedOfUid 1 (2,3) 4",
     "decoded 1 2 3 4"},
    {slot(&Handler::onFirstRemoteVideoFrame, 1u, 2, 3, 4), "firstRemoteVideoFrameOfUid 1 (2,3) 4",
     "shown 1 2 3 4"},
    {slot(&Handler::onUserJoined, 1u, 2), "didJoinedOfUid 1 2", "joined 1 2"},
    {slot(&Handler::onUserOffline, 7u, 2), "didOfflineOfUid 7 2", "offline 7"},
    {slot(&Handler::onUserMuteAudio, 7u, true), "didAudioMuted 1 7", "audio muted 7 1"},
    {slot(&Handler::onUserMuteVideo, 7u, false), "didVideoMuted 0 7", "video muted 7 0"},
    {slot(&Handler::onUserEnableVideo, 7u, true), "didVideoEnabled 1 7"},
    {slot(&Handler::onApiCallExecuted, "rtc.x", 22), "didApiCallExecute rtc.x 22"},
    {slot(&Handler::onApiCallExecuted, kNoText, 22), nullptr},
    {slot(&Handler::onLocalVideoStats, LocalVideoStats{400, 15}), "localVideoStats (400,15)", "sent 400 15"},
    {slot(&Handler::onRemoteVideoStats, RemoteVideoStats{1, 2, 3, 4, 5, 6, -7}),
     "remoteVideoStats (1,2,3,4,5,6,-7)", "received 1 2 5 6"},
    {slot(&Handler::onCameraReady), "rtcEngineCameraDidReady", "camera"},
    {slot(&Handler::onVideoStopped), "rtcEngineVideoDidStop"},
    {slot(&Handler::onConnectionLost), "rtcEngineConnectionDidLost", "lost"},
    {slot(&Handler::onConnectionInterrupted), "rtcEngineConnectionDidInterrupted"},
    {slot(&Handler::onRefreshRecordingServiceStatus, 2), "didRefreshRecordingServiceStatus 2"},
    {[](Handler& handler) { handler.onStreamMessage(1, 2, std::string(20, 'x').data(), 3); },
     "receiveStreamMessageFromUid 1 2 xxx"},
    {slot(&Handler::onStreamMessage, 1u, 2, "x", 0), nullptr},
    {slot(&Handler::onStreamMessageError, 1u, 2, 3, 4, 5), "didOccurStreamMessageErrorFromUid 1 2 3 4 5"},
    {slot(&Handler::onMediaEngineLoadSuccess), "rtcEngineMediaEngineDidLoaded"},
    {slot(&Handler::onMediaEngineStartCallSuccess), "rtcEngineMediaEngineDidStartCall"},
    {slot(&Handler::onRequestChannelKey), "rtcEngineRequestChannelKey"},
    {slot(&Handler::onAudioTransportQuality, 1u, 2u, 3, 4), nullptr},
    {slot(&Handler::onVideoTransportQuality, 1u, 2u, 3, 4), nullptr},
};

class EventHandlerTest : public KitFixture {
 protected:
  // Converts to a block of any type, which notes its arguments under the name.
  struct Noting {
    Journal* journal;
    const char* name;

    template <class... Values>
    using Block = void (^)(Values...);
    template <class... Values>
    OwnedBlock<Block<Values...>> like(Block<Values...>) const {
      const Noting copy = *this;
      return ^(Values... values) {
        copy.journal->note(copy.name, values...);
      };
    }
  };

  void setAllBlocks() {
#define SET(method, property, name) [m_kit method:Noting{&m_journal, name}.like(m_kit.property).get()]
    SET(setJoinSuccessBlock, joinSuccessBlock, "join");
    SET(rejoinChannelSuccessBlock, rejoinSuccessBlock, "rejoin");
    SET(setErrorBlock, errorBlock, "error");
    SET(audioQualityBlock, audioQualityBlock, "audio quality");
    SET(audioVolumeIndicationBlock, audioVolumeIndicationBlock, "volumes");
    SET(leaveChannelBlock, leaveChannelBlock, "leave");
    SET(rtcStatsBlock, rtcStatsBlock, "stats");
    SET(networkQualityBlock, networkQualityBlock, "network");
    SET(lastmileQualityBlock, lastmileQualityBlock, "last mile");
    SET(firstLocalVideoFrameBlock, firstLocalVideoFrameBlock, "local");
    SET(firstRemoteVideoDecodedBlock, firstRemoteVideoDecodedBlock, "decoded");
    SET(firstRemoteVideoFrameBlock, firstRemoteVideoFrameBlock, "shown");
    SET(userJoinedBlock, userJoinedBlock, "joined");
    SET(userOfflineBlock, userOfflineBlock, "offline");
    SET(userMuteAudioBlock, userMuteAudioBlock, "audio muted");
    SET(userMuteVideoBlock, userMuteVideoBlock, "video muted");
    SET(localVideoStatBlock, localVideoStatBlock, "sent");
    SET(remoteVideoStatBlock, remoteVideoStatBlock, "received");
    SET(cameraReadyBlock, cameraReadyBlock, "camera");
    SET(connectionLostBlock, connectionLostBlock, "lost");
    SET(mediaEngineEventBlock, mediaEngineEventBlock, "never");
#undef SET
  }

  // Runs the event as the engine does: on a thread without a pool.
  static void happen(VoctaRtcEngineKit* kit, const std::function<void(Handler&)>& event) {
    std::thread(event, std::ref(*kit.eventHandler)).join();
  }
};

TEST_F(EventHandlerTest, EverySlotReachesItsBlockOrElseTheDelegate) {
  for (const bool hasBlocks : {false, true}) {
    if (hasBlocks) setAllBlocks();
    for (const bool onMainQueue : {true, false}) {
      ASSERT_EQ([m_kit enableMainQueueDispatch:onMainQueue], 0);
      for (const auto& [call, toDelegate, toBlock] : kSlots) {
        std::vector<std::string> expected;
        if (const char* line = hasBlocks && toBlock ? toBlock : toDelegate)
          expected.push_back(line + std::string(onMainQueue ? "" : " (elsewhere)"));
        happen(m_kit, call);
        EXPECT_EQ(m_journal.take(), expected);
      }
    }
  }
}

// A join that was under way when the application left is reported after that.
TEST_F(EventHandlerTest, TheLeavesReportEndsALateJoin) {
  [m_kit leaveChannel:nil];
  happen(m_kit, slot(&Handler::onRejoinChannelSuccess, "room", 1u, 2));
  EXPECT_TRUE(m_kit.joined);
  happen(m_kit, slot(&Handler::onLeaveChannel, kStats));
  EXPECT_FALSE(m_kit.joined);
}

// It tells of its start as of a join. During a call its stop is refused.
TEST_F(EventHandlerTest, AnEchoTestIsJoinedUntilItHasStopped) {
  happen(m_kit, slot(&Handler::onJoinChannelSuccess, "", 1u, 2));
  happen(m_kit, slot(&Handler::onApiCallExecuted, "rtc.api.stop_echo_test", 5));
  EXPECT_TRUE(m_kit.joined);
  happen(m_kit, slot(&Handler::onApiCallExecuted, "rtc.api.stop_echo_test", 0));
  EXPECT_FALSE(m_kit.joined);
}

TEST_F(EventHandlerTest, DestroyingHoldsBackAllButTheStreams) {
  m_kit.destroying = YES;
  for (const auto& row : kSlots) happen(m_kit, row.call);
  EXPECT_THAT(m_journal.take(),
              ElementsAre(StartsWith("receiveStreamMessage"), StartsWith("didOccurStreamMessageError")));
  EXPECT_FALSE(m_kit.joined);
}

TEST_F(EventHandlerTest, AWaitingTaskKeepsItsReceiverBeyondDestroy) {
  @autoreleasepool {
    m_kit.voctaRtcEngineDelegate = [[[Recorder alloc] initWithJournal:&m_journal] autorelease];
    happen(m_kit, slot(&Handler::onUserJoined, 1u, 2));
    setAllBlocks();
    happen(m_kit, slot(&Handler::onUserJoined, 3u, 4));
    m_kit.userJoinedBlock = nil;
    [VoctaRtcEngineKit destroy];
  }
  EXPECT_THAT(m_journal.take(), ElementsAre("didJoinedOfUid 1 2", "joined 3 4"));
}

TEST_F(EventHandlerTest, AReleasedDelegateGetsNothing) {
  Recorder* const delegate = [[Recorder alloc] initWithJournal:&m_journal];
  m_kit.voctaRtcEngineDelegate = delegate;
  [delegate release];
  happen(m_kit, slot(&Handler::onCameraReady));
  EXPECT_THAT(m_journal.take(), IsEmpty());
  EXPECT_FALSE(m_kit.voctaRtcEngineDelegate);
}

TEST_F(EventHandlerTest, AWaitingCanvasIsSetUpInPlaceOfTheEvent) {
  VoctaRtcVideoCanvas* const canvas = [[VoctaRtcVideoCanvas new] autorelease];
  canvas.uid = 7;
  [m_kit.userViews setObject:canvas forKey:@7u];
  EXPECT_CALL(engine(), setVideoCanvas(Field(&VideoCanvas::uid, 7)));
  happen(m_kit, slot(&Handler::onFirstRemoteVideoDecoded, 7u, 2, 3, 4));
  EXPECT_THAT(m_journal.take(), IsEmpty());
  [m_kit leaveChannel:nil];
  happen(m_kit, slot(&Handler::onFirstRemoteVideoDecoded, 7u, 2, 3, 4));
  EXPECT_THAT(m_journal.take(), SizeIs(1));
}

TEST_F(EventHandlerTest, TransportQualityGoesThroughTheMainQueueToTheDelegateOfThatMoment) {
  VoctaRtcEngineKit* const kit = [[[VoctaRtcEngineKit alloc] initWithAppId:@"app"
                                                         extensionDelegate:m_recorder] autorelease];
  kit.isDispatchedMainQueue = NO;
  kit.destroying = YES;
  happen(kit, slot(&Handler::onAudioTransportQuality, 1u, 2u, 3, 4));
  happen(kit, slot(&Handler::onVideoTransportQuality, 5u, 6u, 7, 8));
  EXPECT_THAT(m_journal.take(),
              ElementsAre("audioTransportQualityOfUid 1 3 4", "videoTransportQualityOfUid 5 7 8"));
  happen(kit, slot(&Handler::onAudioTransportQuality, 1u, 2u, 3, 4));
  kit.voctaRtcEngineDelegate = nil;
  EXPECT_THAT(m_journal.take(), IsEmpty());
}

TEST_F(EventHandlerTest, TheSlotMayHoldTheLastReference) {
  VoctaRtcEngineKit* const kit = [[VoctaRtcEngineKit alloc] initEngineKitWithAppId:@"app" error:nil];
  const Weak<id> watch(kit);
  kit.isDispatchedMainQueue = NO;
  kit.errorBlock = ^(NSInteger) {
    [kit release];
  };
  happen(kit, slot(&Handler::onError, 1, kNoText));
  EXPECT_FALSE(watch.get());
}

TEST_F(EventHandlerTest, BlocksAndViewsAreReplacedWhileEventsFlow) {
  m_kit.isDispatchedMainQueue = NO;
  std::atomic<bool> isOver = false;
  std::thread events([&] {
    for (int i = 0; i < 3000; ++i) m_kit.eventHandler->onFirstRemoteVideoDecoded(1, 2, 3, 4);
    isOver = true;
  });
  while (!isOver) {
    setAllBlocks();
    [m_kit leaveChannel:nil];
    m_kit.userViews = [NSMutableDictionary dictionary];
  }
  events.join();
  EXPECT_THAT(m_journal.take(), SizeIs(3000));
}

}  // namespace
}  // namespace vocta::rtc
