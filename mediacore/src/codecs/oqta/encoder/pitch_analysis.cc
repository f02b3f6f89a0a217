/*
 * Decides whether a frame is voiced and finds its pitch lags by comparing the whitened signal with
 * its own past. The newest samples yield a short-term predictor, which filters the whole buffer;
 * its prediction gain is stored for the frame as well. The search narrows down in steps: candidate
 * lags at 4 kHz, their neighbourhood with a bend across the subframes at 8 kHz, and for higher
 * rates a last pass at the full rate. Each step looks close to what the one before it found. The
 * correlation of the previous frame steers the choice and is then replaced, with zero if there is
 * no pitch.
 */
#include "codecs/oqta/encoder/pitch_analysis.h"

#include <algorithm>

#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/numeric.h"
#include "codecs/oqta/signal/resampler.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int kWindowMs = 24;
constexpr int32_t kWhiteNoise_Q16 = 66;
constexpr int32_t kBandwidthExpansion_Q16 = 64881;

constexpr int kMinLag4khz = 4 * kMinPitchLagMs;
constexpr int kMaxLag4khz = 4 * kMaxPitchLagMs;
constexpr int kMinLag8khz = 8 * kMinPitchLagMs;
constexpr int kMaxLag8khz = 8 * kMaxPitchLagMs;
constexpr int kMaxCandidates = 8;
constexpr int kFrame4khz = 4 * kFrameMs;
constexpr int kFrame8khz = 8 * kFrameMs;
constexpr int kSubframe8khz = 8 * kSubframeMs;
constexpr int kFlatContour = kContoursStage3 / 2;

constexpr int32_t kLagBias_Q17 = 26216;  // of the summed squares of four correlations, for an octave

// Brings the signal to 11 bits, so that sums of squares over a frame stay in 32.
int SKP_FIX_P_Ana_find_scaling(std::span<const int16_t> signal) {
  // The longest sum runs over a 20 ms frame at 24 kHz: 480 squares of at most 2048 make
  // 2013265920, just inside 32 bits. One more bit per sample would overflow.
  const int32_t peak = OQTA_int16_array_maxabs(signal);
  return std::max(0, static_cast<int>(std::bit_width(static_cast<uint32_t>(peak))) - 11);
}

int32_t Correlate(const int16_t* a, const int16_t* b, int length) {
  int32_t sum = 0;
  for (int i = 0; i < length; ++i) sum += int32_t{a[i]} * b[i];
  return sum;
}

// Energies of windows that start at `start`, start - 1, start - 2, ...
class SlidingEnergy {
 public:
  SlidingEnergy(const int16_t* start, int length)
      : start_(start), length_(length), energy_(Correlate(start, start, length)) {}
  int32_t energy() const { return energy_; }
  void Step() {
    --start_;
    // After the move, `start_[0]` is the sample that enters and `start_[length_]` the one that
    // leaves.
    energy_ += int32_t{start_[0]} * start_[0] - int32_t{start_[length_]} * start_[length_];
  }

 private:
  const int16_t* start_;
  int length_;
  int32_t energy_;
};

// Squared normalised correlation; what points the other way counts as none.
int32_t Likeness_Q15(int32_t cross, int32_t energy_a, int32_t energy_b) {
  if (cross <= 0) return 0;
  // Dividing in two steps keeps the values well within 64 bits. The added ones allow for silent
  // stretches with zero energy.
  const int64_t explained = int64_t{cross} * cross / (int64_t{energy_b} + 1);
  return static_cast<int32_t>(std::min<int64_t>((explained << 15) / (int64_t{energy_a} + 1), 32767));
}

void DownTo8khz(std::span<const int16_t> signal, int khz, int16_t* output) {
  const int length = static_cast<int>(signal.size());
  // The filters start from zero on every call, so the first output samples contain their settling.
  std::array<int32_t, 2> half{};
  std::array<int32_t, 6> two_thirds{};
  std::array<int32_t, 8> third{};
  switch (khz) {
    case 16:
      OQTA_resampler_down2(half, output, signal.data(), length);
      break;
    case 24:
      OQTA_resampler_down3(third, output, signal.data(), length);
      break;
    case 12:
      OQTA_resampler_down2_3(two_thirds, output, signal.data(), length);
      break;
    default:
      std::copy(signal.begin(), signal.end(), output);
  }
}

struct Candidates {
  std::array<int, kMaxCandidates> lags_4khz{};
  int count = 0;
};

// Compares both halves of the frame with what lies each lag before them, at 4 kHz.
Candidates SearchStage1(std::span<const int16_t> signal_4khz, const PitchSearch& search) {
  constexpr int kHalf = kFrame4khz / 2;
  constexpr int kLags = kMaxLag4khz - kMinLag4khz + 1;
  std::array<int32_t, kLags> sums{};
  for (const int start : {kFrame4khz, kFrame4khz + kHalf}) {
    const int16_t* target = &signal_4khz[start];
    // Lags count backwards in time, so one step of the window per lag keeps its energy in line
    // with the product below.
    SlidingEnergy basis(target - kMinLag4khz, kHalf);
    for (int i = 0; i < kLags; ++i, basis.Step()) {
      const int32_t cross = Correlate(target, target - kMinLag4khz - i, kHalf);
      // The root is at least about 400, so a faint past cannot blow up the quotient, and the
      // divisor is not zero.
      const int32_t level = OQTA_SQRT_APPROX(saturate32(int64_t{basis.energy()} + 160000));
      sums[i] += static_cast<int32_t>((int64_t{cross} << 8) / level);  // of the target's level, Q8
    }
  }
  std::array<int16_t, kLags> correlations;
  int32_t peak = 1;
  for (int i = 0; i < kLags; ++i) {
    const int32_t half = sums[i] >> 1;
    // Halves the sum of the two halves and takes off lag / 4096 of it, a slight preference for
    // short lags: a lag of 64 loses 1/64.
    sums[i] = half + mulwb(half, -16 * (kMinLag4khz + i));
    peak = std::max(peak, sums[i]);
  }
  const int shift = std::max(0, static_cast<int>(std::bit_width(static_cast<uint32_t>(peak))) - 15);
  std::transform(sums.begin(), sums.end(), correlations.begin(),
                 [=](int32_t s) { return saturate16(s >> shift); });

  Candidates result;
  std::array<int, kMaxCandidates> order;
  // Complexity may be at most 2, which gives 8, the size of the arrays.
  const int wanted = 4 + 2 * search.complexity;
  // Leaves the best values in order at the front of `correlations` and their old positions in
  // `order`. `sums` stays sorted by lag, hence the different indices below.
  OQTA_insertion_sort_decreasing_int16(correlations, std::span(order).first(wanted));

  const int64_t energy = Correlate(&signal_4khz[kFrame4khz], &signal_4khz[kFrame4khz], kFrame4khz);
  const int64_t best = sums[order[0]] >> 8;
  // A frame that repeats perfectly reaches about half its energy here, as each half contributes
  // the root of its own. Less than 1/64 corresponds to a correlation below roughly 0.18 and ends
  // the search without candidates.
  if (sums[order[0]] <= 0 || best * best < (energy + 1000) >> 6) return result;
  // Relative to the best one; the list is in falling order, so the loop can stop at the first that
  // is too weak.
  const int32_t threshold = static_cast<int32_t>((int64_t{correlations[0]} * search.threshold1_Q16) >> 16);
  while (result.count < wanted && correlations[result.count] > threshold) {
    result.lags_4khz[result.count] = kMinLag4khz + order[result.count];
    ++result.count;
  }
  return result;
}

struct Stage2 {
  int lag = 0;  // 0: none found
  int contour = 0;
  int32_t correlation_Q17 = 0;
};

// A flag for each lag at 8 kHz, with room for what a contour adds.
constexpr int kMaxBend = 4;
using LagFlags = std::array<bool, kMaxLag8khz + kMaxBend + 2>;
using LagLikeness = std::array<std::array<int32_t, kMaxLag8khz + kMaxBend + 1>, kSubframes>;

// How much each subframe is like the sound before it, at the wanted lags and wherever a contour bends to from
// them.
LagLikeness CompareSubframes(std::span<const int16_t> signal_8khz, const LagFlags& wanted, int contours) {
  // The largest bend of the contours in use. It must not exceed kMaxBend, or the lags would run
  // out of the arrays.
  int widest = 0;
  for (const auto& row : OQTA_CB_lags_stage2) {
    for (int c = 0; c < contours; ++c) widest = std::max(widest, std::abs(row[c]));
  }
  LagFlags needed{};
  for (int lag = kMinLag8khz; lag <= kMaxLag8khz; ++lag) {
    // Marks every lag that a contour can reach from a wanted one, so that the sums later find real
    // values and not the zeros of skipped lags.
    if (wanted[lag]) std::fill(&needed[lag - widest], &needed[lag + widest] + 1, true);
  }

  constexpr int kFirst = kMinLag8khz - kMaxBend;
  LagLikeness likeness_Q15{};
  for (int k = 0; k < kSubframes; ++k) {
    const int16_t* target = &signal_8khz[kFrame8khz + k * kSubframe8khz];
    const int32_t energy = Correlate(target, target, kSubframe8khz);
    SlidingEnergy basis(target - kFirst, kSubframe8khz);
    // The energy moves on for skipped lags too, because the step is part of the loop header;
    // otherwise it would belong to the wrong lag.
    for (int lag = kFirst; lag <= kMaxLag8khz + widest; ++lag, basis.Step()) {
      if (!needed[lag]) continue;
      likeness_Q15[k][lag] =
          Likeness_Q15(Correlate(target, target - lag, kSubframe8khz), energy, basis.energy());
    }
  }
  return likeness_Q15;
}

// Does the same for each subframe and the lags around the candidates, at 8 kHz, and adds up along the
// contours.
Stage2 SearchStage2(std::span<const int16_t> signal_8khz, const PitchSearch& search,
                    const Candidates& candidates, int ltp_correlation_Q15) {
  LagFlags wanted{};
  for (int i = 0; i < candidates.count; ++i) {
    // One lag at 4 kHz covers two at 8 kHz, so the doubled value and both neighbours are tried: 25
    // leads to 49, 50 and 51.
    for (int lag = 2 * candidates.lags_4khz[i] - 1; lag <= 2 * candidates.lags_4khz[i] + 1; ++lag) {
      if (lag >= kMinLag8khz && lag <= kMaxLag8khz) wanted[lag] = true;
    }
  }
  // At 8 kHz this is the last search, so the larger set of contours pays off here; at other rates
  // the contour is chosen again in the third stage.
  const int contours = search.khz == 8 && search.complexity > 0 ? kContoursStage2 : kContoursStage2Low;
  const LagLikeness likeness_Q15 = CompareSubframes(signal_8khz, wanted, contours);

  // Brought to the 8 kHz scale: a lag of 240 at 24 kHz counts as 80. Zero means there is nothing
  // to follow.
  const int previous_lag = search.previous_lag > 0 ? search.previous_lag * 8 / search.khz : 0;
  const int32_t previous_log_Q7 = previous_lag > 0 ? OQTA_lin2log(previous_lag) : 0;
  // Compares with a sum of four squares in Q15. A threshold of 0.5 (16384) squares to 2^28 and
  // becomes 32768, the same as four times 0.25.
  const int32_t needed_Q17 = search.threshold2_Q15 * search.threshold2_Q15 >> 13;
  Stage2 result;
  int32_t best_biased = kInt32Min;
  for (int lag = kMinLag8khz; lag <= kMaxLag8khz; ++lag) {
    if (!wanted[lag]) continue;
    // Below any possible sum, so a lag without likeness still gets contour 0. On equal sums the
    // earlier contour stays.
    int32_t best_Q17 = -1;
    int contour = 0;
    for (int c = 0; c < contours; ++c) {
      int32_t sum = 0;
      for (int k = 0; k < kSubframes; ++k) sum += likeness_Q15[k][lag + OQTA_CB_lags_stage2[k][c]];
      if (sum > best_Q17) {
        best_Q17 = sum;
        contour = c;
      }
    }
    // Multiples of the true lag fit as well, so short ones go first, and ones near the last frame's.
    const int32_t log_Q7 = OQTA_lin2log(lag);
    // Each doubling of the lag costs 26216, or 0.05 for each of the four subframes.
    int32_t biased = best_Q17 - (kLagBias_Q17 * log_Q7 >> 7);
    if (previous_lag > 0) {
      // The squared distance in octaves. The same lag costs nothing; one octave gives 128 and so
      // 128 / 192, two thirds of the full penalty, which itself shrinks with the previous
      // correlation.
      const int32_t distance = (log_Q7 - previous_log_Q7) * (log_Q7 - previous_log_Q7) >> 7;
      biased -= (kLagBias_Q17 * ltp_correlation_Q15 >> 15) * distance / (distance + 64);
    }
    // The bias decides between lags, but whether the frame is voiced depends on the plain
    // correlation, which is also what gets stored.
    if (biased > best_biased && best_Q17 > needed_Q17) {
      best_biased = biased;
      result = {lag, contour, best_Q17};
    }
  }
  return result;
}

// Correlations and energies of each subframe at every lag that a contour may ask for.
struct Stage3Tables {
  static constexpr int kWidth = 24;
  std::array<std::array<int32_t, kWidth>, kSubframes> cross;
  std::array<std::array<int32_t, kWidth>, kSubframes> energy;
};

void SKP_FIX_P_Ana_calc_st3(Stage3Tables& tables, std::span<const int16_t> signal, int lag, int length,
                            int complexity) {
  for (int k = 0; k < kSubframes; ++k) {
    // Entry i belongs to the lag `lag + first + i`. The range must span at most kWidth lags.
    const auto& [first, last] = OQTA_Lag_range_stage3[complexity][k];
    // The second half of the signal is the frame; the first half supplies the past.
    const int16_t* target = &signal[signal.size() / 2 + k * length];
    SlidingEnergy basis(target - lag - first, length);
    for (int i = 0; i <= last - first; ++i, basis.Step()) {
      tables.cross[k][i] = Correlate(target, target - lag - first - i, length);
      tables.energy[k][i] = basis.energy();
    }
  }
}

// Finds the lag and its bend at the full rate, around what the search at 8 kHz found.
void SearchStage3(Pitch& pitch, std::span<const int16_t> signal, const PitchSearch& search, int lag_8khz,
                  int32_t& correlation_Q17) {
  const int khz = search.khz;
  const int length = kSubframeMs * khz;
  const int lowest = kMinPitchLagMs * khz;
  const int highest = kMaxPitchLagMs * khz;
  const int centre = std::clamp(lag_8khz * khz / 8, lowest, highest);
  const int complexity = search.complexity;

  Stage3Tables tables;
  SKP_FIX_P_Ana_calc_st3(tables, signal, centre, length, complexity);
  const int16_t* frame = &signal[signal.size() / 2];
  const int32_t target_energy = Correlate(frame, frame, kSubframes * length);
  const int first_contour = OQTA_cbk_offsets_stage3[complexity];
  // Together with the shift by 5 below, this makes bends cost more at short lags, where the same
  // bend is a larger change of pitch.
  const int flatness_weight = 52429 / centre;
  // Below any possible likeness, so the first permitted combination is taken even if it scores
  // zero.
  correlation_Q17 = -1;
  for (int around = -2; around <= 2; ++around) {
    const int lag = centre + around;
    if (lag < lowest || lag > highest) continue;
    for (int c = first_contour; c < first_contour + OQTA_cbk_sizes_stage3[complexity]; ++c) {
      // Contours that end beyond the longest lag are passed over. Other subframes outside the
      // range are clamped at the end.
      if (lag + OQTA_CB_lags_stage3[kSubframes - 1][c] > highest) continue;
      int32_t cross = 0;
      int32_t energy = 0;
      for (int k = 0; k < kSubframes; ++k) {
        // Converts the lag centre + around + bend into the table's position, which starts at the
        // first lag of the range.
        const int i = around + OQTA_CB_lags_stage3[k][c] - OQTA_Lag_range_stage3[complexity][k][0];
        cross += tables.cross[k][i];
        energy += tables.energy[k][i];
      }
      const int bend = c - kFlatContour;
      // Eight times the Q15 value times about one half gives Q17. At centre 160 the weight is 327,
      // so a bend of 10 takes 1021 from 32767, about 3 %.
      const int32_t likeness_Q17 =
          mulwb(8 * Likeness_Q15(cross, target_energy, energy), 32767 - (flatness_weight * bend * bend >> 5));
      if (likeness_Q17 > correlation_Q17) {
        correlation_Q17 = likeness_Q17;
        pitch.lag_index = lag - lowest;
        pitch.contour_index = c;
      }
    }
  }
  for (int k = 0; k < kSubframes; ++k) {
    // `lag_index` counts from the shortest lag, which is therefore added back.
    pitch.lags[k] =
        std::clamp(lowest + pitch.lag_index + OQTA_CB_lags_stage3[k][pitch.contour_index], lowest, highest);
  }
}

}  // namespace

void OQTA_find_pitch_lags_FIX(EncoderState& encoder, FrameControl& control, PitchResidual& residual) {
  const int khz = encoder.khz;
  const int order = encoder.settings.pitch_lpc_order;
  // The input buffer must hold two frames followed by the look-ahead.
  const int total = 2 * encoder.frame_length + kPitchLookAheadMs * khz;
  const std::span<const int16_t> signal(encoder.input.data(), total);

  std::array<int16_t, kWindowMs * 24> storage;
  const std::span<int16_t> window(storage.data(), kWindowMs * khz);
  const size_t ramp = kPitchLookAheadMs * khz;
  // The predictor comes from the newest 24 ms, look-ahead included, with a rise and a fall as long
  // as the look-ahead.
  const auto newest = signal.last(window.size());
  OQTA_apply_sine_window_new(window.first(ramp), newest.first(ramp), WindowSide::kRising);
  std::copy(newest.begin() + ramp, newest.end() - ramp, window.begin() + ramp);
  OQTA_apply_sine_window_new(window.last(ramp), newest.last(ramp), WindowSide::kFalling);

  std::array<int32_t, kMaxLpcOrder + 1> correlations;
  OQTA_autocorr(std::span(correlations).first(order + 1), window);
  // Raises the energy by about 0.001, a noise floor that limits how sharp the predictor can get.
  correlations[0] += mulwb(correlations[0], kWhiteNoise_Q16);
  std::array<int16_t, kMaxLpcOrder> reflection_Q15;
  const int32_t left =
      OQTA_schur(std::span(reflection_Q15).first(order), std::span(correlations).first(order + 1));
  // The energy before prediction over what remains after it. The limit of 1 avoids a division by
  // zero in silence.
  control.prediction_gain_Q16 = SKP_DIV32_varQ(correlations[0], std::max(left, 1), 16);

  std::array<int32_t, kMaxLpcOrder> a_Q24;
  OQTA_k2a(a_Q24, std::span<const int16_t>(reflection_Q15).first(order));
  std::array<int16_t, kMaxLpcOrder> a_Q12;
  std::transform(a_Q24.begin(), a_Q24.begin() + order, a_Q12.begin(),
                 [](int32_t a) { return saturate16(a >> 12); });
  const std::span<int16_t> whitening = std::span(a_Q12).first(order);
  // Draws the filter's poles inwards by 0.99, which softens the sharpest resonances before the
  // whitening.
  OQTA_bwexpander(whitening, kBandwidthExpansion_Q16);
  OQTA_MA_Prediction(std::span(residual).first(total), signal, whitening);

  // Starts at 0.45 and makes voicing easier to reach with higher order, more speech activity and
  // positive tilt. Order 16 with full activity, signal type value 0 and no tilt gives 14746 - 2080
  // - 3072 = 9594, about 0.29.
  const int32_t threshold_Q15 = 14746 - 130 * order - 12 * encoder.speech_activity_Q8 +
                                4915 * encoder.previous_signal_type + mulwb(control.input_tilt_Q15, -6553);
  // After an unvoiced frame the previous lag goes in as 0, which turns the preference for nearby
  // lags off.
  const PitchSearch search = {encoder.previous_signal_type == kVoiced ? encoder.previous_lag : 0,
                              encoder.settings.pitch_threshold_Q16, saturate16(threshold_Q15), khz,
                              encoder.settings.pitch_complexity};
  // The look-ahead served the predictor; the search itself covers just the two frames.
  const Pitch pitch = OQTA_pitch_analysis_core(std::span(residual).first(2 * encoder.frame_length), search,
                                               encoder.ltp_correlation_Q15);
  control.parameters.signal_type = pitch.voiced ? kVoiced : kUnvoiced;
  control.parameters.pitch_lag = pitch.lag_index;
  control.parameters.pitch_contour = pitch.contour_index;
  control.pitch_lags = pitch.lags;
}

// `signal` must hold exactly two frames at the rate in `search`. `ltp_correlation_Q15` comes in
// with the value of the previous frame and goes out with that of this one.
Pitch OQTA_pitch_analysis_core(std::span<const int16_t> signal, const PitchSearch& search,
                               int& ltp_correlation_Q15) {
  // 40 ms at 24 kHz at most.
  std::array<int16_t, 40 * 24> scaled_storage;
  const std::span<int16_t> scaled(scaled_storage.data(), signal.size());
  const int shift = SKP_FIX_P_Ana_find_scaling(signal);
  std::transform(signal.begin(), signal.end(), scaled.begin(),
                 [=](int16_t x) { return static_cast<int16_t>(x >> shift); });

  std::array<int16_t, 2 * kFrame8khz> signal_8khz;
  DownTo8khz(scaled, search.khz, signal_8khz.data());
  std::array<int16_t, 2 * kFrame4khz> signal_4khz;
  std::array<int32_t, 2> state{};
  OQTA_resampler_down2(state, signal_4khz.data(), signal_8khz.data(), 2 * kFrame8khz);
  // Adds each sample to its predecessor, a simple low-pass. It runs backwards so that the
  // predecessor is still unfiltered.
  for (int i = 2 * kFrame4khz - 1; i > 0; --i)
    signal_4khz[i] = saturate16(signal_4khz[i] + signal_4khz[i - 1]);

  Pitch pitch;
  const Candidates candidates = SearchStage1(signal_4khz, search);
  const Stage2 found =
      candidates.count > 0 ? SearchStage2(signal_8khz, search, candidates, ltp_correlation_Q15) : Stage2{};
  // Cleared after the second stage has read the old value, so that a frame without pitch leaves
  // zero behind.
  ltp_correlation_Q15 = 0;
  if (found.lag == 0) return pitch;

  pitch.voiced = true;
  int32_t correlation_Q17 = found.correlation_Q17;
  // The 8 kHz search already ran at the full rate, so its lag and contour are final.
  if (search.khz == 8) {
    pitch.lag_index = found.lag - kMinLag8khz;
    pitch.contour_index = found.contour;
    for (int k = 0; k < kSubframes; ++k) {
      pitch.lags[k] = std::clamp(found.lag + OQTA_CB_lags_stage2[k][found.contour], kMinLag8khz, kMaxLag8khz);
    }
  } else {
    SearchStage3(pitch, scaled, search, found.lag, correlation_Q17);
  }
  // Shifting Q17 by 13 gives Q30, whose root is in Q15. A full 131072 becomes 2^30 and then 32768,
  // which the limit brings back into 16 bits.
  ltp_correlation_Q15 = std::min(OQTA_SQRT_APPROX(std::max(correlation_Q17, 0) << 13), 32767);
  return pitch;
}

}  // namespace oqta
