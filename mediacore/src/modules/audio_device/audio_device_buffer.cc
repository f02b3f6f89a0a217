#include "modules/audio_device/audio_device_buffer.h"

#include <chrono>
#include <cstring>
#include <mutex>
#include <thread>

#include "system_wrappers/logging/log_message.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int kHighDelayMs = 300;
constexpr int kBlocksBetweenDelayWarnings = 500;

// Holds the transport for one block. Locks aren't fair: a thread that is late, since the application's
// observer is slow, comes back at once. It would keep the other direction's thread out of the transport, and
// the engine's thread out of the mixer.
class Turn {
 public:
  explicit Turn(CriticalSection& lock) : hold_(lock) {}
  ~Turn() {
    constexpr std::chrono::milliseconds kLongTurn(5);  // a few short ones in a row keep nobody out
    constexpr std::chrono::milliseconds kPause(1);     // enough for a busy machine to run the others
    hold_.unlock();
    if (Clock::now() - start_ > kLongTurn) std::this_thread::sleep_for(kPause);
  }

 private:
  using Clock = std::chrono::steady_clock;
  std::unique_lock<CriticalSection> hold_;
  const Clock::time_point start_ = Clock::now();
};

int32_t Close(FileWrapper& file) {
  file.Flush();
  file.CloseFile();
  return 0;
}

int32_t Restart(FileWrapper& file, const char* path) {
  Close(file);
  return file.OpenFile(path, /*read_only=*/false);
}

void Append(FileWrapper& file, const int16_t* samples, uint32_t bytes) {
  if (file.Open()) file.Write(samples, static_cast<int32_t>(bytes));
}

}  // namespace

AudioDeviceBuffer::~AudioDeviceBuffer() {
  Close(*input_file_);
  Close(*output_file_);
}

void AudioDeviceBuffer::TraceCall(const char* name, int value) const {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id_, "AudioDeviceBuffer::%s(%d)", name, value);
}

void AudioDeviceBuffer::SetId(int32_t id) {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id, "AudioDeviceBuffer::SetId(id=%d)", id);
  id_ = id;
}

int32_t AudioDeviceBuffer::RegisterAudioCallback(AudioTransport* transport) {
  std::scoped_lock hold(callback_lock_);
  transport_ = transport;
  return 0;
}

int32_t AudioDeviceBuffer::InitPlayout() {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id_, "AudioDeviceBuffer::InitPlayout()");
  return 0;
}

int32_t AudioDeviceBuffer::InitRecording() {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id_, "AudioDeviceBuffer::InitRecording()");
  return 0;
}

int32_t AudioDeviceBuffer::SetRecordingSampleRate(uint32_t sample_rate_hz) {
  TraceCall("SetRecordingSampleRate", static_cast<int>(sample_rate_hz));
  std::scoped_lock hold(lock_);
  recording_.sample_rate_hz = sample_rate_hz;
  return 0;
}

int32_t AudioDeviceBuffer::SetPlayoutSampleRate(uint32_t sample_rate_hz) {
  TraceCall("SetPlayoutSampleRate", static_cast<int>(sample_rate_hz));
  std::scoped_lock hold(lock_);
  playout_.sample_rate_hz = sample_rate_hz;
  return 0;
}

uint32_t AudioDeviceBuffer::RecordingSampleRate() const {
  std::scoped_lock hold(lock_);
  return recording_.sample_rate_hz;
}

uint32_t AudioDeviceBuffer::PlayoutSampleRate() const {
  std::scoped_lock hold(lock_);
  return playout_.sample_rate_hz;
}

int32_t AudioDeviceBuffer::SetRecordingChannels(uint8_t channels) {
  TraceCall("SetRecordingChannels", channels);
  std::scoped_lock hold(lock_);
  recording_.channels = channels;
  return 0;
}

int32_t AudioDeviceBuffer::SetPlayoutChannels(uint8_t channels) {
  TraceCall("SetPlayoutChannels", channels);
  std::scoped_lock hold(lock_);
  playout_.channels = channels;
  return 0;
}

uint8_t AudioDeviceBuffer::RecordingChannels() const {
  std::scoped_lock hold(lock_);
  return recording_.channels;
}

uint8_t AudioDeviceBuffer::PlayoutChannels() const {
  std::scoped_lock hold(lock_);
  return playout_.channels;
}

int32_t AudioDeviceBuffer::SetRecordingChannel(AudioDeviceModule::ChannelType channel) {
  TraceCall("SetRecordingChannel", channel);
  std::scoped_lock hold(lock_);
  if (recording_.channels == 1) return -1;
  recording_channel_ = channel;
  return 0;
}

int32_t AudioDeviceBuffer::RecordingChannel(AudioDeviceModule::ChannelType& channel) const {
  std::scoped_lock hold(lock_);
  channel = recording_channel_;
  return 0;
}

bool AudioDeviceBuffer::Fits(uint32_t frames, Format format) {
  return uint64_t{frames} * format.BytesPerFrame() <= kMaxBufferSizeBytes;
}

int32_t AudioDeviceBuffer::SetRecordedBuffer(const int16_t* samples, uint32_t frames) {
  std::scoped_lock hold(lock_);
  const bool picks_a_side = recording_.channels == 2 && recording_channel_ != AudioDeviceModule::kChannelBoth;
  Format format = recording_;
  if (picks_a_side) format.channels = 1;
  if (format.channels == 0 || !Fits(frames, format)) return -1;

  recorded_.format = format;
  recorded_.frames = frames;
  if (picks_a_side) {
    samples += recording_channel_ == AudioDeviceModule::kChannelRight ? 1 : 0;
    for (uint32_t i = 0; i < frames; ++i) recorded_.samples[i] = samples[2 * i];
  } else {
    std::memcpy(recorded_.samples, samples, recorded_.Bytes());
  }
  Append(*input_file_, recorded_.samples, recorded_.Bytes());
  return 0;
}

void AudioDeviceBuffer::SetVQEData(int playout_delay_ms, int recording_delay_ms, int clock_drift) {
  if (blocks_until_delay_warning_ > 0) {
    --blocks_until_delay_warning_;
  } else if (playout_delay_ms + recording_delay_ms > kHighDelayMs) {
    blocks_until_delay_warning_ = kBlocksBetweenDelayWarnings;
    VRTC_LOG(kLogWarning) << "High audio device delay reported (render=" << playout_delay_ms
                          << " ms, capture=" << recording_delay_ms << " ms)";
  }
  playout_delay_ms_ = playout_delay_ms;
  recording_delay_ms_ = recording_delay_ms;
  clock_drift_ = clock_drift;
}

int32_t AudioDeviceBuffer::DeliverRecordedData() {
  const Format& format = recorded_.format;
  if (format.sample_rate_hz == 0 || recorded_.frames == 0) return -1;

  const Turn turn(callback_lock_);
  if (transport_ == nullptr) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_,
               "failed to deliver recorded data (AudioTransport does not exist)");
    return 0;
  }
  uint32_t new_mic_level = 0;
  const int32_t result = transport_->RecordedDataIsAvailable(
      recorded_.samples, recorded_.frames, format.BytesPerFrame(), format.channels, format.sample_rate_hz,
      static_cast<uint32_t>(playout_delay_ms_ + recording_delay_ms_), clock_drift_, current_mic_level_,
      key_pressed_, new_mic_level);
  ++delivered_recordings_;
  if (result != -1) new_mic_level_ = new_mic_level;
  return 0;
}

int32_t AudioDeviceBuffer::RequestPlayoutData(uint32_t frames) {
  {
    std::scoped_lock hold(lock_);
    if (playout_.sample_rate_hz == 0 || playout_.channels == 0 || !Fits(frames, playout_)) return -1;
    played_.format = playout_;
  }
  played_.frames = frames;
  std::memset(played_.samples, 0, played_.Bytes());  // or a transport that fails has the last block repeated

  const Turn turn(callback_lock_);
  if (transport_ == nullptr) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_,
               "failed to feed data to playout (AudioTransport does not exist)");
    return 0;
  }
  uint32_t frames_written = 0;
  const int32_t result =
      transport_->NeedMorePlayData(frames, played_.format.BytesPerFrame(), played_.format.channels,
                                   played_.format.sample_rate_hz, played_.samples, frames_written);
  ++delivered_playouts_;
  if (result != 0) Trace::Add(kTraceError, kTraceAudioDevice, id_, "NeedMorePlayData() failed");
  return static_cast<int32_t>(frames_written);
}

int32_t AudioDeviceBuffer::GetPlayoutData(int16_t* samples) {
  std::memcpy(samples, played_.samples, played_.Bytes());
  std::scoped_lock hold(lock_);
  Append(*output_file_, played_.samples, played_.Bytes());
  return static_cast<int32_t>(played_.frames);
}

int32_t AudioDeviceBuffer::StartInputFileRecording(const char* path) {
  std::scoped_lock hold(lock_);
  return Restart(*input_file_, path);
}

int32_t AudioDeviceBuffer::StopInputFileRecording() {
  std::scoped_lock hold(lock_);
  return Close(*input_file_);
}

int32_t AudioDeviceBuffer::StartOutputFileRecording(const char* path) {
  std::scoped_lock hold(lock_);
  return Restart(*output_file_, path);
}

int32_t AudioDeviceBuffer::StopOutputFileRecording() {
  std::scoped_lock hold(lock_);
  return Close(*output_file_);
}

}  // namespace VoctaRTC
