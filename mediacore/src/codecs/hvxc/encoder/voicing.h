// Whether a frame is voiced, and how much.
#pragma once

#include "codecs/hvxc/encoder/band_voicing.h"
#include "codecs/hvxc/encoder/minimum_level.h"
#include "codecs/hvxc/encoder/pitch_estimator.h"
#include "codecs/hvxc/encoder/window_filter.h"

namespace hvxc {

struct VoicingFeatures {
  bool may_be_voiced;  // by its balance and level
  float level;
  float correlation;
  int zero_crossings;
};

// Decides clear cases by their features and the others by a probability; where that is near a half, the frame
// before decides.
class VoicingRule {
 public:
  // `in_doubt` is the answer when the frame before was in doubt too.
  bool Decide(const VoicingFeatures& features, float probability, bool in_doubt);
  bool previous() const { return voiced_; }

 private:
  bool Judge(const VoicingFeatures& features, float probability, bool in_doubt) const;

  bool voiced_ = false;
  float probability_ = 0;
  float level_ = 0;
};

// Chooses a frame's class at a variable rate, where the background's noise has a class of its own.
class VariableRateVoicing {
 public:
  int Classify(const VoicingFeatures& features, float high_band_correlation);

 private:
  bool HvxcVUVDecisionRuleVR(const VoicingFeatures& features);
  int ClassifyQuiet();

  MinimumLevel minimum_;
  VoicingRule rule_;
  int voiced_run_ = 0;
  int unchanged_frames_ = 0;
  float reference_level_ = 0;
  int quiet_frames_ = 0;
};

class VoicingDecision {
 public:
  // Both return a value for HvxcParams::vuv.
  int vuv_decision(const Window& window, const PitchEstimate& estimate, const HarmonicFrame& frame);
  int HvxcVUVDecisionVR(const Window& window, const PitchEstimate& estimate);

 private:
  VoicingFeatures Measure(const Window& window, float correlation);
  bool ModifyFB(bool may_be_voiced, float level);
  bool IPC_VUVDecisionRule(const VoicingFeatures& features, const BandVoicing& bands);

  WindowHighPass<float> IPC_hp_filterp2_;
  unsigned recent_classes_ = 0;  // a bit for each frame
  float level_threshold_ = 10;
  MinimumLevel minimum_;
  VoicingRule rule_;
  VariableRateVoicing variable_rate_;
};

}  // namespace hvxc
