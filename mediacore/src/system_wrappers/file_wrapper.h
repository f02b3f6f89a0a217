#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace VoctaRTC {

class InStream {
 public:
  virtual ~InStream() = default;
  virtual int32_t Read(void* buffer, int32_t length) = 0;
  virtual int32_t Rewind() = 0;
};

class OutStream {
 public:
  virtual ~OutStream() = default;
  virtual bool Write(const void* buffer, int32_t length) = 0;
  virtual int32_t Rewind() = 0;
};

// A buffered file that several threads may share. Operations with an int32_t result return -1 on failure.
class FileWrapper : public InStream, public OutStream {
 public:
  static constexpr size_t kMaxFileNameSize = 1024;  // its terminator included

  static std::unique_ptr<FileWrapper> Create();
  static bool Rename(const char* from, const char* to);
  static bool Remove(const char* path);

  // Whether the file is open. With AutoReopen this is also true for a file that closed after a failure and
  // will be opened again.
  virtual bool Open() = 0;
  // Writing always appends; text reaches the file by whole lines, so that several processes can share a log.
  // A failure changes nothing: an earlier file stays open. `loop` keeps a file open that was read to its end.
  virtual int32_t OpenFile(const char* name, bool read_only, bool loop = false, bool text = false) = 0;
  // Opens the same file again.
  virtual int32_t OpenFile() = 0;
  virtual int32_t CloseFile() = 0;

  // A Write that would pass the limit is refused whole. 0 is no limit.
  virtual int32_t SetMaxFileSize(uint64_t bytes) = 0;
  virtual int32_t Flush() = 0;
  // Copies at most `size` - 1 characters.
  virtual int32_t FileName(char* buffer, size_t size) = 0;
  // Returns the number of characters written. Not limited by SetMaxFileSize.
  [[gnu::format(printf, 2, 3)]] virtual int32_t WriteText(const char* format, ...) = 0;
  // Returns the current position.
  virtual int64_t FileSize() = 0;
  // A write to a file that has closed after a failure opens it again. CloseFile ends that.
  virtual void AutoReopen() = 0;

  // Goes back to the start for reading. Appended text still goes to the end.
  int32_t Rewind() override = 0;
};

}  // namespace VoctaRTC
