#include "modules/audio_processing/vad/vad_audio_proc.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "common_audio/fourier_plan.h"
#include "common_audio/real_dft.h"
#include "common_audio/speech_analysis/inner_loops.h"

namespace VoctaRTC {
namespace {

using speech_analysis::kBandLength;
using speech_analysis::kSubframes;

constexpr float kCoeffNumerator[] = {0.974827f, -1.94965f, 0.974827f};
constexpr float kCoeffDenominator[] = {1, -1.971999f, 0.972457f};

constexpr double kSilenceRms = 5;
constexpr int kLpcOrder = 16;
constexpr int kLpcWindowLength = 240;
constexpr int kDftLength = 512;

const auto kLpcAnalWin = [] {
  std::array<double, kLpcWindowLength> window;
  for (int n = 0; n < kLpcWindowLength; ++n)
    window[n] = std::sin(std::numbers::pi * n / (kLpcWindowLength - 1));
  return window;
}();

// Broadens the formants; the first adds a little white noise.
const auto kCorrWeight = [] {
  std::array<double, kLpcOrder + 1> weights = {1.0001};
  for (int k = 1; k <= kLpcOrder; ++k) weights[k] = std::round(std::pow(0.985, k) * 1e6) / 1e6;
  return weights;
}();

double Rms(const float* chunk) {
  double samples[kVadChunkLength];
  std::copy_n(chunk, kVadChunkLength, samples);
  return std::sqrt(speech_analysis::Dot(samples, samples, kVadChunkLength) / kVadChunkLength);
}

// The first peak of the envelope is the first dip in the spectrum of its inverse.
double FirstDip(const float* packed_spectrum) {
  constexpr int kLast = kDftLength / 2;
  const auto power = [x = packed_spectrum](int k) -> double {
    if (k == 0 || k == kLast) return x[k / kLast] * x[k / kLast];
    return x[2 * k] * x[2 * k] + x[2 * k + 1] * x[2 * k + 1];
  };
  for (int k = 1; k < kLast; ++k) {
    if (power(k) >= power(k - 1) || power(k) >= power(k + 1)) continue;
    if (k == kLast - 1) return kLast;
    const double before = 1 / power(k - 1);
    const double after = 1 / power(k + 1);
    return k + std::clamp((before - after) / (before - 2 / power(k) + after) / 2, -0.999, 0.999);
  }
  return 0;
}

double FirstFormantHz(const float* samples) {
  std::array<double, kLpcWindowLength> windowed;
  std::transform(samples, samples + kLpcWindowLength, kLpcAnalWin.begin(), windowed.begin(),
                 std::multiplies());
  std::array<double, kLpcOrder + 1> correlation, polynomial, reflections;
  VrtcIsac_AutoCorr(correlation.data(), windowed.data(), kLpcWindowLength, kLpcOrder);
  std::ranges::transform(correlation, kCorrWeight, correlation.begin(), std::multiplies());
  VrtcIsac_LevDurb(polynomial.data(), reflections.data(), correlation.data(), kLpcOrder);

  float spectrum[kDftLength] = {};
  std::ranges::copy(polynomial, spectrum);
  Vrtc_rdft(kDftLength, 1, spectrum, nullptr, nullptr);
  return FirstDip(spectrum) * kVadSampleRateHz / kDftLength;
}

// Turns values of the pitch analysis's four subframes into values of the three chunks. `previous` is the last
// subframe before.
AudioFeatures::PerChunk PerChunk(const double* values, double& previous) {
  const AudioFeatures::PerChunk chunks = {(5 * values[0] + previous) / 6, (5 * values[1] + values[2]) / 6,
                                          (values[2] + values[3]) / 2};
  previous = values[3];
  return chunks;
}

}  // namespace

VadAudioProc::VadAudioProc() : high_pass_(PoleZeroFilter::Create(kCoeffNumerator, 2, kCoeffDenominator, 2)) {
  // Makes the tables now, and not on an audio thread.
  FourierPlan::OfLength(kDftLength);
}

int VadAudioProc::ExtractFeatures(const int16_t* chunk, size_t length, AudioFeatures* features) {
  features->num_frames = 0;
  if (length != kVadChunkLength || high_pass_->Filter(chunk, length, &buffer_[filled_]) != 0) return -1;
  filled_ += length;
  if (filled_ < buffer_.size()) return 0;

  features->num_frames = kVadChunks;
  for (size_t i = 0; i < kVadChunks; ++i) features->rms[i] = Rms(&buffer_[kPast + i * kVadChunkLength]);
  features->silence = std::ranges::min(features->rms) < kSilenceRms;
  if (!features->silence) {
    AnalyzePitch(*features);
    for (size_t i = 0; i < kVadChunks; ++i)
      features->peak_frequency[i] = FirstFormantHz(&buffer_[i * kVadChunkLength]);
  }
  std::copy(buffer_.end() - kPast, buffer_.end(), buffer_.begin());
  filled_ = kPast;
  return 0;
}

void VadAudioProc::AnalyzePitch(AudioFeatures& features) {
  float lower[kBandLength], upper[kBandLength];
  double lower_lookahead[kBandLength], upper_lookahead[kBandLength];
  VrtcIsac_SplitAndFilterFloat(&buffer_[kPast], lower, upper, lower_lookahead, upper_lookahead, &filterbank_);
  double without_pitch[kBandLength + speech_analysis::kLookahead];
  double lags[kSubframes], gains[kSubframes];
  VrtcIsac_PitchAnalysis(lower_lookahead, without_pitch, &pitch_, lags, gains);

  for (double& gain : gains) gain = std::log(gain + 1e-12);
  features.pitch_gain_log = PerChunk(gains, previous_gain_log_);
  features.pitch_lag_freq = PerChunk(lags, previous_lag_);
  for (double& lag : features.pitch_lag_freq) lag = kVadSampleRateHz / 2 / lag;
}

}  // namespace VoctaRTC
