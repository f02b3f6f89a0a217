#include "modules/audio_processing/echo_canceller/echo_suppressor.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <utility>

#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC::aec {
namespace {

// One value for each NLP level.
constexpr float kNormalMinOverDrive[] = {1, 2, 5};
constexpr float kExtendedMinOverDrive[] = {3, 6, 15};
constexpr float kTargetSupp[] = {-6.9f, -11.5f, -18.4f};  // natural logarithms of a gain

// From this echo return loss on, the room leaves too little echo for the floors and the override.
constexpr float kHighErlDb = 30;

// The cosine and sine of each 32768th of a turn, as a coarse turn and a fine one.
class Phases {
 public:
  Phases() {
    for (int i = 0; i < kSteps; ++i) {
      coarse_[i] = std::polar(1.0, 2 * std::numbers::pi * i * kSteps / 32768);
      fine_[i] = std::polar(1.0, 2 * std::numbers::pi * i / 32768);
    }
  }
  std::pair<float, float> Of(unsigned phase) const {
    const std::complex<float> a = coarse_[phase / kSteps], b = fine_[phase % kSteps];
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
  }

 private:
  static constexpr int kSteps = 256;
  std::array<std::complex<float>, kSteps> coarse_;
  std::array<std::complex<float>, kSteps> fine_;
} const kPhases;

float MinOverdrive(const EchoSuppressor::Situation& situation) {
  return (situation.extended_filter ? kExtendedMinOverDrive : kNormalMinOverDrive)[situation.nlp_level];
}

bool MaySuppressAll(const EchoSuppressor::Situation& situation) {
  return !situation.on_headset && situation.erl_db < kHighErlDb && !situation.activity.speech_hold();
}

// The upper quartile of bins 8 to 63.
float OutputLevelDb(Bins psd) {
  const auto quartile = psd.begin() + 8 + 41;
  std::nth_element(psd.begin() + 8, quartile, psd.begin() + kBlockLength);
  return AmplitudeDb(*quartile);
}

}  // namespace

void EchoSuppressor::Process(const Situation& situation, PackedSpectrum& spectrum) {
  const Feedback feedback = DecideGains(situation);
  coherence_minimum_ =
      std::min(coherence_minimum_ + 0.0006f / static_cast<float>(situation.rate_factor), 1.0f);
  overdrive_.Update(feedback.low, kTargetSupp[situation.nlp_level], MinOverdrive(situation),
                    situation.rate_factor);
  const Floor request = RequestFloor(situation, feedback.low);

  VoctaRtcAec_OverdriveAndSuppress(gains_, feedback.gain, overdrive_.value());
  low_band_gain_ = (low_band_gain_ + Sum(std::span(gains_).first(8))) * 0.125f;
  ApplyFloor(situation, request);
  spectrum.Scale(gains_);

  Smooth(output_psd_, spectrum.Power(), situation.smoothing.old_weight, situation.smoothing.new_weight);
  if (MaySuppressAll(situation) && IsOnlyResidualEcho(situation)) Override(spectrum);
  AddComfortNoise(situation.noise.power(), spectrum);
  UpdateAverageGain();
}

EchoSuppressor::Feedback EchoSuppressor::DecideGains(const Situation& situation) {
  const Bins near_error = situation.coherence.NearWithError();
  const Bins far_near = situation.coherence.FarWithNear();
  // Both are 1 without echo.
  const float unlike_far = 1 - Mean(PreferredBand(far_near, situation.rate_factor));
  const float unfiltered = Mean(PreferredBand(near_error, situation.rate_factor));

  if (unlike_far < 0.75f) coherence_minimum_ = std::min(coherence_minimum_, unlike_far);
  if (unlike_far > 0.9f && unfiltered > 0.98f) near_end_alone_ = true;
  if (unlike_far < 0.8f || unfiltered < 0.95f) near_end_alone_ = false;

  const bool expects_echo = coherence_minimum_ != 1 || situation.activity.far_active();
  if (!expects_echo) overdrive_.Set(MinOverdrive(situation));
  has_echo_ = expects_echo && !near_end_alone_;
  if (near_end_alone_) {
    gains_ = near_error;
    return {unfiltered, unfiltered};
  }
  for (int k = 0; k < kBins; ++k) gains_[k] = std::min(near_error[k], 1 - far_near[k]);
  if (!expects_echo) return {unlike_far, unlike_far};
  const SortedBand band(PreferredBand(gains_, situation.rate_factor));
  return {.gain = band.upper_quartile(), .low = band.median()};
}

EchoSuppressor::Floor EchoSuppressor::RequestFloor(const Situation& situation, float low_gain) const {
  const BandLevels& levels = situation.levels;
  if (!situation.activity.far_active()) return Floor::kNone;
  if (situation.starting_on_speakerphone) return low_band_gain_ < 0.6f ? Floor::kDeep : Floor::kNone;

  const bool is_echo_loud = levels.far > 30 && (levels.far - levels.near < 10 || situation.erl_db < 10);
  if (!is_echo_loud) return Floor::kNone;
  const float base = std::pow(low_gain, overdrive_.value());
  if (base >= (levels.near - levels.error > 2 ? 0.8f : 0.6f)) return Floor::kNone;
  const bool may_be_voice = (levels.near > 30 && levels.near_lowest - situation.noise.level_db() > 10) ||
                            situation.activity.low_frequency_active();
  return may_be_voice ? Floor::kQuartile : Floor::kDeep;
}

void EchoSuppressor::ApplyFloor(const Situation& situation, Floor request) {
  if (request == Floor::kNone || !MaySuppressAll(situation)) return;
  if (low_band_gain_ - Sum(gains_) / kBlockLength > 0.2f) return;
  const SortedBand band(PreferredBand(gains_, situation.rate_factor));
  const float quartile = band.lower_quartile();
  if (request == Floor::kQuartile) {
    if ((band.median() < 0.2f && low_band_gain_ < 0.2f) || quartile < 0.1f) gains_.fill(quartile);
  } else if ((band.median() < 0.8f && low_band_gain_ < 0.4f) || quartile < 0.2f) {
    gains_.fill(0.1f * quartile);
  }
}

// Three signs that the near end is silent, of which one is enough.
bool EchoSuppressor::IsOnlyResidualEcho(const Situation& situation) const {
  const Activity& activity = situation.activity;
  const BandLevels& levels = situation.levels;
  if (!activity.echo_possible() || activity.low_frequency_active()) return false;

  const bool is_suppressed = low_band_gain_ < 0.2f;
  const bool is_near_noise =
      levels.near < 35 && levels.near - situation.noise.level_db() < 10 && activity.near_maximum() > 40;
  if ((is_suppressed || is_near_noise) && activity.IsNearEndLow(levels)) return true;
  return levels.near < 40 && levels.near_lowest < 35 && OutputLevelDb(output_psd_) < 30;
}

void EchoSuppressor::Override(PackedSpectrum& spectrum) {
  constexpr float kGain = 0.01f;
  for (float& gain : gains_) gain *= kGain;
  for (float& value : spectrum) value *= kGain;
  for (int k = 1; k < kBlockLength; ++k) spectrum[2 * k + 1] = 0;
}

void EchoSuppressor::AddComfortNoise(const Bins& noise_power, PackedSpectrum& spectrum) {
  int16_t random[kBlockLength];
  VrtcSpl_RandUArray(random, kBlockLength, &seed_);
  for (int k = 1; k < kBins; ++k) {
    const float magnitude = std::sqrt(noise_power[k] * std::max(1 - gains_[k] * gains_[k], 0.0f));
    const auto [cosine, sine] = kPhases.Of(random[k - 1]);
    spectrum[k == kBlockLength ? 1 : 2 * k] += magnitude * cosine;
    if (k < kBlockLength) spectrum[2 * k + 1] += magnitude * sine;
  }
}

void EchoSuppressor::UpdateAverageGain() {
  constexpr int kBlocks = 1250;
  gain_sum_ += Sum(gains_) / kBlockLength;
  if (++gain_blocks_ < kBlocks) return;
  gain_blocks_ = 0;
  average_gain_ = std::exchange(gain_sum_, 0) / kBlocks;
}

}  // namespace VoctaRTC::aec
