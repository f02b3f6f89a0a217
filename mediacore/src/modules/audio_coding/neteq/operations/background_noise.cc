/*
 * Fits an LPC filter and a gain to the last 256 played samples of a channel, and later drives
 * white noise through them to continue that background. An adaptive energy threshold picks out the
 * quiet blocks when no VAD runs. One initialized_ flag serves all channels: until Update has
 * stored a model, Generate writes silence. Reset forgets the models but keeps the mode.
 */
#include "modules/audio_coding/neteq/operations/background_noise.h"

#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/control/post_decode_vad.h"

namespace VoctaRTC {
namespace {

constexpr int kAnalysisLength = 256;
constexpr int kResidualLength = 64;
constexpr int kOrder = BackgroundNoise::kMaxLpcOrder;

}  // namespace

void BackgroundNoise::Reset() {
  std::ranges::fill(channels_, Channel());
  initialized_ = false;
}

void BackgroundNoise::Update(const AudioMultiVector& sync_buffer, const PostDecodeVad& vad) {
  if (vad.running() && vad.active_speech()) return;
  for (size_t c = 0; c < channels_.size(); ++c) {
    // A channel that can't be modelled ends the round, so the channels after it keep their old
    // estimate. The buffer must hold at least 256 samples.
    if (!Update(channels_[c], sync_buffer[c].Samples().last(kAnalysisLength), vad.running())) return;
  }
}

bool BackgroundNoise::Update(Channel& channel, std::span<const int16_t> played, bool vad_running) {
  // The correlation steps backwards and reads up to 8 samples before the block, so zeros stand
  // there.
  int16_t buffer[kOrder + kAnalysisLength] = {};
  int16_t* const samples = buffer + kOrder;
  std::ranges::copy(played, samples);

  constexpr int kLengthLog2 = 8;
  const int peak = VoctaRtcSpl_MaxAbsValueW16(samples, kAnalysisLength);
  // Keeps the sum of 256 squares within 32 bits. A peak of 32767 needs a shift of 7 here and 1
  // more for the energy: 8 in total, which divides by 256.
  const int shift = std::max(0, kLengthLog2 - spl::NormShift32(peak * peak));
  int32_t correlation[kOrder + 1];
  VoctaRtcSpl_CrossCorrelation(correlation, samples, samples, kAnalysisLength, kOrder + 1, shift, -1);
  const int32_t energy = correlation[0] >> (kLengthLog2 - shift);

  if (!vad_running && energy >= channel.energy_update_threshold) {
    channel.RaiseThreshold(energy);
    return true;
  }
  if (correlation[0] <= 0) return false;
  // The threshold falls at once, even if the block is then rejected for its spectrum.
  if (energy < channel.energy_update_threshold) channel.SetThreshold(energy);

  int16_t filter[kOrder + 1];
  int16_t reflection[kOrder];
  if (VrtcSpl_LevinsonDurbin(correlation, filter, reflection, kOrder) != 1) return false;
  int16_t residual[kResidualLength];
  VrtcSpl_FilterMAFastQ12(samples + kAnalysisLength - kResidualLength, residual, filter, kOrder + 1,
                          kResidualLength);
  const int32_t residual_energy = VrtcSpl_DotProductWithScale(residual, residual, kResidualLength, 0);

  // Noise has a flat spectrum: prediction must not take away more than 95 % of the energy.
  const bool is_flat = int64_t{20} * residual_energy >= int64_t{energy} * kResidualLength;
  // The mean can be 0 although the sum isn't: 200 >> 8 is 0.
  if (energy > 0 && is_flat) {
    std::ranges::copy(filter, channel.filter.begin());
    std::ranges::copy(played.last(kOrder), channel.filter_state.begin());
    channel.energy = energy;
    channel.SetThreshold(energy);
    // The shift is even so that the root halves it exactly. A residual energy of 640000 (64
    // samples of RMS 100) gives norm 10, scale 25600 and shift 21; on unit noise in Q13 that is
    // 25600 / 256 = 100.
    const int norm = (spl::NormShift32(residual_energy) - 1) & ~1;
    channel.scale = static_cast<int16_t>(VrtcSpl_SqrtFloor(spl::ShiftRight(residual_energy, -norm)));
    channel.scale_shift = static_cast<int16_t>(13 + (6 + norm) / 2);
    initialized_ = true;
  }
  return true;
}

void BackgroundNoise::Channel::SetThreshold(int32_t energy_now) {
  // From 0 the threshold couldn't grow in proportion to itself in RaiseThreshold, hence at least
  // 1.
  energy_update_threshold = std::max(energy_now, 1);
  low_energy_update_threshold = 0;
}

void BackgroundNoise::Channel::RaiseThreshold(int32_t energy_now) {
  constexpr int kIncrement = 229;  // 0.0035 in Q16
  const int low = static_cast<int16_t>(low_energy_update_threshold);
  // Multiplies by 1 + 229 / 65536 in two halves, to stay within 32 bits: 500000 is 7 * 65536 +
  // 41248, so it grows by 7 * 229 + 144 = 1747.
  low_energy_update_threshold += ((kIncrement * low) >> 16) + kIncrement * (energy_update_threshold & 0xFFFF);
  energy_update_threshold +=
      kIncrement * (energy_update_threshold >> 16) + (low_energy_update_threshold >> 16);
  low_energy_update_threshold &= 0xFFFF;

  // The threshold goes no lower than 60 dB below the loudest sound.
  max_energy = std::max(max_energy - (max_energy >> 10), energy_now);
  energy_update_threshold = std::max(energy_update_threshold, (max_energy + (1 << 19)) >> 20);
}

void BackgroundNoise::Generate(size_t index, std::span<const int16_t> white_noise, std::span<int16_t> noise) {
  if (!initialized_) {
    std::ranges::fill(noise, 0);
    return;
  }
  Channel& channel = channels_[index];
  const int length = static_cast<int>(noise.size());
  std::array<int16_t, kMaxSamples> scaled;
  std::array<int16_t, kOrder + kMaxSamples> filtered;
  const int32_t round = channel.scale_shift > 1 ? 1 << (channel.scale_shift - 1) : 0;
  VrtcSpl_AffineTransformVector(scaled.data(), white_noise.data(), channel.scale, round, channel.scale_shift,
                                length);
  std::ranges::copy(channel.filter_state, filtered.begin());
  VrtcSpl_FilterARFastQ12(scaled.data(), filtered.data() + kOrder, channel.filter.data(), kOrder + 1, length);
  std::copy_n(filtered.begin() + kOrder, length, noise.begin());
  // The last 8 outputs become the filter's past in the next call, so that consecutive blocks join.
  // A block shorter than 8 keeps part of the older past.
  std::copy_n(filtered.begin() + length, kOrder, channel.filter_state.begin());
}

}  // namespace VoctaRTC
