#include "common/test_log.h"

#include <mutex>
#include <utility>

#include "common/log.h"
#include "mediacore/entries.h"
#include "mediacore/i_trace_service.h"

namespace {

struct KeepingTrace : vocta::media::ITraceService {
  void release() override { take(); }
  bool startTrace(const char*, int, uint32_t) override { return true; }
  bool startTrace(vocta::media::ITraceCallback*, uint32_t) override { return true; }
  void stopTrace() override {}
  int setTraceFile(const char*, int) override { return 0; }
  int setTraceCallback(vocta::media::ITraceCallback*) override { return 0; }
  void setTraceFilter(uint32_t) override {}
  void flushTrace() override {}
  void addTrace(int, int, int, const char* text) override {
    std::scoped_lock lock(mutex);
    lines.emplace_back(text);
  }
  std::vector<std::string> take() {
    std::scoped_lock lock(mutex);
    return std::exchange(lines, {});
  }

  std::mutex mutex;
  std::vector<std::string> lines;
} g_trace;

}  // namespace

vocta::media::ITraceService* createTraceService() { return &g_trace; }

namespace vocta::rtc {

TestLog::TestLog() : m_oldFilter(logFilter()) {
  openLogFile("", 0);
  setLogFilter(UINT32_MAX);
}

TestLog::~TestLog() {
  closeLog();
  setLogFilter(m_oldFilter);
}

std::vector<std::string> TestLog::take(std::string_view text) {
  std::vector<std::string> lines = g_trace.take();
  std::erase_if(lines, [&](const std::string& line) { return line.find(text) == std::string::npos; });
  return lines;
}

}  // namespace vocta::rtc
