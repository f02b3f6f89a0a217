/*
 * Changes the length of a block by one pitch period without changing its pitch. Process analyses
 * channel 0 only and splices each channel at the same place, so they stay in step. The derived
 * class decides through CanStretch whether the sound allows it and through FindSplice where to
 * leave and re-enter the signal; a refusal passes the input through unchanged.
 */
#include "modules/audio_coding/neteq/operations/time_stretch.h"

#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/operations/background_noise.h"
#include "modules/audio_coding/neteq/operations/dsp_helper.h"

namespace VoctaRTC {
namespace {

using spl::NormShift32;

// These count samples at 4 kHz.
constexpr int kCorrelationLength = 50;
constexpr int kMinLag = 10;
// The lags tried are 10 to 59, which is 2.5 to 14.75 ms, or pitches from 400 down to about 68 Hz.
constexpr int kMaxLag = 60;

}  // namespace

TimeStretch::TimeStretch(int sample_rate_hz, size_t channels, const BackgroundNoise& background_noise)
    : sample_rate_hz_(sample_rate_hz),
      fs_mult_(sample_rate_hz / 8000),
      channels_(channels),
      background_noise_(background_noise),
      input_(channels) {}

bool TimeStretch::IsLongEnough(std::span<const int16_t> input) const {
  // Analyze reads a whole pitch period beyond samples_15ms(), so callers must check this before
  // Process.
  return input.size() / channels_ >= static_cast<size_t>(239 * fs_mult_);
}

TimeStretch::Result TimeStretch::PassThrough(std::span<const int16_t> input, ReturnCodes code,
                                             AudioMultiVector* output) {
  output->PushBackInterleaved(input);
  return {.code = code, .length_change = 0};
}

TimeStretch::Result TimeStretch::Process(std::span<const int16_t> input, AudioMultiVector* output) {
  input_.Clear();
  input_.PushBackInterleaved(input);
  Analysis analysis = Analyze(input_[0].Samples());
  if (!analysis.active_speech) {
    analysis.pitch_period = std::min(analysis.pitch_period, MaxPeriodForPassiveSpeech(input_.Size()));
  }
  if (!CanStretch(analysis)) return PassThrough(input, kNoStretch, output);

  const Splice splice = FindSplice(analysis.pitch_period);
  for (size_t c = 0; c < channels_; ++c) {
    const std::span<const int16_t> samples = input_[c].Samples();
    (*output)[c].PushBack(samples.first(splice.leave));
    (*output)[c].CrossFade(samples.subspan(splice.enter), analysis.pitch_period);
  }
  // The change is given as a size only; whether the block grew or shrank follows from the derived
  // class's splice.
  return {.code = analysis.active_speech ? kSuccess : kSuccessLowEnergy,
          .length_change = analysis.pitch_period};
}

TimeStretch::Analysis TimeStretch::Analyze(std::span<const int16_t> signal) const {
  const int period = FindPitchPeriod(signal);
  const int peak = VoctaRtcSpl_MaxAbsValueW16(signal.data(), static_cast<int>(signal.size()));
  // Keeps the sums over one period within 32 bits. A peak of 8000 and a period of 80 give 31 - 5 -
  // 24 = 2, and 80 * 8000^2 >> 2 is 1.28e9, below 2^31.
  const int scaling = std::max(0, 31 - NormShift32(peak * peak) - NormShift32(period));
  const int16_t* const after = signal.data() + samples_15ms();
  const int16_t* const before = after - period;
  const int32_t energy1 = VrtcSpl_DotProductWithScale(before, before, period, scaling);
  const int32_t energy2 = VrtcSpl_DotProductWithScale(after, after, period, scaling);
  const int32_t cross = VrtcSpl_DotProductWithScale(before, after, period, scaling);

  const bool active_speech = IsSpeech(energy1, energy2, period, scaling);
  // For passive sound the correlation is just 0, so CanStretch has to look at active_speech first.
  return {.pitch_period = static_cast<size_t>(period),
          .correlation = active_speech ? DspHelper::NormalizedCorrelation(cross, energy1, energy2) : 0,
          .active_speech = active_speech};
}

int TimeStretch::FindPitchPeriod(std::span<const int16_t> signal) const {
  constexpr int kLengthLog2 = 6;
  int16_t decimated[kMaxLag + kCorrelationLength];
  DspHelper::DownsampleTo4kHz(signal, decimated, sample_rate_hz_, true);
  const int peak = VoctaRtcSpl_MaxAbsValueW16(signal.data(), static_cast<int>(signal.size()));
  const int shift = std::max(0, kLengthLog2 - NormShift32(peak * peak));
  int32_t products[kCorrelationLength];
  // The second signal starts kMinLag earlier and moves back by one with each product, so index 0
  // stands for a lag of 10 and index 49 for 59.
  VoctaRtcSpl_CrossCorrelation(products, &decimated[kMaxLag], &decimated[kMaxLag - kMinLag],
                               kCorrelationLength, kCorrelationLength, shift, -1);

  int16_t correlation[kCorrelationLength + 1] = {};  // the peak search reads one value more
  const int norm = NormShift32(VoctaRtcSpl_MaxAbsValueW32(products, kCorrelationLength));
  VrtcSpl_VectorBitShiftW32ToW16(correlation, kCorrelationLength, products, std::max(0, 17 - norm));
  DspHelper::Peak best;
  DspHelper::PeakDetection(correlation, kCorrelationLength, fs_mult_, {&best, 1});
  // Adds back the smallest lag, converted from 4 kHz to the full rate. At 8 kHz an index of 60
  // means a period of 80 samples, or 10 ms.
  return best.index + 2 * kMinLag * fs_mult_;
}

// Speech has more than 8 times the background noise's energy.
bool TimeStretch::IsSpeech(int32_t energy1, int32_t energy2, int pitch_period, int scaling) const {
  constexpr int32_t kUnknownNoiseEnergy = 75000;
  int32_t energy = static_cast<int32_t>((int64_t{energy1} + energy2) / 16);
  // Channel 0's noise, since the energies come from that channel as well.
  int32_t noise = background_noise_.initialized() ? background_noise_.Energy(0) : kUnknownNoiseEnergy;
  // Leaves the noise at most 15 bits, so that multiplying it by the period can't overflow; the
  // energy is shifted equally to keep the comparison fair.
  const int noise_shift = std::max(0, 16 - NormShift32(noise));
  energy >>= noise_shift;
  noise = pitch_period * (noise >> noise_shift);

  // The energies were scaled down; as much of that as fits is made up for on their side.
  const int left = std::min(NormShift32(energy), 2 * scaling);
  return energy << left > noise >> (2 * scaling - left);
}

}  // namespace VoctaRTC
