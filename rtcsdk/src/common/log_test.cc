#include "common/log.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "common/chat_engine_exports.h"
#include "mediacore/entries.h"
#include "rtc/rtc_engine_event_handler.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;

// Keeps what reached the media engine's trace.
struct Trace : media::ITraceService {
  // Clears the records instead of deleting, since the object is static and serves the next test
  // too.
  void release() override { *this = {}; }
  bool startTrace(const char* path, int, uint32_t mask) override {
    file = path;
    filter = mask;
    return true;
  }
  bool startTrace(media::ITraceCallback*, uint32_t) override { return false; }
  // Logs from inside closeLog on the same thread, which would hang if closeLog still held its lock
  // here.
  void stopTrace() override { log(kLogInfo, "last words"); }
  int setTraceFile(const char* path, int) override {
    file = path;
    return 0;
  }
  int setTraceCallback(media::ITraceCallback* newCallback) override {
    callback = newCallback;
    return 0;
  }
  void setTraceFilter(uint32_t mask) override { filter = mask; }
  void addTrace(int level, int, int, const char* text) override {
    lines.push_back(text);
    if (callback) callback->print(level, text, static_cast<int>(lines.back().size()) + 1);
  }
  void flushTrace() override {}

  std::string file;
  uint32_t filter = 0;
  media::ITraceCallback* callback = nullptr;
  std::vector<std::string> lines;
};
Trace g_trace;

class LogTest : public testing::Test {
 protected:
  LogTest() { openLogFile("first.log", 1000); }
  ~LogTest() override {
    closeLog();
    // The filter outlasts closing, so a changed mask would reach the next test; 15 is info,
    // warning, error and fatal together.
    setLogFilter(15);
  }
};

TEST_F(LogTest, FiltersFirstAndCutsLongLines) {
  log(kLogDebug, "not %s", "written");
  // 0x80F adds kLogDebug (0x800) to the four default levels (0xF), so the next debug line passes.
  EXPECT_EQ(setLogFilter(0x80F), 0);
  EXPECT_EQ(g_trace.filter, 0x80Fu);
  log(kLogDebug, "%s", std::string(300, 'x').c_str());
  // The "%s" inside the argument must arrive as it is, which fails if the finished line is used as
  // a format again.
  log(kLogInfo, "%s", "100%s");
  EXPECT_THAT(g_trace.lines, ElementsAre(std::string(254, 'x'), "100%s"));
}

TEST_F(LogTest, StaysInItsFileUntilMoved) {
  EXPECT_EQ(openLogFile("second.log", 1000), 1);
  EXPECT_EQ(g_trace.file, "first.log");
  setLogFile("third.log", 1000);
  EXPECT_EQ(g_trace.file, "third.log");
}

TEST_F(LogTest, AClosedLogDropsLines) {
  closeLog();
  log(kLogInfo, "dropped");
  setLogFile("nowhere.log", 1000);
  // With no trace open the mask itself comes back, yet it is kept.
  EXPECT_EQ(setLogFilter(7), 7);
  EXPECT_EQ(logFilter(), 7u);
  flushLog();
  EXPECT_THAT(g_trace.lines, ElementsAre());
  EXPECT_EQ(g_trace.file, "");
}

struct Handler : IRtcEngineEventHandler {
  void onLogEvent(int level, const char* message, int) override {
    // The level goes in front as a number, so a warning " one" is heard as "2 one".
    heard.push_back(std::to_string(level) + message);
  }

  std::vector<std::string> heard;
};

TEST_F(LogTest, TheApplicationMayListen) {
  Handler first, last;
  auto firstAdapter = installTraceCallback(&first);
  ASSERT_TRUE(firstAdapter);
  log(kLogWarning, " one");
  auto lastAdapter = installTraceCallback(&last);
  log(kLogWarning, " two");
  // Removing the current listener brings back the earlier one, which hears " three".
  removeTraceCallback(std::move(lastAdapter));
  log(kLogWarning, " three");
  lastAdapter = installTraceCallback(&last);
  // `first` isn't the current listener now, so its removal leaves `last` in place to hear " four".
  // Once `last` goes too, nobody hears " five".
  removeTraceCallback(std::move(firstAdapter));
  log(kLogWarning, " four");
  removeTraceCallback(std::move(lastAdapter));
  log(kLogWarning, " five");
  EXPECT_THAT(first.heard, ElementsAre("2 one", "2 three"));
  EXPECT_THAT(last.heard, ElementsAre("2 two", "2 four"));

  EXPECT_FALSE(installTraceCallback(nullptr));
  closeLog();
  EXPECT_FALSE(installTraceCallback(&first));
}

// This program has no other entry than the trace's.
TEST(ChatEngineExportsTest, MissingEntriesAnswerErrors) {
  int build = 5;
  EXPECT_FALSE(bindChatEngineExports());
  EXPECT_STREQ(getMediaEngineVersion(&build), "");
  // Without the entry the build number must stay as the caller set it.
  EXPECT_EQ(build, 5);
  EXPECT_STREQ(getMediaEngineSourceVersion(), "unknown");
  EXPECT_EQ(findChatEngineProfile("model"), nullptr);
  EXPECT_EQ(registerVideoRenderFactory(nullptr), -7);
  EXPECT_EQ(clearUserViews(nullptr), -7);
}

}  // namespace
}  // namespace vocta::rtc

vocta::media::ITraceService* createTraceService() { return &vocta::rtc::g_trace; }
