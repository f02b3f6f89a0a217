#include "common/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace vocta::rtc {
namespace {

std::atomic<uint32_t> g_filter = kLogInfo | kLogWarning | kLogError | kLogFatal;

bool logSink(uint32_t level, const char* text) { return false; }

}  // namespace

void log(uint32_t level, const char* format, ...) {
  if (!(level & logFilter())) return;
  char text[255];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  logSink(level, text);
}

uint32_t logFilter() { return g_filter.load(std::memory_order_relaxed); }

}  // namespace vocta::rtc
