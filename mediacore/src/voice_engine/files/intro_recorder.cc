#include "voice_engine/files/intro_recorder.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "common_audio/audio_file/audio_file_utility.h"
#include "common_audio/resampler/simple_resampler.h"
#include "modules/audio_processing/stages/compressor.h"

namespace VoctaRTC {
namespace {

constexpr int kSampleRateHz = 32000;
constexpr int kBlock = kSampleRateHz / 100;
constexpr size_t kMaxSamples = 10 * kSampleRateHz;

// How much quiet sound must be raised, by the mean of the signal's envelope.
float CompressionRatio(std::span<const int16_t> samples) {
  constexpr float kAttack = 0.99f;
  constexpr float kRelease = 0.9999f;
  constexpr float kMinEnvelope = 0.05f;
  float envelope = 0;
  double sum = 0;
  int count = 0;
  for (const float sample : samples) {
    const float level = std::abs(sample);
    const float inertia = level > envelope ? kAttack : kRelease;
    envelope = (1 - inertia) * level + inertia * envelope;
    if (envelope <= kMinEnvelope) continue;
    sum += envelope;
    ++count;
  }
  if (count == 0) return 1;
  return static_cast<float>(0.6 / (sum / count / 32767 * 1.5));
}

}  // namespace

int IntroRecorder::Start(const char* path) {
  if (path == nullptr) return -1;
  const std::string name = AudioFileUtility::ToLowerFileExtension(path);
  if (!writer_.AudioFileOpen(name.c_str(), kSampleRateHz, 1)) return -1;
  samples_.clear();
  samples_.reserve(kMaxSamples);
  resampler_ = std::make_unique<PushResampler>();
  is_active_ = true;
  return 0;
}

bool IntroRecorder::Add(const AudioFrame& frame) {
  if (samples_.size() + kBlock > kMaxSamples) return true;
  int16_t converted[AudioFrame::kMaxSamples];
  const int count = Simple_Resampler::ProcessResample(
      frame.data_, frame.samples_per_channel_, static_cast<int8_t>(frame.num_channels_),
      frame.sample_rate_hz_, converted, kBlock, 1, kSampleRateHz, *resampler_);
  if (count < 0) return false;
  samples_.insert(samples_.end(), converted, converted + count);
  return true;
}

void IntroRecorder::Stop() {
  if (!is_active_) return;
  is_active_ = false;
  Compressor compressor(CompressionRatio(samples_), Compressor::kWide);
  for (std::span<int16_t> rest = samples_; rest.size() >= kBlock; rest = rest.subspan(kBlock)) {
    compressor.ProcessBlock(rest.first(kBlock));
    writer_.AudioFileWrite(rest.data());
  }
  writer_.AudioFileClose();
}

}  // namespace VoctaRTC
