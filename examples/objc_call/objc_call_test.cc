#include <gmock/gmock.h>

#include <cstdio>
#include <string>

#include "testing/local_servers/local_servers.h"

namespace {

using testing::ContainsRegex;

TEST(ObjcCallTest, TwoProcessesHearSeeAndReadEachOther) {
  const vocta::rtc::testing::LocalServers servers;
  const std::string command = "\"" OBJC_CALL "\" 127.0.0.1:" + std::to_string(servers.directoryPort());
  const struct {
    FILE* output;
    std::string other;
  } parties[] = {{popen((command + " 1").c_str(), "re"), "user 2"},
                 {popen((command + " 2").c_str(), "re"), "user 1"}};

  for (const auto& party : parties) {
    std::string printed;
    for (int c; (c = std::fgetc(party.output)) != EOF;) printed += static_cast<char>(c);
    EXPECT_EQ(pclose(party.output), 0) << printed;
    for (const char* news : {" joined", " speaks", " in [0-9]+ x [0-9]+", " writes: Hello!"})
      EXPECT_THAT(printed, ContainsRegex(party.other + news));
    EXPECT_THAT(printed, ContainsRegex("left after [0-9]+ s"));
  }
}

}  // namespace
