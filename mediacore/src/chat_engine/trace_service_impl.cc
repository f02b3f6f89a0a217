#include "chat_engine/trace_service_impl.h"

#include <utility>

#include "system_wrappers/logging/system_log.h"

namespace vocta::media {

using VoctaRTC::Trace;

void TraceServiceImpl::release() {
  if (m_started || m_registered) stopTrace();
  delete this;
}

bool TraceServiceImpl::startTrace(const char* file, int maxSize, uint32_t filter) {
  openTrace(filter);
  // The file comes before the callback, which would use up the lines that wait.
  if (file && *file) setTraceFile(file, maxSize);
  setTraceCallback(nullptr);
  return true;
}

bool TraceServiceImpl::startTrace(ITraceCallback* callback, uint32_t filter) {
  openTrace(filter);
  setTraceCallback(callback);
  return true;
}

void TraceServiceImpl::openTrace(uint32_t filter) {
  if (!std::exchange(m_started, true)) Trace::CreateTrace();
  Trace::level_filter_ = filter;
}

void TraceServiceImpl::stopTrace() {
  Trace::SetTraceCallback(nullptr);
  m_registered = false;
  if (std::exchange(m_started, false)) Trace::ReturnTrace();
}

int TraceServiceImpl::setTraceFile(const char* file, int maxSize) {
  return Trace::SetTraceFile(file, 1, maxSize);
}

int TraceServiceImpl::setTraceCallback(ITraceCallback* callback) {
  m_callback = callback;
  const int result = Trace::SetTraceCallback(this);
  m_registered = result == 0;
  return result;
}

void TraceServiceImpl::setTraceFilter(uint32_t filter) {
  if (filter & kSystemLogFilter) m_systemLog = true;
  Trace::level_filter_ = filter;
}

void TraceServiceImpl::addTrace(int level, int module, int id, const char* text) {
  Trace::Add(static_cast<VoctaRTC::TraceLevel>(level), static_cast<VoctaRTC::TraceModule>(module), id, "%s",
             text);
}

void TraceServiceImpl::flushTrace() { Trace::Flush(); }

void TraceServiceImpl::Print(VoctaRTC::TraceLevel level, const char* message, int32_t length) {
  if (ITraceCallback* const callback = m_callback) {
    callback->print(static_cast<int>(level), message, length);
  } else if (m_systemLog) {
    ns_log(message);
  }
}

}  // namespace vocta::media
