/*
 * Sorts a window into a voicing class by its level, its pitch correlation and the zero crossings
 * of its high-passed samples. Thresholds settle the clear cases, and a probability that allows for
 * the background's level settles the others. At a fixed rate the harmonic bands weigh in too; at a
 * variable rate quiet stretches are classed apart. Filters, thresholds and earlier answers carry
 * over, so windows must come in order, each to just one of the two public decisions.
 */
#include "codecs/hvxc/encoder/voicing.h"

#include <algorithm>
#include <cmath>

#include "codecs/hvxc/params.h"

namespace hvxc {
namespace {

// A longer lag makes the frame unvoiced for the caller, though the rule still remembers its own
// answer.
constexpr float kMaxVoicedLag = 145;

int CntZeroXP(const Window& samples) {
  int count = 0;
  // Starts one sample in, so that both samples of a pair lie in the frame. A zero hides a
  // crossing: 3, -2, 0, 4 counts one.
  for (int n = kFrameOffset + 1; n < kFrameOffset + kFrameLength; ++n) {
    count += (samples[n - 1] < 0 && samples[n] > 0) || (samples[n - 1] > 0 && samples[n] < 0);
  }
  return count;
}

// The curve is a half at `middle`, and falls if `width` is negative.
float Sigmoid(double x, double middle, double width) {
  return static_cast<float>(1 / (1 + std::exp((middle - x) / width)));
}

float VoicedProbability(const VoicingFeatures& features, float background, int usual_crossings) {
  const float periodic = Sigmoid(features.correlation, 0.3, 0.06);
  const float loud = Sigmoid(features.level, 380 + (background > 500 ? 0 : background), 100);
  const float dull =
      features.zero_crossings != 0 ? Sigmoid(features.zero_crossings, usual_crossings, -17) : 0;
  // The weights add up to 2, so the half keeps the result between 0 and 1. Loudness alone reaches
  // at most 0.4, which is unvoiced; periodicity alone can reach 0.6, which is voiced.
  return (0.8f * loud + 1.2f * periodic) * dull * 0.5f;
}

bool Doubtful(float probability) { return probability > 0.45f && probability < 0.55f; }

int Grade(float correlation, float high_band_correlation) {
  if (high_band_correlation < 0.2f) return 1;
  return correlation < 0.7f ? 2 : 3;
}

}  // namespace

bool VoicingRule::Decide(const VoicingFeatures& features, float probability, bool in_doubt) {
  // Must come first: it compares with the level, probability and answer of the frame before, which
  // the next lines overwrite.
  voiced_ = Judge(features, probability, in_doubt);
  probability_ = probability;
  level_ = features.level;
  return voiced_;
}

bool VoicingRule::Judge(const VoicingFeatures& features, float probability, bool in_doubt) const {
  const auto [may_be_voiced, level, correlation, crossings] = features;
  if (!may_be_voiced || level < 35) return false;
  if (level > 700 && crossings < 18) return true;
  // Comes before the next test and overrules it: level 300 with 10 crossings and correlation 0.7
  // is voiced.
  if (level > 100 && crossings < 90 && correlation > 0.65f) return true;
  if ((level < 350 && crossings < 14) || (level < 620 && crossings <= 11 && correlation < 0.4f)) return false;
  if (!Doubtful(probability)) return probability >= 0.55f;
  if (std::abs(level - level_) > 1500) return level > level_;
  return Doubtful(probability_) ? in_doubt : voiced_;
}

int VariableRateVoicing::Classify(const VoicingFeatures& features, float high_band_correlation) {
  const bool previous = rule_.previous();
  const bool voiced = HvxcVUVDecisionRuleVR(features);
  // A change gives 0, so a voice near the background passes for background in its first two frames
  // and is graded from the third.
  unchanged_frames_ = voiced == previous ? std::min(unchanged_frames_ + 1, 2) : 0;
  const auto [lower, higher] = std::minmax({features.level, reference_level_});
  // Rises fast and falls slowly: level 1000 takes 200 to 800, and level 200 then takes that to
  // 650.
  reference_level_ = 0.25f * lower + 0.75f * higher;

  const bool near_background = 2 * minimum_.gml() > reference_level_;
  if (!near_background) quiet_frames_ = 0;
  if (!voiced) return near_background ? ClassifyQuiet() : kUnvoiced;
  if (unchanged_frames_ <= 1 && near_background) return kBackground;
  return std::max(Grade(features.correlation, high_band_correlation), 2);
}

bool VariableRateVoicing::HvxcVUVDecisionRuleVR(const VoicingFeatures& features) {
  constexpr int kLongRun = 5;
  const float background = minimum_.TrackAtVariableRate(features.level, voiced_run_ >= kLongRun);
  const bool previous = rule_.previous();
  const bool voiced = rule_.Decide(features, VoicedProbability(features, background, 62), true);
  // Counts voiced frames that follow a voiced one, so the tracker first hears of a long run at the
  // seventh in a row.
  if (previous) voiced_run_ = voiced ? std::min(voiced_run_ + 1, kLongRun) : 0;
  return voiced;
}

// Three frames describe the background when it begins, and one after every eight that send nothing.
int VariableRateVoicing::ClassifyQuiet() {
  constexpr int kFirstFrames = 3;
  constexpr int kSilentRun = 8;
  ++quiet_frames_;
  // Counts 1 to 3 describe the noise and 4 to 11 are silent; 12 goes back to 3, which describes it
  // once more.
  if (quiet_frames_ > kFirstFrames + kSilentRun) quiet_frames_ = kFirstFrames;
  return quiet_frames_ <= kFirstFrames ? kUnvoiced : kBackground;
}

int VoicingDecision::vuv_decision(const Window& window, const PitchEstimate& estimate,
                                  const HarmonicFrame& frame) {
  const VoicingFeatures features = Measure(window, estimate.correlation);
  const bool has_harmonics = features.may_be_voiced && frame.pitch != kUnvoicedLag;
  const bool voiced =
      IPC_VUVDecisionRule(features, has_harmonics ? MeasureBandVoicing(frame) : BandVoicing{});
  if (!voiced || frame.pitch > kMaxVoicedLag) return kUnvoiced;
  return Grade(estimate.correlation, estimate.high_band_correlation);
}

int VoicingDecision::HvxcVUVDecisionVR(const Window& window, const PitchEstimate& estimate) {
  return variable_rate_.Classify(Measure(window, estimate.correlation), estimate.high_band_correlation);
}

VoicingFeatures VoicingDecision::Measure(const Window& window, float correlation) {
  const Window& filtered = IPC_hp_filterp2_.Filter(window);
  const auto [kind, level] = FreqBalance(filtered, window);
  const bool voice =
      kind == Balance::kVoice || (kind == Balance::kDoubtful && correlation >= 0.4f) || correlation > 0.5f;
  return {.may_be_voiced = ModifyFB(voice, level),
          .level = level,
          .correlation = correlation,
          .zero_crossings = CntZeroXP(filtered)};
}

// After loud speech, a voice must be louder to count, until six frames have had none.
bool VoicingDecision::ModifyFB(bool may_be_voiced, float level) {
  // Records the answer before the threshold is applied, so a voice too quiet to pass still puts
  // off the reset.
  recent_classes_ = (recent_classes_ << 1 | may_be_voiced) & 0b111111;
  if (recent_classes_ == 0) level_threshold_ = 10;
  if (level > 500) level_threshold_ = std::max(level_threshold_, 90.0f);
  if (level > 2000) level_threshold_ = 200;
  return may_be_voiced && level >= level_threshold_;
}

bool VoicingDecision::IPC_VUVDecisionRule(const VoicingFeatures& features, const BandVoicing& bands) {
  // With voiced_bands at 0 about 0.8 of the probability is left, with 1 about 0.98.
  const float probability = VoicedProbability(features, minimum_.Track(features.level), 68) *
                            Sigmoid(bands.voiced_bands, -0.55, 0.4);
  return rule_.Decide(features, probability, bands.voiced_share >= 0.1f);
}

}  // namespace hvxc
