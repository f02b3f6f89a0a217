#pragma once

#include <cstdint>

namespace vocta::media {
class ITraceCallback;
}

// The SDK's log. All of it goes through the media engine's trace, so both libraries share one file.
namespace vocta::rtc {

enum LogLevel : uint32_t {
  kLogInfo = 0x1,
  kLogWarning = 0x2,
  kLogError = 0x4,
  kLogFatal = 0x8,
  kLogPeer = 0x200,   // pings, peer quality, direct links
  kLogDebug = 0x800,  // per packet and per entry
};

// Writes a line, unless `level` doesn't meet the filter; at most 254 characters are kept. Any thread may call
// it.
[[gnu::format(printf, 2, 3)]] void log(uint32_t level, const char* format, ...);

// Opens the log on first use and keeps that file. Returns 1 when it was open already, and 0 when there is no
// trace to write with.
int openLogFile(const char* path, int maxSize);
// Moves an open log to another file. Returns false, and the log stays where it is, when that can't be opened.
bool setLogFile(const char* path, int maxSize);
// Returns 0, or the mask itself while the log isn't open; the mask holds in any case.
int setLogFilter(uint32_t mask);
uint32_t logFilter();
// `callback` gets every line too; null ends that. Returns false while the log isn't open.
bool setLogCallback(media::ITraceCallback* callback);
void flushLog();
void closeLog();

}  // namespace vocta::rtc
