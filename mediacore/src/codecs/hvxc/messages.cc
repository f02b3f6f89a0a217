/*
 * Formats warnings and errors into a fixed buffer on the stack and adds them to the trace under a
 * common program name. CommonExit differs from CommonWarning in that it also hands its code back.
 */
#include "codecs/hvxc/messages.h"

#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "system_wrappers/logging/trace.h"

namespace hvxc {
namespace {

using VoctaRTC::kTraceAudioCoding;
using VoctaRTC::Trace;
using Text = std::array<char, 128>;

// Only the pointer is kept. It is atomic, so that the name can be set while another thread
// reports.
std::atomic<const char*> program_name = "<progname>";

Text Formatted(const char* format, va_list arguments) {
  Text text;
  // Longer messages are cut to 127 characters and still terminated.
  std::vsnprintf(text.data(), text.size(), format, arguments);
  return text;
}

}  // namespace

void CommonProgName(const char* name) { program_name = name; }

void CommonWarning(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const Text text = Formatted(format, arguments);
  va_end(arguments);
  Trace::Add(VoctaRTC::kTraceWarning, kTraceAudioCoding, -1, "%s: WARNING: %s", program_name.load(),
             text.data());
}

int CommonExit(int code, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const Text text = Formatted(format, arguments);
  va_end(arguments);
  Trace::Add(VoctaRTC::kTraceError, kTraceAudioCoding, -1, "%s: ERROR[%d]: %s", program_name.load(), code,
             text.data());
  return code;
}

}  // namespace hvxc
