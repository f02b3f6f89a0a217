// What an application sees: the shared library and the headers in include/rtc alone.
#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <cfenv>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <future>

#include "mediacore/i_audio_frame_observer.h"
#include "mediacore/i_cm_file_observer.h"
#include "mediacore/i_video_frame_observer.h"
#include "mediacore/i_video_render.h"
#include "mediacore/video_source.h"
#include "platform/host.h"
#include "rtc/packet_observer.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {
namespace {

// A pointer to one more operation holds its place in the table of operations, in bytes, plus one.
template <class Interface>
size_t operations() {
  struct Longer : Interface {
    virtual void next() {}
  };
  void (Longer::*const next)() = &Longer::next;
  size_t place = 0;
  std::memcpy(&place, &next, sizeof place);
  return place / sizeof(void*);
}

TEST(ApplicationTest, InterfacesStayAsLongAsTheirVersion) {
  const struct {
    const char* name;
    size_t now;
    size_t atTheVersion;
  } kRows[] = {
      // What applications implement, and IRtcEngine, after which IRtcEngineEx goes on.
      {"IRtcEngineEventHandler", operations<IRtcEngineEventHandler>(), 41},
      {"IPacketObserver", operations<IPacketObserver>(), 6},
      {"IAudioFrameObserver", operations<media::IAudioFrameObserver>(), 5},
      {"IVideoFrameObserver", operations<media::IVideoFrameObserver>(), 2},
      {"ICMFile", operations<VoctaRTC::ICMFile>(), 7},
      {"VCMVideoFileCallback", operations<VoctaRTC::VCMVideoFileCallback>(), 2},
      {"ICMFileObserver", operations<VoctaRTC::ICMFileObserver>(), 2},
      {"ExternalVideoRenderer", operations<media::ExternalVideoRenderer>(), 3},
      {"ExternalRenderFactory", operations<media::ExternalRenderFactory>(), 1},
      {"IRtcEngine", operations<IRtcEngine>(), 31},
      // What applications make, and the library reads or fills in.
      {"RtcEngineContext", sizeof(RtcEngineContext), 16},
      {"RtcEngineContextEx", sizeof(RtcEngineContextEx), 184},
      {"VideoCanvas", sizeof(VideoCanvas), 24},
      {"VideoProfileInfo", sizeof(VideoProfileInfo), 16},
      {"WebAgentVideoStats", sizeof(WebAgentVideoStats), 20},
      {"AudioVolumeInfo", sizeof(AudioVolumeInfo), 8},
      {"NetworkInfo", sizeof(NetworkInfo), 264},
      {"JsonValue", sizeof(JsonValue), 16},
      {"ParameterAccessor", sizeof(ParameterAccessor), 16},
      {"VideoSource", sizeof(media::VideoSource), 24},
  };
  for (const auto& [name, now, atTheVersion] : kRows) {
    EXPECT_EQ(now, atTheVersion) << name
                                 << ": raise SOVERSION in rtcsdk/src/main/CMakeLists.txt, then this number";
  }
}

TEST(ApplicationTest, TalksToTheEngine) {
  int build = 0;
  EXPECT_STREQ(getVoctaRtcEngineVersion(&build), "1.7.4");
  EXPECT_EQ(build, 174);
  EXPECT_STREQ(getVoctaRtcEngineErrorDescription(10), "timed out");

  struct Handler : IRtcEngineEventHandler {
    void onApiCallExecuted(const char* api, int error) override {
      if (std::string(api) == "rtc.video.bitrate_limit") result.set_value(error);
    }
    std::promise<int> result;
  } handler;
  RtcEnginePtr engine(createVoctaRtcEngine());
  EXPECT_EQ(registerVoctaPacketObserver(nullptr, nullptr), -2);
  EXPECT_EQ(registerVoctaPacketObserver(engine.get(), nullptr), -7);
  EXPECT_EQ(getParameterAccessor(*engine), nullptr);
  ASSERT_EQ(engine->initialize({.eventHandler = &handler, .appId = "0123456789abcdef"}), 0);

  AutoPtr<ParameterAccessor> parameters = getParameterAccessor(*engine);
  EXPECT_EQ(parameters->setInt("rtc.video.bitrate_limit", 300), 0);
  int32_t limit = 0;
  EXPECT_EQ(parameters->getInt("rtc.video.bitrate_limit", limit), 0);
  EXPECT_EQ(limit, 300);
  EXPECT_EQ(handler.result.get_future().get(), 0);

  parameters.reset();
  engine.reset();
  const std::filesystem::path home = host::documentsDirectory();
  EXPECT_TRUE(exists(home / "voctasdk.dat"));
  EXPECT_TRUE(exists(home / "Logs/voctasdk.log"));
}

TEST(ApplicationTest, AnEngineThatGetsNoThreadCanBeInitialisedLater) {
  struct Handler : IRtcEngineEventHandler {
  } handler;
  const RtcEngineContext context{.eventHandler = &handler, .appId = "0123456789abcdef"};
  RtcEnginePtr engine(createVoctaRtcEngine());

  pthread_attr_t usual, tooLarge;
  pthread_getattr_default_np(&usual);
  pthread_attr_init(&tooLarge);
  pthread_attr_setstacksize(&tooLarge, size_t{1} << 47);
  pthread_setattr_default_np(&tooLarge);
  EXPECT_EQ(engine->initialize(context), -kErrorInitNetEngine);
  pthread_setattr_default_np(&usual);
  EXPECT_EQ(engine->initialize(context), 0);
}

TEST(ApplicationTest, FloatingPointTrapsStayWithTheApplicationsThreads) {
  struct Handler : IRtcEngineEventHandler {
    void onApiCallExecuted(const char* api, int) override {
      if (std::string(api) == "rtc.api.start_engine") traps.set_value(fegetexcept());
    }
    std::promise<int> traps;
  } handler;
  feenableexcept(FE_DIVBYZERO | FE_INVALID);
  RtcEnginePtr engine(createVoctaRtcEngine());
  ASSERT_EQ(engine->initialize({.eventHandler = &handler, .appId = "0123456789abcdef"}), 0);
  EXPECT_EQ(handler.traps.get_future().get(), 0);
  fedisableexcept(FE_ALL_EXCEPT);
}

}  // namespace
}  // namespace vocta::rtc
