#include "chat_engine/chat_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <memory>
#include <string>

#include "chat_engine/mock_video_engine.h"
#include "chat_engine/test_chat_engine.h"
#include "mediacore/entries.h"
#include "platform/simulated_audio.h"
#include "system_wrappers/logging/test_trace.h"

namespace vocta::media {
namespace {

using testing::_;
using testing::Contains;
using testing::EndsWith;
using testing::InSequence;
using testing::NiceMock;
using testing::Return;
using testing::StrEq;

class ChatEngineTest : public EngineTest {
 protected:
  // The next engine has video.
  void prepareVideo() {
    factories.videoEngine = [this](IChatEngineObserver*, VoctaRTC::VoEVideoSync* sync) {
      EXPECT_NE(sync, nullptr);
      auto created = std::make_unique<NiceMock<MockVideoEngine>>();
      video = created.get();
      return created;
    };
  }

  std::string get(const char* key, const char* arguments = nullptr) {
    util::AutoPtr<util::IString> answer(nullptr);
    const int result = engine->getParameter(key, arguments, answer);
    EXPECT_EQ(result == 0, answer != nullptr) << key;
    return answer ? answer->c_str() : std::to_string(result);
  }

  std::string sendCodec() {
    VoctaRTC::CodecInst codec;
    voice()->codec.GetSendCodec(codec);
    return codec.name;
  }

  MockVideoEngine* video = nullptr;
};

// --- Life

TEST_F(ChatEngineTest, StartsVideoOnce) {
  init("");
  EXPECT_EQ(engine->initVideo(), -2);  // there is none
  EXPECT_EQ(engine->initVideo(), -1);

  prepareVideo();
  MockGroupConfStreaming* streaming = nullptr;
  factories.streaming = [&](ChatEngine&) {
    auto created = std::make_unique<MockGroupConfStreaming>();
    streaming = created.get();
    EXPECT_CALL(*created, enableLargeGroupCall(true));
    return created;
  };
  init(R"("largeGroupCallMode":true,"bssOn":true,"codec":"OPUS")");
  {
    InSequence order;
    EXPECT_CALL(*streaming, videoEngineWillStart());
    EXPECT_CALL(*streaming, engineStarted());
    EXPECT_CALL(*streaming, willTerminate()).Times(2);
  }
  AudioEngineWrapper* const before = engine->getAudioEngine();
  ASSERT_EQ(engine->startCall(), 0);
  before->setAudioOutputRouting(IAudioEngine::kRoutingSpeakerphone);
  EXPECT_EQ(engine->initVideo(), 0);
  EXPECT_NE(engine->getAudioEngine(), before);  // made anew for two microphones
  EXPECT_TRUE(engine->getAudioEngine()->isInited());
  EXPECT_TRUE(engine->isCalling());  // as before
  bool separatesTalker = false;
  voice()->audio_processing.GetNearendBssStatus(separatesTalker);
  EXPECT_TRUE(separatesTalker);
  EXPECT_EQ(sendCodec(), "OPUS");
  EXPECT_EQ(engine->getVideoEngine(), video);

  EXPECT_EQ(engine->terminate(), 0);
  EXPECT_EQ(engine->getVideoEngine(), nullptr);
  EXPECT_EQ(engine->startCall(), -1);
  EXPECT_EQ(engine->initVideo(), -1);
}

class PacketCounter final : public IAudioTransport {
 public:
  int sendPacket(const void*, uint16_t, uint32_t payloadType, int, uint32_t, uint16_t) override {
    if (payloadType == 85) packets = packets + 1;
    packets.notify_all();
    return 0;
  }
  std::atomic<int> packets = 0;
};

// As the SDK does it, in real time.
TEST(EntriesTest, MakeACall) {
  PacketCounter transport;
  IChatEngine* const engine = createChatEngine(R"({"audioEngine":{"useAudioExternalDevice":true}})");
  EXPECT_EQ(engine->getAudioEngine(), nullptr);
  ASSERT_EQ(engine->init(nullptr), 0);
  engine->getAudioEngine()->registerTransport(&transport);
  ASSERT_EQ(engine->startCall(), 0);
  transport.packets.wait(0);
  EXPECT_EQ(engine->setBoolParameter("che.audio.restart", true), 0);
  EXPECT_TRUE(engine->isCalling());
  destroyChatEngine(engine);
  destroyChatEngine(nullptr);

  int build = 0;
  EXPECT_STREQ(getChatEngineVersionEx(&build), "2.6.8");
  EXPECT_EQ(build, 146);
}

TEST(EntriesTest, KeepTheChosenDevice) {
  const auto builtIn = simulated_audio::plugIn({.name = "Built-in", .inputChannels = 1, .outputChannels = 2});
  const auto headset = simulated_audio::plugIn({.name = "Headset", .inputChannels = 1, .outputChannels = 2});
  const std::string id = std::to_string(headset);
  util::AutoPtr<IChatEngine> engine(createChatEngine(nullptr));
  ASSERT_EQ(engine->init(nullptr), 0);
  EXPECT_EQ(engine->setStringParameter("che.audio.set_playback_device", id.c_str()), 0);
  ASSERT_EQ(engine->startCall(), 0);
  EXPECT_EQ(engine->setBoolParameter("che.audio.restart", true), 0);
  util::AutoPtr<util::IString> answer;
  ASSERT_EQ(engine->getParameter("che.audio.get_playback_device", nullptr, answer), 0);
  EXPECT_EQ(answer->c_str(), '"' + id + '"');
  engine.reset();
  simulated_audio::unplug(headset);
  simulated_audio::unplug(builtIn);
}

TEST(EntriesTest, VolumesFollowTheDefaultDevice) {
  const auto builtIn = simulated_audio::plugIn({.inputChannels = 1, .outputChannels = 2});
  const auto headset = simulated_audio::plugIn({.inputChannels = 1, .outputChannels = 2});
  util::AutoPtr<IChatEngine> engine(createChatEngine(nullptr));
  ASSERT_EQ(engine->init(nullptr), 0);
  for (const auto device : {headset, builtIn}) {
    for (const auto& [scope, defaultDevice, key] :
         {std::tuple{kAudioDevicePropertyScopeOutput, kAudioHardwarePropertyDefaultOutputDevice,
                     "che.audio.output.volume"},
          {kAudioDevicePropertyScopeInput, kAudioHardwarePropertyDefaultInputDevice,
           "che.audio.input.volume"}}) {
      simulated_audio::change(kAudioObjectSystemObject, {defaultDevice, kAudioObjectPropertyScopeGlobal, 0},
                              device);
      simulated_audio::change(device, {kAudioDevicePropertyVolumeScalar, scope, 0}, Float32{0.2f});
      util::AutoPtr<util::IString> answer;
      ASSERT_EQ(engine->getParameter(key, nullptr, answer), 0);
      EXPECT_STREQ(answer->c_str(), "51") << key;
      EXPECT_EQ(engine->setIntParameter(key, 255), 0);
      ASSERT_EQ(engine->getParameter(key, nullptr, answer), 0);
      EXPECT_STREQ(answer->c_str(), "255") << key;
    }
    // They do so after a test of the devices, too.
    EXPECT_EQ(engine->setIntParameter("che.audio.test.start_recording_device", 200), 0);
    EXPECT_EQ(engine->setBoolParameter("che.audio.test.stop_recording_device", true), 0);
  }
  engine.reset();
  simulated_audio::unplug(headset);
  simulated_audio::unplug(builtIn);
}

TEST(EntriesTest, CallWithADeviceThatCameAfterThem) {
  util::AutoPtr<IChatEngine> engine(createChatEngine(nullptr));
  ASSERT_EQ(engine->init(nullptr), 0);
  const auto headset = simulated_audio::plugIn({.inputChannels = 1, .outputChannels = 2});
  EXPECT_EQ(engine->startCall(), 0);
  engine.reset();
  simulated_audio::unplug(headset);
}

TEST(EntriesTest, CutLongNamesBetweenCharacters) {
  std::string name = "x";
  for (int letter = 0; letter < 80; ++letter) name += "ö";
  const auto speakers = simulated_audio::plugIn({.name = name, .outputChannels = 2});
  util::AutoPtr<IChatEngine> engine(createChatEngine(nullptr));
  ASSERT_EQ(engine->init(nullptr), 0);
  util::AutoPtr<util::IString> answer;
  ASSERT_EQ(engine->getParameter("che.audio.get_playback_device_name", "[0]", answer), 0);
  EXPECT_EQ(answer->c_str(),
            "[0,\"" + std::to_string(speakers) + "\",\"default (" + name.substr(0, 117) + "\"]");
  engine.reset();
  simulated_audio::unplug(speakers);
}

// --- Settings

TEST_F(ChatEngineTest, AnswersWhatItCannotDo) {
  init("");
  VoctaRTC::TraceCapture trace;
  EXPECT_EQ(engine->setBoolParameter("che.audio.stop_recording", false), -22);
  EXPECT_EQ(engine->setBoolParameter("che.unknown", true), -22);
  EXPECT_EQ(engine->setBoolParameter("che.video.local.send", true), -19);
  EXPECT_THAT(trace.Lines(), Contains(EndsWith("('che.video.local.send'): video engine not ready")));
  EXPECT_EQ(engine->setIntParameter("che.audio.frame.number", -1), -22);
  EXPECT_EQ(engine->setIntParameter("che.audio.frame.number", 20), 0);
  EXPECT_EQ(engine->setIntParameter("che.audio.set_render_raw_audio_interval", 0), -22);
  EXPECT_EQ(engine->setIntParameter("che.audio.microphone.sensitivity", 2'000'000'000), -1);
  EXPECT_THAT(trace.Lines(), Contains(EndsWith("Gain = 4000000000 dB")));
  EXPECT_EQ(engine->setStringParameter("che.audio.codec.name", ""), -22);
  EXPECT_EQ(engine->setStringParameter("che.rtmp.url", nullptr), 0);
  EXPECT_EQ(engine->setObjectParameter("che.audio.volume_indication", R"({"interval":200,"smooth":11})"),
            -22);
  EXPECT_EQ(engine->setObjectParameter("che.audio.volume_indication", R"({"interval":200})"), -22);
  EXPECT_EQ(engine->setObjectParameter("che.audio.volume_indication", R"({"interval":200,"smooth":3})"), 0);
  EXPECT_EQ(engine->setObjectParameter("che.audio.network_jitter", R"({"uid":7})"), -22);
  EXPECT_EQ(engine->setObjectParameter("che.audio.network_jitter", nullptr), -22);

  engine->terminate();
  EXPECT_EQ(engine->setBoolParameter("che.audio.mute_me", true), -1);
}

TEST_F(ChatEngineTest, SettingsReachTheProfileAndTheVoice) {
  init("");
  EXPECT_EQ(engine->setBoolParameter("che.video.enableLowBitRateStream", true), 0);
  EXPECT_TRUE(profile::get(profile::kEnableDualStream));
  EXPECT_EQ(engine->setBoolParameter("che.audio.keep.audiosession", true), 0);
  EXPECT_TRUE(profile::get(profile::Setting<bool>{"keepAudiosession"}));

  EXPECT_EQ(engine->setBoolParameter("che.disable.audio", false), 0);
  EXPECT_FALSE(engine->isCalling());
  EXPECT_EQ(engine->setBoolParameter("che.disable.audio", true), 0);
  EXPECT_EQ(engine->startCall(), 0);
  EXPECT_FALSE(engine->isCalling());
  EXPECT_EQ(engine->setBoolParameter("che.disable.audio", false), 0);
  EXPECT_TRUE(engine->isCalling());

  EXPECT_EQ(engine->setStringParameter("che.audio.specify.codec", "AACLC"), 0);
  VoctaRTC::CodecInst codec;
  voice()->codec.GetSendCodec(codec);
  EXPECT_STREQ(codec.name, "AACLC");
  EXPECT_EQ(engine->setStringParameter("che.audio.specify.codec", ""), 0);
  voice()->codec.GetSendCodec(codec);
  EXPECT_STREQ(codec.name, "RYXA");

  // An unknown one changes nothing, and others can be chosen later.
  EXPECT_EQ(engine->setStringParameter("che.audio.specify.codec", "unknown"), 0);
  EXPECT_EQ(engine->setBoolParameter("che.audio.restart", true), 0);
  EXPECT_EQ(engine->setStringParameter("che.audio.specify.codec", "OPUS"), 0);
  voice()->codec.GetSendCodec(codec);
  EXPECT_STREQ(codec.name, "OPUS");

  // The first choice of a device stays readable beside later ones.
  EXPECT_EQ(engine->getAudioEngine()->setRecordingDevice(1), 0);
  EXPECT_EQ(engine->getAudioEngine()->setRecordingDevice(2), 0);
  EXPECT_EQ(voice().device().recording_device, 2);
  EXPECT_EQ(profile::get(profile::kRecordingDevice), 1);

  EXPECT_EQ(engine->setObjectParameter("che.profile", R"({"audioEngine":{"magicId":5}})"), -22);
  EXPECT_EQ(profile::get(profile::kMagicId), 5);
}

TEST_F(ChatEngineTest, StereoChosenBeforeTheCallHolds) {
  init(R"("applicationMode":1)");
  EXPECT_EQ(engine->setBoolParameter("che.audio.stereo.codec", true), 0);
  ASSERT_EQ(engine->startCall(), 0);
  VoctaRTC::CodecInst codec;
  voice()->codec.GetSendCodec(codec);
  EXPECT_STREQ(codec.name, "HEAAC_2ch");
}

TEST_F(ChatEngineTest, ARoleChosenBeforeTheCallBringsItsCodec) {
  init(R"("applicationMode":1,"audienceMode":true)");
  EXPECT_EQ(engine->setObjectParameter("che.engine_mode", R"({"mode":1})"), 0);
  ASSERT_EQ(engine->startCall(), 0);
  EXPECT_EQ(sendCodec(), "HWAAC");
}

// Before the call: it starts with what was chosen.
TEST_F(ChatEngineTest, TheUsersProcessingHoldsForTheCall) {
  VoctaRTC::TraceCapture trace;
  init("");
  EXPECT_EQ(engine->setBoolParameter("che.audio.enable.aec", true), 0);
  EXPECT_THAT(trace.Lines(), Contains(EndsWith("SetEcStatus(enable=1, mode=3)")));
  EXPECT_EQ(engine->setBoolParameter("che.audio.enable.aec", false), 0);
  ASSERT_EQ(engine->startCall(), 0);
  std::string last;
  for (const std::string& line : trace.Lines()) {
    if (line.find("SetEcStatus") != std::string::npos) last = line;
  }
  EXPECT_THAT(last, EndsWith("SetEcStatus(enable=0, mode=0)"));
}

TEST_F(ChatEngineTest, VideoSettingsReachTheVideoEngine) {
  prepareVideo();
  init("");
  ASSERT_EQ(engine->initVideo(), 0);

  EXPECT_CALL(*video, enableLocalVideoSend(false));
  EXPECT_EQ(engine->setBoolParameter("che.video.local.send", false), 0);
  EXPECT_CALL(*video, stopRemoteRender()).WillOnce(Return(5));
  EXPECT_EQ(engine->setBoolParameter("che.video.peer.stop_all_renders", true), 5);
  EXPECT_EQ(engine->setBoolParameter("che.video.peer.stop_all_renders", false), 0);
  EXPECT_CALL(*video, stopRemoteVideo(4000000000)).WillOnce(Return(5));
  EXPECT_EQ(engine->setIntParameter("che.video.peer.stop_render", static_cast<int>(4000000000)), 5);
  EXPECT_CALL(*video, setWindowSharingID(12));
  EXPECT_CALL(*video, startDesktopCapture(true)).WillOnce(Return(5));  // as when that window is gone
  EXPECT_EQ(engine->setIntParameter("che.video.start_screen_capture", 12), 5);
  EXPECT_CALL(*video, setDefaultLiveVideoDelay(_)).Times(2);
  EXPECT_EQ(engine->setIntParameter("che.video.live.default_min_delay", 199), -22);
  EXPECT_EQ(engine->setIntParameter("che.video.live.default_min_delay", 200), 0);
  EXPECT_EQ(engine->setIntParameter("che.video.live.default_min_delay", 10000), 0);
  EXPECT_EQ(engine->setIntParameter("che.video.live.default_min_delay", 10001), -22);
  EXPECT_CALL(*video, setCaptureDevice(testing::Matcher<const char*>(StrEq("front")))).WillOnce(Return(5));
  EXPECT_EQ(engine->setStringParameter("che.video.local.camera_id", "front"), 5);
  EXPECT_CALL(*video, setRenderMode(7, 2)).WillOnce(Return(5));
  EXPECT_EQ(engine->setObjectParameter("che.video.render_mode", R"({"uid":7,"mode":2})"), 5);
  EXPECT_EQ(engine->setObjectParameter("che.video.render_mode", R"({"uid":7,"mode":"2"})"), -22);
  EXPECT_CALL(*video, SetUserStream(4000000000, 1));
  EXPECT_EQ(engine->setObjectParameter("che.video.setstream", R"({"uid":4000000000,"stream":1})"), 0);
}

TEST_F(ChatEngineTest, ARoleChangesBothEngines) {
  prepareVideo();
  init("");
  ASSERT_EQ(engine->initVideo(), 0);
  ASSERT_EQ(engine->startCall(), 0);
  EXPECT_EQ(engine->setObjectParameter("che.engine_mode", R"({"mode":4})"), -22);

  EXPECT_CALL(*video, setClientRole(IChatEngine::kRoleAudience, true)).WillOnce(Return(5));
  EXPECT_EQ(engine->setObjectParameter("che.engine_mode", R"({"mode":3,"videoEnabled":true})"), 5);
  EXPECT_TRUE(profile::get(profile::kAudienceMode) && profile::get(profile::kStreamMusic));
  EXPECT_TRUE(engine->isCalling());
  EXPECT_TRUE(voice().device().playing);
  EXPECT_FALSE(voice().device().recording);

  EXPECT_CALL(*video, setClientRole(IChatEngine::kRoleBroadcaster, false));
  EXPECT_CALL(*video, EnableLocalViewMirror(false));
  EXPECT_EQ(
      engine->setObjectParameter("che.engine_mode", R"({"mode":1,"dualStream":true,"localMirrored":false})"),
      0);
  EXPECT_TRUE(profile::get(profile::kEnableDualStream));
  EXPECT_TRUE(voice().device().recording);

  EXPECT_CALL(*video, setClientRole(IChatEngine::kRoleCommunication, false));
  EXPECT_EQ(
      engine->setObjectParameter("che.engine_mode", R"({"mode":0,"profile":{"audioEngine":{"magicId":5}}})"),
      0);
  EXPECT_EQ(profile::get(profile::kMagicId), 5);
  EXPECT_EQ(profile::get(profile::kAppMode), 0);
}

// --- Questions

TEST_F(ChatEngineTest, AnswersQuestions) {
  prepareVideo();
  init("");
  EXPECT_EQ(get("che.audio.output.volume"), "50");
  EXPECT_EQ(get("che.audio.game.sound.cancellation"), "false");
  EXPECT_EQ(get("che.audio.get_mixing_file_length_ms"), "0");
  EXPECT_EQ(get("che.audio.get_playback_device_name", "[-1]"), "-22");
  EXPECT_EQ(get("che.video.local.enum_camera"), "-22");
  EXPECT_EQ(get("che.unknown"), "-22");

  ASSERT_EQ(engine->initVideo(), 0);
  EXPECT_CALL(*video, numberOfCaptureDevices()).WillRepeatedly(Return(3));
  EXPECT_CALL(*video, getCaptureDevice(_, _, _, _, _))
      .WillRepeatedly([](uint32_t index, char* name, uint32_t, char* id, uint32_t) {
        std::strcpy(name, "Camera");
        std::strcpy(id, index == 0 ? "front" : "back");
        return index == 1 ? -1 : 0;
      });
  EXPECT_EQ(get("che.video.local.enum_camera"), R"([[0,"front","Camera"],[2,"back","Camera"]])");
  EXPECT_CALL(*video, getUserParams(7)).WillOnce(Return("uid 7"));
  EXPECT_EQ(get("che.video.user.params", "7"), R"("uid 7")");
}

TEST_F(ChatEngineTest, AnswersSeveralQuestionsAtOnce) {
  init("");
  const struct {
    const char *query, *answer;
  } cases[] = {
      {R"({"audioEngine":["jitterBufferMaxMetric"]})", R"({"audioEngine":{"jitterBufferMaxMetric":15}})"},
      {R"({"audioEngine":["muteStatus","unknown",5,["playoutDeviceName",-1],"codecCount"]})",
       R"({"audioEngine":{"muteStatus":false,"codecCount":23}})"},
  };
  for (const auto& [query, answer] : cases) {
    char text[100] = "untouched";
    size_t length = 10;
    EXPECT_EQ(engine->getParameters(query, text, &length), 0);
    EXPECT_STREQ(text, "untouched");
    EXPECT_EQ(length, std::strlen(answer) + 1);
    EXPECT_EQ(engine->getParameters(query, text, &length), 0);
    EXPECT_STREQ(text, answer);
  }
  size_t length = 10;
  EXPECT_EQ(engine->getParameters(R"({"audioEngine":{}})", nullptr, &length), -1);
  EXPECT_EQ(length, 0u);
  EXPECT_EQ(engine->getParameters(R"({"audioEngine":[{"video":{}}]})", nullptr, &length), -19);
}

}  // namespace
}  // namespace vocta::media
