#include "system_wrappers/logging/trace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <future>
#include <regex>
#include <thread>

#include "system_wrappers/logging/checks.h"
#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/test_trace.h"
#include "system_wrappers/logging/trace_impl.h"

namespace VoctaRTC {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

void Add(const std::string& text) { Trace::Add(kTraceInfo, kTraceVoice, -1, "%s", text.c_str()); }

TEST(TraceTest, LineHasItsColumnsAndTheTimeSinceTheLineBefore) {
  TraceCapture capture;
  for (int i = 0; i < 3; ++i) {
    Add("line " + std::to_string(i));
    std::this_thread::sleep_for(std::chrono::milliseconds(3));
  }
  const std::regex columns(
      R"(INFO    \([ \d]\d:[ \d]\d:[ \d]\d:([ \d]{3}) \|([ \d]{5})\) [ \d]{6,}; line \d)");
  int previous = 0;
  std::vector<std::string> lines = capture.Lines();
  std::erase_if(lines, [](const std::string& line) { return line.find("; line ") == std::string::npos; });
  ASSERT_EQ(lines.size(), 3u);
  for (const std::string& line : lines) {
    std::smatch match;
    ASSERT_TRUE(std::regex_match(line, match, columns)) << line;
    const int ms = std::stoi(match[1]);
    if (previous != 0) EXPECT_EQ(std::stoi(match[2]), std::max(ms - previous, 0)) << line;
    previous = ms;
  }
}

TEST(TraceTest, TagFollowsLevelAndFilter) {
  const struct {
    uint32_t level;
    const char* start;  // null: filtered out
  } cases[] = {
      {0x2, "WARN    ("},  {0x4, "ERROR   ("},   {0x8, "FATAL   ("},    {0x10, "APICALL ("},
      {0x20, "MODCALL ("}, {0x800, "DEBUG   ("}, {0x2000, "        ("}, {0x40, "("},
      {0x6, "("},          {0x100, nullptr},
  };
  TraceCapture capture;
  Trace::level_filter_ = 0x28FF;
  for (const auto& [level, start] : cases) {
    const size_t before = capture.Lines().size();
    Trace::Add(static_cast<TraceLevel>(level), kTraceVideo, 0, "x");
    ASSERT_EQ(capture.Lines().size(), before + (start ? 1 : 0)) << level;
    if (start) EXPECT_THAT(capture.LastLine(), StartsWith(start));
  }
  Trace::level_filter_ = 0xFF;
}

TEST(TraceTest, LongLineIsCut) {
  TraceCapture capture;
  Add(std::string(1000, 'x'));
  EXPECT_EQ(capture.LastLine().size(), 253u);  // and its newline
}

TEST(TraceTest, WithoutReferenceNothingIsKept) {
  Add("lost");
  EXPECT_EQ(Trace::SetTraceCallback(nullptr), -1);
  EXPECT_EQ(Trace::SetTraceFile("x", 1, 0), -1);
  TraceCapture capture;
  EXPECT_THAT(capture.Lines(), Not(Contains(HasSubstr("lost"))));
}

TEST(TraceTest, KeepsTheNewestLinesUntilSomebodyReads) {
  Trace::CreateTrace();
  for (int i = 0; i < 700; ++i) Add("line " + std::to_string(i));
  {
    TraceCapture capture;
    const std::vector<std::string> lines = capture.Lines();
    EXPECT_LE(lines.size(), 500u);
    EXPECT_GE(lines.size(), 125u);
    EXPECT_THAT(lines.back(), EndsWith("; line 699"));
    EXPECT_THAT(lines[lines.size() - 125], EndsWith("; line 575"));
  }
  Trace::ReturnTrace();
}

// Holds the trace's thread at the line "first" until told to go on. The thread's own lines may come before
// it.
class SlowReader final : public TraceCallback {
 public:
  void Print(TraceLevel level, const char* message, int32_t length) override {
    if (std::string_view(message).ends_with("; first")) {
      called.set_value();
      released.get_future().wait();
    }
    lines.emplace_back(message);
  }

  std::promise<void> called;
  std::promise<void> released;
  std::vector<std::string> lines;
};

TEST(TraceTest, FullQueueSaysThatLinesAreMissing) {
  Trace::CreateTrace();
  SlowReader reader;
  Trace::SetTraceCallback(&reader);
  Add("first");
  reader.called.get_future().wait();
  Trace::Add(kTraceInfo, kTraceVoice, -1, "mark");
  for (int i = 0; i < 600; ++i) Add("line " + std::to_string(i));
  reader.released.set_value();
  Trace::Flush();
  Trace::SetTraceCallback(nullptr);
  Trace::ReturnTrace();

  const auto mark = std::find_if(reader.lines.begin(), reader.lines.end(),
                                 [](const std::string& line) { return line.ends_with("; mark"); });
  ASSERT_EQ(reader.lines.end() - mark, 500);
  EXPECT_THAT(reader.lines[reader.lines.size() - 2], EndsWith("; line 497"));
  EXPECT_EQ(reader.lines.back(), "WARNING MISSING TRACE MESSAGES\n");
}

TEST(TraceTest, ThreadsAddWhileOutputsChange) {
  Trace::CreateTrace();
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int line = 0; line < 2000; ++line) Add("some text");
    });
  }
  for (int i = 0; i < 20; ++i) {
    TraceCapture capture;
    capture.Lines();
  }
  for (std::thread& thread : threads) thread.join();
  Trace::ReturnTrace();
}

class TraceFileTest : public testing::Test {
 protected:
  TraceFileTest() {
    std::filesystem::remove_all(folder_);
    std::filesystem::create_directories(folder_);
    Trace::CreateTrace();
  }
  ~TraceFileTest() override {
    Trace::ReturnTrace();
    std::filesystem::remove_all(folder_);
  }

  std::string Path(const std::string& name) const { return folder_ / name; }
  std::vector<std::string> Read(const std::string& name) const {
    std::ifstream file(Path(name));
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
  }
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_))
      names.push_back(entry.path().filename());
    std::sort(names.begin(), names.end());
    return names;
  }
  // Adds enough lines for the trace to look at its file's size once more.
  void AddThousandLines() {
    for (int i = 0; i < 1001; ++i) {
      Add("line " + std::to_string(i));
      if (i % 100 == 0) Trace::Flush();
    }
    Trace::Flush();
  }

 private:
  // A folder whose own name holds both marks that a file name is split at.
  const std::filesystem::path folder_ =
      std::filesystem::temp_directory_path() / ("trace_test." + std::to_string(getpid()));
};

TEST_F(TraceFileTest, BeginsWithDateAndBuildAndAppends) {
  std::ofstream(Path("trace.log")) << "earlier run\n";
  ASSERT_EQ(Trace::SetTraceFile(Path("trace.log").c_str(), 1, 0), 0);
  Add("hello");
  Trace::Flush();
  const std::vector<std::string> lines = Read("trace.log");
  ASSERT_GE(lines.size(), 5u);
  EXPECT_EQ(lines[0], "earlier run");
  EXPECT_THAT(lines[1], StartsWith("Local Date: "));
  EXPECT_THAT(lines[2], StartsWith("Build info: "));
  EXPECT_EQ(lines[3], "");
  EXPECT_THAT(lines.back(), EndsWith("; hello"));
}

TEST_F(TraceFileTest, FullFileMovesAside) {
  Trace::SetTraceFile(Path("call_1.log").c_str(), 1, 150'000);
  AddThousandLines();  // 50 to 60 kB
  EXPECT_THAT(Files(), ElementsAre("call_1.log"));
  for (int i = 0; i < 3; ++i) AddThousandLines();
  EXPECT_THAT(Files(), ElementsAre("call_1.log", "call_1_1.log"));
  EXPECT_THAT(Read("call_1.log").front(), StartsWith("Local Date: "));
  EXPECT_GE(std::filesystem::file_size(Path("call_1_1.log")), 150'000u);
}

TEST_F(TraceFileTest, NumberedFilesTakeTurns) {
  Trace::SetTraceFile(Path("trace.log").c_str(), 2, 0);
  AddThousandLines();
  EXPECT_THAT(Files(), ElementsAre("trace_1.log", "trace_2.log"));
  const size_t first = Read("trace_1.log").size();
  AddThousandLines();
  EXPECT_GT(Read("trace_1.log").size(), first);
  std::string name;
  EXPECT_EQ(Trace::TraceFile(name), 0);
  EXPECT_EQ(name, Path("trace_1.log"));
}

TEST_F(TraceFileTest, GoesOnOnceTheDiskHasRoomAgain) {
  Trace::SetTraceFile(Path("trace.log").c_str(), 1, 0);
  const auto default_handler = signal(SIGXFSZ, SIG_IGN);
  rlimit unlimited;
  getrlimit(RLIMIT_FSIZE, &unlimited);
  const rlimit full = {1000, unlimited.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  for (int i = 0; i < 200; ++i) Add("line " + std::to_string(i));  // more than the file's buffer holds
  Trace::Flush();
  setrlimit(RLIMIT_FSIZE, &unlimited);
  signal(SIGXFSZ, default_handler);
  Add("back");
  Trace::Flush();
  EXPECT_THAT(Read("trace.log").back(), EndsWith("; back"));
}

TEST_F(TraceFileTest, StaysWhereItIsWhenTheNewFileCantBeOpened) {
  std::filesystem::create_directory(Path("old"));
  Trace::SetTraceFile(Path("old/trace.log").c_str(), 1, 1);
  EXPECT_EQ(Trace::SetTraceFile(Path("missing/trace.log").c_str(), 1, 0), -1);
  std::filesystem::rename(Path("old"), Path("moved"));
  AddThousandLines();  // now the full file can't be followed by another
  Add("still here");
  Trace::Flush();
  EXPECT_THAT(Read("moved/trace.log"), Contains(EndsWith("; still here")));
}

TEST(TraceFileNameTest, NumberGoesBeforeTheExtension) {
  EXPECT_EQ(CreateFileName("trace.log", 1), "trace_1.log");
  EXPECT_EQ(CreateFileName("trace", 1), "trace_1");
  EXPECT_EQ(CreateFileName("/a.b/.trace", 1), "/a.b/.trace_1");
  EXPECT_EQ(UpdateFileName("trace_3.log", 4), "trace_4.log");
  EXPECT_EQ(UpdateFileName("trace.log", 1), "trace_1.log");
  EXPECT_EQ(UpdateFileName("media_trace.log", 1), "media_1.log");
  EXPECT_EQ(UpdateFileName("/my_user/Logs/trace.log", 1), "/my_user/Logs/trace_1.log");
}

TEST(LogMessageTest, LineStartsWithItsSourceAndIsTakenLiterally) {
  TraceCapture capture;
  VRTC_LOG(kLogError) << "100%s " << 7;
  EXPECT_THAT(capture.LastLine(), StartsWith("ERROR   "));
  EXPECT_THAT(capture.LastLine(), testing::ContainsRegex("; \\(trace_test.cc:[0-9]+\\): 100%s 7$"));
  LogMessage(R"(a/b\c.cc)", 7, kLogWarning).stream() << "x";
  EXPECT_THAT(capture.LastLine(), EndsWith("; (c.cc:7): x"));
  LogMessage(nullptr, 7, kLogNotice).stream() << "x";
  EXPECT_THAT(capture.LastLine(), EndsWith("; x"));
  EXPECT_FALSE(LogMessage::Loggable(kLogVerbose));
  EXPECT_FALSE(LogMessage::Loggable(static_cast<LoggingSeverity>(6)));
}

TEST(EventTracerTest, RecordsScopesOfEnabledCategories) {
  static std::string events;
  const auto traced_scope = [] { VRTC_TRACE_SCOPE("vrtc", "scope"); };
  const auto never_enabled = [] { VRTC_TRACE_SCOPE("other", "scope"); };
  EXPECT_EQ(*EventTracer::GetCategoryEnabled("vrtc"), 0);
  SetupEventTracer(
      [](const char* category) -> const uint8_t* {
        static const uint8_t enabled[] = {0, 1};
        return &enabled[std::string_view(category) == "vrtc"];
      },
      [](char phase, const uint8_t*, const char* name, uint64_t, int32_t, const char**, const uint8_t*,
         const uint64_t*, uint8_t) { events += phase + std::string(name); });
  traced_scope();
  never_enabled();
  SetupEventTracer(nullptr, nullptr);
  EXPECT_EQ(events, "BscopeEscope");
}

TEST(CheckDeathTest, FailedCheckSaysWhereAndWhy) {
  const int row = 5;
  const size_t rows = 3;
  VRTC_CHECK_GE(row, rows);
  VRTC_CHECK_LT(-1, rows);
  EXPECT_DEATH(VRTC_CHECK_LE(row, rows) << "details",
               "\n\n#\n# Fatal error in .*trace_test.cc, line [0-9]+\n"
               "# Check failed: row <= rows \\(5 vs. 3\\)\n# details\n#\n");
  EXPECT_DEATH(VRTC_CHECK(rows == 0), "\n# Check failed: rows == 0\n#\n");
}

}  // namespace
}  // namespace VoctaRTC
