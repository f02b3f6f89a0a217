#include "modules/audio_processing/file_mix.h"

#include <algorithm>

#include "common_audio/audio_frame_operations.h"
#include "common_audio/audio_util.h"
#include "common_audio/resampler/simple_resampler.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

// The two threads take turns unevenly: so many packets wait before the first is used.
constexpr size_t kPrebufferPackets = 5;
// Nobody takes them while nothing is captured.
constexpr size_t kMaxPackets = 100;
constexpr int64_t kMaxAgeMs = 200;
// A capturing thread that was late catches up within this time, with what the device has kept for it.
constexpr int64_t kMaxCatchUpMs = 1000;
constexpr int kMaxRateHz = 48000;

}  // namespace

FileMix::FileMix() : ring_(kMaxPackets) {}

int FileMix::Push(const int16_t* samples, int samples_per_channel, int channels, int sample_rate_hz,
                  FileMixMode mode) {
  if (samples == nullptr) return kApmNullPointer;
  if (sample_rate_hz <= 0 || sample_rate_hz > kMaxRateHz) return kApmBadSampleRate;
  if (channels != 1 && channels != 2) return kApmBadChannels;
  if (samples_per_channel < 0 || samples_per_channel > sample_rate_hz / 100) return kApmBadLength;

  mode_ = mode;
  if (queued_ == ring_.size()) TakeOldest();
  AudioPacket& packet = ring_[(oldest_ + queued_++) % ring_.size()];
  packet.pushed_ms = TickTime::Milliseconds();
  packet.samples_per_channel = samples_per_channel;
  packet.num_channels = channels;
  packet.sample_rate_hz = sample_rate_hz;
  std::copy_n(samples, samples_per_channel * channels, packet.data.begin());
  return 0;
}

const FileMix::AudioPacket& FileMix::TakeOldest() {
  const AudioPacket& packet = ring_[oldest_];
  oldest_ = (oldest_ + 1) % ring_.size();
  --queued_;
  return packet;
}

void FileMix::Apply(AudioFrame& frame, bool stereo_codec) {
  const int64_t now_ms = TickTime::Milliseconds();
  if (queued_ == 0 || now_ms - ring_[oldest_].pushed_ms <= kMaxAgeMs) last_in_time_ms_ = now_ms;
  // After a pause of the microphone the voice would be ahead of the file, for as long as that plays.
  if (now_ms - last_in_time_ms_ > kMaxCatchUpMs) queued_ = 0;
  started_ = queued_ >= (started_ ? 1 : kPrebufferPackets);
  if (!started_) return;

  const AudioPacket& packet = TakeOldest();
  if (stereo_codec && packet.num_channels == 2 && frame.num_channels_ == 1) {
    AudioFrameOperations::MonoToStereo(&frame);
  }
  const int converted = Simple_Resampler::ProcessResample(
      packet.data.data(), packet.samples_per_channel, static_cast<int8_t>(packet.num_channels),
      packet.sample_rate_hz, converted_.data(), AudioFrame::kMaxSamples,
      static_cast<int8_t>(frame.num_channels_), frame.sample_rate_hz_, resampler_);
  if (converted <= 0) return;

  const std::span<int16_t> samples = Samples(frame);
  if (mode_ == kFileReplaces) {
    std::copy_n(converted_.begin(), samples.size(), samples.begin());
  } else {
    SaturateAddS16(samples.data(), converted_.data(), samples.size());
  }
  frame.vad_activity_ = AudioFrame::kVadActive;  // the encoder leaves out nothing of it
}

}  // namespace VoctaRTC
