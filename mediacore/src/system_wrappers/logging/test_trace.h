#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

// For tests: holds the trace and keeps its lines.
class TraceCapture final : public TraceCallback {
 public:
  TraceCapture() {
    Trace::CreateTrace();
    Trace::SetTraceCallback(this);
  }
  ~TraceCapture() override {
    Trace::SetTraceCallback(nullptr);
    Trace::ReturnTrace();
  }

  // All lines so far.
  std::vector<std::string> Lines() {
    Trace::Flush();
    std::scoped_lock hold(lock_);
    return lines_;
  }
  std::string LastLine() {
    const std::vector<std::string> lines = Lines();
    return lines.empty() ? "" : lines.back();
  }

 private:
  void Print(TraceLevel level, const char* message, int32_t length) override {
    std::scoped_lock hold(lock_);
    lines_.emplace_back(message, length - 1);
  }

  std::mutex lock_;
  std::vector<std::string> lines_;
};

}  // namespace VoctaRTC
