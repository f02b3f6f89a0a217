#include "codecs/isac/fixed/concealment.h"

#include <cstdlib>

#include "common_audio/signal_processing/signal_processing_library.h"

namespace isacfix {
namespace {

using spl::kMax16;
using spl::Sat16;

constexpr int kNoiseTaps = 30;
constexpr int kCycleSearch = 10;  // samples to either side

using Noise = std::array<int16_t, kNoiseTaps - 1 + kBandLength>;

// Returns the decay at the end.
int plc_filterma_Fast(const Noise& in, HalfBand& out, const int16_t* taps, int decay_q15, int shift) {
  const int32_t limit = (1 << (15 + shift)) - 1;
  for (int i = 0; i < kBandLength; ++i) {
    int32_t sum = 1 << (shift - 1);  // noise of 5 bits can't fill it
    for (int j = 0; j < kNoiseTaps; ++j) sum += taps[j] * in[kNoiseTaps - 1 + i - j];
    out[i] = static_cast<int16_t>(((std::clamp(sum, -limit, limit) >> shift) * decay_q15) >> 15);
    decay_q15 = std::max(decay_q15 - 5, 0);
  }
  return decay_q15;
}

int32_t LogEnergyQ8(std::span<const int16_t> samples) {
  int32_t energy = 0;
  int scale = 0;
  VrtcSpl_AutoCorrelation(samples.data(), static_cast<int>(samples.size()), 0, &energy, &scale);
  return Log2Q8(energy) + 256 * scale;
}

}  // namespace

MixWeightsQ15 MemshipValQ15(int16_t voicing) {
  const auto curve = [](int distance) {
    const int t = 15 * distance + ((983 * distance) >> 12);
    return (t * t + 65536) >> 17;
  };
  const int periodic =
      voicing <= 2850 ? curve(std::max(voicing - 700, 0)) : kMax16 - curve(std::max(5000 - voicing, 0));
  return {static_cast<int16_t>(kMax16 - periodic), static_cast<int16_t>(periodic)};
}

void LinearResampler(std::span<const int16_t> in, std::span<int16_t> out) {
  const int step_q8 = static_cast<int>((in.size() - 1) * 256 / (out.size() - 1));
  out[0] = in[0];
  int j = 0, fraction = 0;
  for (int16_t& sample : out.subspan(1)) {
    for (fraction += step_q8; fraction > 256; fraction -= 256) ++j;
    sample = static_cast<int16_t>(in[j] + ((fraction * (in[j + 1] - in[j])) >> 8));
  }
}

void IsacFixPlcState::Recover(FrameParts& frame) {
  if (!concealing_) return;
  concealing_ = false;
  periodic_decay_q15_ = noise_decay_q15_ = kMax16;
  frame.pitch.gains[0] = static_cast<int16_t>((frame.pitch.gains[0] * 700) >> 10);
  std::array<int16_t, kOverlap> window;
  VrtcSpl_GetHanningWindow(window.data(), kOverlap);
  for (int k = 0; k < kOverlap; ++k) {
    frame.low[k] =
        Sat16(((overlap_[k] * window[kOverlap - 1 - k]) >> 14) + ((frame.low[k] * window[k]) >> 14));
  }
}

void IsacFixPlcState::Remember(const FrameParts& frame, const HalfBand& with_pitch) {
  has_heard_a_frame_ = true;
  for (int k = 0; k < kSubframes; ++k) {
    std::copy_n(frame.filters.reflections.end() - kShapeOrder, kShapeOrder,
                &filters_.reflections[k * kShapeOrder]);
    std::copy_n(frame.filters.gains.end() - 2, 2, &filters_.gains[2 * k]);
  }
  pitch_gain_ = frame.pitch.gains.back();
  last_lag_q7_ = frame.pitch.lags.back();
  if (last_lag_q7_ < 3000) last_lag_q7_ *= 2;
  previous_input_ = frame.low;
  std::copy_n(with_pitch.end() - kTail, kTail, previous_output_.begin());
  std::copy_n(frame.high.end() - kTail, kTail, previous_high_.begin());
}

FrameParts IsacFixPlcState::Conceal() {
  lag_ = std::clamp(((last_lag_q7_ + 64) >> 7) + 1, 2, kMaxLag);
  decay_step_ = concealing_ ? 40 : 10;
  if (!concealing_) BeginLoss();
  concealing_ = true;
  if (weights_.periodic < 1000) decay_step_ += 80;
  cycle_ = Stretched(last_cycle_);

  FrameParts frame;
  frame.filters = filters_;
  frame.average_pitch_gain = pitch_gain_;
  frame.pitch.lags.fill(static_cast<int16_t>(stretch_lag_ << 7));
  for (int k = kPitchSubframes - 1, gain = pitch_gain_; k >= 0; --k, gain = (gain * 1010) >> 10) {
    frame.pitch.gains[k] = static_cast<int16_t>(gain);
  }
  if (weights_.periodic == 0) FillWithNoise(frame);
  for (int n = 0; weights_.periodic != 0 && n < kBandLength; ++n) {
    Sample sample = NextPeriodic();
    if (weights_.noise != 0) {
      const Sample noisy = NextNoisy();
      sample = {Sat16(noisy.low + ((sample.low * weights_.periodic) >> 15)),
                AddSat32(noisy.high, Mul16x32(weights_.periodic, sample.high, 15))};
    }
    frame.low[n] = sample.low;
    frame.high[n] = sample.high;
    AdvanceCycle(weights_.noise == 0 ? 35 : 55);
  }

  for (int k = 0; k < kOverlap; ++k) {
    overlap_[k] =
        static_cast<int16_t>((cycle_[(pitch_index_ + k) % stretch_lag_] * periodic_decay_q15_) >> 15);
  }
  last_lag_q7_ = stretch_lag_ << 7;
  return frame;
}

// The more the post-filter added to the last cycle, the more periodic the sound was.
void IsacFixPlcState::BeginLoss() {
  last_cycle_ = kBandLength - lag_;
  earlier_cycle_ = FindEarlierCycle();
  const int32_t log_input = LogEnergyQ8(std::span(previous_input_).last(lag_));
  const int32_t log_growth = LogEnergyQ8(std::span(previous_output_).last(lag_)) - log_input;
  const int32_t log_rms_q10 = 2 * (log_input - Log2Q8(lag_));
  noise_amplitude_ = Sat16((Exp2Q10(log_rms_q10 - (4 << 10)) >> 10) - 4);
  weights_ = MemshipValQ15(static_cast<int16_t>((pitch_gain_ >> 8) + 2 * pitch_gain_ + 16 * log_growth));
  stretch_lag_ = lag_;
  pitch_index_ = 0;
  pitch_cycles_ = 0;
}

int IsacFixPlcState::FindEarlierCycle() const {
  const int expected = last_cycle_ - lag_;
  if (expected <= kCycleSearch) return last_cycle_;
  int best = expected;
  int32_t least = spl::kMax32;
  for (int start = expected - kCycleSearch; start <= expected + kCycleSearch; ++start) {
    int32_t distance = 0;
    for (int k = 0; k < lag_; ++k)
      distance += std::abs(Sat16(previous_input_[last_cycle_ + k] - previous_input_[start + k]));
    if (distance >= least) continue;
    least = distance;
    best = start;
  }
  return best;
}

// The lag grows with each lost frame, so the cycle may have to begin earlier than it did.
IsacFixPlcState::Cycle IsacFixPlcState::Stretched(int start) const {
  Cycle cycle = {};
  LinearResampler(std::span(previous_input_).subspan(std::min(start, kBandLength - lag_), lag_),
                  std::span(cycle).first(stretch_lag_));
  return cycle;
}

void IsacFixPlcState::FillWithNoise(FrameParts& frame) {
  Noise low_noise, high_noise;
  for (size_t n = 0; n < low_noise.size(); ++n) {
    low_noise[n] = static_cast<int16_t>((Draw() >> 10) - 16);
    high_noise[n] = static_cast<int16_t>((Draw() >> 10) - 16);
  }
  plc_filterma_Fast(low_noise, frame.low, &previous_input_[kBandLength - kNoiseTaps], noise_decay_q15_, 6);

  const int32_t* residual = &previous_high_[kTail - kNoiseTaps];
  const int shift = std::max(0, spl::BitSize(VrtcSpl_MaxAbsValueW32C(residual, kNoiseTaps)) - 15);
  std::array<int16_t, kNoiseTaps> taps;
  VrtcSpl_VectorBitShiftW32ToW16(taps.data(), kNoiseTaps, residual, shift);
  HalfBand high;
  noise_decay_q15_ = plc_filterma_Fast(high_noise, high, taps.data(), noise_decay_q15_, 7);
  for (int n = 0; n < kBandLength; ++n) frame.high[n] = high[n] << shift;
}

IsacFixPlcState::Sample IsacFixPlcState::NextPeriodic() {
  const auto decay = static_cast<int16_t>(periodic_decay_q15_);
  periodic_decay_q15_ = std::max(decay - decay_step_, 0);
  return {static_cast<int16_t>((cycle_[pitch_index_] * decay) >> 15),
          Mul16x32(decay, previous_high_[kTail - stretch_lag_ + pitch_index_], 15)};
}

// The noise already has its weight in the mix.
IsacFixPlcState::Sample IsacFixPlcState::NextNoisy() {
  const auto decay = static_cast<int16_t>(noise_decay_q15_);
  noise_decay_q15_ = std::max(decay - decay_step_, 0);
  const int64_t low = noise_amplitude_ * (((Draw() >> 10) & 31) - 16);
  const int32_t high = noise_amplitude_ * (((Draw() >> 11) & 15) - 8);
  return {Sat16(static_cast<int32_t>(((low * 2 * decay) >> 16) * weights_.noise >> 15)),
          (Mul16x32(decay, high, 15) * weights_.noise) >> 15};
}

void IsacFixPlcState::AdvanceCycle(int faster_decay) {
  if (++pitch_index_ < stretch_lag_) return;
  pitch_index_ = 0;
  pitch_cycles_ = (pitch_cycles_ + 1) % 4;  // the quarters of the earlier cycle in this one
  if (pitch_cycles_ == 0) decay_step_ += faster_decay;
  stretch_lag_ = std::min(stretch_lag_ == lag_ + 1 ? lag_ : lag_ + 1, kMaxLag);
  const Cycle last = Stretched(last_cycle_), earlier = Stretched(earlier_cycle_);
  for (int k = 0; k < stretch_lag_; ++k) {
    cycle_[k] = static_cast<int16_t>(((4 - pitch_cycles_) * last[k] + pitch_cycles_ * earlier[k]) >> 2);
  }
}

}  // namespace isacfix
