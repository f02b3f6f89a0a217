#pragma once

#include <cstdint>
#include <sstream>

namespace VoctaRTC {

enum LoggingSeverity : int32_t {
  kLogDetail = 0,
  kLogVerbose = 1,
  kLogInformation = 2,
  kLogNotice = 3,
  kLogWarning = 4,
  kLogError = 5,
};

// One line of the trace, written with `<<` and added when the object ends. Use VRTC_LOG.
class LogMessage {
 public:
  // The line begins with the file's name, without its folders, and the line number; with null it doesn't.
  LogMessage(const char* file, int32_t line, LoggingSeverity severity);
  ~LogMessage();
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;

  static bool Loggable(LoggingSeverity severity);

  std::ostream& stream() { return stream_; }

 private:
  std::ostringstream stream_;
  const LoggingSeverity severity_;
};

}  // namespace VoctaRTC

// VRTC_LOG(kLogError) << "Bad length " << length; builds nothing while the severity is filtered out.
#define VRTC_LOG(severity)                                                                           \
  for (bool wanted = ::VoctaRTC::LogMessage::Loggable(::VoctaRTC::severity); wanted; wanted = false) \
  ::VoctaRTC::LogMessage(__FILE__, __LINE__, ::VoctaRTC::severity).stream()
