/*
 * Keeps a sliding input block per channel and, while keys are pressed, rebuilds it with bursts
 * lowered to the recent spectrum. Suppress drives it all: UpdateKeypress decides whether to detect
 * and suppress, the detector rates the burst, and Restore transforms each channel, alters its
 * spectrum and overlap-adds the result. Channels take turns with the same spectrum and magnitude
 * buffers. Initialize must succeed before Suppress accepts sound.
 */
#include "modules/audio_processing/transient/transient_suppressor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <utility>

#include "common_audio/audio_util.h"
#include "common_audio/real_dft.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "common_audio/sine_window.h"
#include "modules/audio_processing/core_status.h"
#include "modules/audio_processing/float_math.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

// Bins are 62.5 Hz wide at 8, 16 and 32 kHz and about 47 Hz at 48 kHz. The smallest transform, 128
// long, has 65 bins, so the range up to 60 fits at each rate.
constexpr int kFirstVoiceBin = 3;
constexpr int kEndVoiceBin = 60;

std::vector<float> MakeWindow(int hop) {
  // At 48 kHz, blocks overlap by half and lie in the middle of a longer transform.
  const int length = hop == 480 ? 1024 : static_cast<int>(std::bit_ceil<unsigned>(hop));
  // At 16 kHz a hop of 160 gives a block of 256 with 96 samples of overlap. At 48 kHz the window
  // is 960 wide and starts at 32 of 1024. Restore applies it twice, so the squares of overlapping
  // slopes must add up to 1.
  const int width = std::min(length, 2 * hop);
  std::vector<float> window(length);
  for (int i = 0; i < width; ++i) {
    window[(length - width) / 2 + i] = static_cast<float>(SineWindowAt(i, width, width - hop));
  }
  return window;
}

// How far above the block's mean a bin may be and still count as a burst: hardly at all where a voice has its
// peaks.
float MeanFactor(int bin) {
  // About 9.5 at bin 0, 5 at bin 3, nearly 0 at bin 30, 5 again at bin 60 and close to 10 well
  // above.
  return static_cast<float>(10 / (1 + std::exp(bin - kFirstVoiceBin)) +
                            10 / (1 + std::exp(0.3 * (kEndVoiceBin - bin))));
}

}  // namespace

int TransientSuppressor::Initialize(int sample_rate_hz, int detection_rate_hz, int num_channels) {
  // Checked before anything changes, so a refused call leaves the earlier setup in place.
  if (CoreSampleRate(sample_rate_hz) == 0 || CoreSampleRate(detection_rate_hz) == 0 || num_channels < 1)
    return -1;
  data_length_ = sample_rate_hz / 100;
  detection_length_ = detection_rate_hz / 100;
  detector_.emplace(detection_rate_hz);
  window_ = MakeWindow(sample_rate_hz / 100);
  const std::vector<float> samples(window_.size());
  const std::vector<float> bins(window_.size() / 2 + 1);
  channels_.assign(num_channels, {.input = samples, .output = samples, .spectral_mean = bins});
  // One complex value more than half the block: Restore also uses this memory as the transform's
  // floats and needs the last element for the highest bin.
  spectrum_.resize(bins.size());
  magnitudes_ = mean_factors_ = bins;
  for (int k = 0; k < std::ssize(bins); ++k) mean_factors_[k] = MeanFactor(k);
  state_ = {};
  return 0;
}

void TransientSuppressor::ProcessStream(AudioBuffer& audio, float voice_probability, bool aec_enabled,
                                        bool far_end_active) {
  // Otherwise the buffer is left alone, without the delay that Suppress brings.
  if (!enabled_ || !aec_enabled || apm_.get_routing_mode() != kRoutingSpeakerphone) return;
  const AudioBuffer::Samples samples = audio.data(0);
  const AudioBuffer::Samples low_band = audio.low_pass_split_data(0);
  float data[AudioBuffer::kMaxFrameLength];
  float detection_data[AudioBuffer::kBandLength];
  S16ToFloat(samples.data(), samples.size(), data);
  S16ToFloat(low_band.data(), low_band.size(), detection_data);
  // Suppress writes to `data` only at its end, so after a -1 the buffer gets its own samples back.
  Suppress(data, samples.size(), 1, detection_data, low_band.size(), {}, voice_probability,
           voice_probability <= 0.5f && far_end_active);
  FloatToS16(data, samples.size(), samples.data());
}

int TransientSuppressor::Suppress(float* data, size_t data_length, int num_channels,
                                  const float* detection_data, size_t detection_length,
                                  std::span<const float> reference, float voice_probability,
                                  bool key_pressed) {
  // Written as a negated range, the last test also turns away NaN.
  if (data == nullptr || !detector_ || data_length != data_length_ || num_channels != std::ssize(channels_) ||
      detection_length != detection_length_ || !(voice_probability >= 0 && voice_probability <= 1)) {
    return -1;
  }
  UpdateKeypress(key_pressed);
  const auto hop = static_cast<ptrdiff_t>(data_length);
  for (int c = 0; c < num_channels; ++c) {
    auto& [input, output, mean] = channels_[c];
    // The input moves on even when nothing is detected, so the delay stays the same and the block
    // is full when a key comes.
    std::copy_n(data + c * hop, hop, std::shift_left(input.begin(), input.end(), hop));
    if (state_.detects) std::fill_n(std::shift_left(output.begin(), output.end(), hop), hop, 0.0f);
  }

  if (state_.detects) {
    UpdateRestoration(voice_probability);
    const float burst = detector_->Detect(
        detection_data != nullptr ? std::span(detection_data, detection_length)
                                  : std::span<const float>(data, std::min(detection_length, data_length)),
        reference);
    if (burst < 0) return -1;
    // Rises at once and falls step by step: after a 1 followed by zeros it is 0.1, then 0.01, or
    // 0.6 and 0.36 with a reference.
    state_.burst =
        std::max(burst, std::lerp(burst, state_.burst, detector_->using_reference() ? 0.6f : 0.1f));
    // Runs before suppression starts too, so that the means are learnt and the overlap is ready
    // when the output is switched over.
    for (Channel& channel : channels_) Restore(channel);
  }
  for (int c = 0; c < num_channels; ++c) {
    // The oldest hop of either buffer is equally late, block length minus hop, so switching does
    // not shift the sound in time.
    std::copy_n((state_.suppresses ? channels_[c].output : channels_[c].input).begin(), hop, data + c * hop);
  }
  return 0;
}

// One key starts the detection, a second one soon after it the suppression.
void TransientSuppressor::UpdateKeypress(bool key_pressed) {
  constexpr int kKeyPenalty = 100;
  constexpr int kFramesUntilNotTyping = 3;
  if (key_pressed) {
    state_.key_counter += kKeyPenalty;
    state_.frames_since_key = 0;
    state_.detects = true;
  }
  // A first key leaves 99, not enough. A second one in the next three frames lifts the count to at
  // least 196, above 100, and starts the suppression.
  state_.key_counter = std::max(state_.key_counter - 1, 0);
  if (state_.key_counter > kKeyPenalty) {
    if (!state_.suppresses) VRTC_LOG(kLogInformation) << "[ts] Transient suppression is now enabled.";
    state_.suppresses = true;
    state_.key_counter = 0;
  }
  // Without a further key, detection covers the key's frame and two more; the third ends it and
  // clears the count.
  if (state_.detects && ++state_.frames_since_key > kFramesUntilNotTyping) {
    if (state_.suppresses) VRTC_LOG(kLogInformation) << "[ts] Transient suppression is now disabled.";
    state_.detects = state_.suppresses = false;
    state_.key_counter = 0;
  }
}

void TransientSuppressor::UpdateRestoration(float voice_probability) {
  const bool is_unvoiced = voice_probability < 0.02f;
  const int patience = state_.restores_hard ? 80 : 3;
  // Hard restoration starts with the fourth unvoiced frame in a row, but ends only with the 81st
  // voiced one. A frame that agrees with the present mode resets the count.
  if (is_unvoiced != state_.restores_hard && ++state_.frames_since_voice_change <= patience) return;
  state_.restores_hard = is_unvoiced;
  state_.frames_since_voice_change = 0;
}

void TransientSuppressor::Restore(Channel& channel) {
  const size_t length = window_.size();
  float* const block = reinterpret_cast<float*>(spectrum_.data());
  for (size_t i = 0; i < length; ++i) block[i] = channel.input[i] * window_[i];
  Vrtc_rdft(length, 1, block, nullptr, nullptr);
  // The transform packs the real value of the highest bin into the imaginary part of bin 0. It
  // moves to its own element, so that the loops can treat all bins alike.
  spectrum_.back() = std::exchange(block[1], 0);
  for (size_t k = 0; k < spectrum_.size(); ++k) {
    // Cheaper than the true modulus, and larger for mixed parts: 3 and 4 give 7, not 5. The means
    // use the same measure, so they compare.
    magnitudes_[k] = std::abs(spectrum_[k].real()) + std::abs(spectrum_[k].imag());
  }

  std::vector<float>& mean = channel.spectral_mean;
  if (state_.suppresses) state_.restores_hard ? HardRestoration(mean) : SoftRestoration(mean);
  // Comes after the restoration, which has lowered the magnitudes too, so a removed burst hardly
  // raises the mean. Each block counts for half.
  for (size_t k = 0; k < mean.size(); ++k) mean[k] = (mean[k] + magnitudes_[k]) / 2;

  // Packs the highest bin again, replacing whatever imaginary part a random phase gave bin 0.
  block[1] = spectrum_.back().real();
  Vrtc_rdft(length, -1, block, nullptr, nullptr);
  for (size_t i = 0; i < length; ++i)
    channel.output[i] += block[i] * window_[i] * 2 / static_cast<float>(length);
}

// For sound without a voice to spare: turns what exceeds the mean into noise of the mean's magnitude.
void TransientSuppressor::HardRestoration(std::span<const float> mean) {
  // Even a faint burst counts: 0.05 gives a share of 1 - 0.95^50, about 0.92. A burst of 0 changes
  // nothing.
  const float share = 1 - std::pow(1 - state_.burst, detector_->using_reference() ? 200.0f : 50.0f);
  for (size_t k = 0; k < mean.size(); ++k) {
    if (magnitudes_[k] <= mean[k]) continue;
    const float phase = 2 * std::numbers::pi_v<float> * VrtcSpl_RandU(&state_.seed) / 32767;
    spectrum_[k] = (1 - share) * spectrum_[k] + std::polar(share * mean[k], phase);
    magnitudes_[k] -= share * (magnitudes_[k] - mean[k]);
  }
}

void TransientSuppressor::SoftRestoration(std::span<const float> mean) {
  const float block_mean =
      Mean(std::span(magnitudes_).subspan(kFirstVoiceBin, kEndVoiceBin - kFirstVoiceBin));
  for (size_t k = 0; k < mean.size(); ++k) {
    float& magnitude = magnitudes_[k];
    const bool may_be_voice = !detector_->using_reference() && magnitude >= block_mean * mean_factors_[k];
    // Past this test the magnitude is above a mean of at least 0, so the division below is by a
    // positive number.
    if (magnitude <= mean[k] || may_be_voice) continue;
    // With a magnitude of 10, a mean of 2 and a burst of 0.5, the bin is lowered to 6; scaling by
    // 0.6 keeps its phase.
    const float lowered = magnitude - state_.burst * (magnitude - mean[k]);
    spectrum_[k] *= lowered / magnitude;
    magnitude = lowered;
  }
}

}  // namespace VoctaRTC
