// The running audio: the IO procedure, the converters and the two workers.
#include <CoreGraphics/CoreGraphics.h>

#include <algorithm>
#include <cmath>
#include <span>

#include "modules/audio_device/mac/audio_device_mac.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int kBlocksPerMicLevel = 100;

constexpr int64_t kEngineBlockUs = 10'000;

constexpr OSStatus kDeviceGone = 1;  // for the converter to pass on

// A signal wakes only a thread that waits already. One that is about to would sleep through a whole buffer,
// and the ring run dry, if it didn't soon look again.
constexpr mach_timespec_t kMaxWait = {0, 10'000'000};

int64_t ToUs(uint64_t host_time) {
  return static_cast<int64_t>(AudioConvertHostTimeToNanos(host_time) / 1000);
}

int64_t NowUs() { return ToUs(AudioGetCurrentHostTime()); }

int64_t DurationUs(size_t samples, uint32_t channels, double sample_rate_hz) {
  return std::llround(1e6 * static_cast<double>(samples) / channels / sample_rate_hz);
}

int ToMs(int64_t us) { return static_cast<int>((std::max<int64_t>(us, 0) + 500) / 1000); }

void PanRight(std::span<int16_t> stereo) {
  for (size_t i = 0; i + 1 < stereo.size(); i += 2) {
    stereo[i + 1] = static_cast<int16_t>((stereo[i] + stereo[i + 1]) / 2);
    stereo[i] = 0;
  }
}

}  // namespace

int32_t AudioDeviceMac::PlayoutDelay(uint16_t& delay_ms) const {
  delay_ms = static_cast<uint16_t>(ToMs(playout_.delay_us + playout_.latency_us));
  return 0;
}

int32_t AudioDeviceMac::RecordingDelay(uint16_t& delay_ms) const {
  delay_ms = static_cast<uint16_t>(ToMs(recording_.delay_us + recording_.latency_us));
  return 0;
}

OSStatus AudioDeviceMac::deviceIOProc(AudioObjectID device, const AudioTimeStamp*,
                                      const AudioBufferList* input, const AudioTimeStamp* input_time,
                                      AudioBufferList* output, const AudioTimeStamp* output_time,
                                      void* client) {
  AudioDeviceMac& self = *static_cast<AudioDeviceMac*>(client);
  const auto serves = [device](Stream& stream) {
    if (stream.device != device) return false;
    if (stream.leaves.exchange(false)) stream.left->Set();
    return stream.running.load();
  };
  if (serves(self.recording_) && input->mNumberBuffers > 0) self.Capture(input->mBuffers[0], *input_time);
  if (serves(self.playout_) && output->mNumberBuffers > 0) self.Render(*output, *output_time);
  return 0;
}

// Loudspeaker

void AudioDeviceMac::Render(AudioBufferList& output, const AudioTimeStamp& time) {
  const ConversionMac& conversion = *playout_.conversion;
  render_channels_ = conversion.channels;
  UInt32 packets = output.mBuffers[0].mDataByteSize / conversion.device.mBytesPerFrame;
  hardware_blocks_ = static_cast<size_t>(std::ceil(packets * 100 / conversion.device.mSampleRate));
  // What the ring has sounds first, and silence if that doesn't fill the buffer. The worker moves this on as
  // soon as the converter takes samples.
  playout_.next_block_us =
      ToUs(time.mHostTime) +
      std::max(DurationUs(packets, 1, conversion.device.mSampleRate),
               DurationUs(render_ring_.read_available(), conversion.channels, kEngineSampleRateHz));
  playout_.delay_us = static_cast<int>(playout_.next_block_us - NowUs());
  const OSStatus error = AudioConverterFillComplexBuffer(conversion.converter, outConverterProc, this,
                                                         &packets, &output, nullptr);
  if (error) Fail("Error in AudioConverterFillComplexBuffer()", error);
}

// Where the ring has too little, the rest is silence.
OSStatus AudioDeviceMac::outConverterProc(AudioConverterRef, UInt32* packets, AudioBufferList* data,
                                          AudioStreamPacketDescription**, void* client) {
  AudioDeviceMac& self = *static_cast<AudioDeviceMac*>(client);
  const UInt32 channels = self.render_channels_;
  auto& samples = self.render_input_;
  *packets = std::min(*packets, static_cast<UInt32>(samples.size()) / channels);
  const size_t count = *packets * channels;
  const size_t read = self.render_ring_.pop(samples.data(), count);
  std::fill(samples.begin() + read, samples.begin() + count, int16_t{0});
  data->mBuffers[0] = {channels, static_cast<UInt32>(count * sizeof(int16_t)), samples.data()};
  self.WakeWorker(self.playout_);
  return 0;
}

void AudioDeviceMac::WakeWorker(const Stream& stream) {
  if (const kern_return_t error = semaphore_signal_all(stream.samples_moved)) {
    Fail(" semaphore_signal_all() error", error);
  }
}

bool AudioDeviceMac::WaitForSamples(const Stream& stream) {
  semaphore_timedwait(stream.samples_moved, kMaxWait);
  return stream.running && stream.alive;
}

bool AudioDeviceMac::RunRender() {
  const uint32_t channels = playout_.conversion->channels;
  const size_t block_samples = kEngineBlockFrames * channels;
  // The ring has all that the hardware takes at once, and one block more, which may be under way.
  while (render_ring_.read_available() > hardware_blocks_ * block_samples ||
         render_ring_.write_available() < block_samples) {
    if (!WaitForSamples(playout_)) return false;
  }
  int16_t block[2 * kEngineBlockFrames] = {};
  buffer_->RequestPlayoutData(kEngineBlockFrames);
  const int32_t frames = buffer_->GetPlayoutData(block);
  if (frames != kEngineBlockFrames) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "  invalid number of output samples(%d)", frames);
  }
  if (pan_right_ && channels == 2) PanRight(block);
  render_ring_.push(block, block_samples);
  playout_.next_block_us += kEngineBlockUs;
  return true;
}

// Microphone

void AudioDeviceMac::Capture(const AudioBuffer& input, const AudioTimeStamp& time) {
  const AudioStreamBasicDescription& format = recording_.conversion->device;
  recording_.next_block_us = ToUs(time.mHostTime) - DurationUs(capture_ring_.read_available(),
                                                               format.mChannelsPerFrame, format.mSampleRate);
  recording_.delay_us = static_cast<int>(NowUs() - recording_.next_block_us);

  // Takes whole frames, or all later samples would change their channels.
  const size_t frames = std::min<size_t>(input.mDataByteSize / format.mBytesPerFrame,
                                         capture_ring_.write_available() / format.mChannelsPerFrame);
  capture_ring_.push(static_cast<const float*>(input.mData), frames * format.mChannelsPerFrame);
  WakeWorker(recording_);
}

OSStatus AudioDeviceMac::inConverterProc(AudioConverterRef, UInt32* packets, AudioBufferList* data,
                                         AudioStreamPacketDescription**, void* client) {
  AudioDeviceMac& self = *static_cast<AudioDeviceMac*>(client);
  const UInt32 channels = self.capture_conversion_->device.mChannelsPerFrame;
  auto& samples = self.capture_input_;
  *packets = std::min(*packets, static_cast<UInt32>(samples.size()) / channels);
  const size_t count = *packets * channels;
  while (self.capture_ring_.read_available() < count) {
    if (WaitForSamples(self.recording_)) continue;
    *packets = 0;
    return kDeviceGone;
  }
  self.capture_ring_.pop(samples.data(), count);
  data->mBuffers[0] = {channels, static_cast<UInt32>(count * sizeof(float)), samples.data()};
  return 0;
}

bool AudioDeviceMac::RunCapture() {
  const ConversionMac* const conversion = &*recording_.conversion;
  if (capture_conversion_ != conversion) {
    capture_conversion_ = conversion;
    capture_ring_.consume_all([](float) {});  // it has the earlier format
  }
  int16_t block[2 * kEngineBlockFrames];
  AudioBufferList output = {1, {{conversion->channels, sizeof block, block}}};
  UInt32 packets = kEngineBlockFrames;
  const OSStatus error = AudioConverterFillComplexBuffer(conversion->converter, inConverterProc, this,
                                                         &packets, &output, nullptr);
  if (error && error != kDeviceGone) Fail("Error in AudioConverterFillComplexBuffer()", error);
  if (error) return false;
  if (packets < kEngineBlockFrames) return true;
  const int64_t recorded_us = recording_.next_block_us.fetch_add(kEngineBlockUs);

  buffer_->SetRecordedBuffer(block, kEngineBlockFrames);
  buffer_->SetTypingStatus(KeyPressed());
  // As late as possible: whatever else the engine plays meanwhile adds to the delay.
  const int64_t now_us = NowUs();
  buffer_->SetVQEData(ToMs(playout_.next_block_us - now_us + playout_.latency_us),
                      ToMs(now_us - recorded_us + recording_.latency_us), /*clock_drift=*/0);
  if (agc_) {
    DeliverWithMicLevel();
  } else {
    buffer_->DeliverRecordedData();
  }
  return true;
}

// The engine steers the microphone.
void AudioDeviceMac::DeliverWithMicLevel() {
  const uint32_t old_level = ReadMicLevel();
  buffer_->DeliverRecordedData();
  const uint32_t new_level = buffer_->NewMicLevel();
  if (new_level == 0) return;
  Trace::Add(kTraceStream, kTraceAudioDevice, id_, "  AGC change of volume: old=%u => new=%u", old_level,
             new_level);
  if (SetMicrophoneVolume(new_level) == -1) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_,
               "  the required modification of the microphone volume failed");
  }
}

uint32_t AudioDeviceMac::ReadMicLevel() {
  uint32_t level = 0;
  if (blocks_until_mic_level_ == 0) {
    blocks_until_mic_level_ = kBlocksPerMicLevel;
    // A microphone without a volume is always fully open. With a level of 0 a quiet voice would stay quiet.
    if (MicrophoneVolume(level) != 0) MaxMicrophoneVolume(level);
    buffer_->SetCurrentMicLevel(level);
  }
  --blocks_until_mic_level_;
  return level;
}

// Whether any key went down since the last call.
bool AudioDeviceMac::KeyPressed() {
  bool any_pressed = false;
  for (CGKeyCode key = 0; key < kKeys; ++key) {
    const bool is_down = CGEventSourceKeyState(kCGEventSourceStateHIDSystemState, key);
    any_pressed = any_pressed || (is_down && !keys_down_[key]);
    keys_down_[key] = is_down;
  }
  return any_pressed;
}

}  // namespace VoctaRTC
