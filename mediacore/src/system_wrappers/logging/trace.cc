#include "system_wrappers/logging/trace.h"

#include <cstdarg>
#include <mutex>

#include "system_wrappers/logging/trace_impl.h"

namespace VoctaRTC {
namespace {

std::mutex reference_lock;  // guards the count, and starting and stopping
int64_t references = 0;
// Null while nobody holds a reference. The object itself lives on, so no call needs to keep it alive.
std::atomic<TraceImpl*> running = nullptr;

}  // namespace

void Trace::CreateTrace() {
  static TraceImpl* const impl = new TracePosix;
  std::scoped_lock hold(reference_lock);
  if (references++ > 0) return;
  running = impl;  // first, as the thread traces its own start
  impl->Start();
}

void Trace::ReturnTrace() {
  std::scoped_lock hold(reference_lock);
  if (references == 0 || --references > 0) return;
  running.exchange(nullptr)->Stop();
}

void Trace::Add(TraceLevel level, TraceModule module, int32_t id, const char* format, ...) {
  if (!(level & level_filter_.load(std::memory_order_relaxed))) return;
  TraceImpl* const impl = running;
  if (!impl) return;
  va_list arguments;
  va_start(arguments, format);
  impl->Add(level, format, arguments);
  va_end(arguments);
}

int32_t Trace::SetTraceFile(const char* name, int32_t file_count, int32_t max_size) {
  TraceImpl* const impl = running;
  return impl ? impl->SetTraceFile(name, file_count, max_size) : -1;
}

int32_t Trace::SetTraceCallback(TraceCallback* callback) {
  TraceImpl* const impl = running;
  return impl ? impl->SetTraceCallback(callback) : -1;
}

int32_t Trace::TraceFile(std::string& name) {
  TraceImpl* const impl = running;
  return impl ? impl->TraceFile(name) : -1;
}

void Trace::Flush() {
  if (TraceImpl* const impl = running) impl->Flush();
}

}  // namespace VoctaRTC
