/*
 * Turns a frame into pulses while running the synthesis alongside, so that each sample is
 * predicted and noise-shaped from what was really reconstructed. There are two ways:
 * `DelayedDecision` carries several candidates and writes a sample out some time later,
 * `QuantiseAtOnce` settles each sample immediately. Both begin a subframe with `StartSubframe`,
 * which brings the shared history to the new gain, and finish with `EndFrame`, which moves this
 * frame to where the next one looks for its past. Signals inside the loop are divided by the gain,
 * hence the rescaling whenever it changes.
 */
#include "codecs/oqta/encoder/quantiser.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/oqta/encoder/noise_shaping.h"
#include "codecs/oqta/format/synthesis.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

// Bounds the pulses too: 64 at most, or 65 for the upper one of two options, which fits the int8_t
// they are stored in.
constexpr int32_t kMaxResidual_Q10 = 64 << 10;
// Both the longest delay and the size of the rings in `Pending`.
constexpr int kMaxDelay = 32;
// Far above real costs, yet low enough that the costs of further samples can be added without
// overflow.
constexpr int32_t kRuledOut = kInt32Max / 4;

// The offset is added to every pulse when it is turned back into excitation; lambda weighs the
// excitation's size against the squared error.
struct Target {
  int32_t offset_Q10;
  int32_t lambda_Q10;
};

// What all quantisers do alike at the start of a subframe.
struct SubframeSetup {
  const int16_t* a_Q12;
  int32_t inverse_gain_Q16;
  int32_t rescale_Q16;  // for the states that are divided by the gain; 65536: none
  int start;            // of the subframe in the frame
};

// `k / 2` picks the coefficient set, so a change can come only at subframes 0 and 2. An
// interpolation factor of 4 counts as no change at 2.
bool HasNewCoefficients(const FrameControl& control, int k) {
  return k == 0 || (k == 2 && control.parameters.nlsf_interpolation_Q2 < 4);
}

// Brings the frame_length samples before the subframe to its gain, so a lag and its filter taps
// mustn't reach back further than that. The caller has to rescale its own short-term states with
// the returned factor.
SubframeSetup StartSubframe(const EncoderState& encoder, const FrameControl& control, QuantiserState& state,
                            ShapingLoopState& shaping, int k) {
  const int frame_length = encoder.frame_length;
  SubframeSetup setup{control.prediction_Q12[k / 2].data(), InverseGain(control.gains_Q16[k]), 65536,
                      k * encoder.subframe_length};
  int32_t* ltp_end = &state.ltp_state_Q16[frame_length + setup.start];
  if (setup.inverse_gain_Q16 != state.previous_inverse_gain_Q16) {
    // If the gain doubles, the inverse gain halves and the factor is 32768, which halves the old
    // states. The previous inverse gain is the divisor and mustn't be 0.
    setup.rescale_Q16 = SKP_DIV32_varQ(setup.inverse_gain_Q16, state.previous_inverse_gain_Q16, 16);
    Rescale({ltp_end - frame_length, ltp_end}, setup.rescale_Q16);
    int32_t* shaped_end = &shaping.long_term_Q10[frame_length + setup.start];
    Rescale({shaped_end - frame_length, shaped_end}, setup.rescale_Q16);
    state.previous_inverse_gain_Q16 = setup.inverse_gain_Q16;
  }
  if (control.parameters.signal_type == kVoiced && HasNewCoefficients(control, k)) {
    // Rebuilds the predictor's history from the output with the new coefficients. It is given the
    // new inverse gain, so it comes after the rescaling, which would otherwise be applied twice.
    // The output before this subframe must be complete by now. Only at the start of the frame does
    // `ltp_scale_Q14` weaken the history.
    Rewhiten(ltp_end, &state.output[frame_length + setup.start], control.pitch_lags[k],
             {setup.a_Q12, static_cast<size_t>(encoder.lpc_order)}, setup.inverse_gain_Q16,
             k == 0 ? control.ltp_scale_Q14 : 1 << 14);
  }
  return setup;
}

// Returns a part of the signal a pitch period before `now_Q10`, low-passed; 0 without a lag.
int32_t HarmonicPart(const int32_t* now_Q10, int lag, int32_t gain_Q14) {
  if (lag == 0) return 0;
  const int32_t* delayed_Q10 = now_Q10 - lag;
  // The three taps weigh 1/4, 1/2 and 1/4 of the gain. With a gain of 8192 (0.5) and a steady
  // 1024, the two products are 64 each, 128 in Q8, and the shift makes that 512 in Q10, half the
  // signal.
  const int32_t quarter = gain_Q14 >> 2;
  const int32_t sum_Q8 =
      wrap_add(mulwb(wrap_add(delayed_Q10[1], delayed_Q10[-1]), quarter), mulwb(delayed_Q10[0], 2 * quarter));
  return wrap_lshift(sum_Q8, 2);
}

// The buffers hold two frames: the past in the first half, the current one in the second.
void EndFrame(const EncoderState& encoder, QuantiserState& state, ShapingLoopState& shaping, int lag) {
  const int length = encoder.frame_length;
  state.previous_lag = lag;
  std::copy_n(&state.output[length], length, state.output.begin());
  std::copy_n(&state.ltp_state_Q16[length], length, state.ltp_state_Q16.begin());
  std::copy_n(&shaping.long_term_Q10[length], length, shaping.long_term_Q10.begin());
}

// The quantiser with `states` candidates, which share the history before the last `delay_` samples.
template <int states, int order>
class DelayedDecision {
 public:
  DelayedDecision(const EncoderState& encoder, FrameControl& control, QuantiserState& state,
                  std::span<int8_t> pulses)
      : encoder_(encoder), control_(control), state_(state), shaping_(state.output_shaping), pulses_(pulses) {
    // Candidates start with equal filters and costs and differ only in their seeds: from 3, four
    // of them get 3, 0, 1 and 2.
    for (int s = 0; s < states; ++s) {
      seed_[s] = first_seed_[s] = (control.parameters.seed + s) & 3;
      cost_Q10_[s] = 0;
      tilted_Q12_[s] = shaping_.tilted_Q12;
      low_frequency_Q12_[s] = shaping_.low_frequency_Q12;
      warped_Q14_[s] = shaping_.warped_Q14;
      std::copy(state.lpc_state_Q14.end() - order, state.lpc_state_Q14.end(), lpc_Q14_[s].begin());
    }
  }

  void Run(const int16_t* input) {
    const bool voiced = control_.parameters.signal_type == kVoiced;
    int lag = state_.previous_lag;
    // The predictor's newest tap is kLtpOrder / 2 samples after the one a lag back, and that
    // sample must be decided already. If kLtpOrder were 5, a lag of 20 would give a delay of 17:
    // at time t the taps reach t - 18, the last sample sure to be written. The shortest lag of the
    // frame counts because the delay stays the same throughout.
    const int shortest_lag =
        voiced ? *std::min_element(control_.pitch_lags.begin(), control_.pitch_lags.end()) : lag;
    // The predictor reads decided samples only.
    delay_ = shortest_lag > 0 ? std::min(kMaxDelay, shortest_lag - kLtpOrder / 2 - 1) : kMaxDelay;
    for (int k = 0; k < kSubframes; ++k) {
      if (voiced) {
        lag = control_.pitch_lags[k];
        // `StartSubframe` is about to whiten `state_.output` anew, and pending samples aren't in
        // there yet.
        if (k > 0 && HasNewCoefficients(control_, k)) DecideAll();
      }
      const SubframeSetup setup = StartSubframe(encoder_, control_, state_, shaping_, k);
      if (setup.rescale_Q16 != 65536) RescaleCandidates(setup.rescale_Q16);
      QuantiseSubframe(setup, input + setup.start, k, lag, voiced);
    }
    DecideAll();
    const int winner = Cheapest();
    // The pulses only make sense with the seed their candidate started from, so that one replaces
    // the seed given.
    control_.parameters.seed = first_seed_[winner];
    shaping_.tilted_Q12 = tilted_Q12_[winner];
    shaping_.low_frequency_Q12 = low_frequency_Q12_[winner];
    shaping_.warped_Q14 = warped_Q14_[winner];
    std::copy_n(lpc_Q14_[winner].begin(), order, state_.lpc_state_Q14.end() - order);
    EndFrame(encoder_, state_, shaping_, lag);
  }

 private:
  template <class T>
  using PerState = std::array<T, states>;

  // Samples that a candidate has quantised and that aren't decided yet, by time modulo kMaxDelay.
  struct Pending {
    // Pulse and value belong to the subframe they were made in; residual and shaped signal follow
    // the current gain.
    std::array<int32_t, kMaxDelay> pulse;
    std::array<int32_t, kMaxDelay> value_Q10;
    std::array<int32_t, kMaxDelay> residual_Q16;
    std::array<int32_t, kMaxDelay> shaped_Q10;
    std::array<int32_t, kMaxDelay> seed;  // tells whether two candidates have the same past
  };

  struct Option {
    int32_t pulse;
    int32_t excitation_Q10;  // before the dither
    int32_t cost_Q10;
  };

  int Cheapest() const {
    return static_cast<int>(std::min_element(cost_Q10_.begin(), cost_Q10_.end()) - cost_Q10_.begin());
  }

  void Decide(int winner, int time) {
    const int slot = time % kMaxDelay;
    const Pending& pending = pending_[winner];
    const int place = encoder_.frame_length + time;
    pulses_[time] = static_cast<int8_t>(pending.pulse[slot]);
    // The sample may be from the subframe before: with 80 samples each and a delay of 32, sample
    // 58 is decided at time 90 and needs gain 0, not gain 1.
    state_.output[place] =
        ApplyGain(pending.value_Q10[slot], control_.gains_Q16[time / encoder_.subframe_length]);
    state_.ltp_state_Q16[place] = pending.residual_Q16[slot];
    shaping_.long_term_Q10[place] = pending.shaped_Q10[slot];
  }

  // Settles on the cheapest candidate; the others can't go on from what it did.
  void DecideAll() {
    const int winner = Cheapest();
    while (decided_ < time_) Decide(winner, decided_++);
    // A high cost is enough to retire them: `Choose` then overwrites them one by one with second
    // choices of the survivor.
    for (int s = 0; s < states; ++s) {
      if (s != winner) cost_Q10_[s] = kRuledOut;
    }
  }

  // `StartSubframe` reaches only the shared history, so states and pending samples of the
  // candidates are scaled here. `value_Q10` is left alone because `Decide` multiplies it by the
  // gain of its own subframe.
  void RescaleCandidates(int32_t factor_Q16) {
    Rescale(tilted_Q12_, factor_Q16);
    Rescale(low_frequency_Q12_, factor_Q16);
    for (auto& sections : warped_Q14_) Rescale(sections, factor_Q16);
    for (auto& history : lpc_Q14_) Rescale(std::span(history).first(order), factor_Q16);
    for (Pending& pending : pending_) {
      for (int time = decided_; time < time_; ++time) {
        const int slot = time % kMaxDelay;
        pending.residual_Q16[slot] = mulww(pending.residual_Q16[slot], factor_Q16);
        pending.shaped_Q10[slot] = mulww(pending.shaped_Q10[slot], factor_Q16);
      }
    }
  }

  // The cost isn't copied, since it travels with the option. Of the short-term history, the
  // `order` values before `newest` will do, as the predictor looks no further back.
  void CopyCandidate(int from, int to, int newest) {
    seed_[to] = seed_[from];
    first_seed_[to] = first_seed_[from];
    tilted_Q12_[to] = tilted_Q12_[from];
    low_frequency_Q12_[to] = low_frequency_Q12_[from];
    warped_Q14_[to] = warped_Q14_[from];
    std::copy_n(&lpc_Q14_[from][newest - order], order, &lpc_Q14_[to][newest - order]);
    pending_[to] = pending_[from];
  }

  // The offset has already been taken off the residual, so the error is measured against the bare
  // pulse, but the size term includes it. With residual 1300, offset 100 and lambda 1024, pulse 0
  // costs 1750 and pulse 1 costs 1198.
  static Option Price(int32_t residual_Q10, int32_t pulse, const Target& target) {
    const int32_t excitation_Q10 = pulse * 1024 + target.offset_Q10;
    const int32_t error_Q10 = residual_Q10 - pulse * 1024;
    return {pulse, excitation_Q10,
            (error_Q10 * error_Q10 + target.lambda_Q10 * std::abs(excitation_Q10)) >> 10};
  }

  // The two pulses on either side of the residual, the cheaper one first.
  static std::array<Option, 2> Options(int32_t residual_Q10, const Target& target) {
    // Pulls the residual towards zero by half of lambda, since larger pulses cost more. With
    // lambda 1024, 1300 becomes 788, so the options are 0 and 1.
    const int32_t half = target.lambda_Q10 / 2;
    const int32_t drawn_in = residual_Q10 > half    ? residual_Q10 - half
                             : residual_Q10 < -half ? residual_Q10 + half
                                                    : 0;
    // A small negative residual would otherwise be offered 0 and 1: -300 is drawn in to 0, but
    // should choose between -1 and 0.
    const int32_t below = drawn_in == 0 && residual_Q10 < 0 ? -1 : drawn_in >> 10;
    std::array<Option, 2> options = {Price(residual_Q10, below, target),
                                     Price(residual_Q10, below + 1, target)};
    if (options[1].cost_Q10 < options[0].cost_Q10) std::swap(options[0], options[1]);
    return options;
  }

  // What a candidate's past adds to the next sample, Q10.
  struct Past {
    int32_t lpc;
    int32_t shaped;  // by the spectrum's filter and the tilt
    int32_t low;     // by the filter for low frequencies
  };

  // Also advances the candidate's warped filter, so it must run exactly once per sample, with
  // `MoveOn` supplying the new input afterwards.
  Past ShapeNext(int s, int k, int n) {
    const int32_t shaped_Q11 = StepWarpedFilter(warped_Q14_[s], control_.synthesis_shaping_Q13[k].data(),
                                                encoder_.warping_Q16, encoder_.settings.shaping_order);
    const LowFrequencyShaping low = control_.low_frequency_shaping[k];
    return {ShortTermPrediction<order>(&lpc_Q14_[s][order + n], control_.prediction_Q12[k / 2].data()),
            wrap_add(shaped_Q11 >> 1, mulwb(tilted_Q12_[s], control_.tilt_Q14[k])),
            wrap_add(mulwb(tilted_Q12_[s], low.ar_Q14), mulwb(low_frequency_Q12_[s], low.ma_Q14))};
  }

  void QuantiseSubframe(const SubframeSetup& setup, const int16_t* input, int k, int lag, bool voiced) {
    const Target target = {
        OQTA_Quantization_Offsets_Q10[control_.parameters.signal_type][control_.parameters.offset_type],
        control_.lambda_Q10};
    for (int n = 0; n < encoder_.subframe_length; ++n) {
      const int place = encoder_.frame_length + setup.start + n;
      // Long-term and harmonic parts come from decided samples, so they are the same for all
      // candidates and are worked out once.
      int32_t ltp_Q10 = 0;
      if (voiced) {
        ltp_Q10 = rshift_round(
            LongTermPrediction(&state_.ltp_state_Q16[place - lag], control_.ltp_Q14[k].data()), 4);
      }
      const int32_t harmonic_Q10 =
          HarmonicPart(&shaping_.long_term_Q10[place], lag, control_.harmonic_shaping_gain_Q14[k]);
      const int32_t wanted_Q10 =
          wrap_add(input[n] * setup.inverse_gain_Q16 >> 6, wrap_sub(harmonic_Q10, ltp_Q10));

      PerState<Past> pasts;
      PerState<std::array<Option, 2>> options;
      for (int s = 0; s < states; ++s) {
        const Past& past = pasts[s] = ShapeNext(s, k, n);
        int32_t residual_Q10 = wrap_add(wrap_sub(wanted_Q10, past.lpc), wrap_add(past.shaped, past.low));
        // The random number's sign decides whether the sample is quantised mirrored; `MoveOn`
        // mirrors it back by the same seed.
        seed_[s] = next_random(seed_[s]);
        if (seed_[s] < 0) residual_Q10 = wrap_sub(0, residual_Q10);
        residual_Q10 =
            std::clamp(wrap_sub(residual_Q10, target.offset_Q10), -kMaxResidual_Q10, kMaxResidual_Q10);
        options[s] = Options(residual_Q10, target);
        for (Option& option : options[s]) option.cost_Q10 += cost_Q10_[s];
      }
      // Must come before `MoveOn`: at the full delay of 32, the new sample goes into the very slot
      // that the decided one leaves.
      Choose(options, pasts, n);
      for (int s = 0; s < states; ++s) MoveOn(s, options[s][0], pasts[s], ltp_Q10, n);
      ++time_;
    }
    // The last `order` values become the history in front of the next subframe.
    for (auto& history : lpc_Q14_)
      std::copy_n(history.begin() + encoder_.subframe_length, order, history.begin());
  }

  // Decides the oldest pending sample, and lets the second choice of a good candidate replace the worst one.
  void Choose(PerState<std::array<Option, 2>>& options, PerState<Past>& pasts, int n) {
    const auto cost = [&](int s, int option) { return options[s][option].cost_Q10; };
    int winner = 0;
    for (int s = 1; s < states; ++s) {
      if (cost(s, 0) < cost(winner, 0)) winner = s;
    }
    // With a delay of 32, sample 8 is decided at time 40, from the past of the candidate that is
    // cheapest now.
    if (time_ - decided_ >= delay_) {
      const int slot = decided_ % kMaxDelay;
      for (int s = 0; s < states; ++s) {
        // A different seed at that time means a different past, which no longer fits the sample
        // about to be written. Both options go, so that neither can be picked below.
        if (pending_[s].seed[slot] == pending_[winner].seed[slot]) continue;
        for (Option& option : options[s]) option.cost_Q10 = kRuledOut;
      }
      Decide(winner, decided_++);
    }
    int worst = 0;
    int runner_up = 0;
    for (int s = 1; s < states; ++s) {
      if (cost(s, 0) > cost(worst, 0)) worst = s;
      if (cost(s, 1) < cost(runner_up, 1)) runner_up = s;
    }
    // This can't overwrite the winner: if it were also the worst, all first choices would cost the
    // same, and a second choice is never cheaper than its first.
    if (cost(runner_up, 1) < cost(worst, 0)) {
      CopyCandidate(runner_up, worst, order + n);
      pasts[worst] = pasts[runner_up];
      options[worst][0] = options[runner_up][1];
    }
    // Only differences matter, so the winner goes back to 0 and the sums don't grow with the
    // frame: 5200 and 5450 become 0 and 250.
    const int32_t base = cost(winner, 0);
    for (auto& pair : options) pair[0].cost_Q10 -= base;
  }

  // Runs the synthesis one sample on with the chosen option, then takes the shaping parts off step
  // by step to get the inputs of the tilt, low-frequency and harmonic filters.
  void MoveOn(int s, const Option& option, const Past& past, int32_t ltp_Q10, int n) {
    const int32_t excitation_Q10 = seed_[s] < 0 ? -option.excitation_Q10 : option.excitation_Q10;
    const int32_t residual_Q10 = wrap_add(excitation_Q10, ltp_Q10);
    const int32_t value_Q10 = wrap_add(residual_Q10, past.lpc);
    const int32_t tilted_Q10 = wrap_sub(value_Q10, past.shaped);
    const int32_t long_term_Q10 = wrap_sub(tilted_Q10, past.low);
    lpc_Q14_[s][order + n] = warped_Q14_[s][0] = wrap_lshift(value_Q10, 4);
    tilted_Q12_[s] = wrap_lshift(tilted_Q10, 2);
    low_frequency_Q12_[s] = wrap_lshift(long_term_Q10, 2);
    cost_Q10_[s] = option.cost_Q10;
    // Mixing in the pulse makes later random numbers depend on it, which is also why seeds can
    // tell pasts apart.
    seed_[s] = wrap_add(seed_[s], option.pulse);

    Pending& pending = pending_[s];
    const int slot = time_ % kMaxDelay;
    pending.pulse[slot] = option.pulse;
    pending.value_Q10[slot] = value_Q10;
    pending.residual_Q16[slot] = wrap_lshift(residual_Q10, 6);
    pending.shaped_Q10[slot] = long_term_Q10;
    pending.seed[slot] = seed_[s];
  }

  const EncoderState& encoder_;
  FrameControl& control_;
  QuantiserState& state_;
  ShapingLoopState& shaping_;
  const std::span<int8_t> pulses_;
  int delay_ = 0;
  int time_ = 0;     // samples quantised
  int decided_ = 0;  // of those, the ones written out

  PerState<int32_t> seed_;
  PerState<int32_t> first_seed_;
  // Relative to the cheapest candidate at the last sample.
  PerState<int32_t> cost_Q10_;
  PerState<int32_t> tilted_Q12_;
  PerState<int32_t> low_frequency_Q12_;
  PerState<std::array<int32_t, kMaxShapingOrder + 1>> warped_Q14_;
  // `order` values of history, then the subframe's own samples.
  PerState<std::array<int32_t, order + kMaxSubframeLength>> lpc_Q14_;
  // Only the slots for times from `decided_` up to `time_` mean anything; nothing clears the rest.
  PerState<Pending> pending_;
};

template <int states>
void RunDelayedDecision(const EncoderState& encoder, FrameControl& control, QuantiserState& state,
                        const int16_t* input, std::span<int8_t> pulses) {
  // The order is a template argument, so it is chosen here once; anything but kMaxLpcOrder runs as
  // kMinLpcOrder.
  if (encoder.lpc_order == kMaxLpcOrder) {
    DelayedDecision<states, kMaxLpcOrder>(encoder, control, state, pulses).Run(input);
  } else {
    DelayedDecision<states, kMinLpcOrder>(encoder, control, state, pulses).Run(input);
  }
}

// Gets by thresholds what `Price` gets by comparing. With lambda 1024, a residual of 1000 gives 0
// and 1300 gives 1, from 788 rounded.
int QuantiseResidual(int32_t residual_Q10, const Target& target) {
  const int32_t half = target.lambda_Q10 / 2;
  if (residual_Q10 > 512 + half) return rshift_round(residual_Q10 - half, 10);
  // The offset makes -1 a smaller excitation than +1, so -1 pays off sooner. With offset 100 and
  // lambda 1024 the limit is -924: -950 gives -1, while 950 gives 0.
  if (residual_Q10 >= -512 - half + (target.offset_Q10 * target.lambda_Q10 >> 10)) return 0;
  return residual_Q10 < -1536 - half ? rshift_round(residual_Q10 + half, 10) : -1;
}

// What the shaping filters are fed with.
enum class Feedback { kOutput, kError };

// Keeps a single candidate and writes straight into the shared state, so the long-term predictor
// can read every earlier sample without a delay.
template <int order, Feedback feedback>
void QuantiseAtOnce(const EncoderState& encoder, const FrameControl& control, QuantiserState& state,
                    const int16_t* input, std::span<int8_t> pulses) {
  constexpr bool shapes_error = feedback == Feedback::kError;
  // Each kind of feedback has its own loop state, because one holds errors and the other whole
  // signals.
  ShapingLoopState& shaping = shapes_error ? state.error_shaping : state.output_shaping;
  const bool voiced = control.parameters.signal_type == kVoiced;
  const int length = encoder.subframe_length;
  const Target target = {
      OQTA_Quantization_Offsets_Q10[control.parameters.signal_type][control.parameters.offset_type],
      control.lambda_Q10};
  DitheredPulse dither{control.parameters.seed, target.offset_Q10};
  std::array<int32_t, order + kMaxSubframeLength> lpc_Q14;
  std::copy_n(state.lpc_state_Q14.end() - order, order, lpc_Q14.begin());
  int lag = state.previous_lag;

  for (int k = 0; k < kSubframes; ++k) {
    if (voiced) lag = control.pitch_lags[k];
    const SubframeSetup setup = StartSubframe(encoder, control, state, shaping, k);
    // The history is at the front of `lpc_Q14` at this point, moved there at the end of the
    // previous subframe.
    if (setup.rescale_Q16 != 65536) {
      Rescale(std::span(lpc_Q14).first(order), setup.rescale_Q16);
      Rescale(shaping.warped_Q14, setup.rescale_Q16);
      shaping.tilted_Q12 = mulww(shaping.tilted_Q12, setup.rescale_Q16);
      shaping.low_frequency_Q12 = mulww(shaping.low_frequency_Q12, setup.rescale_Q16);
    }
    // Where there is a prefilter, that takes the boost off.
    const int32_t harmonic_gain_Q14 =
        shapes_error ? 4 * mulwb(control.harmonic_shaping_gain_Q14[k], 16384 - control.harmonic_boost_Q14[k])
                     : control.harmonic_shaping_gain_Q14[k];
    const LowFrequencyShaping low = control.low_frequency_shaping[k];

    for (int n = 0; n < length; ++n) {
      const int place = encoder.frame_length + setup.start + n;
      const int32_t ltp_Q14 =
          voiced ? LongTermPrediction(&state.ltp_state_Q16[place - lag], control.ltp_Q14[k].data()) : 0;
      const int32_t lpc_Q10 = ShortTermPrediction<order>(&lpc_Q14[order + n], setup.a_Q12);
      const int32_t shaped_Q10 =
          wrap_add(StepWarpedFilter(shaping.warped_Q14, control.synthesis_shaping_Q13[k].data(),
                                    encoder.warping_Q16, encoder.settings.shaping_order) >>
                       1,
                   mulwb(shaping.tilted_Q12, control.tilt_Q14[k]));
      const int32_t low_Q10 =
          wrap_add(mulwb(shaping.tilted_Q12, low.ar_Q14), mulwb(shaping.low_frequency_Q12, low.ma_Q14));
      const int32_t harmonic_Q10 = HarmonicPart(&shaping.long_term_Q10[place], lag, harmonic_gain_Q14);

      // Q14 rather than Q10, because the error fed back below is taken from it at that precision.
      const int32_t wanted_Q14 = input[setup.start + n] * setup.inverse_gain_Q16 >> 2;
      int32_t residual_Q10 = wrap_sub((wanted_Q14 >> 4) - (ltp_Q14 >> 4), lpc_Q10);
      residual_Q10 = wrap_add(wrap_add(residual_Q10, shaped_Q10), wrap_add(low_Q10, harmonic_Q10));
      // Only looks at the coming random number. The dither itself moves on in `Next`, which needs
      // the pulse that is yet to be found.
      if (next_random(dither.seed) < 0) residual_Q10 = wrap_sub(0, residual_Q10);
      residual_Q10 =
          std::clamp(wrap_sub(residual_Q10, target.offset_Q10), -kMaxResidual_Q10, kMaxResidual_Q10);
      const int pulse = QuantiseResidual(residual_Q10, target);
      pulses[setup.start + n] = static_cast<int8_t>(pulse);

      const int32_t excitation_Q10 = wrap_add(dither.Next(pulse), rshift_round(ltp_Q14, 4));
      const int32_t value_Q10 = wrap_add(excitation_Q10, lpc_Q10);
      state.output[place] = ApplyGain(value_Q10, control.gains_Q16[k]);
      // Excitation with the long-term part but without the short-term one: this is the signal the
      // long-term predictor works on.
      state.ltp_state_Q16[place] = wrap_lshift(excitation_Q10, 6);
      lpc_Q14[order + n] = wrap_lshift(value_Q10, 4);

      // With error feedback the wanted signal comes off first, so the filters shape only what
      // quantising added.
      const int32_t fed_back_Q14 = wrap_sub(wrap_lshift(value_Q10, 4), shapes_error ? wanted_Q14 : 0);
      const int32_t tilted_Q10 = wrap_sub(fed_back_Q14 >> 4, shaped_Q10);
      const int32_t long_term_Q10 = wrap_sub(tilted_Q10, low_Q10);
      shaping.warped_Q14[0] = fed_back_Q14;
      shaping.tilted_Q12 = wrap_lshift(tilted_Q10, 2);
      shaping.low_frequency_Q12 = wrap_lshift(long_term_Q10, 2);
      shaping.long_term_Q10[place] = long_term_Q10;
    }
    std::copy_n(lpc_Q14.begin() + length, order, lpc_Q14.begin());
  }
  std::copy_n(lpc_Q14.begin(), order, state.lpc_state_Q14.end() - order);
  EndFrame(encoder, state, shaping, control.pitch_lags[kSubframes - 1]);
}

template <Feedback feedback>
void RunAtOnce(const EncoderState& encoder, const FrameControl& control, QuantiserState& state,
               const int16_t* input, std::span<int8_t> pulses) {
  if (encoder.lpc_order == kMaxLpcOrder) {
    QuantiseAtOnce<kMaxLpcOrder, feedback>(encoder, control, state, input, pulses);
  } else {
    QuantiseAtOnce<kMinLpcOrder, feedback>(encoder, control, state, input, pulses);
  }
}

}  // namespace

// Takes `control` as mutable because the seed of the winning candidate is written back to it. Any
// number of states other than 2 runs with four.
void OQTA_NSQ_del_dec(const EncoderState& encoder, FrameControl& control, QuantiserState& state,
                      const int16_t* input, std::span<int8_t> pulses) {
  if (encoder.settings.quantiser_states == 2) {
    RunDelayedDecision<2>(encoder, control, state, input, pulses);
  } else {
    RunDelayedDecision<4>(encoder, control, state, input, pulses);
  }
}

// Feeds back the error alone, with the harmonic gain reduced by the boost.
void OQTA_NSQ_Mode0(const EncoderState& encoder, const FrameControl& control, QuantiserState& state,
                    const int16_t* input, std::span<int8_t> pulses) {
  RunAtOnce<Feedback::kError>(encoder, control, state, input, pulses);
}

// Feeds back the whole output and uses the harmonic gain as it is, on the same loop state as
// `OQTA_NSQ_del_dec`.
void OQTA_NSQ(const EncoderState& encoder, const FrameControl& control, QuantiserState& state,
              const int16_t* input, std::span<int8_t> pulses) {
  RunAtOnce<Feedback::kOutput>(encoder, control, state, input, pulses);
}

}  // namespace oqta
