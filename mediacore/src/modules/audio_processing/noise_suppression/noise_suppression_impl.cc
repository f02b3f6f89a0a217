/*
 * Suppresses noise in one band of the captured audio, with one core instance per channel, and
 * reports the instances' figures as means. Both public processing calls end in ProcessBand, which
 * runs the core in place and delays the bands that the core leaves alone, so that the bands stay
 * aligned. Initialize must come first, as it makes the delays that ProcessBand indexes along with
 * the handles.
 */
#include "modules/audio_processing/noise_suppression/noise_suppression_impl.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace VoctaRTC {

int NoiseSuppressionImpl::set_level(Level level) {
  return level < kLow || level > kVeryHigh ? kApmBadParameter : Reconfigure(level_, level);
}

std::span<const float> NoiseSuppressionImpl::noise_estimate() {
  const auto hold = Lock();
  std::ranges::fill(noise_estimate_, 0);
  for (int i = 0; i < num_handles(); ++i) {
    int q = 0;
    const uint32_t* const noise = VrtcNsx_noise_estimate(handle(i), &q);
    // The values carry q fractional bits: with q = 4 and two handles, a unit counts 1 / 32.
    const float scale = std::ldexp(1.0f, -q) / static_cast<float>(num_handles());
    for (size_t k = 0; k < noise_estimate_.size(); ++k)
      noise_estimate_[k] += scale * static_cast<float>(noise[k]);
  }
  return noise_estimate_;
}

float NoiseSuppressionImpl::MeanOf(float (*figure)(const NsxInstance*)) const {
  const auto hold = Lock();
  // Without handles the figure for a null instance is passed on, which also avoids a division by
  // zero.
  if (num_handles() == 0) return figure(nullptr);
  float sum = 0;
  for (int i = 0; i < num_handles(); ++i) sum += figure(handle(i));
  return sum / static_cast<float>(num_handles());
}

// This figure and the next are logarithms, scaled to a byte by fixed constants. The noise travels in voice
// packets, and receivers undo its scale.

uint8_t NoiseSuppressionImpl::signal2noise_ratio() const {
  const double ratio = std::clamp(MeanOf(VrtcNsx_signal2noise_ratio), 0.005f, 31.0f);
  // The top is 255 but for the rounding of the constants.
  return static_cast<uint8_t>(std::min(45.985905 * std::log(8.225806 * ratio + 1) + 1e-4, 255.0));
}

uint8_t NoiseSuppressionImpl::background_noise() const {
  const double log_power = std::log(std::max(MeanOf(VrtcNsx_background_noise), 1.0f));
  // The inner limit keeps the outer logarithm's argument at 1.5 or more, so 39 is the lowest
  // result; a log_power of 31 reaches 255.
  return static_cast<uint8_t>(std::min(93.8 * std::log(std::max(log_power, 17.5) - 16) + 1, 255.0));
}

int NoiseSuppressionImpl::Initialize() {
  delays_.assign(num_handles_required(), {});
  return Component::Initialize();
}

int NoiseSuppressionImpl::ProcessCaptureAudio(AudioBuffer& audio, bool keeps_level) {
  return ProcessBand(audio, true, keeps_level);
}

int NoiseSuppressionImpl::ProcessHBCaptureAudio(AudioBuffer& audio) {
  return ProcessBand(audio, false, false);
}

int NoiseSuppressionImpl::ProcessBand(AudioBuffer& audio, bool is_low_band, bool keeps_level) {
  if (!is_enabled()) return 0;
  const bool has_three_bands = audio.samples_per_channel() == AudioBuffer::kMaxFrameLength;
  // Of two bands, the core takes the high one along with the low one.
  const bool takes_both = is_low_band && !has_three_bands;
  for (int i = 0; i < num_handles(); ++i) {
    AudioBuffer::Samples main = audio.low_pass_split_data(i);
    AudioBuffer::Samples other = audio.high_pass_split_data(i);
    if (!is_low_band) std::swap(main, other);
    // Takes the place of a companion band; what the core writes there is dropped.
    int16_t unused[AudioBuffer::kBandLength] = {};
    int16_t* const companion = takes_both ? other.data() : unused;
    if (VrtcNsx_Process(handle(i), main.data(), companion, main.data(), companion, is_low_band, 0,
                        keeps_level) != 0) {
      // The channels before this one have already been changed.
      return kApmFailed;
    }
    if (!takes_both) delays_[i].other.Process(other);
    if (has_three_bands) delays_[i].top.Process(audio.extra_pass_split_data(i));
  }
  return 0;
}

}  // namespace VoctaRTC
