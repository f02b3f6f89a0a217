/*
 * Checks which requests a lease sends to the engine at its start and its end: when the first is
 * granted, when it times out and when it is refused.
 */
#include "context/media_engine_lease.h"

#include <gmock/gmock.h>

#include "common/errors.h"
#include "context/mock_rtc_engine.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;

TEST(MediaEngineLeaseTest, GivesBackWhatTheEngineMayHold) {
  constexpr const char* kTake = R"(["rtc.addref_media_engine"])";
  constexpr const char* kGiveBack = R"(["rtc.delref_media_engine"])";
  std::vector<std::string> asked;
  int error = 0;
  testing::NiceMock<MockRtcEngine> engine;
  ON_CALL(engine, getParameters).WillByDefault([&](const char* keys, JsonValue& result) {
    asked.push_back(keys);
    // This holds no result for the give-back request, which does no harm as the destructor ignores
    // what comes of it.
    result.parse(R"({"rtc.addref_media_engine": 0})");
    return error;
  });

  // The lease is a temporary that ends with this statement, so `asked` has the requests of both
  // its constructor and its destructor by the next line.
  EXPECT_EQ(MediaEngineLease(engine).error(), 0);
  EXPECT_THAT(std::exchange(asked, {}), ElementsAre(kTake, kGiveBack));
  error = -kErrorTimedOut;  // the engine gets to it later
  EXPECT_EQ(MediaEngineLease(engine).error(), error);
  EXPECT_THAT(std::exchange(asked, {}), ElementsAre(kTake, kGiveBack));
  error = -kErrorNotInitialized;
  EXPECT_EQ(MediaEngineLease(engine).error(), error);
  EXPECT_THAT(asked, ElementsAre(kTake));
}

}  // namespace
}  // namespace vocta::rtc
