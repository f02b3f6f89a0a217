#include "system_wrappers/logging/trace_impl.h"

#include <time.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdio>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr size_t kMaxLine = 254;  // with its newline
constexpr uint32_t kRowsBetweenChecks = 1000;
constexpr int kLockAttempts = 100;
constexpr uint32_t kIdleMs = 1000;
constexpr uint32_t kGatherMs = 1;
constexpr std::string_view kOverflowWarning = "WARNING MISSING TRACE MESSAGES\n";

// The place of a tag is the number of its level's bit.
constexpr std::string_view kLevelTags[] = {
    "INFO    ", "WARN    ", "ERROR   ", "FATAL   ", "APICALL ", "MODCALL ", "",
    "",         "MEMORY  ", "TIMER   ", "STREAM  ", "DEBUG   ", "DBGINFO ", "        ",
};

std::string_view LevelTag(TraceLevel level) {
  const size_t bit = std::countr_zero(static_cast<uint32_t>(level));
  return std::has_single_bit(static_cast<uint32_t>(level)) && bit < std::size(kLevelTags) ? kLevelTags[bit]
                                                                                          : "";
}

// Local time, which changes once a second, is worth keeping: asking for it takes a lock of the C library.
const tm& LocalTime(time_t second) {
  static thread_local time_t cached_second = -1;
  static thread_local tm local;
  if (second != cached_second) {
    localtime_r(&second, &local);
    cached_second = second;
  }
  return local;
}

// For a lock that is only held for moments: to sleep and be woken would take longer than to try again.
std::unique_lock<std::mutex> LockBriefly(std::mutex& mutex) {
  std::unique_lock hold(mutex, std::defer_lock);
  for (int i = 0; i < kLockAttempts && !hold.try_lock(); ++i) {
  }
  if (!hold) hold.lock();
  return hold;
}

struct FileNameParts {
  std::string base;
  std::string extension;  // with its dot
};

// Where the last `mark` of a path's last component stands, if it isn't that component's first character.
size_t FindInFileName(const std::string& path, char mark) {
  const size_t slash = path.rfind('/');
  const size_t first = slash == std::string::npos ? 0 : slash + 1;
  const size_t position = path.rfind(mark);
  return position != std::string::npos && position > first ? position : std::string::npos;
}

FileNameParts SplitExtension(const std::string& name) {
  const size_t dot = FindInFileName(name, '.');
  if (dot == std::string::npos) return {name, ""};
  return {name.substr(0, dot), name.substr(dot)};
}

std::string Numbered(const FileNameParts& name, uint32_t number) {
  return name.base + "_" + std::to_string(number) + name.extension;
}

}  // namespace

std::string CreateFileName(const std::string& name, uint32_t number) {
  return Numbered(SplitExtension(name), number);
}

std::string UpdateFileName(const std::string& name, uint32_t number) {
  FileNameParts parts = SplitExtension(name);
  parts.base = parts.base.substr(0, FindInFileName(parts.base, '_'));
  return Numbered(parts, number);
}

LineWriter& LineWriter::Text(std::string_view text) {
  end_ = std::copy(text.begin(), text.end(), end_);
  return *this;
}

LineWriter& LineWriter::Number(uint32_t value, int width) {
  char digits[10];
  const int length = std::to_chars(digits, std::end(digits), value).ptr - digits;
  end_ = std::fill_n(end_, std::max(width - length, 0), ' ');
  end_ = std::copy_n(digits, length, end_);
  return *this;
}

void TraceImpl::Start() {
  writer_thread_ = ThreadWrapper::CreateThread([this] { return Process(); }, kLowPriority, "Trace");
  writer_thread_->Start();
}

void TraceImpl::Stop() {
  writer_thread_->SetNotAlive();
  wake_event_->Set();
  // A callback that never returns keeps the outputs locked.
  if (!writer_thread_->Stop()) return;
  WriteQueued();
  SetTraceCallback(nullptr);
  SetTraceFile(nullptr, 0, 0);
  TakeQueued();
}

void TraceImpl::Add(TraceLevel level, const char* format, va_list arguments) {
  char buffer[kLineSize];
  LineWriter line(buffer);
  line.Text(LevelTag(level));
  if (!AddTime(line, level)) return;
  line.Number(ThreadWrapper::GetThreadId(), 6).Text("; ");

  const size_t prefix = line.end() - buffer;
  const size_t room = kMaxLine - prefix;
  const int text = format ? vsnprintf(line.end(), room, format, arguments) : 0;
  const size_t length = prefix + std::clamp<size_t>(std::max(text, 0), 0, room - 1);
  buffer[length] = '\0';
  const size_t queued = Append(level, {buffer, length + 1});
  if (queued == kBankSize / 2) wake_event_->Set();
  Wake();
}

size_t TraceImpl::Append(TraceLevel level, std::span<const char> line) {
  const std::unique_lock hold = LockBriefly(queue_lock_);
  Bank& bank = banks_[active_bank_];
  uint16_t& count = bank.next_free_index;
  if (count == kBankSize) {
    if (has_output_) return count;
    // Nobody reads yet: the newest quarter stays.
    const auto newest = bank.entries.end() - kBankSize / 4;
    std::copy(newest, bank.entries.end(), bank.entries.begin());
    count = kBankSize / 4;
  }
  const auto add = [&](TraceLevel entry_level, size_t length, auto text) {
    Entry& entry = bank.entries[count++];
    entry.level = entry_level;
    entry.length = length;
    *std::copy(text.begin(), text.end(), entry.text.begin()) = '\0';
  };
  add(level, line.size(), line);
  if (count == kBankSize - 1) add(kTraceWarning, kOverflowWarning.size(), kOverflowWarning);
  return count;
}

std::span<TraceImpl::Entry> TraceImpl::TakeQueued() {
  std::scoped_lock hold(queue_lock_);
  Bank& bank = banks_[active_bank_];
  active_bank_ ^= 1;
  return std::span(bank.entries).first(std::exchange(bank.next_free_index, 0));
}

void TraceImpl::Wake() {
  if (!woken_ && !woken_.exchange(true)) wake_event_->Set();
}

bool TraceImpl::Process() {
  wake_event_->Wait(kIdleMs);
  if (!woken_) {
    log_file_->Flush();
    return true;
  }
  // Lines come in bursts. One wake-up serves all of this moment, which a half full bank cuts short.
  wake_event_->Wait(kGatherMs);
  woken_ = false;
  WriteQueued();
  return true;
}

void TraceImpl::WriteQueued() {
  std::scoped_lock hold(*interface_lock_);
  if (writing_ || !has_output_) return;
  writing_ = true;
  for (Entry& entry : TakeQueued()) {
    if (trace_callback_) trace_callback_->Print(entry.level, entry.text.data(), entry.length);
    if (log_file_->Open()) WriteToFile(entry);
  }
  writing_ = false;
}

void TraceImpl::WriteToFile(Entry& entry) {
  if (row_count_ > kRowsBetweenChecks) Rotate();
  if (row_count_ == 0) {
    const std::string header = DateTimeInfo() + "\n" + BuildInfo() + "\n\n";
    log_file_->Write(header.data(), header.size());
    row_count_ += 3;
  }
  entry.text[entry.length - 1] = '\n';
  log_file_->Write(entry.text.data(), entry.length);
  ++row_count_;
}

void TraceImpl::Rotate() {
  row_count_ = 0;
  log_file_->Flush();
  std::string name;
  if (TraceFile(name) != 0) return;
  if (file_number_ != 0) {
    StartNextNumberedFile(name);
  } else if (max_file_size_ != 0) {
    if (log_file_->FileSize() >= max_file_size_) MoveFullFile(name);
  } else {
    log_file_->Rewind();
  }
  NoteOutputs();
}

void TraceImpl::StartNextNumberedFile(const std::string& name) {
  file_number_ = file_number_ % max_file_count_ + 1;
  log_file_->OpenFile(UpdateFileName(name, file_number_).c_str(), false, false, true);
}

void TraceImpl::MoveFullFile(const std::string& name) {
  const std::string old_name = CreateFileName(name, 1);
  FileWrapper::Remove(old_name.c_str());
  FileWrapper::Rename(name.c_str(), old_name.c_str());
  // The full file goes on until there can be another.
  if (log_file_->OpenFile(name.c_str(), false, true, true) != 0)
    FileWrapper::Rename(old_name.c_str(), name.c_str());
}

int32_t TraceImpl::SetTraceFile(const char* name, int32_t file_count, int32_t max_size) {
  std::scoped_lock hold(*interface_lock_);
  const bool numbered = file_count >= 2;
  if (name) {
    const std::string file = numbered ? CreateFileName(name, 1) : name;
    if (log_file_->OpenFile(file.c_str(), false, !numbered, true) != 0) return -1;
  } else {
    log_file_->CloseFile();
  }
  row_count_ = 0;
  file_number_ = numbered ? 1 : 0;
  max_file_count_ = numbered ? file_count : 1;
  max_file_size_ = numbered ? 0 : std::max(max_size, 0);
  NoteOutputs();
  return 0;
}

int32_t TraceImpl::SetTraceCallback(TraceCallback* callback) {
  std::scoped_lock hold(*interface_lock_);
  trace_callback_ = callback;
  NoteOutputs();
  return 0;
}

void TraceImpl::NoteOutputs() {
  has_output_ = trace_callback_ || log_file_->Open();
  if (has_output_) Wake();
}

int32_t TraceImpl::TraceFile(std::string& name) {
  char buffer[FileWrapper::kMaxFileNameSize];
  if (log_file_->FileName(buffer, sizeof(buffer)) != 0) return -1;
  name = buffer;
  return 0;
}

void TraceImpl::Flush() {
  std::scoped_lock hold(*interface_lock_);
  WriteQueued();
  log_file_->Flush();
}

bool TracePosix::AddTime(LineWriter& line, TraceLevel level) {
  timespec now;
  if (clock_gettime(CLOCK_REALTIME, &now) != 0) return false;
  const uint32_t ms = now.tv_nsec / 1'000'000;
  const uint32_t previous = (level == kTraceApiCall ? prev_api_ms_ : prev_ms_).exchange(ms);
  const uint32_t delta = previous == 0 || previous > ms ? 0 : ms - previous;

  const tm& local = LocalTime(now.tv_sec);
  line.Text("(").Number(local.tm_hour, 2).Text(":").Number(local.tm_min, 2).Text(":").Number(local.tm_sec, 2);
  line.Text(":").Number(ms, 3).Text(" |").Number(delta, 5).Text(") ");
  return true;
}

std::string TracePosix::DateTimeInfo() const {
  const time_t now = time(nullptr);
  char date[26];
  ctime_r(&now, date);
  date[24] = '\0';  // its newline
  return std::string("Local Date: ") + date;
}

std::string TracePosix::BuildInfo() const { return "Build info: " __DATE__ " " __TIME__ " r"; }

}  // namespace VoctaRTC
