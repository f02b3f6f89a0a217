#include <functional>
#include <future>

#include "objc/testing/kit_fixture.h"

vocta::rtc::IRtcEngine* createVoctaRtcEngine() {
  auto* const engine = new vocta::rtc::ScriptedEngine;
  ON_CALL(*engine, release).WillByDefault([engine](bool) { delete engine; });
  return engine;
}

namespace vocta::rtc {
namespace {

using namespace ::testing;
using KitTest = KitFixture;

constexpr NSUInteger kWideUid = 0x1'0000'0007;

TEST_F(KitTest, MethodsWriteTheirParameters) {
  const auto writes = [&](int result, const std::string& json) {
    EXPECT_EQ(result, 0) << json;
    EXPECT_EQ(engine().takeWritten(), json);
  };
  writes([m_kit startRecordingService:@"k"], R"({"rtc.api.start_recording_service":"k"})");
  writes([m_kit stopRecordingService:@"k"], R"({"rtc.api.stop_recording_service":"k"})");
  writes([m_kit refreshRecordingServiceStatus], R"({"rtc.api.query_recording_service_status":true})");
  writes([m_kit setParameters:@"no JSON"], "no JSON");
  writes([m_kit setLogFile:@"a.log"], R"({"rtc.log_file":"a.log"})");
  writes([m_kit setLogFilter:NSUIntegerMax], R"({"rtc.log_filter":34831})");
  writes([m_kit muteLocalAudioStream:YES], R"({"rtc.audio.mute_me":true,"che.audio.mute_me":true})");
  writes([m_kit muteRemoteAudioStream:kWideUid mute:YES], R"({"rtc.audio.mute_peer":{"uid":7,"mute":true}})");
  writes([m_kit enableAudioVolumeIndication:-200 smooth:3],
         R"({"che.audio.volume_indication":{"interval":0,"smooth":3}})");
  writes(
      [m_kit startAudioMixing:@"a\"b\\c\n" loopback:YES replace:NO cycle:-1],
      R"({"che.audio.start_file_as_playout":{"filePath":"a\"b\\c\n","loopback":true,"replace":false,"cycle":-1}})");
  writes([m_kit setLocalRenderMode:2], R"({"che.video.render_mode":{"uid":0,"mode":2}})");
  writes([m_kit switchView:1 andAnother:2], R"({"che.video.switch_view_by_uid":{"uid1":1,"uid2":2}})");
  writes([m_kit switchCamera], R"({"che.video.local.camera_index":0})");
  writes([m_kit switchCamera], R"({"che.video.local.camera_index":1})");
  writes([m_kit enableLocalVideoSend:true], R"({"rtc.video.mute_me":false,"che.video.local.send":true})");
  writes([m_kit muteLocalVideoStream:YES], R"({"rtc.video.mute_me":true,"che.video.local.send":false})");
  writes([m_kit setRemoteVideoStream:7 type:1],
         R"({"rtc.video.set_remote_video_stream":{"uid":7,"stream":1}})");
  writes([m_kit enableRemoteVideo:NO andUid:7], R"({"che.video.peer.receive":{"enabled":false,"uid":7}})");
  writes([m_kit stopRemoteVideo:4000000000], R"({"che.video.peer.stop_render":-294967296})");
  writes([m_kit startPlayingStream:@"url"], R"({"rtc.api.video.start_play_stream":"url"})");
  writes([m_kit enableRecap:-5], R"({"che.audio.recap.interval":0})");
  writes([m_kit setDeviceVolume:0 volume:255], R"({"che.audio.input.volume":255})");
  writes([m_kit setDevice:0 deviceId:@"4"], R"({"che.audio.set_recording_device":"4"})");
  writes([m_kit setDevice:3 deviceId:@"eye"], R"({"che.video.local.camera_id":"eye"})");
  writes([m_kit startRecordingDeviceTest:0], R"({"che.audio.test.start_recording_device":0})");
  writes([m_kit stopRecordingDeviceTest], R"({"che.audio.test.stop_recording_device":true})");
  writes([m_kit startPlaybackDeviceTest:@"a.wav"], R"({"che.audio.test.start_playback_device":"a.wav"})");
  writes([m_kit stopPlaybackDeviceTest], R"({"che.audio.test.stop_playback_device":true})");
}

TEST_F(KitTest, AMixingPathHasRoomFor452Letters) {
  for (const auto& [length, result] : {std::pair(452, 0), std::pair(453, -2)}) {
    NSString* const path = [@"" stringByPaddingToLength:length withString:@"a" startingAtIndex:0];
    EXPECT_EQ([m_kit startAudioMixing:path loopback:YES replace:NO cycle:-1], result);
  }
}

TEST_F(KitTest, MissingArgumentsNeverReachTheEngine) {
  for (NSString* text : {static_cast<NSString*>(nil), static_cast<NSString*>(@"")}) {
    EXPECT_EQ([m_kit joinChannelByKey:nil channelName:text info:nil uid:0 joinSuccess:nil], -102);
    EXPECT_EQ([m_kit startPlayingStream:text], 2);
    EXPECT_THAT(std::vector({[m_kit renewChannelKey:text], [m_kit startRecordingService:text],
                             [m_kit stopRecordingService:text], [m_kit setParameters:text],
                             [m_kit setLogFile:text], [m_kit startAudioRecording:text],
                             [m_kit startAudioMixing:text loopback:NO replace:NO cycle:1],
                             [m_kit setDevice:1 deviceId:text], [m_kit startPlaybackDeviceTest:text],
                             [m_kit setProfile:text merge:NO],
                             [m_kit sendStreamMessage:1 data:[text dataUsingEncoding:NSUTF8StringEncoding]]}),
                Each(-2));
  }
  id nothing = nil;
  NSInteger* nowhere = nullptr;
  EXPECT_THAT(
      std::vector({[m_kit rate:nothing rating:1 description:nil], [m_kit complain:nothing description:nil],
                   [m_kit createDataStream:nowhere reliable:NO ordered:NO], [m_kit setupRemoteVideo:nothing],
                   [m_kit startCaptureDeviceTest:nothing], [m_kit sendReportData:nothing type:1],
                   [m_kit setDevice:2 deviceId:@"4"], [m_kit setDeviceVolume:1 volume:256],
                   [m_kit setDeviceVolume:1 volume:-1], [m_kit setDeviceVolume:3 volume:1],
                   [m_kit startRecordingDeviceTest:-1]}),
      Each(-2));
  EXPECT_FALSE([m_kit getParameter:nothing args:nil] || [m_kit getParameters:nothing] ||
               [m_kit enumerateDevices:2] ||
               [m_kit makeQualityReportUrl:nothing listenerUid:1 speakerrUid:2 reportFormat:0]);
  EXPECT_STREQ([m_kit getDeviceId:2].UTF8String, "");
  EXPECT_FALSE(m_kit.padm || m_kit.pvdm);
  EXPECT_THAT(engine().written, IsEmpty());
}

TEST_F(KitTest, EmptyAndAbsentTextsDifferFromMethodToMethod) {
  EXPECT_CALL(engine(), joinChannel(IsNull(), StrEq("room"), IsNull(), 7));
  EXPECT_CALL(engine(), setClientRole(1, StrEq("")));
  EXPECT_CALL(engine(), rate(StrEq(""), 4, IsNull()));
  EXPECT_CALL(engine(), complain(StrEq("id"), StrEq("")));
  EXPECT_CALL(engine(), setEncryptionMode(IsNull()));
  EXPECT_CALL(engine(), setEncryptionSecret(IsNull()));
  EXPECT_CALL(engine(), sendReportMessage(_, 0, 3));
  [m_kit joinChannelByKey:@"" channelName:@"room" info:@"" uid:kWideUid joinSuccess:nil];
  [m_kit setClientRole:1 withKey:nil];
  [m_kit rate:@"" rating:4 description:nil];
  [m_kit complain:@"id" description:@""];
  [m_kit setEncryptionMode:@""];
  [m_kit setEncryptionSecret:@""];
  [m_kit sendReportData:[NSData data] type:3];
}

TEST_F(KitTest, OnlyARefusedNameLeavesTheOldJoinBlock) {
  [m_kit startEchoTest:^(NSString*, NSUInteger, NSInteger){
  }];
  [m_kit joinChannelByKey:nil channelName:@"" info:nil uid:0 joinSuccess:nil];
  EXPECT_TRUE(m_kit.joinSuccessBlock);
  EXPECT_CALL(engine(), joinChannel).WillOnce(Return(-102));
  EXPECT_EQ([m_kit joinChannelByKey:nil channelName:@"*" info:nil uid:0 joinSuccess:nil], -102);
  EXPECT_FALSE(m_kit.joinSuccessBlock);
}

TEST_F(KitTest, TheLocalCanvasIsAlwaysUserZero) {
  VoctaRtcVideoCanvas* const canvas = [[VoctaRtcVideoCanvas new] autorelease];
  canvas.uid = 9;
  canvas.renderMode = 2;
  EXPECT_CALL(engine(), setVideoCanvas(FieldsAre(nullptr, 2, 0, nullptr)));
  EXPECT_CALL(engine(), setVideoCanvas(FieldsAre(nullptr, 1, 0, nullptr)));
  [m_kit setupLocalVideo:canvas];
  [m_kit setupLocalVideo:nil];
}

TEST_F(KitTest, AnswersAreUtf8) {
  engine().answers.insert(
      {{"k:x", R"("Köln")"}, {"che.audio.enum_playback", "[[0,\"4\",\"K\xf6ln am Rhein\"]]"}});
  EXPECT_STREQ([m_kit getParameter:@"k" args:@"x"].UTF8String, R"("Köln")");
  EXPECT_STREQ([m_kit getParameters:@"[\"k:x\"]"].UTF8String, R"({"k":"Köln"})");
  EXPECT_STREQ([m_kit enumerateDevices:1].firstObject.deviceName.UTF8String, "Köln am Rhein");
  EXPECT_TRUE([[m_kit enumerateDevices:0] isEqual:[NSArray array]]);
}

TEST_F(KitTest, OnlyTheFirstCallSeesThatAManagerFailed) {
  engine().answers["rtc.addref_media_engine"] = "-3";
  EXPECT_EQ([m_kit stopPlaybackDeviceTest], -1);
  EXPECT_EQ([m_kit stopPlaybackDeviceTest], 0);
  EXPECT_EQ([m_kit initVdm], -3);
  EXPECT_EQ([m_kit initVdm], 0);
}

TEST_F(KitTest, DestroyEndsThePartsInOrderAndLeavesAKitThatRefuses) {
  [m_kit switchCamera];
  [m_kit initAdm];
  VoctaRtcEngineKit* const kit = m_kit;
  ScriptedEngine* const ending = &engine();
  ON_CALL(*ending, release(true)).WillByDefault([=](bool) {
    EXPECT_TRUE(kit.destroying && !kit.padm && kit.eventHandler);
    delete ending;
  });
  [VoctaRtcEngineKit destroy];

  NSInteger stream = 5;
  EXPECT_THAT(std::vector({[kit enableVideo],
                           [kit playRecap],
                           [kit stopRecordingDeviceTest],
                           [kit createDataStream:&stream reliable:NO ordered:NO]}),
              Each(-7));
  EXPECT_EQ(stream, 0);
  EXPECT_EQ([kit setViewOrietation:1], 7);
  EXPECT_EQ([kit enableMainQueueDispatch:NO], 7);
  EXPECT_TRUE(kit.isDispatchedMainQueue);
  EXPECT_FALSE([kit getCallId] || [kit enumerateDevices:1] || kit.voctaRtcEngineDelegate || kit.eventHandler);
  EXPECT_EQ([VoctaRtcEngineKit sharedEngineWithAppId:@"app" delegate:nil].cameraIndex, 1);
}

TEST_F(KitTest, ThreadsShareOneKit) {
  [VoctaRtcEngineKit destroy];
  const auto take = [] {
    @autoreleasepool {
      return static_cast<void*>([VoctaRtcEngineKit sharedEngineWithAppId:@"app"
                                                                   error:^(NSInteger){
                                                                   }]);
    }
  };
  auto other = std::async(std::launch::async, take);
  void* const mine = take();
  EXPECT_EQ(mine, other.get());
  EXPECT_FALSE([VoctaRtcEngineKit sharedEngineWithAppId:@"other" error:nil].errorBlock);
}

}  // namespace
}  // namespace vocta::rtc
