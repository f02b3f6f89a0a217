#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/simulated_audio.h"

struct AudioDeviceIOProcObject {
  AudioDeviceIOProc proc;
  void* client;
  bool isStarted = false;
};

namespace simulated_audio {

// Moves the audio of one device, a buffer at a time, while any of its procedures is started.
class DeviceIo {
 public:
  struct Format {
    double sampleRate;
    uint32_t inputChannels;
    uint32_t outputChannels;
    uint32_t frames = 512;  // in a buffer
  };

  DeviceIo(AudioDeviceID id, Device device);
  // Called before the last reference to it ends, wherever that is.
  void end();

  AudioDeviceIOProcID add(AudioDeviceIOProc proc, void* client);
  void start(AudioDeviceIOProcID proc);
  void stop(AudioDeviceIOProcID proc);
  void remove(AudioDeviceIOProcID proc);

  // Sound goes on in a cycle that the process has missed, but the procedures neither get nor give any.
  void runCycle(std::chrono::steady_clock::time_point now, bool isMissed = false);

  Format format();
  void setFormat(const Format& format);

 private:
  void run();
  bool waitAndRunCycle();
  std::vector<AudioDeviceIOProcID> startedProcs() const;

  const AudioDeviceID m_id;
  const Device m_device;

  // Held while the procedures run. Stopping one waits for it, unless it stops itself.
  std::recursive_mutex m_cycleLock;

  std::mutex m_lock;
  std::condition_variable m_changed;
  std::vector<std::unique_ptr<AudioDeviceIOProcObject>> m_procs;
  Format m_format;
  bool m_isUnplugged = false;
  std::chrono::steady_clock::time_point m_nextCycle;

  std::thread m_thread;
};

}  // namespace simulated_audio
