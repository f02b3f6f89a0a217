#include "video_engine/video_trace.h"

#include <cstdarg>
#include <cstdio>

namespace VoctaRTC {
namespace {

void AddLine(const ViETrace& trace, TraceLevel level, const char* format, va_list arguments) {
  if ((Trace::level_filter_ & level) == 0) return;
  char line[256];
  std::vsnprintf(line, sizeof(line), format, arguments);
  Trace::Add(level, trace.module, trace.id, "%s", line);
}

}  // namespace

void ViETrace::operator()(TraceLevel level, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  AddLine(*this, level, format, arguments);
  va_end(arguments);
}

int ViETrace::Fail(const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  AddLine(*this, kTraceError, format, arguments);
  va_end(arguments);
  return -1;
}

}  // namespace VoctaRTC
