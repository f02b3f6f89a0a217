/*
 * Applies the capture gain and then measures the result twice: as a byte for the latest block, and
 * as a level that gathers in Level until RMS reads it and starts it anew.
 */
#include "modules/audio_processing/stages/level_estimator_impl.h"

#include <algorithm>
#include <cmath>

namespace VoctaRTC {
namespace {

constexpr int kMaxGainPercent = 400;

uint8_t EnergyByte(std::span<const int16_t> samples) {
  uint32_t sum = 0;  // 480 samples at full scale fit
  for (const int16_t sample : samples) sum += static_cast<uint32_t>(sample * sample) >> 8;
  if (sum == 0) return 0;
  // Four steps to a decibel: a sum of 1000 or less gives 0, and ten times the sum adds 40.
  return static_cast<uint8_t>(std::clamp(40 * std::log10(sum) - 120, 0.0, 255.0));
}

}  // namespace

int LevelEstimatorImpl::RMS() {
  const auto hold = Lock();
  return is_enabled() ? handle(0)->RMS() : kApmNotEnabled;
}

int LevelEstimatorImpl::setRecordSignalMultiplier(int percent) {
  // The percentage becomes a factor, 400 giving 4. UniversalGainProcessor applies only 0 and
  // factors from 2 up, so 1 to 199 percent leave the sound alone.
  capture_gain_.set_gain(static_cast<float>(std::clamp(percent, 0, kMaxGainPercent)) / 100);
  return 0;
}

void LevelEstimatorImpl::ProcessStream(AudioBuffer& audio, bool is_voice) {
  if (!is_enabled()) return;
  // Comes first, so that both figures describe the sound as it goes on.
  capture_gain_.ProcessAudioBuffer(audio);
  energy_ = EnergyByte(audio.data(0));
  if (audio.is_muted()) {
    handle(0)->ProcessMuted(audio.samples_per_channel());
  } else {
    handle(0)->Process(audio.data(0), is_voice);
  }
}

int LevelEstimatorImpl::InitializeHandle(Level* level) const {
  *level = {};
  return 0;
}

}  // namespace VoctaRTC
