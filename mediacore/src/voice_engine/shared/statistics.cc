#include "voice_engine/shared/statistics.h"

namespace VoctaRTC {

void Statistics::SetLastError(int32_t error, TraceLevel level) {
  last_error_ = error;
  Trace::Add(level, kTraceVoice, instance_id_, "error code is set to %d", error);
}

void Statistics::SetLastError(int32_t error, TraceLevel level, const char* message) {
  last_error_ = error;
  Trace::Add(level, kTraceVoice, instance_id_, "%s (error=%d)", message, error);
}

int32_t Statistics::LastError() const {
  const int32_t error = last_error_;
  Trace::Add(kTraceInfo, kTraceVoice, instance_id_, "LastError() => %d", error);
  return error;
}

}  // namespace VoctaRTC
