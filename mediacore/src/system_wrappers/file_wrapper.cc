/*
 * Wraps a stdio stream, together with the name and flags it was opened with, behind a
 * reader-writer lock. Public methods take the lock, and the private ones count on it being held.
 * Opening goes through OpenTarget, which replaces the stream only on success. A failed write or a
 * finished read closes the stream; whether the name survives that decides if a later write can
 * open the file again.
 */
#include "system_wrappers/file_wrapper.h"

#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <shared_mutex>
#include <string>

#include "system_wrappers/threads/rw_lock_wrapper.h"

namespace VoctaRTC {
namespace {

class FileWrapperImpl final : public FileWrapper {
 public:
  int32_t Read(void* buffer, int32_t length) override;
  int32_t Rewind() override;
  bool Open() override;
  int32_t OpenFile(const char* name, bool read_only, bool loop, bool text) override;
  int32_t OpenFile() override;
  int32_t CloseFile() override;
  int32_t SetMaxFileSize(uint64_t bytes) override;
  int32_t Flush() override;
  int32_t FileName(char* buffer, size_t size) override;
  int32_t WriteText(const char* format, ...) override;
  bool Write(const void* buffer, int32_t length) override;
  int64_t FileSize() override;
  void AutoReopen() override;

 private:
  struct Closer {
    void operator()(FILE* file) const { fclose(file); }
  };

  struct Target {
    std::string path;  // empty: none
    bool read_only = false;
    bool loop = false;
    bool text = false;
  };

  // Also called with target_ itself, so it must not change target_ before it has finished with
  // `target`.
  int32_t OpenTarget(const Target& target);
  bool ReadyToWrite();
  bool EnsureOpen();
  // Keeps the name when the next write shall open the file again.
  void CloseInternally();

  const std::unique_ptr<RWLockWrapper> file_lock_ = RWLockWrapper::CreateRWLock();
  std::unique_ptr<FILE, Closer> handle_;
  Target target_;
  bool reopen_on_write_ = false;
  uint64_t size_limit_ = 0;
  uint64_t bytes_written_ = 0;  // since the file was opened or rewound
};

int32_t FileWrapperImpl::Read(void* buffer, int32_t length) {
  std::scoped_lock hold(*file_lock_);
  if (length < 0 || !handle_) return -1;
  const size_t read = fread(buffer, 1, length, handle_.get());
  // A short read means the end or an error. It closes the file unless it loops, yet the bytes read
  // are still returned; the next call gives -1.
  if (read < static_cast<size_t>(length) && !target_.loop) CloseInternally();
  return static_cast<int32_t>(read);
}

int32_t FileWrapperImpl::Rewind() {
  std::scoped_lock hold(*file_lock_);
  // A read-only file that doesn't loop can't be rewound.
  if (!handle_ || (target_.read_only && !target_.loop)) return -1;
  bytes_written_ = 0;
  return fseek(handle_.get(), 0, SEEK_SET);
}

bool FileWrapperImpl::Open() {
  std::shared_lock hold(*file_lock_);
  // After a failed write there is no stream, but with reopening the name is kept, so the name
  // decides. CloseFile clears it.
  return reopen_on_write_ ? !target_.path.empty() : handle_ != nullptr;
}

int32_t FileWrapperImpl::OpenFile(const char* name, bool read_only, bool loop, bool text) {
  std::scoped_lock hold(*file_lock_);
  return name ? OpenTarget({name, read_only, loop, text}) : -1;
}

int32_t FileWrapperImpl::OpenFile() {
  std::scoped_lock hold(*file_lock_);
  // Returns -1 after CloseFile, because the name is empty then.
  return OpenTarget(target_);
}

int32_t FileWrapperImpl::OpenTarget(const Target& target) {
  // The size excludes the terminator, so 1023 characters is the longest name accepted.
  if (target.path.empty() || target.path.size() >= kMaxFileNameSize) return -1;
  // Gives "rbe" or "abe", for example. Reading needs an existing file, while appending creates it;
  // `e` closes the descriptor on exec.
  const char mode[] = {target.read_only ? 'r' : 'a', target.text ? 't' : 'b', 'e', '\0'};
  FILE* const file = fopen(target.path.c_str(), mode);
  if (!file) return -1;
  // Line buffering must be set before anything else is done with the stream.
  if (target.text) setvbuf(file, nullptr, _IOLBF, BUFSIZ);
  // Closes the earlier stream, which also flushes it. Doing this only after fopen succeeded keeps
  // the old file usable on failure.
  handle_.reset(file);
  target_ = target;
  bytes_written_ = 0;
  return 0;
}

int32_t FileWrapperImpl::CloseFile() {
  std::scoped_lock hold(*file_lock_);
  // Without a name, neither OpenFile() nor a write can bring the file back.
  target_.path.clear();
  handle_.reset();
  return 0;
}

void FileWrapperImpl::CloseInternally() {
  handle_.reset();
  if (!reopen_on_write_) target_.path.clear();
}

int32_t FileWrapperImpl::SetMaxFileSize(uint64_t bytes) {
  std::scoped_lock hold(*file_lock_);
  size_limit_ = bytes;
  return 0;
}

int32_t FileWrapperImpl::Flush() {
  std::scoped_lock hold(*file_lock_);
  return handle_ ? fflush(handle_.get()) : -1;
}

int32_t FileWrapperImpl::FileName(char* buffer, size_t size) {
  std::shared_lock hold(*file_lock_);
  if (target_.path.empty() || size == 0) return -1;
  // copy returns the number of characters copied, so the terminator lands right behind them: with
  // a size of 8, at most at index 7.
  buffer[target_.path.copy(buffer, size - 1)] = '\0';
  return 0;
}

bool FileWrapperImpl::EnsureOpen() {
  // The result can be ignored, since handle_ stays null on failure.
  if (!handle_ && reopen_on_write_) OpenTarget(target_);
  return handle_ != nullptr;
}

// The flag is tested first so that a write never reopens a read-only file.
bool FileWrapperImpl::ReadyToWrite() { return !target_.read_only && EnsureOpen(); }

int32_t FileWrapperImpl::WriteText(const char* format, ...) {
  std::scoped_lock hold(*file_lock_);
  if (!format || !ReadyToWrite()) return -1;
  va_list arguments;
  va_start(arguments, format);
  // Text isn't added to bytes_written_, so it uses up nothing of the limit for Write.
  const int written = vfprintf(handle_.get(), format, arguments);
  va_end(arguments);
  if (written < 0 || ferror(handle_.get())) {
    CloseInternally();
    return -1;
  }
  return written;
}

bool FileWrapperImpl::Write(const void* buffer, int32_t length) {
  std::scoped_lock hold(*file_lock_);
  // A negative length must be refused before the sum below, where it would turn into a huge
  // unsigned number.
  if (!buffer || length < 0 || !ReadyToWrite()) return false;
  // With a limit of 100 and 60 bytes written, 50 more would make 110 and are refused, while 40
  // still fit.
  if (size_limit_ > 0 && bytes_written_ + length > size_limit_) {
    // Lets what was accepted earlier reach the file; the stream stays open.
    fflush(handle_.get());
    return false;
  }
  const size_t written = fwrite(buffer, 1, length, handle_.get());
  bytes_written_ += written;
  // What went into the buffer counts as written even when the buffer couldn't be emptied.
  if (written < static_cast<size_t>(length) || ferror(handle_.get())) {
    CloseInternally();
    return false;
  }
  return true;
}

int64_t FileWrapperImpl::FileSize() {
  // Exclusive, because EnsureOpen may open the file.
  std::scoped_lock hold(*file_lock_);
  return EnsureOpen() ? ftell(handle_.get()) : 0;
}

void FileWrapperImpl::AutoReopen() {
  std::scoped_lock hold(*file_lock_);
  // Stays set from here on, so it also applies to files opened later.
  reopen_on_write_ = true;
}

}  // namespace

std::unique_ptr<FileWrapper> FileWrapper::Create() { return std::make_unique<FileWrapperImpl>(); }

bool FileWrapper::Rename(const char* from, const char* to) { return rename(from, to) == 0; }

bool FileWrapper::Remove(const char* path) { return remove(path) == 0; }

}  // namespace VoctaRTC
