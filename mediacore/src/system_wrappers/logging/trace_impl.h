#pragma once

#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "system_wrappers/file_wrapper.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/threads/critical_section_wrapper.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {

// Appends to a fixed buffer, which the caller has made large enough.
class LineWriter {
 public:
  explicit LineWriter(char* buffer) : end_(buffer) {}

  LineWriter& Text(std::string_view text);
  // Pads the number with blanks on the left to `width`. A longer number takes the room that it needs.
  LineWriter& Number(uint32_t value, int width);

  char* end() const { return end_; }

 private:
  char* end_;
};

// The queue, the thread and the outputs of the trace.
//
// Callers append to one of two banks while the writer empties the other. The writer holds `interface_lock_`
// all along, so a bank is free again before the banks are exchanged once more. `queue_lock_` may be taken
// inside of it, never around it, and is held only for moments: no caller waits for a file or a callback.
class TraceImpl {
 public:
  // A disk that was full for a while doesn't end the log.
  TraceImpl() { log_file_->AutoReopen(); }
  virtual ~TraceImpl() = default;

  void Start();
  // Writes what waits, then forgets file and callback.
  void Stop();

  void Add(TraceLevel level, const char* format, va_list arguments);
  int32_t SetTraceFile(const char* name, int32_t file_count, int32_t max_size);
  int32_t SetTraceCallback(TraceCallback* callback);
  int32_t TraceFile(std::string& name);
  void Flush();

 protected:
  // Adds the time field of a line, 22 characters. Returns false when there is no time to be had.
  virtual bool AddTime(LineWriter& line, TraceLevel level) = 0;
  // The lines that open a file.
  virtual std::string DateTimeInfo() const = 0;
  virtual std::string BuildInfo() const = 0;

 private:
  static constexpr size_t kBankSize = 500;
  static constexpr size_t kLineSize = 256;

  struct Entry {
    TraceLevel level;
    uint16_t length;  // with the terminating zero, whose place the newline takes in the file
    std::array<char, kLineSize> text;
  };

  struct Bank {
    uint16_t next_free_index = 0;
    std::array<Entry, kBankSize> entries;
  };

  // Returns the number of entries that wait.
  size_t Append(TraceLevel level, std::span<const char> line);
  std::span<Entry> TakeQueued();

  void Wake();

  bool Process();
  void WriteQueued();
  void WriteToFile(Entry& entry);

  // Begins a new file once the current one has had its share of lines.
  void Rotate();
  void StartNextNumberedFile(const std::string& name);
  void MoveFullFile(const std::string& name);
  void NoteOutputs();

  const std::unique_ptr<CriticalSectionWrapper> interface_lock_ =
      CriticalSectionWrapper::CreateCriticalSection();
  TraceCallback* trace_callback_ = nullptr;
  uint32_t row_count_ = 0;       // of the current file
  uint32_t file_number_ = 0;     // 0: a single file
  uint32_t max_file_count_ = 1;  // then the numbers start again at 1
  uint32_t max_file_size_ = 0;   // of a single file; 0: no limit
  const std::unique_ptr<FileWrapper> log_file_ = FileWrapper::Create();
  bool writing_ = false;  // a callback that flushes must not start over

  std::unique_ptr<ThreadWrapper> writer_thread_;
  const std::unique_ptr<EventWrapper> wake_event_ = EventWrapper::Create();
  std::atomic<bool> woken_ = false;  // spares the callers an event that is on its way already

  std::mutex queue_lock_;
  std::array<Bank, 2> banks_;
  uint8_t active_bank_ = 0;
  std::atomic<bool> has_output_ = false;  // lines wait while there is neither file nor callback
};

class TracePosix final : public TraceImpl {
 private:
  bool AddTime(LineWriter& line, TraceLevel level) override;
  std::string DateTimeInfo() const override;
  std::string BuildInfo() const override;

  // Milliseconds of the second of the previous line; API calls are timed among themselves.
  std::atomic<uint32_t> prev_api_ms_ = 0;
  std::atomic<uint32_t> prev_ms_ = 0;
};

// trace.log with 1 gives trace_1.log.
std::string CreateFileName(const std::string& name, uint32_t number);
// Does the same after taking away an earlier number, or whatever follows the last "_".
std::string UpdateFileName(const std::string& name, uint32_t number);

}  // namespace VoctaRTC
