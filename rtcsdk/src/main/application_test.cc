// What an application sees: the shared library and the headers in include/rtc alone.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <future>

#include "platform/host.h"
#include "rtc/packet_observer.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc {
namespace {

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

}  // namespace
}  // namespace vocta::rtc
