#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <string>

#include "common/formats/text_codec.h"
#include "common/formats/zip_util.h"
#include "common/system_info.h"
#include "platform/simulated_host.h"

namespace vocta::rtc {
namespace {

using ::testing::MatchesRegex;

TEST(TextCodecTest, Base64BreaksAfterWholeLines) {
  const auto encode = [](const std::string& bytes) {
    return commons::ZBase64::Encode(bytes.data(), bytes.size());
  };
  const std::string line(57, '\0');
  const std::string encodedLine = std::string(76, 'A') + "\r\n";
  EXPECT_EQ(encode(""), "");
  EXPECT_EQ(encode("abc"), "YWJj");
  EXPECT_EQ(encode("ab"), "YWI=");
  EXPECT_EQ(encode("\xFB\xFF"), "+/8=");
  EXPECT_EQ(encode(line), encodedLine);
  EXPECT_EQ(encode(line + "a"), encodedLine + "YQ==");
  EXPECT_EQ(encode(line + line), encodedLine + encodedLine);
}

// The expected values come from another implementation of the published hash.
TEST(TextCodecTest, CityHashIsThePublishedOne) {
  const struct {
    size_t length;
    uint64_t hash;
  } cases[] = {
      {0, 0xf4ff80ec63c103d4},  {3, 0x7aaafc7d8c40756f},  {7, 0x5507be70bec46e24},  {16, 0xf693113b5b0107aa},
      {32, 0x54e1b912920c1ea0}, {64, 0x105138a310434778}, {65, 0x0f4eb5a0de4890e5}, {200, 0x6af1ebffdc00480a},
  };
  std::string bytes;
  for (int i = 0; i < 200; ++i) bytes += static_cast<char>(i * 7 + 1);
  for (const auto& [length, hash] : cases)
    EXPECT_EQ(CityHash64WithSeed(bytes.data(), length, 1), hash) << length;
}

TEST(ZipUtilTest, RestoresWhatItPacked) {
  std::string packed, text = "kept";
  ASSERT_EQ(ZipUtil::compressString(std::string(65536, 'a'), packed), 0);
  ASSERT_EQ(ZipUtil::uncompressString(packed, text), 0);
  EXPECT_EQ(text, std::string(65536, 'a'));
}

TEST(ZipUtilTest, RefusesAndKeepsTheOutput) {
  std::string tooLong, output = "kept";
  ASSERT_EQ(ZipUtil::compressString(std::string(65537, 'a'), tooLong), 0);
  EXPECT_EQ(ZipUtil::compressString("", output), -1);
  for (const std::string& input :
       {std::string(), std::string("no zlib stream"), tooLong, tooLong.substr(0, 20)}) {
    EXPECT_EQ(ZipUtil::uncompressString(input, output), -1);
  }
  EXPECT_EQ(output, "kept");
}

TEST(SystemInfoTest, TellsTheLoadAndTheModelOfTheHost) {
  host::simulateLoad(1234);
  host::simulateModel("MacBookPro11,3");
  int32_t app = -1, total = -1;
  ASSERT_TRUE(getProcessCpuUsage(app, total));
  EXPECT_EQ(app, 0);
  EXPECT_EQ(total, 1234);
  EXPECT_TRUE(getDeviceInfo().starts_with("MacBookPro11,3/"));
}

TEST(SystemInfoTest, SessionIdsAreRandomCapitals) {
  const std::string id = generateSessionId();
  EXPECT_THAT(id, MatchesRegex("[0-9A-F]{32}"));
  EXPECT_NE(id, generateSessionId());
  EXPECT_THAT(getDeviceInfo(), MatchesRegex("[^/]*/[^/]+/[^/]+/[0-9]+\\.[0-9]+\\.[0-9]+"));
}

}  // namespace
}  // namespace vocta::rtc
