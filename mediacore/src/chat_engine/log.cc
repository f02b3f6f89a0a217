#include "chat_engine/log.h"

#include <cstdarg>
#include <cstdio>

namespace vocta::media {

void log(VoctaRTC::TraceLevel level, const char* format, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  VoctaRTC::Trace::Add(level, VoctaRTC::kTraceChatEngine, -1, "%s", text);
}

}  // namespace vocta::media
