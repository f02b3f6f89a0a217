/*
 * Reports a failed check and ends the process. The constructors begin the text and notify the
 * trace, the caller may stream more, and the destructor prints the whole and aborts.
 */
#include "system_wrappers/logging/checks.h"

#include <cstdio>
#include <cstdlib>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

FatalMessage::FatalMessage(const char* file, int line) {
  Init(file, line);
  // Sent before the caller adds anything, so streamed additions reach standard error only.
  Trace::Add(kTraceError, kTraceUtility, -1, "# Fatal error in %s, line %d", file, line);
}

FatalMessage::FatalMessage(const char* file, int line, std::unique_ptr<std::string> check) {
  Init(file, line);
  stream_ << "Check failed: " << *check << "\n# ";
  Trace::Add(kTraceError, kTraceUtility, -1, "# Fatal error in %s, line %d, Check failed: %s", file, line,
             check->c_str());
}

FatalMessage::~FatalMessage() {
  // Brings out earlier output before the message.
  fflush(stdout);
  fflush(stderr);
  stream_ << "\n#\n";
  // Passed as an argument, so a percent sign in the message isn't taken for a format.
  PrintError("%s", stream_.str().c_str());
  fflush(stderr);
  abort();
}

void FatalMessage::Init(const char* file, int line) {
  stream_ << "\n\n#\n# Fatal error in " << file << ", line " << line << "\n# ";
}

int PrintError(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = VPrintError(format, arguments);
  va_end(arguments);
  return result;
}

int VPrintError(const char* format, va_list arguments) { return vfprintf(stderr, format, arguments); }

}  // namespace VoctaRTC
