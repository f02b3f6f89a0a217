#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace VoctaRTC {

enum TraceLevel : uint32_t {
  kTraceInfo = 0x0001,
  kTraceWarning = 0x0002,
  kTraceError = 0x0004,
  kTraceFatal = 0x0008,
  kTraceApiCall = 0x0010,
  kTraceModuleCall = 0x0020,
  kTraceMemory = 0x0100,
  kTraceTimer = 0x0200,
  kTraceStream = 0x0400,
  kTraceDebug = 0x0800,
  kTraceDebugInfo = 0x1000,
  kTraceUntagged = 0x2000,
};

// The component that adds a line. The log doesn't show it.
enum TraceModule : int32_t {
  kTraceUndefined = 0,
  kTraceVoice = 1,
  kTraceVideo = 2,
  kTraceUtility = 3,
  kTraceRtpRtcp = 4,
  kTraceTransport = 5,
  kTraceSrtp = 6,
  kTraceAudioCoding = 7,
  kTraceAudioMixerServer = 8,
  kTraceAudioMixerClient = 9,
  kTraceFile = 10,
  kTraceAudioProcessing = 11,
  kTraceVideoCoding = 16,
  kTraceVideoMixer = 17,
  kTraceAudioDevice = 18,
  kTraceVideoPipeline = 19,
  kTraceVideoRenderer = 20,
  kTraceVideoCapture = 21,
  kTraceVideoProcessing = 22,
  kTraceMediaSdk = 256,
  kTraceChatEngine = 257,
};

class TraceCallback {
 public:
  virtual ~TraceCallback() = default;
  // Receives one line without its newline. `length` counts the terminating zero. It may add lines itself, but
  // must not wait for another thread that sets the trace's file or callback.
  virtual void Print(TraceLevel level, const char* message, int32_t length) = 0;
};

// The media engine's log, one for the process. Callers format their line and go on; a thread of its own
// writes the lines to a file and hands them to a callback. Callable from any thread; without a reference
// nothing is kept.
class Trace {
 public:
  // One bit for each level that is kept.
  static inline std::atomic<uint32_t> level_filter_ = 0xFF;

  static void CreateTrace();
  static void ReturnTrace();

  // At most 254 bytes of a line are kept, its time and thread included. `id` tells instances of a component
  // apart; -1 is none.
  [[gnu::format(printf, 4, 5)]] static void Add(TraceLevel level, TraceModule module, int32_t id,
                                                const char* format, ...);

  // Appends to the file `name`; null ends tracing to a file. With a `file_count` of 2 or more, writes
  // name_1.ext to name_<file_count>.ext in turn; otherwise a file that has reached `max_size` bytes (0: any
  // size) moves to name_1.ext. Returns 0, or -1 when there is no trace or the file can't be opened, and then
  // an earlier file goes on.
  static int32_t SetTraceFile(const char* name, int32_t file_count, int32_t max_size);
  // Returns 0, or -1 when there is no trace. The previous callback isn't called afterwards.
  static int32_t SetTraceCallback(TraceCallback* callback);
  // Gives the name of the current file. Returns 0, or -1 when there is none.
  static int32_t TraceFile(std::string& name);
  // Writes out all lines that wait.
  static void Flush();
};

}  // namespace VoctaRTC
