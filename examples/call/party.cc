// What an application does with the SDK: it makes an engine, sets it up, joins a channel and hears what
// happens.

#include "party.h"

#include <stdexcept>
#include <string>

#include "answers.h"
#include "mediacore/video_source.h"
#include "news.h"
#include "person.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine_ex.h"

using namespace vocta::rtc;

namespace {

// The engine calls it on a thread of its own.
class Events : public IRtcEngineEventHandler {
 public:
  Events(Person& person, News& news) : m_person(person), m_news(news) {}

  Answers answers;

  void onApiCallExecuted(const char* api, int error) override { answers.onApiCallExecuted(api, error); }
  void onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) override {
    m_person.say("is in the channel \"%s\" as user %u after %d ms", channel, uid, elapsed);
  }
  void onUserJoined(uint32_t uid, int) override {
    m_person.say("meets user %u", uid);
    m_person.conversation.otherHasCome();
  }
  void onUserOffline(uint32_t uid, int) override {
    m_person.say("sees user %u go", uid);
    m_person.conversation.otherHasGone();
  }
  void onStreamMessage(uint32_t, int, const char* data, size_t length) override {
    m_person.conversation.read({data, length});
  }
  void onAudioQuality(uint32_t, int, uint16_t delay, uint16_t lost) override {
    m_person.say("loses %d %% of the voice; the engine estimates a delay of %d ms", lost, delay);
  }
  void onNetworkQuality(uint32_t uid, int up, int down) override { m_news.onGrades(uid, up, down); }
  void onLogEvent(int, const char* line, int) override { m_news.onLogLine(line); }
  void onFirstRemoteVideoFrame(uint32_t uid, int width, int height, int elapsed) override {
    m_person.say("sees user %u, %d x %d, after %d ms", uid, width, height, elapsed);
  }
  void onLocalVideoStats(const LocalVideoStats& stats) override {
    m_person.say("sends %d frames and %d kbit of video a second", stats.sentFrameRate, stats.sentBitrate);
  }
  void onConnectionInterrupted() override { m_person.say("lost the connection"); }
  void onRejoinChannelSuccess(const char*, uint32_t, int) override { m_person.say("is back"); }
  void onError(int code, const char*) override {
    m_person.say("has a problem: %s (%d)", getVoctaRtcEngineErrorDescription(code), code);
  }
  void onLeaveChannel(const RtcStats& stats) override {
    m_person.say("left after %u s; sent %u bytes, received %u bytes", stats.duration, stats.txBytes,
                 stats.rxBytes);
  }

 private:
  Person& m_person;
  News& m_news;
};

uint32_t uidOf(int party) { return 1000 + static_cast<uint32_t>(party); }

template <class Interface>
Interface& query(IRtcEngine& engine, InterfaceId id) {
  void* found = nullptr;
  engine.queryInterface(id, &found);
  return *static_cast<Interface*>(found);
}

// The application brings its own sound, in place of microphone and loudspeaker.
void useVoice(IRtcEngine& engine, Voice& voice) {
  query<MediaEngineRegistrar>(engine, kMediaEngineRegistrar).registerAudioFrameObserver(&voice);
  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(engine);
  const auto format = [](int sampleRate, int mode) {
    return "{\"sampleRate\": " + std::to_string(sampleRate) +
           ", \"channelCnt\": 1, \"mode\": " + std::to_string(mode) + "}";
  };
  parameters->setBool("che.audio.external_device", true);
  // Else the application's sound would bypass echo cancellation, noise suppression and gain control.
  parameters->setBool("che.audio.external.to.apm", true);
  parameters->setObject("che.audio.set_capture_raw_audio_format", format(voice.speakingRate(), 1).c_str());
  parameters->setObject("che.audio.set_render_raw_audio_format", format(voice.hearingRate(), 0).c_str());
}

// `IRtcEngine::initialize` would do, but for the lines of the log.
void initialize(IRtcEngine& engine, Events& events) {
  auto& extended = static_cast<IRtcEngineEx&>(engine);
  extended.initializeEx({.eventHandler = &events, .isExHandler = true, .appId = "call example"});
  extended.enableTraceCallback(true);
  getParameterAccessor(engine)->setUInt("rtc.log_filter", News::kLogFilter);
}

Film::Format useVideoProfile(IRtcEngine& engine, int profile) {
  VideoProfileInfo info;
  if (query<IRtcEngineEx>(engine, kRtcEngineInterface).getVideoProfileInfo(profile, &info) < 0 ||
      engine.setVideoProfile(profile, /*swapWidthAndHeight=*/false) < 0) {
    throw std::runtime_error("there is no video profile " + std::to_string(profile));
  }
  // Whatever the video profile says, the media engine sends no more frames than its own profile allows.
  const std::string limit =
      R"({"audioEngine": {"maxVideoFrameRate": )" + std::to_string(info.frameRate) + "}}";
  getParameterAccessor(engine)->setProfile(limit.c_str(), /*merge=*/true);
  return {info.width, info.height, info.frameRate};
}

void useVideo(IRtcEngine& engine, const Options& options, Person& person) {
  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(engine);
  Face& face = person.face.emplace(options, useVideoProfile(engine, options.profile));
  parameters->setString("rtc.video.codec", options.video == "vp8" ? "evp" : "e264");
  engine.enableVideo();

  // The application draws the other's video itself, or has it drawn into views of the platform.
  const uint32_t other = uidOf(options.otherParty());
  if (options.device == "external") {
    query<MediaEngineRegistrar>(engine, kMediaEngineRegistrar)
        .registerVideoRenderFactory(&ownViewRenderers());
    engine.setupRemoteVideo({.view = face.ownView(), .uid = other});
  } else {
    engine.setupRemoteVideo({.view = face.platformView(), .uid = other});
    engine.setupLocalVideo({.view = face.mirror()});
  }

  // It shares the screen, brings its own pictures, or leaves them to the camera.
  if (options.sharesScreen && options.party == 1) {
    face.showOnScreen();
    parameters->setInt("che.video.start_screen_capture", 0);
  } else if (options.device == "external") {
    registerVideoSource(&face.source);
    face.showThroughSource();
  } else {
    face.showToCamera();
  }
}

void useDirectory(IRtcEngine& engine, const std::string& directory) {
  const size_t colon = directory.rfind(':');
  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(engine);
  parameters->setObject("rtc.vocs_list", ("[\"" + directory.substr(0, colon) + "\"]").c_str());
  parameters->setInt("rtc.vocs_port", std::stoi(directory.substr(colon + 1)));
}

// While both talk at once, the echo canceller takes some of the own voice too. At 2 kbit/s there is none to
// spare, so it runs only where there is an echo. The three are set together: what isn't named would be off.
void spareThinVoice(ParameterAccessor& parameters) {
  parameters.setBool("che.audio.enable.aec", false);
  parameters.setBool("che.audio.enable.ns", true);
  parameters.setBool("che.audio.enable.agc", true);
}

void setUp(IRtcEngine& engine, const Options& options, Person& person) {
  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(engine);
  useDirectory(engine, options.directory);
  if (options.device == "external") {
    useVoice(engine, person.voice);
  } else {
    person.voice.plugInDevices();
  }
  if (options.hasVideo()) useVideo(engine, options, person);
  if (!options.codec.empty()) parameters->setString("che.audio.specify.codec", options.codec.c_str());
  if (options.codec == "HELP" && !options.echoLossDb) spareThinVoice(*parameters);
  if (!options.key.empty()) engine.setEncryptionSecret(options.key.c_str());
  for (const std::string& json : options.settings) parameters->setParameters(json.c_str());
}

}  // namespace

bool talk(const Options& options) {
  IRtcEngine* engine = nullptr;
  int stream = 0;
  Person person(options,
                [&](std::string_view text) { engine->sendStreamMessage(stream, text.data(), text.size()); });
  News news(person);
  Events events(person, news);

  // The engine ends first: until then it calls those above.
  const RtcEnginePtr owner(createVoctaRtcEngine());
  engine = owner.get();
  initialize(*engine, events);
  setUp(*engine, options, person);
  if (engine->joinChannel(nullptr, "example", nullptr, uidOf(options.party)) < 0) return false;
  events.answers.check();
  engine->createDataStream(&stream, /*reliable=*/true, /*ordered=*/true);
  const bool hasMet = person.converse();
  engine->leaveChannel();
  const bool missedPath = options.direct && !news.tookDirectPath();
  if (missedPath) person.say("never took the direct path");
  return hasMet && person.sumUp() && !missedPath;
}
