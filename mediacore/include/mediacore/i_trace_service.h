#pragma once

#include <cstdint>

namespace vocta::media {

// Receives each line of the trace, on the trace's own thread.
class ITraceCallback {
 public:
  virtual void print(int level, const char* text, int length) = 0;

 protected:
  ~ITraceCallback() = default;
};

// Controls the media engine's trace: one log for both libraries. File, receiver and filter are process-wide,
// so the last service that sets them wins.
class ITraceService {
 public:
  // With this bit in a filter, lines go to the system log while there is no callback. It stays on once set.
  static constexpr uint32_t kSystemLogFilter = 0x8000;

  // Deletes the service.
  virtual void release() = 0;

  // `filter` holds one bit for each level that is kept. An empty name means no file, and a size of 0 no
  // limit.
  virtual bool startTrace(const char* file, int maxSize, uint32_t filter) = 0;
  virtual bool startTrace(ITraceCallback* callback, uint32_t filter) = 0;
  // Ends what startTrace began. The callback isn't called afterwards.
  virtual void stopTrace() = 0;

  // Returns 0, or -1 when no trace runs or the file can't be opened.
  virtual int setTraceFile(const char* file, int maxSize) = 0;
  virtual int setTraceCallback(ITraceCallback* callback) = 0;
  virtual void setTraceFilter(uint32_t filter) = 0;

  // `text` is taken literally.
  virtual void addTrace(int level, int module, int id, const char* text) = 0;
  // Writes the lines that wait.
  virtual void flushTrace() = 0;

 protected:
  ~ITraceService() = default;
};

}  // namespace vocta::media
