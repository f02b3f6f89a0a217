/*
 * Moves the sound of a simulated device: each cycle takes a buffer from the microphone, calls the
 * started procedures, adds up their output and passes it to the loudspeaker. A thread paces the
 * cycles by m_nextCycle, unless the device is driven by hand and runCycle is called from outside.
 * m_lock guards the list of procedures, the format and the clock, and is released before callbacks
 * run. m_cycleLock spans the procedures' calls and is taken before m_lock where both are needed.
 */
#include "device_io.h"

#include <pthread.h>

#include <algorithm>
#include <functional>
#include <utility>

#include "platform/host.h"

namespace simulated_audio {
namespace {

using Clock = std::chrono::steady_clock;

// 480 frames at 48000 last 10 ms.
Clock::duration length(const DeviceIo::Format& format) {
  return std::chrono::duration_cast<Clock::duration>(
      std::chrono::duration<double>(format.frames / format.sampleRate));
}

AudioTimeStamp timeStamp(Clock::time_point time) {
  return {static_cast<UInt64>(std::chrono::nanoseconds(time.time_since_epoch()).count())};
}

// One interleaved buffer of all channels, or none.
AudioBufferList bufferList(std::vector<float>& samples, uint32_t channels) {
  // The list points into the vector, which must keep its storage while the list is in use.
  const UInt32 bytes = static_cast<UInt32>(samples.size() * sizeof(float));
  return {channels > 0 ? 1u : 0u, {{channels, bytes, samples.data()}}};
}

// What the master controls let through; a device without them lets everything through.
float gain(AudioDeviceID device, uint32_t scope) {
  // The defaults survive a failed query: not muted here, full volume below.
  UInt32 muted = 0;
  UInt32 size = sizeof muted;
  const AudioObjectPropertyAddress mute = {kAudioDevicePropertyMute, scope, 0};
  AudioObjectGetPropertyData(device, &mute, 0, nullptr, &size, &muted);
  if (muted) return 0;
  Float32 volume = 1;
  size = sizeof volume;
  const AudioObjectPropertyAddress scalar = {kAudioDevicePropertyVolumeScalar, scope, 0};
  AudioObjectGetPropertyData(device, &scalar, 0, nullptr, &size, &volume);
  return volume;
}

void scale(std::vector<float>& samples, float gain) {
  for (float& sample : samples) sample *= gain;
}

}  // namespace

// m_thread is declared last, so the other members are ready when run starts on it.
DeviceIo::DeviceIo(AudioDeviceID id, Device device)
    : m_id(id),
      m_device(std::move(device)),
      m_format{m_device.sampleRate, m_device.inputChannels, m_device.outputChannels},
      m_thread([this] { run(); }) {}

void DeviceIo::run() {
  // The thread ends at once, but end still joins it.
  if (m_device.isDrivenByHand) return;
  host::beginThread("audio_hardware");
  // Hardware doesn't wait for other work. Without the privilege the thread keeps its priority.
  const sched_param scheduling{sched_get_priority_max(SCHED_RR) - 1};
  pthread_setschedparam(pthread_self(), SCHED_RR, &scheduling);
  while (waitAndRunCycle()) {
  }
}

void DeviceIo::end() {
  {
    // Set under the lock, so the thread can't miss it between its check and its wait. The join
    // means that end must not be called on the device's own thread.
    std::lock_guard hold(m_lock);
    m_isUnplugged = true;
    m_changed.notify_all();
  }
  m_thread.join();
}

AudioDeviceIOProcID DeviceIo::add(AudioDeviceIOProc proc, void* client) {
  std::lock_guard hold(m_lock);
  // The object's address is the ID, and stays the same when the vector grows.
  m_procs.push_back(std::make_unique<AudioDeviceIOProcObject>(AudioDeviceIOProcObject{proc, client}));
  return m_procs.back().get();
}

void DeviceIo::start(AudioDeviceIOProcID proc) {
  std::lock_guard hold(m_lock);
  // The clock restarts when nothing was started, or the idle time would count as missed cycles. A
  // procedure that joins others keeps their clock. The check has to come before the flag is set.
  if (startedProcs().empty()) m_nextCycle = Clock::now();
  proc->isStarted = true;
  m_changed.notify_all();
}

void DeviceIo::stop(AudioDeviceIOProcID proc) {
  // Once a call from another thread returns, the procedure isn't running, and its client may be
  // freed.
  std::lock_guard waitForCycle(m_cycleLock);
  std::lock_guard hold(m_lock);
  proc->isStarted = false;
}

void DeviceIo::remove(AudioDeviceIOProcID proc) {
  std::lock_guard waitForCycle(m_cycleLock);
  std::lock_guard hold(m_lock);
  std::erase_if(m_procs, [&](const auto& known) { return known.get() == proc; });
}

// The caller holds m_lock.
std::vector<AudioDeviceIOProcID> DeviceIo::startedProcs() const {
  std::vector<AudioDeviceIOProcID> started;
  for (const auto& proc : m_procs) {
    if (proc->isStarted) started.push_back(proc.get());
  }
  return started;
}

DeviceIo::Format DeviceIo::format() {
  std::lock_guard hold(m_lock);
  return m_format;
}

void DeviceIo::setFormat(const Format& format) {
  std::lock_guard hold(m_lock);
  m_format = format;
}

bool DeviceIo::waitAndRunCycle() {
  std::unique_lock hold(m_lock);
  m_changed.wait(hold, [this] { return !startedProcs().empty() || m_isUnplugged; });
  // A late cycle doesn't delay the next ones: like a crystal, the device keeps its rate. One that is later
  // than hardware has buffers for is lost.
  const Clock::duration cycle = length(m_format);
  // Steps from the last due time, not from now: a cycle due at 10 ms that runs at 14 is followed
  // by one due at 20.
  const Clock::time_point due = m_nextCycle += cycle;
  // True just for unplugging. A wake-up from start doesn't cut the wait short.
  if (m_changed.wait_until(hold, due, [this] { return m_isUnplugged; })) return false;
  // runCycle takes m_lock itself, and the mutex isn't recursive.
  hold.unlock();
  constexpr int kSpareCycles = 3;
  const bool isMissed = Clock::now() - due > kSpareCycles * cycle;
  runCycle(due, isMissed);
  return true;
}

void DeviceIo::runCycle(Clock::time_point now, bool isMissed) {
  // One copy serves the whole cycle, so buffers and times agree even if setFormat is called
  // meanwhile.
  const Format format = this->format();
  const AudioTimeStamp recorded = timeStamp(now - length(format));
  const AudioTimeStamp current = timeStamp(now);
  const AudioTimeStamp played = timeStamp(now + length(format));
  // The sound needs longer than the buffers show.
  const uint64_t latency = static_cast<uint64_t>(1e9 * m_device.latencyFrames / format.sampleRate);

  std::vector<float> input(format.frames * format.inputChannels);
  std::vector<float> output(format.frames * format.outputChannels);
  std::vector<float> mix(output.size());
  const AudioBufferList inputList = bufferList(input, format.inputChannels);
  AudioBufferList outputList = bufferList(output, format.outputChannels);

  if (m_device.microphone && !input.empty()) {
    m_device.microphone(input, recorded.mHostTime - latency);
    scale(input, gain(m_id, kAudioDevicePropertyScopeInput));
  }
  if (!isMissed) {
    std::lock_guard holdCycle(m_cycleLock);
    std::unique_lock hold(m_lock);
    const std::vector<AudioDeviceIOProcID> procs = startedProcs();
    // Procedures may start or stop others, which needs m_lock.
    hold.unlock();
    for (const AudioDeviceIOProcID proc : procs) {
      // A procedure that writes nothing then adds silence, not the output of the one before.
      std::ranges::fill(output, 0.0f);
      proc->proc(m_id, &current, &inputList, &recorded, &outputList, &played, proc->client);
      std::ranges::transform(mix, output, mix.begin(), std::plus());
    }
  }
  if (m_device.loudspeaker && !mix.empty()) {
    scale(mix, gain(m_id, kAudioDevicePropertyScopeOutput));
    m_device.loudspeaker(mix, played.mHostTime + latency);
  }
}

}  // namespace simulated_audio
