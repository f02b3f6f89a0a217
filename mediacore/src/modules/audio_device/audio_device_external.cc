#include "modules/audio_device/audio_device_external.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "modules/audio_coding/codecs/audio_profile.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kTickMs = 10;
constexpr uint32_t kTicksPerSecond = 1000 / kTickMs;
constexpr int64_t kMaxLateTicks = 10;
constexpr uint32_t kMaxTickWaitMs = 1000;
constexpr uint32_t kMaxStartMs = 10000;
constexpr int kDefaultSampleRateHz = 48000;

constexpr int kBlockSamples = AudioDeviceBuffer::kMaxBufferSizeBytes / sizeof(int16_t);

uint32_t SampleRateFromProfile() {
  const int rate = AudioProfile::Current().GetInt("audioSampleRate", kDefaultSampleRateHz);
  return static_cast<uint32_t>(rate >= 1 ? rate : kDefaultSampleRateHz);
}

void SetText(char* text, const char* value) {
  if (text != nullptr) std::strncpy(text, value, AudioDeviceModule::kMaxDeviceNameSize);
}

}  // namespace

AudioDeviceExternal::AudioDeviceExternal(int32_t id) : id_(id) {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id_, "%s created", "AudioDeviceExternal");
}

AudioDeviceExternal::~AudioDeviceExternal() { Terminate(); }

int32_t AudioDeviceExternal::ActiveAudioLayer(AudioLayer& layer) const {
  return Answer(layer, AudioDeviceModule::kDummyAudio);
}

void AudioDeviceExternal::AttachAudioBuffer(AudioDeviceBuffer* buffer) {
  std::scoped_lock hold(lock_);
  buffer_ = buffer;
}

int32_t AudioDeviceExternal::Init() {
  std::scoped_lock hold(lock_);
  if (initialized_) return 0;
  const uint32_t sample_rate_hz = SampleRateFromProfile();
  buffer_->SetRecordingSampleRate(sample_rate_hz);
  buffer_->SetPlayoutSampleRate(sample_rate_hz);
  buffer_->SetRecordingChannels(1);
  buffer_->SetPlayoutChannels(1);
  if (!StartThread()) return -1;
  initialized_ = true;
  return 0;
}

bool AudioDeviceExternal::StartThread() {
  start_ms_ = TickTime::Milliseconds();
  ticks_ = 0;
  auto thread = ThreadWrapper::CreateThread([this] { return RunWorker(); }, kRealtimePriority,
                                            "external_audio_module_thread");
  if (!thread) {
    Trace::Add(kTraceFatal, kTraceAudioDevice, id_, "failed to create the external audio thread");
    return false;
  }
  if (!thread->Start()) {
    Trace::Add(kTraceFatal, kTraceAudioDevice, id_, "failed to start the audio thread");
    return false;
  }
  thread_ = std::move(thread);
  if (timer_->StartTimer(/*periodic=*/true, kTickMs)) return true;

  Trace::Add(kTraceFatal, kTraceAudioDevice, id_, "failed to start the timer event");
  if (thread_->Stop()) {
    thread_.reset();
  } else {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "unable to stop the activated thread");
  }
  return false;
}

int32_t AudioDeviceExternal::Terminate() {
  if (!initialized_) return 0;
  std::unique_ptr<ThreadWrapper> thread;
  {
    std::scoped_lock hold(lock_);
    thread = std::move(thread_);
  }
  thread->SetNotAlive();
  timer_->Set();
  if (!thread->Stop()) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "failed to close down the audio thread");
    std::scoped_lock hold(lock_);
    thread_ = std::move(thread);
    return -1;
  }
  timer_->StopTimer();
  StopStream(playout_);
  StopStream(recording_);
  initialized_ = false;
  return 0;
}

int32_t AudioDeviceExternal::PlayoutDeviceName(uint16_t index, char* name, char* id) {
  SetText(name, "External Audio Output Device");
  SetText(id, "");
  return 0;
}

int32_t AudioDeviceExternal::RecordingDeviceName(uint16_t index, char* name, char* id) {
  SetText(name, "External Audio Input Device");
  SetText(id, "");
  return 0;
}

int32_t AudioDeviceExternal::CurrentPlayoutDevice(char* device) {
  SetText(device, "");
  return 0;
}

int32_t AudioDeviceExternal::CurrentRecordingDevice(char* device) {
  SetText(device, "");
  return 0;
}

int32_t AudioDeviceExternal::SelectDevice(Stream& stream, uint16_t index) {
  std::scoped_lock hold(lock_);
  if (stream.initialized) return -1;
  stream.device = index;
  return 0;
}

int32_t AudioDeviceExternal::InitStream(Stream& stream) {
  std::scoped_lock hold(lock_);
  if (stream.running) return -1;
  stream.initialized = true;
  return 0;
}

int32_t AudioDeviceExternal::StartPlayout() {
  return StartStream(playout_, "failed to activate playout", "failed to activate playing");
}

int32_t AudioDeviceExternal::StartRecording() {
  return StartStream(recording_, "failed to activate recording", "failed to activate recording");
}

int32_t AudioDeviceExternal::StartStream(Stream& stream, const char* unanswered, const char* refused) {
  if (!stream.initialized) return -1;
  if (stream.running) return 0;
  stream.started->Reset();  // an earlier start may have been answered too late
  stream.start_requested = true;
  if (stream.started->Wait(kMaxStartMs) != kEventSignalled) {
    stream.start_requested = false;
    StopStream(stream);
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "%s", unanswered);
    return -1;
  }
  if (stream.running) return 0;
  Trace::Add(kTraceError, kTraceAudioDevice, id_, "%s", refused);
  return -1;
}

int32_t AudioDeviceExternal::StopStream(Stream& stream) {
  std::scoped_lock hold(lock_);
  stream.initialized = false;
  stream.running = false;
  return 0;
}

bool AudioDeviceExternal::RunWorker() {
  switch (timer_->Wait(kMaxTickWaitMs)) {
    case kEventTimeout:
      return true;
    case kEventError:
      Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "EventWrapper::Wait() failed => restarting timer");
      timer_->StopTimer();
      timer_->StartTimer(/*periodic=*/true, kTickMs);
      return true;
    case kEventSignalled:
      break;
  }
  StartIfRequested(playout_);
  StartIfRequested(recording_);
  const int64_t due = TicksDue();
  for (ticks_ = std::max(ticks_, due - kMaxLateTicks); ticks_ < due; ++ticks_) Tick();
  return true;
}

// Goes by the clock, since signals of the timer that come late are joined into one.
int64_t AudioDeviceExternal::TicksDue() const {
  constexpr int64_t kRoundingMs = 1;
  return (TickTime::Milliseconds() - start_ms_ + kRoundingMs) / kTickMs;
}

void AudioDeviceExternal::Tick() {
  if (playout_.running) Play();
  if (recording_.running) Record();
}

void AudioDeviceExternal::StartIfRequested(Stream& stream) {
  if (!stream.start_requested.exchange(false)) return;
  stream.running = true;
  stream.started->Set();
}

void AudioDeviceExternal::Play() {
  int16_t block[kBlockSamples];
  buffer_->RequestPlayoutData(buffer_->PlayoutSampleRate() / kTicksPerSecond);
  buffer_->GetPlayoutData(block);
}

void AudioDeviceExternal::Record() {
  static constexpr int16_t kSilence[kBlockSamples] = {};
  buffer_->SetRecordedBuffer(kSilence, buffer_->RecordingSampleRate() / kTicksPerSecond);
  buffer_->DeliverRecordedData();
}

}  // namespace VoctaRTC
