/*
 * Filters and formats lines, then hands them to one trace object that openLogFile creates and
 * closeLog releases. Calls that use the object hold the lock shared; those that set or clear the
 * pointer hold it exclusively. The filter lives outside the lock, so it can be set before opening
 * and outlasts closing.
 */
#include "common/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "common/chat_engine_exports.h"
#include "mediacore/i_trace_service.h"

namespace vocta::rtc {
namespace {

constexpr int kTraceModule = 256;
constexpr int kNoInstance = -1;

std::atomic<uint32_t> g_filter = kLogInfo | kLogWarning | kLogError | kLogFatal;

// Whoever uses the trace holds the lock shared, so that it can't end meanwhile. Lines come from every thread.
std::shared_mutex g_traceLock;
media::ITraceService* g_trace = nullptr;

void logSink(uint32_t level, const char* text) {
  std::shared_lock lock(g_traceLock);
  if (g_trace) g_trace->addTrace(static_cast<int>(level), kTraceModule, kNoInstance, text);
}

}  // namespace

void log(uint32_t level, const char* format, ...) {
  // Tested before formatting, so a filtered line costs little more than the load of the mask.
  if (!(level & logFilter())) return;
  char text[255];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  logSink(level, text);
}

int openLogFile(const char* path, int maxSize) {
  bindChatEngineExports();
  const auto createTraceService = chatEngineExports().createTraceService;
  std::lock_guard lock(g_traceLock);
  if (g_trace) return 1;
  if (!createTraceService) return 0;
  g_trace = createTraceService();
  return g_trace && g_trace->startTrace(path, maxSize, logFilter());
}

bool setLogFile(const char* path, int maxSize) {
  std::shared_lock lock(g_traceLock);
  return g_trace && g_trace->setTraceFile(path, maxSize) == 0;
}

int setLogFilter(uint32_t mask) {
  // Stored before the lock is taken: if no trace is open yet, a later openLogFile starts with this
  // mask, and if one is open, it is told below. The other order could leave a new trace with the
  // old mask.
  g_filter = mask;
  std::shared_lock lock(g_traceLock);
  if (!g_trace) return static_cast<int>(mask);
  g_trace->setTraceFilter(mask);
  return 0;
}

uint32_t logFilter() { return g_filter.load(std::memory_order_relaxed); }

bool setLogCallback(media::ITraceCallback* callback) {
  std::shared_lock lock(g_traceLock);
  if (g_trace) g_trace->setTraceCallback(callback);
  return g_trace;
}

void flushLog() {
  std::shared_lock lock(g_traceLock);
  if (g_trace) g_trace->flushTrace();
}

void closeLog() {
  std::unique_lock lock(g_traceLock);
  // The exclusive lock waits for calls still using the trace, and later ones find null. Of two
  // closers just one gets the pointer, so the trace is released once.
  media::ITraceService* trace = std::exchange(g_trace, nullptr);
  // The trace's own thread may be logging while it is told to end.
  lock.unlock();
  if (!trace) return;
  trace->stopTrace();
  trace->release();
}

}  // namespace vocta::rtc
