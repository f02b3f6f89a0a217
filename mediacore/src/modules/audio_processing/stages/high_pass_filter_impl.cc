/*
 * Removes the lowest frequencies from each captured channel, with one filter section per channel
 * that works in fixed point and remembers two inputs and two outputs between blocks.
 */
#include "modules/audio_processing/stages/high_pass_filter_impl.h"

#include "common_audio/signal_processing/fixed_point.h"

namespace VoctaRTC {

void HighPassSection::Reset(int sample_rate_hz) {
  // In both sets b0 + b1 + b2 is 0, so a constant input adds nothing to the output.
  constexpr Coefficients kFilterCoefficients8kHz = {3798, -7596, 3798, 7807, -3733};
  constexpr Coefficients kFilterCoefficients = {4012, -8024, 4012, 8002, -3913};
  *this = {};
  coefficients_ = sample_rate_hz == 8000 ? kFilterCoefficients8kHz : kFilterCoefficients;
}

void HighPassSection::Filter(std::span<int16_t> samples) {
  const auto [b0, b1, b2, a1, a2] = coefficients_;
  HighPassSection state = *this;  // a copy, which the samples can't overlap, stays in registers
  auto& x = state.x_;
  auto& y = state.y_;
  for (int16_t& sample : samples) {
    // The fractions are Q15 times Q12, hence the shift; the whole parts give Q12 at once. Doubling
    // below undoes the halving of the stored outputs.
    const int32_t feedback = ((y[0].low * a1 + y[1].low * a2) >> 15) + y[0].high * a1 + y[1].high * a2;
    const int32_t output = 2 * feedback + b0 * sample + b1 * x[0] + b2 * x[1];  // Q12
    x[1] = x[0];
    x[0] = sample;
    y[1] = y[0];
    // An output of 10000.5 is 40962048 in Q12. Its half, 5000.25, is stored as 5000 and 8192,
    // which is 0.25 in Q15.
    y[0] = {static_cast<int16_t>(output >> 13), static_cast<int16_t>((output & 0x1FFF) << 2)};
    sample = spl::RoundQ12(output);
  }
  *this = state;
}

void HighPassFilterImpl::ProcessCaptureAudio(AudioBuffer& audio) {
  if (!is_enabled()) return;
  for (int channel = 0; channel < num_handles(); ++channel) {
    handle(channel)->Filter(audio.low_pass_split_data(channel));
  }
}

int HighPassFilterImpl::InitializeHandle(HighPassSection* section) const {
  section->Reset(apm_.sample_rate_hz());
  return 0;
}

}  // namespace VoctaRTC
