// Calls as an Objective-C application makes them: through the shared library and its public headers.
#import <AppKit/AppKit.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <memory>
#include <optional>
#include <thread>

#include "objc/testing/recorder.h"
#include "platform/host.h"
#include "platform/main_loop.h"
#include "platform/simulated_audio.h"
#include "platform/simulated_camera.h"
#include "platform/simulated_views.h"
#include "rtc/device_managers.h"
#include "rtc/rtc_engine.h"
#include "testing/instruments/wav_file.h"
#include "testing/local_servers/local_servers.h"
#include "testing/sounds/sounds.h"

namespace vocta::rtc::testing {
namespace {

using namespace ::testing;
using namespace std::chrono_literals;
using Kit = VoctaRtcEngineKit;

NSString* const kAppId = @"0123456789abcdef";
constexpr NSUInteger kGuest = 4000000000;
// The calls here are cheap ones, for a machine that runs many tests at once.
NSString* const kPlainVoice = @"{\"che.audio.specify.codec\": \"G722\", \"che.audio.enable.aec\": false}";
constexpr NSInteger kSmallVideo = 0;

NSString* stringOf(const std::string& text) { return [NSString stringWithUTF8String:text.c_str()]; }

// Answers the path of a new file with a quarter of a second of sound.
NSString* toneFile(const std::string& name) {
  const std::string path = host::documentsDirectory() + "/" + name;
  std::filesystem::create_directories(host::documentsDirectory());
  writeWavFile(path, {16000, sounds::Tone(4000, 440, 16000, 8000)});
  return stringOf(path);
}

// A loudspeaker with a microphone in which somebody talks.
struct Headset {
  explicit Headset(const char* name) {
    const auto talk = [speech = sounds::Speech(48000, 1), at = size_t{0}](std::span<float> samples,
                                                                          uint64_t) mutable {
      for (float& sample : samples) sample = speech[at++ % speech.size()] / 32768.0f;
    };
    const auto listen = [this](std::span<const float> samples, uint64_t) {
      audibleBuffers += std::ranges::any_of(samples, [](float sample) { return sample != 0; });
    };
    device = simulated_audio::plugIn(
        {.name = name, .inputChannels = 1, .outputChannels = 2, .microphone = talk, .loudspeaker = listen});
  }
  ~Headset() { simulated_audio::unplug(device); }
  std::string id() const { return std::to_string(device); }

  std::atomic<int> audibleBuffers = 0;
  AudioDeviceID device;
};

class KitCallTest : public Test {
 protected:
  ~KitCallTest() override {
    [Kit destroy];
    if (m_guest) pclose(m_guest);
    simulated_camera::unplugAll();
    m_journal.take();
    [m_pool release];
  }

  Kit* sharedKit() { return [Kit sharedEngineWithAppId:kAppId delegate:m_recorder]; }

  void join(Kit* kit, NSUInteger uid) {
    [kit setParameters:[NSString
                           stringWithFormat:@"{\"rtc.vocs_list\": [\"127.0.0.1\"], \"rtc.vocs_port\": %d}",
                                            m_servers.directoryPort()]];
    [kit setParameters:kPlainVoice];
    ASSERT_EQ([kit joinChannelByKey:nil channelName:@"room" info:nil uid:uid joinSuccess:nil], 0);
    ASSERT_TRUE(comes("didJoinChannel room " + std::to_string(uid)));
  }

  void leave(Kit* kit) {
    [kit leaveChannel:nil];
    ASSERT_TRUE(comes("didLeaveChannelWithStats"));
  }

  // The other party is a process of its own, and leaves when its output is closed.
  void joinWithVideo(Kit* kit) {
    const std::string arguments =
        std::to_string(m_servers.directoryPort()) + " " + std::to_string(kGuest) + " {} ''";
    m_guest = popen(("exec \"" VIDEO_GUEST "\" " + arguments).c_str(), "re");
    simulated_camera::plugIn({.maxFrameRates = {5}});
    [kit setVideoProfile:kSmallVideo swapWidthAndHeight:NO];
    [kit enableVideo];
    join(kit, 1);
    VoctaRtcVideoCanvas* const canvas = [[VoctaRtcVideoCanvas new] autorelease];
    canvas.view = static_cast<NSView*>(m_view.handle());
    canvas.uid = kGuest;
    canvas.renderMode = 1;
    ASSERT_TRUE(comes("didJoinedOfUid"));
    [kit setupRemoteVideo:canvas];
    ASSERT_TRUE(picturesCome());
  }

  bool comes(const std::string& event) { return !m_journal.waitFor(event).empty(); }

  template <class Manager>
  static AutoPtr<Manager> makeManager(Kit* kit, InterfaceId kind) {
    void* manager = nullptr;
    EXPECT_EQ(static_cast<IRtcEngine*>([kit getNativeHandle])->queryInterface(kind, &manager), 0);
    return AutoPtr<Manager>(static_cast<Manager*>(manager));
  }

  // Five pictures that differ from the one before.
  bool picturesCome(std::chrono::milliseconds patience = 60s) {
    int changes = 0;
    auto last = m_view.read().pixels;
    return platform::runMainLoopUntil(
        [&] {
          const auto before = std::exchange(last, m_view.read().pixels);
          return (changes += before != last) >= 5;
        },
        patience);
  }

  NSAutoreleasePool* const m_pool = [NSAutoreleasePool new];
  LocalServers m_servers;
  Headset m_builtIn{"Built-in"};
  simulated_views::View m_view{160, 90};
  Journal m_journal;
  Recorder* const m_recorder = [[[Recorder alloc] initWithJournal:&m_journal] autorelease];
  FILE* m_guest = nullptr;
};

// These need a process in which there was no kit, or leave one behind.
class KitProcessTest : public Test {
 protected:
  KitProcessTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(KitProcessTest, TheMediaEngineHasAVersionFromTheFirstKitOn) {
  const auto printVersions = [] {
    @autoreleasepool {
      [Kit destroy];
      fprintf(stderr, "<%s>", [Kit getMediaEngineVersion].UTF8String);
      [Kit sharedEngineWithAppId:kAppId delegate:nil];
      fprintf(stderr, "<%s><%s>", [Kit getMediaEngineVersion].UTF8String, [Kit getSdkVersion].UTF8String);
      [Kit destroy];
    }
    std::exit(0);
  };
  EXPECT_EXIT(printVersions(), ExitedWithCode(0), "<><2.6.8><1.7.4>");
}

TEST_F(KitProcessTest, TheExtensionKitOutlivesDestroyAndTheProcessEndsInItsCall) {
  struct Call : KitCallTest {
    void TestBody() override {
      Kit* const kit = [Kit sharedEngineWithAppId:kAppId extensionDelegate:m_recorder];
      joinWithVideo(kit);
      EXPECT_NE(sharedKit(), kit);
      [Kit destroy];
      EXPECT_EQ([Kit sharedEngineWithAppId:@"other" extensionDelegate:m_recorder], kit);
      EXPECT_TRUE(picturesCome());
      [kit enableTransportQualityIndication:YES];
      EXPECT_TRUE(comes("videoTransportQualityOfUid 4000000000"));
      std::exit(HasFailure());
    }
  };
  EXPECT_EXIT(Call().TestBody(), ExitedWithCode(0), "");
}

TEST_F(KitCallTest, AKitWithoutAnApplicationIdRefusesEverything) {
  Kit* const kit = [Kit sharedEngineWithAppId:@"" delegate:nil];
  EXPECT_EQ([kit enableVideo], -7);
  EXPECT_EQ([kit muteLocalAudioStream:YES], -7);
  EXPECT_EQ([kit stopPlaybackDeviceTest], -1);
  EXPECT_EQ([kit stopPlaybackDeviceTest], -7);
}

TEST_F(KitCallTest, TwoKitsTalkAndOneIsReleasedWhileMessagesArrive) {
  Kit* const first = sharedKit();
  Kit* const second = [[Kit alloc] initWithAppId:kAppId extensionDelegate:m_recorder];
  EXPECT_STREQ([first getParameter:@"rtc.video.profile" args:nil].UTF8String, "[30,false]");
  EXPECT_STREQ([first getParameter:@"rtc.encryption.mode" args:nil].UTF8String, "\"aes-128-xts\"");
  EXPECT_FALSE([first getCallId]);
  [second enableAudioVolumeIndication:100 smooth:3];
  join(first, 1);
  join(second, 2);
  EXPECT_EQ([first getCallId].length, 32u);
  EXPECT_TRUE(comes("reportAudioVolumeIndicationOfSpeakers (1,"));

  NSInteger stream = 0;
  ASSERT_EQ([first createDataStream:&stream reliable:NO ordered:NO], 0);
  const std::jthread writer([=](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(35ms)) {
      @autoreleasepool {
        [first sendStreamMessage:stream data:[NSData dataWithBytes:"hi" length:2]];
      }
    }
  });
  EXPECT_THAT(m_journal.waitFor("receiveStreamMessageFromUid 1 "), EndsWith(" hi"));

  // The last reference may be an event's, on another thread. A kit's blocks are the last of it to go.
  const auto witness = std::make_shared<int>();
  {
    const auto held = witness;
    second.vendorMessageBlock = ^(NSData*) {
      held.get();
    };
  }
  [second release];
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return witness.use_count() == 1; }));
  EXPECT_TRUE(comes("didOfflineOfUid 2"));
}

TEST_F(KitCallTest, AMixedFileMayHaveQuotesInItsName) {
  Kit* const kit = sharedKit();
  join(kit, 1);
  EXPECT_EQ([kit startAudioMixing:toneFile(R"(a"b\c.wav)") loopback:NO replace:NO cycle:1], 0);
  EXPECT_TRUE(comes("didApiCallExecute che.audio.start_file_as_playout 0"));
  EXPECT_TRUE(comes("rtcEngineMediaEngineDidAudioMixingFinish"));
}

TEST_F(KitCallTest, TheEngineKnowsEveryParameterThatTheKitWrites) {
  Kit* const kit = sharedKit();
  const std::string log = host::cachesDirectory() + "/kit.log";
  [kit setLogFile:stringOf(log)];
  joinWithVideo(kit);
  const auto reports = [&](int result, auto... keys) {
    for (const std::string key : {keys...}) {
      EXPECT_EQ(result, 0) << key;
      EXPECT_THAT(m_journal.waitFor("didApiCallExecute " + key + " "),
                  AllOf(Not(IsEmpty()), Not(EndsWith(" 22"))))
          << key;
    }
  };
  reports([kit setLogFilter:NSUIntegerMax], "rtc.log_filter");
  reports([kit muteLocalAudioStream:NO], "rtc.audio.mute_me", "che.audio.mute_me");
  reports([kit muteAllRemoteAudioStreams:NO], "rtc.audio.mute_peers");
  reports([kit muteRemoteAudioStream:7 mute:YES], "rtc.audio.mute_peer");
  reports([kit setSpeakerphoneVolume:100], "che.audio.output.volume");
  reports([kit startAudioRecording:stringOf(log + ".wav")], "che.audio.start_recording");
  reports([kit stopAudioRecording], "che.audio.stop_recording");
  reports([kit stopAudioMixing], "che.audio.stop_file_as_playout");
  reports([kit enableLocalVideo:YES], "rtc.video.capture", "che.video.local.capture",
          "che.video.local.render", "che.video.local.send");
  reports([kit setRemoteRenderMode:kGuest mode:2], "che.video.render_mode");
  reports([kit switchView:0 andAnother:kGuest], "che.video.switch_view_by_uid");
  reports([kit setViewOrietation:0], "che.video.view_orientation");
  reports([kit switchCamera], "che.video.local.camera_index");
  reports([kit enableLocalVideoCapture:true], "che.video.local.capture");
  reports([kit enableLocalVideoRender:true], "che.video.local.render");
  reports([kit enableLocalVideoSend:true], "rtc.video.mute_me", "che.video.local.send");
  reports([kit muteLocalVideoStream:NO], "rtc.video.mute_me", "che.video.local.send");
  reports([kit enableDualStreamMode:NO], "rtc.dual_stream_mode");
  reports([kit muteAllRemoteVideoStreams:NO], "rtc.video.mute_peers");
  reports([kit muteRemoteVideoStream:7 mute:YES], "rtc.video.mute_peer");
  reports([kit setRemoteVideoStream:kGuest type:0], "rtc.video.set_remote_video_stream");
  reports([kit stopAllRemoteVideo], "che.video.peer.stop_all_renders");
  reports([kit startScreenCapture:0], "che.video.start_screen_capture");
  reports([kit setScreenCaptureId:0], "che.video.set_screen_capture_window");
  reports([kit stopScreenCapture], "che.video.stop_screen_capture");
  reports([kit startPlayingStream:@"http://127.0.0.1:1/live.flv"], "rtc.api.video.start_play_stream");
  reports([kit stopPlayingStream], "rtc.api.video.stop_play_stream");
  reports([kit startRecordingService:@"key"], "rtc.api.start_recording_service");
  reports([kit stopRecordingService:@"key"], "rtc.api.stop_recording_service");
  reports([kit refreshRecordingServiceStatus], "rtc.api.query_recording_service_status");
  reports([kit startRecordingDeviceTest:200], "che.audio.test.start_recording_device");
  reports([kit stopRecordingDeviceTest], "che.audio.test.stop_recording_device");
  reports([kit startPlaybackDeviceTest:toneFile("tone.wav")], "che.audio.test.start_playback_device");
  reports([kit stopPlaybackDeviceTest], "che.audio.test.stop_playback_device");
  reports([kit playRecap], "che.audio.recap.start_play");
  reports([kit enableAudioQualityIndication:YES], "rtc.audio_quality_indication");
  reports([kit enableTransportQualityIndication:YES], "rtc.transport_quality_indication");
  [Kit destroy];
  std::ifstream file(log);
  EXPECT_THAT(std::string(std::istreambuf_iterator<char>(file), {}),
              AllOf(HasSubstr(R"({"rtc.audio.mute_peer":{"uid":7,"mute":true}})"),
                    HasSubstr(R"({"rtc.log_filter":34831})")));
}

TEST_F(KitCallTest, ARemoteUsersPicturesStopAndComeBack) {
  Kit* const kit = sharedKit();
  joinWithVideo(kit);
  [kit enableRemoteVideo:NO andUid:kGuest];
  EXPECT_TRUE(comes("didApiCallExecute che.video.peer.receive 0"));
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return !picturesCome(1500ms); }));
  [kit enableRemoteVideo:YES andUid:kGuest];
  EXPECT_TRUE(picturesCome());

  m_journal.take();
  [kit stopRemoteVideo:kGuest];
  EXPECT_TRUE(comes("didApiCallExecute che.video.peer.stop_render 0"));
  EXPECT_TRUE(comes("firstRemoteVideoDecodedOfUid 4000000000"));
}

TEST_F(KitCallTest, CallsPlayOnTheChosenOfTwoLoudspeakersWithOneName) {
  Headset left("Headset"), right("Headset");
  Kit* const kit = sharedKit();
  NSArray<VoctaRtcDeviceInfo*>* const devices = [kit enumerateDevices:1];
  ASSERT_EQ(devices.count, 3u);
  EXPECT_EQ([kit setDevice:1 deviceId:devices.lastObject.deviceId], 0);
  NSString* const tone = toneFile("tone.wav");
  for (int call = 0; call < 2; ++call) {
    EXPECT_EQ([kit getDeviceId:1].UTF8String, right.id());
    join(kit, 1);
    right.audibleBuffers = 0;
    [kit startAudioMixing:tone loopback:YES replace:NO cycle:-1];
    EXPECT_TRUE(platform::runMainLoopUntil([&] { return right.audibleBuffers > 5; }));
    leave(kit);
  }
  EXPECT_EQ(m_builtIn.audibleBuffers + left.audibleBuffers, 0);
  EXPECT_EQ([kit setDeviceVolume:1 volume:100], 0);
  EXPECT_EQ([kit getDeviceVolume:1], 100);

  const auto manager = makeManager<AudioDeviceManager>(kit, kAudioDeviceManager);
  char chosen[kDeviceTextSize] = "";
  EXPECT_EQ(manager->setRecordingDevice(right.id().c_str()), 0);
  EXPECT_EQ(manager->getRecordingDevice(chosen), 0);
  EXPECT_EQ(chosen, right.id());
  int volume = 0;
  EXPECT_EQ(manager->setRecordingDeviceVolume(100), 0);
  EXPECT_EQ(manager->getRecordingDeviceVolume(&volume), 0);
  EXPECT_EQ(volume, 100);
  EXPECT_EQ(manager->setPlaybackDeviceVolume(256), 0);
}

TEST_F(KitCallTest, CamerasAreKnownOnceVideoIsEnabled) {
  simulated_camera::plugIn({.id = "front"});
  simulated_camera::plugIn({.id = "back"});
  Kit* const kit = sharedKit();
  EXPECT_EQ([kit enumerateDevices:3].count, 0u);
  EXPECT_EQ([kit setDevice:3 deviceId:@"back"], 0);
  EXPECT_EQ([kit startCaptureDeviceTest:static_cast<NSView*>(m_view.handle())], 0);
  // An answer that takes too long, as while video starts on a busy machine, is an empty list.
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return [kit enumerateDevices:3].count == 2; }));
  EXPECT_STREQ([kit getDeviceId:3].UTF8String, "back");
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return m_view.read().count > 0; }));
  EXPECT_EQ([kit stopCaptureDeviceTest], 0);

  const auto manager = makeManager<VideoDeviceManager>(kit, kVideoDeviceManager);
  char chosen[kDeviceTextSize] = "";
  manager->getDevice(chosen);
  EXPECT_STREQ(chosen, "back");
}

// The media engine ends with the settings, and the call has another.
TEST_F(KitCallTest, DevicesThatAreChosenInTheSettingsServeTheCall) {
  const Headset headset("Headset");
  for (const char* id : {"front", "back"}) simulated_camera::plugIn({.id = id});
  Kit* const kit = sharedKit();
  [kit enableVideo];
  {
    const auto sound = makeManager<AudioDeviceManager>(kit, kAudioDeviceManager);
    const auto video = makeManager<VideoDeviceManager>(kit, kVideoDeviceManager);
    sound->setPlaybackDevice(headset.id().c_str());
    sound->setRecordingDevice(m_builtIn.id().c_str());  // the default one, which may change
    video->setDevice("back");
  }
  simulated_audio::change(kAudioObjectSystemObject,
                          {kAudioHardwarePropertyDefaultInputDevice, kAudioObjectPropertyScopeGlobal,
                           kAudioObjectPropertyElementMaster},
                          headset.device);
  join(kit, 1);
  EXPECT_TRUE(simulated_camera::waitUntilRunning("back"));
  for (const NSInteger microphoneOrLoudspeaker : {0, 1})
    EXPECT_EQ([kit getDeviceId:microphoneOrLoudspeaker].UTF8String, headset.id());
}

// The kit's listener waits for the engine, which removes listeners of its own as the call ends.
TEST_F(KitCallTest, ALoudspeakerThatGoesAsTheCallEndsIsReported) {
  std::optional<Headset> headset(std::in_place, "Headset");
  const std::string gone = headset->id();
  Kit* const kit = sharedKit();
  [kit monitorDeviceChange:YES];
  join(kit, 1);
  [kit leaveChannel:nil];
  headset.reset();
  EXPECT_EQ(m_journal.waitFor("device "), "device " + gone + " 1 1");
  EXPECT_EQ(kit.audioPlayoutDevices.count, 1u);
}

}  // namespace
}  // namespace vocta::rtc::testing
