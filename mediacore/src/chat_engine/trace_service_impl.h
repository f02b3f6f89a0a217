#pragma once

#include <atomic>
#include <cstdint>

#include "mediacore/i_trace_service.h"
#include "system_wrappers/logging/trace.h"

namespace vocta::media {

class TraceServiceImpl final : public ITraceService, private VoctaRTC::TraceCallback {
 public:
  void release() override;
  bool startTrace(const char* file, int maxSize, uint32_t filter) override;
  bool startTrace(ITraceCallback* callback, uint32_t filter) override;
  void stopTrace() override;
  int setTraceFile(const char* file, int maxSize) override;
  int setTraceCallback(ITraceCallback* callback) override;
  void setTraceFilter(uint32_t filter) override;
  void addTrace(int level, int module, int id, const char* text) override;
  void flushTrace() override;

 private:
  void openTrace(uint32_t filter);
  void Print(VoctaRTC::TraceLevel level, const char* message, int32_t length) override;

  std::atomic<ITraceCallback*> m_callback = nullptr;
  std::atomic<bool> m_systemLog = false;
  bool m_started = false;     // holds a reference to the trace
  bool m_registered = false;  // receives the trace's lines
};

}  // namespace vocta::media
