/*
 * Copies decoded samples to the output and repairs only the seam with whatever was played before.
 * After concealment, one more stretch of it is generated to fade from, and the level climbs from
 * where the concealment left it; after comfort noise, the fade starts from fresh noise at full
 * level. A climb that doesn't finish within a block goes on in the next through the caller's mute
 * factors.
 */
#include "modules/audio_coding/neteq/operations/normal.h"

#include <algorithm>

#include "codecs/cng/vrtc_cng.h"
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/operations/background_noise.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"
#include "modules/audio_coding/neteq/operations/expand.h"

namespace VoctaRTC {
namespace {

using spl::NormShift32;
using spl::ShiftRight;

constexpr int kUnity = DspHelper::kUnity;

}  // namespace

Normal::Normal(int sample_rate_hz, size_t channels, DecoderDatabase& decoders,
               const BackgroundNoise& background_noise, Expand& expand)
    : fs_mult_(sample_rate_hz / 8000),
      decoders_(decoders),
      background_noise_(background_noise),
      expand_(expand),
      expanded_(channels) {}

size_t Normal::Process(std::span<const int16_t> input, Modes last_mode,
                       std::span<int16_t> external_mute_factors, AudioMultiVector* output) {
  output->Clear();
  output->PushBackInterleaved(input);
  if (output->Empty()) return 0;

  if (last_mode == kModeExpand) {
    AfterExpand(external_mute_factors, *output);
  } else if (last_mode == kModeComfortNoise) {
    AfterComfortNoise(external_mute_factors, *output);
  } else if (external_mute_factors[0] < kUnity) {
    for (size_t c = 0; c < output->Channels(); ++c) Unmute((*output)[c].Samples(), &external_mute_factors[c]);
  }
  return input.size();
}

void Normal::AfterExpand(std::span<int16_t> external_mute_factors, AudioMultiVector& output) {
  // Expand takes these parameters before it runs, and is reset afterwards because the concealment
  // ends here.
  expand_.SetParametersForNormalAfterExpand();
  expanded_.Clear();
  expand_.Process(&expanded_);
  expand_.Reset();
  for (size_t c = 0; c < output.Channels(); ++c) {
    const std::span<int16_t> samples = output[c].Samples();
    int16_t& factor = external_mute_factors[c];
    factor = static_cast<int16_t>(std::max(factor * expand_.MuteFactor(c) >> 14,
                                           FactorToNoiseLevel(samples, background_noise_.Energy(c))));
    // Unmuting comes before the fade, so that the concealment mixed in isn't muted a second time.
    Unmute(samples, &factor);
    FadeIn(samples, expanded_[c].Samples().data());
  }
}

void Normal::AfterComfortNoise(std::span<int16_t> external_mute_factors, AudioMultiVector& output) {
  std::ranges::fill(external_mute_factors, kUnity);
  AudioDecoder* const decoder = decoders_.GetActiveCngDecoder();
  if (decoder == nullptr || decoder->CngState() == nullptr) return;
  // Enough for FadeIn's 8 samples per 8 kHz at rates up to 48 kHz.
  constexpr int kLength = 48;
  for (size_t c = 0; c < output.Channels(); ++c) {
    int16_t noise[kLength] = {};
    // When no noise can be made, the sound fades in from silence.
    if (VrtcCng_Generate(decoder->CngState(), noise, kLength, 0) < 0) std::ranges::fill(noise, 0);
    FadeIn(output[c].Samples(), noise);
  }
}

int Normal::FactorToNoiseLevel(std::span<const int16_t> samples, int32_t noise_energy) const {
  const int length = std::min(64 * fs_mult_, static_cast<int>(samples.size()));
  const int peak = VoctaRtcSpl_MaxAbsValueW16(samples.data(), length);
  const int scale = std::max(0, 6 + 30 - NormShift32(fs_mult_) - NormShift32(peak * peak));
  const int scaled_length = length >> scale;
  // A short, loud block can be scaled to nothing: 20 samples with a peak of 32767 at 8 kHz have a
  // scale of 5, and 20 >> 5 is 0. This return avoids dividing by it.
  if (scaled_length == 0) return kUnity;
  const int32_t energy =
      VrtcSpl_DotProductWithScale(samples.data(), samples.data(), length, scale) / scaled_length;
  if (energy <= noise_energy) return kUnity;
  // The ratio of energies is formed in Q14, and its root is the factor. For 40000 against a noise
  // of 10000 it is (10000 << 13) / 20000 = 4096, which gives 8192, or one half.
  const int shift = NormShift32(energy) - 16;
  return std::min(kUnity, VrtcSpl_SqrtFloor(ShiftRight(noise_energy, -(shift + 14)) /
                                            ShiftRight(energy, -shift) * (1 << 14)));
}

void Normal::Unmute(std::span<int16_t> samples, int16_t* factor) const {
  // From 0 to full takes 256 samples at 8 kHz and 512 at 16 kHz, 32 ms in both cases.
  const int increment = 64 / fs_mult_;
  int current = *factor;
  for (int16_t& sample : samples) {
    sample = static_cast<int16_t>((current * sample + kUnity / 2) >> 14);
    current = std::min(current + increment, kUnity);
  }
  *factor = static_cast<int16_t>(current);
}

void Normal::FadeIn(std::span<int16_t> samples, const int16_t* from) const {
  const int length = std::min(8 * fs_mult_, static_cast<int>(samples.size()));
  for (int i = 0; i < length; ++i) {
    // At 8 kHz the weights are 4, 8 and so on to 32, so the last faded sample is purely the new
    // sound.
    const int weight = 4 * (i + 1) / fs_mult_;  // of 32
    samples[i] = static_cast<int16_t>((weight * samples[i] + (32 - weight) * from[i] + 8) >> 5);
  }
}

}  // namespace VoctaRTC
