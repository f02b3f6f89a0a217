/*
 * Decides whether a frame holds speech, and learns from each frame that isn't silent. Frames at
 * higher rates are brought down to 8 kHz and end in VrtcVad_CalcVad8khz, which has the band
 * features computed, asks IsSpeech for a verdict and then applies the hangover. IsSpeech scores
 * all six bands before Adapt moves the models, so a frame isn't judged by models it has already
 * changed. What is learnt lives in the instance, which VrtcVad_InitCore must fill first.
 */
#include "common_audio/vad/vad_core.h"

#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"

using spl::WrapMul;
using vad::kBands;
using vad::kGaussians;
using vad::kMinEnergy;
using vad::kMinimumValues;
using vad::PerBand;
using vad::PerGaussian;

namespace {

constexpr int kMaxSpeechFrames = 6;

// The models before they have heard anything: means and deviations in Q7, and the weights that stay.
constexpr PerGaussian kNoiseDataMeans = {
    {{6738, 4892, 7065, 6715, 6771, 3369}, {7646, 3863, 7820, 7266, 5020, 4362}}};
constexpr PerGaussian kSpeechDataMeans = {
    {{8306, 10085, 10078, 11823, 11843, 6309}, {9473, 9571, 10879, 7581, 8180, 7483}}};
constexpr PerGaussian kNoiseDataStds = {{{378, 1064, 493, 582, 688, 593}, {474, 697, 475, 688, 421, 455}}};
constexpr PerGaussian kSpeechDataStds = {{{555, 505, 567, 524, 585, 1231}, {509, 828, 492, 1540, 1079, 850}}};
constexpr PerGaussian kNoiseDataWeights = {{{34, 62, 72, 66, 53, 25}, {94, 66, 56, 62, 75, 103}}};
constexpr PerGaussian kSpeechDataWeights = {{{48, 82, 45, 87, 50, 47}, {80, 46, 83, 41, 78, 81}}};

constexpr PerBand kSpectrumWeight = {6, 8, 10, 12, 14, 16};

// What keeps the models apart and inside their range.
constexpr PerBand kMinimumDifference = {544, 544, 576, 576, 576, 576};          // Q5
constexpr PerBand kMaximumSpeech = {11392, 11392, 11520, 11520, 11520, 11520};  // Q7, as all below
constexpr PerBand kMaximumNoise = {9216, 9088, 8960, 8832, 8704, 8576};
constexpr std::array<int16_t, kGaussians> kMinimumMean = {640, 768};
constexpr int16_t kFirstMaximumSpeech = 12800;
constexpr int16_t kMinStd = 384;

// How fast the models adapt.
constexpr int16_t kNoiseUpdate = 655;    // Q15
constexpr int16_t kSpeechUpdate = 6554;  // Q15
constexpr int16_t kBackEta = 154;        // Q8, toward the long-term minimum

constexpr vad::Mode kModes[] = {
    {{8, 4, 3}, {14, 7, 5}, {24, 21, 24}, {57, 48, 57}},       // quality
    {{8, 4, 3}, {14, 7, 5}, {37, 32, 37}, {100, 80, 100}},     // low bit rate
    {{6, 3, 2}, {9, 5, 3}, {82, 78, 82}, {285, 260, 285}},     // aggressive
    {{6, 3, 2}, {9, 5, 3}, {94, 94, 94}, {1100, 1050, 1100}},  // very aggressive
};

// A mixture's opinion of a feature.
struct Likelihood {
  int32_t total;                          // Q27
  std::array<int16_t, kGaussians> delta;  // (feature - mean) / std^2, Q11
  std::array<int16_t, kGaussians> share;  // of each Gaussian in the total, Q14
};

Likelihood Evaluate(int16_t feature, int band, const PerGaussian& weights, const PerGaussian& means,
                    const PerGaussian& stds, int16_t share_of_nothing) {
  Likelihood result;
  std::array<int32_t, kGaussians> probability;
  for (int k = 0; k < kGaussians; ++k) {
    // The two weights of a band add up to 128, so they are Q7, and with the density in Q20 the
    // product is Q27.
    probability[k] = weights[k][band] *
                     VrtcVad_GaussianProbability(feature, means[k][band], stds[k][band], &result.delta[k]);
  }
  result.total = probability[0] + probability[1];

  const int32_t total = result.total >> 12;  // Q15
  if (total > 0) {
    result.share[0] = static_cast<int16_t>(((probability[0] & ~0xFFF) << 2) / total);
    result.share[1] = static_cast<int16_t>((1 << 14) - result.share[0]);
  } else {
    // The total is too small to divide by. Noise passes 1 << 14, so its first Gaussian still moves
    // toward the feature; speech passes 0, so neither of its Gaussians learns from it.
    result.share = {share_of_nothing, 0};
  }
  return result;
}

struct Opinion {
  Likelihood noise;
  Likelihood speech;
};

// The logarithm, to base 2, of how much likelier speech is than noise.
int LogLikelihoodRatio(const Opinion& opinion) {
  const auto norm = [](int32_t total) { return total == 0 ? 31 : spl::NormShift32(total); };
  return norm(opinion.noise.total) - norm(opinion.speech.total);
}

// The mixture's mean in Q14.
int32_t WeightedMean(const PerGaussian& means, const PerGaussian& weights, int band) {
  int32_t sum = 0;
  for (int k = 0; k < kGaussians; ++k) sum += means[k][band] * weights[k][band];
  return sum;
}

void MoveMeans(PerGaussian& means, int band, int distance) {
  for (PerBand& gaussian : means) gaussian[band] = static_cast<int16_t>(gaussian[band] + distance);
}

// value / divisor, rounded toward zero, with `bits` fraction bits rounded off; no deviation falls below
// kMinStd.
int16_t MoveStd(int16_t std, int32_t value, int divisor, int bits) {
  const int32_t step = value / divisor;
  return static_cast<int16_t>(
      std::clamp<int>(std + ((step + (1 << (bits - 1))) >> bits), kMinStd, spl::kMax16));
}

void AdaptNoise(VrtcVadInst* self, int band, int16_t feature, const Likelihood& noise, bool is_speech,
                int16_t correction) {
  for (int k = 0; k < kGaussians; ++k) {
    int16_t& mean = self->noise_means[k][band];
    int16_t& std = self->noise_stds[k][band];
    const int16_t old_mean = mean;
    int moved = mean;
    if (!is_speech) {
      const auto delta = static_cast<int16_t>((noise.share[k] * noise.delta[k]) >> 11);  // Q14
      // Q14 times Q15, shifted to Q7. With a full share and a delta of 1 (2048), the mean moves by
      // 2; speech, at ten times the rate, would move by 26.
      moved += (delta * kNoiseUpdate) >> 22;
      // Far from every model the product may wrap; the step stays small all the same.
      const int32_t excess = ((noise.delta[k] * (feature - (old_mean >> 3))) >> 3) - 4096;  // Q12
      // The excess is the squared distance in deviations, less 1: the deviation widens for a
      // feature more than one deviation away and narrows for a nearer one.
      std = MoveStd(std, WrapMul(excess, (noise.share[k] + 2) >> 2) >> 14, std, 6);
    }
    // The pull toward the long-term minimum applies in speech too; only the learning above is
    // skipped. In band 0 the first mean stays within 640 to 9216.
    mean = static_cast<int16_t>(std::clamp(moved + correction, (k + 5) * 128, (72 + k - band) * 128));
  }
}

void AdaptSpeech(VrtcVadInst* self, int band, int16_t feature, const Likelihood& speech, int16_t maximum) {
  for (int k = 0; k < kGaussians; ++k) {
    int16_t& mean = self->speech_means[k][band];
    int16_t& std = self->speech_stds[k][band];
    // The mean is overwritten through the reference before the deviation is worked out, which
    // needs the old one.
    const int16_t old_mean = mean;
    const auto delta = static_cast<int16_t>((speech.share[k] * speech.delta[k]) >> 11);  // Q14
    const int moved = mean + ((((delta * kSpeechUpdate) >> 21) + 1) >> 1);
    mean = static_cast<int16_t>(std::clamp<int>(moved, kMinimumMean[k], maximum + 640));

    const int32_t excess = ((speech.delta[k] * (feature - ((old_mean + 4) >> 3))) >> 3) - 4096;  // Q12
    std = MoveStd(std, WrapMul(excess, speech.share[k] >> 2) >> 4, 10 * std, 8);
  }
}

// Keeps the two mixtures of a band a minimum apart, and each below its limit.
void LimitModels(VrtcVadInst* self, int band) {
  int32_t speech = WeightedMean(self->speech_means, kSpeechDataWeights, band);
  int32_t noise = WeightedMean(self->noise_means, kNoiseDataWeights, band);
  const int missing = kMinimumDifference[band] - ((speech >> 9) - (noise >> 9));
  if (missing > 0) {
    // Together 13/4 up and 3/4 down make 4, which closes the gap and takes Q5 to Q7. With 16
    // missing, speech rises by 52 and noise falls by 12, 64 in all.
    MoveMeans(self->speech_means, band, (13 * missing) >> 2);
    MoveMeans(self->noise_means, band, -((3 * missing) >> 2));
    speech = WeightedMean(self->speech_means, kSpeechDataWeights, band);
    noise = WeightedMean(self->noise_means, kNoiseDataWeights, band);
  }
  // The ceilings come last and only pull down, so they win over the minimum distance where the two
  // conflict.
  MoveMeans(self->speech_means, band, -std::max(0, (speech >> 7) - kMaximumSpeech[band]));
  MoveMeans(self->noise_means, band, -std::max(0, (noise >> 7) - kMaximumNoise[band]));
}

void Adapt(VrtcVadInst* self, const PerBand& features, const std::array<Opinion, kBands>& opinions,
           bool is_speech) {
  int16_t maximum_speech = kFirstMaximumSpeech;
  for (int band = 0; band < kBands; ++band) {
    // Runs for speech frames as well, once per band and frame, because each call ages the stored
    // minima by one frame.
    const int16_t minimum = VrtcVad_FindMinimum(self, features[band], band);
    const int32_t noise_mean = WeightedMean(self->noise_means, kNoiseDataWeights, band);
    // Q8 times Q8, shifted to Q7: about 0.6 of the gap. A minimum of 460 (Q4) against a mean of
    // 3600 (Q7) leaves a gap of 80 and gives 48.
    const auto correction = static_cast<int16_t>((((minimum << 4) - (noise_mean >> 6)) * kBackEta) >> 9);
    AdaptNoise(self, band, features[band], opinions[band].noise, is_speech, correction);
    if (is_speech) AdaptSpeech(self, band, features[band], opinions[band].speech, maximum_speech);
    LimitModels(self, band);
    // The next band's speech means are clamped by this band's limit plus 640; band 0 uses
    // kFirstMaximumSpeech instead.
    maximum_speech = kMaximumSpeech[band];
  }
  // Moves on only after the last band, since VrtcVad_FindMinimum reads it and must treat the six
  // alike.
  ++self->frame_counter;
}

// Judges the frame by the models, which learn from it.
bool IsSpeech(VrtcVadInst* self, const PerBand& features, int16_t local_threshold, int16_t global_threshold) {
  std::array<Opinion, kBands> opinions;
  bool is_speech = false;
  int sum = 0;
  for (int band = 0; band < kBands; ++band) {
    Opinion& opinion = opinions[band];
    opinion.noise =
        Evaluate(features[band], band, kNoiseDataWeights, self->noise_means, self->noise_stds, 1 << 14);
    opinion.speech =
        Evaluate(features[band], band, kSpeechDataWeights, self->speech_means, self->speech_stds, 0);
    const int ratio = LogLikelihoodRatio(opinion);
    // One band alone can decide. A local threshold of 24 takes a ratio of 7, as 6 * 4 doesn't
    // exceed it.
    is_speech |= ratio * 4 > local_threshold;
    sum += ratio * kSpectrumWeight[band];
  }
  is_speech |= sum >= global_threshold;
  Adapt(self, features, opinions, is_speech);
  return is_speech;
}

}  // namespace

// Also puts the mode back to quality, so another mode has to be set after this.
int VrtcVad_InitCore(VrtcVadInst* self) {
  if (self == nullptr) return -1;
  *self = {};
  self->vad = 1;
  self->noise_means = kNoiseDataMeans;
  self->speech_means = kSpeechDataMeans;
  self->noise_stds = kNoiseDataStds;
  self->speech_stds = kSpeechDataStds;
  for (vad::Minima& minima : self->minima) minima.value.fill(10000);
  self->smoothed_minimum.fill(1600);
  self->mode = kModes[0];
  self->init_flag = vad::kInitialized;
  return 0;
}

int VrtcVad_set_mode_core(VrtcVadInst* self, int mode) {
  if (mode < 0 || mode >= static_cast<int>(std::size(kModes))) return -1;
  self->mode = kModes[mode];
  return 0;
}

// Converts blocks of 10 ms, 480 samples to 80. The buffer holds 30 ms, so the caller must have
// checked that the length is 480, 960 or 1440.
int VrtcVad_CalcVad48khz(VrtcVadInst* self, const int16_t* frame, int length) {
  int16_t at_8khz[240];
  int32_t scratch[VrtcSpl_Resample48khzTo8khzState::kScratchLength];
  for (int i = 0; i < length / 480; ++i) {
    VrtcSpl_Resample48khzTo8khz(frame + i * 480, at_8khz + i * 80, &self->state_48_to_8, scratch);
  }
  return VrtcVad_CalcVad8khz(self, at_8khz, length / 6);
}

// Halves twice, here and in the 16 kHz path. The filter states stay in the instance, so frames
// must come in order.
int VrtcVad_CalcVad32khz(VrtcVadInst* self, const int16_t* frame, int length) {
  int16_t at_16khz[480];
  VrtcVad_Downsampling(frame, at_16khz, self->downsampling_32_to_16, length);
  return VrtcVad_CalcVad16khz(self, at_16khz, length / 2);
}

int VrtcVad_CalcVad16khz(VrtcVadInst* self, const int16_t* frame, int length) {
  int16_t at_8khz[240];
  VrtcVad_Downsampling(frame, at_8khz, self->downsampling_16_to_8, length);
  return VrtcVad_CalcVad8khz(self, at_8khz, length / 2);
}

int VrtcVad_CalcVad8khz(VrtcVadInst* self, const int16_t* frame, int length) {
  const int index = length == 80 ? 0 : length == 160 ? 1 : 2;
  PerBand features;
  const bool is_silent = VrtcVad_CalculateFeatures(self, frame, length, &features) <= kMinEnergy;
  const vad::Mode& mode = self->mode;
  // A silent frame skips IsSpeech, so neither the models nor the frame counter change, though the
  // filters have already taken it in.
  if (!is_silent && IsSpeech(self, features, mode.local_threshold[index], mode.global_threshold[index])) {
    const bool long_burst = ++self->speech_frames > kMaxSpeechFrames;
    // With the cap, each further speech frame counts up to 7 again and still passes for a long
    // burst, while the counter can't overflow.
    self->speech_frames = std::min<int16_t>(self->speech_frames, kMaxSpeechFrames);
    self->over_hang = (long_burst ? mode.over_hang_max_2 : mode.over_hang_max_1)[index];
    return self->vad = 1;
  }
  self->speech_frames = 0;
  // After a long burst in quality mode with 10 ms frames, this returns 16, 15 and so on down to 3,
  // then 0.
  return self->vad = self->over_hang > 0 ? 2 + self->over_hang-- : 0;
}

int32_t VrtcVad_GaussianProbability(int16_t x, int16_t mean, int16_t std, int16_t* delta) {
  constexpr int32_t kCompVar = 22005;  // Q10; beyond it the result is 0
  constexpr int32_t kLog2Exp = 5909;   // log2(e) in Q12

  const int32_t inverse_std = (131072 + (std >> 1)) / std;                          // Q10
  const int32_t inverse_variance = ((inverse_std >> 2) * (inverse_std >> 2)) >> 2;  // Q14
  const int32_t difference = x * 8 - mean;                                          // Q7
  *delta = static_cast<int16_t>((inverse_variance * difference) >> 10);
  const int32_t exponent = (*delta * difference) >> 9;  // (x - mean)^2 / (2 std^2), Q10
  // `delta` is already set, as adaptation may need it even so. 22005 is the first exponent for
  // which the shift below would reach 32, too far for a 32-bit value.
  if (exponent >= kCompVar) return 0;

  // 2^power in Q10: the fraction bits stand for the mantissa, the integer ones for the shift.
  const int32_t power = -((kLog2Exp * exponent) >> 12);
  // With x = 950, mean = 7000 and std = 600, the exponent is 500 and the power -721. Its low bits
  // are 303, so the mantissa is 1327, shifted by 1 to 663: 0.65, where the exact value is 0.61. A
  // power of 0 shifts by 0 and gives 1024, which is 1.
  const int32_t density = (0x400 | (power & 0x3FF)) >> ((~power >> 10) + 1);
  return inverse_std * density;
}

int16_t VrtcVad_FindMinimum(VrtcVadInst* self, int16_t feature, int band) {
  constexpr int16_t kMaxAge = 100;
  constexpr int16_t kEmptyValue = 10000;
  auto& [age, value] = self->minima[band];

  // What is too old goes, and the rest moves up.
  int kept = 0;
  for (int i = 0; i < kMinimumValues; ++i) {
    if (age[i] == kMaxAge) continue;
    age[kept] = static_cast<int16_t>(age[i] + (age[i] < kMaxAge));
    value[kept++] = value[i];
  }
  std::fill(age.begin() + kept, age.end(), int16_t{kMaxAge + 1});
  std::fill(value.begin() + kept, value.end(), kEmptyValue);

  if (feature < value.back()) {
    // A new value goes after its equals and the largest drops off the end. Ages must move in step
    // with values.
    const auto place = std::upper_bound(value.begin(), value.end(), feature) - value.begin();
    std::copy_backward(value.begin() + place, value.end() - 1, value.end());
    std::copy_backward(age.begin() + place, age.end() - 1, age.end());
    value[place] = feature;
    age[place] = 1;
  }

  // Taking the third smallest keeps one or two odd low frames from setting the floor. Right after
  // initialisation the first frame gives 1600, whatever its feature.
  const int16_t current = self->frame_counter > 2 ? value[2] : self->frame_counter > 0 ? value[0] : 1600;
  int16_t& smoothed = self->smoothed_minimum[band];
  // Falls fast and rises slowly: from 1600 toward 500 one step gives 720, from 500 toward 900 only
  // 504.
  const int32_t alpha = self->frame_counter == 0 ? 0 : current < smoothed ? 6553 : 32439;  // Q15
  smoothed = static_cast<int16_t>(((alpha + 1) * smoothed + (32767 - alpha) * current + (1 << 14)) >> 15);
  return smoothed;
}
