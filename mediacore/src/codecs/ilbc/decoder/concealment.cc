/*
 * Keeps the excitation going through lost frames and finds the lags this needs. DoThePlc runs for
 * good frames too, since it saves what a later loss starts from. At the first lost frame BeginLoss
 * settles lag, periodicity and scale, and Conceal uses them until a good frame arrives. XcorrCoef
 * stands apart: it is the lag search over a decoded frame.
 */
#include "codecs/ilbc/decoder/concealment.h"

#include <iterator>

#include "codecs/ilbc/decoder/lag_match.h"
#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

constexpr int kOne = 32767;
constexpr int kLagSpread = 3;

LagMatch VrtcIlbcfix_CompCorr(ConstSamples end, int lag, int shift) {
  const ConstSamples earlier(end.data() - lag, end.size());
  const int32_t energy = Energy(earlier, shift);
  // Without energy there is nothing to divide by, so such a lag counts as no match.
  return energy == 0 ? LagMatch(0, 1) : LagMatch(Dot(end, earlier.data(), shift), energy);
}

// Returns the squared periodicity in Q15.
int16_t SquaredPeriodicity(const LagMatch& match, int32_t end_energy) {
  if (end_energy <= 0) return 0;
  const Normalised energies = Normalised(end_energy) * match.energy;
  // The squared correlation over the product of both energies: 1 for an exact repetition. The
  // shifts of the normalised values are made good afterwards.
  const int32_t ratio = (match.square.value << 15) / energies.value;
  const int shift = std::clamp(energies.shift - match.square.shift, -8, 31);
  return spl::Sat16(spl::ShiftRight(ratio, shift));
}

// Finds the lag and the periodicity that hold through the loss.
void BeginLoss(IlbcDecoderRecord& record) {
  const ConstSamples last = std::span(record.last_excitation).first(record.block_samples);
  // Leaves each product at most 25 bits, so that a sum of 60 stays below 2^31. A peak of 8000 has
  // 13 bits, which gives a shift of 1.
  const int shift = std::max(0, 2 * spl::BitSize(Largest(last)) - 25);
  const int around = record.concealment_lag;
  // Shortened for long lags, so that the earliest segment still lies within the block. With 160
  // samples and a lag of 120, 37 are compared, and the segment at lag 123 starts at sample 0.
  const ConstSamples end = last.last(std::min(60, record.block_samples - (around + kLagSpread)));
  int best_lag = around - kLagSpread;
  LagMatch best = VrtcIlbcfix_CompCorr(end, best_lag, shift);
  for (int lag = best_lag + 1; lag <= around + kLagSpread; ++lag) {
    if (const LagMatch match = VrtcIlbcfix_CompCorr(end, lag, shift); match > best) {
      best = match;
      best_lag = lag;
    }
  }
  record.plc_scale = static_cast<int16_t>(shift);
  record.lag_in_loss = static_cast<int16_t>(best_lag);
  record.periodicity = SquaredPeriodicity(best, Energy(end, shift));
}

// The share of the repeated pitch, in Q15.
int PitchFactor(int periodicity) {
  // The input is squared: 7868 in Q15 is a periodicity of about 0.49, and 840 one of about 0.16.
  // Between them the table is interpolated; its first entry must not be above 840, or the loop
  // would run past its start.
  if (periodicity > 7868) return kOne;
  if (periodicity < 840) return 0;
  int i = std::size(VrtcIlbcfix_kPlcPerSqr) - 1;
  while (periodicity < VrtcIlbcfix_kPlcPerSqr[i]) --i;
  const int rise = (VrtcIlbcfix_kPlcPfSlope[i] * (periodicity - VrtcIlbcfix_kPlcPerSqr[i])) >> 11;
  return std::min(kOne, VrtcIlbcfix_kPlcPitchFact[i] + rise);
}

void Conceal(IlbcDecoderRecord& record, Samples excitation) {
  const int length = record.block_samples;
  // Full level for the first two lost frames of 160 samples, or the first of 240, then 0.9.
  // Conceal's output becomes the next frame's source, so the decay adds up over a long loss.
  const int gain = record.lost_count <= 320 / length ? kOne : 29491;
  const int gains[] = {gain, (gain * 31130) >> 15, (gain * 29491) >> 15};  // for each 80 samples
  const int factor = PitchFactor(record.periodicity);
  // Two periods sound less like a machine than one.
  const int lag = record.lag_in_loss < 80 ? 2 * record.lag_in_loss : record.lag_in_loss;

  FrameSamples noise;
  int64_t energy = 0;
  for (int i = 0; i < length; ++i) {
    record.noise_seed = static_cast<int16_t>(record.noise_seed * 31821 + 13849);
    // Goes back 53 to 116 samples; a place before the start of the block counts from its end.
    const int pick = i - (53 + (record.noise_seed & 63));
    noise[i] = record.last_excitation[pick >= 0 ? pick : length + pick];
    // After one lag it repeats what this loop has just written, mixture and decay included.
    const int pitch = i >= lag ? excitation[i - lag] : record.last_excitation[length + i - lag];
    const int mix = (factor * pitch + (kOne - factor) * noise[i] + 16384) >> 15;
    excitation[i] = static_cast<int16_t>((mix * gains[i / 80]) >> 15);
    energy += (excitation[i] * excitation[i]) >> (record.plc_scale + 1);
  }
  // Below a mean square of 900, a level of 30, the noise alone is used, without the decay. Both
  // sides carry the same scale.
  if (energy < (900 * length) >> (record.plc_scale + 1))
    std::copy_n(noise.begin(), length, excitation.begin());
}

}  // namespace

void VrtcIlbcfix_DoThePlc(IlbcDecoderRecord& record, bool lost, Samples excitation, const Filter& filter) {
  record.lost_count = lost ? spl::Sat32(int64_t{record.lost_count} + 1) : 0;
  // Has to come before the updates below: it needs the flag and the excitation of the previous
  // frame.
  if (lost && !record.prev_frame_lost) BeginLoss(record);
  if (lost) Conceal(record, excitation);
  record.prev_frame_lost = lost;
  record.last_filter = filter;
  std::ranges::copy(excitation, record.last_excitation.begin());
}

int VrtcIlbcfix_XcorrCoef(ConstSamples samples, int length, int first_lag, int count) {
  const ConstSamples target = samples.last(length);
  const int last_lag = first_lag + count - 1;
  // With peaks up to 5000, 80 squares add up to at most 2,000,000,000, which fits into 32 bits
  // unshifted.
  const int shift = Largest(samples.last(length + last_lag).first(length + count - 1)) > 5000 ? 2 : 0;
  int32_t energy = Energy(ConstSamples(target.data() - first_lag, length), shift);
  int best_lag = first_lag;
  LagMatch best(0, 1);
  for (int lag = first_lag; lag <= last_lag; ++lag) {
    const int16_t* const segment = target.data() - lag;
    if (lag > first_lag) {
      // One lag further back, the segment gains its new first sample and loses the one after its
      // end.
      energy = spl::WrapAdd(energy, (segment[0] * segment[0] - segment[length] * segment[length]) >> shift);
    }
    const int32_t correlation = Dot(target, segment, shift);
    // The match works with the square, which hides the sign, so negative correlations are refused
    // here. If no lag qualifies, the first is returned.
    if (const LagMatch match(correlation, energy); correlation > 0 && energy > 0 && match > best) {
      best = match;
      best_lag = lag;
    }
  }
  return best_lag;
}

}  // namespace ilbc
