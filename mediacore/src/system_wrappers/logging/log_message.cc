#include "system_wrappers/logging/log_message.h"

#include <iterator>
#include <string_view>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// The levels of the severities, in their order.
constexpr TraceLevel kLevels[] = {kTraceDebugInfo, kTraceDebugInfo, kTraceUntagged,
                                  kTraceInfo,      kTraceWarning,   kTraceError};

// Returns 0, which no filter passes, for an unknown severity.
TraceLevel Level(LoggingSeverity severity) {
  const bool known = severity >= 0 && severity < static_cast<int32_t>(std::size(kLevels));
  return known ? kLevels[severity] : TraceLevel{};
}

}  // namespace

LogMessage::LogMessage(const char* file, int32_t line, LoggingSeverity severity) : severity_(severity) {
  if (!file) return;
  const std::string_view path = file;
  stream_ << "(" << path.substr(path.find_last_of("/\\") + 1) << ":" << line << "): ";
}

LogMessage::~LogMessage() { Trace::Add(Level(severity_), kTraceUndefined, 0, "%s", stream_.str().c_str()); }

bool LogMessage::Loggable(LoggingSeverity severity) { return Level(severity) & Trace::level_filter_; }

}  // namespace VoctaRTC
