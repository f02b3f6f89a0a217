#pragma once

#include <span>

#include "codecs/hvxc/encoder/lpc_stage.h"
#include "codecs/hvxc/encoder/magnitude_quantiser.h"
#include "codecs/hvxc/encoder/pitch_estimator.h"
#include "codecs/hvxc/encoder/voicing.h"
#include "codecs/hvxc/encoder/vxc_encoder.h"

namespace hvxc {

struct AnalysisMode {
  bool enhanced = false;    // also the indices of 4 kbit/s
  bool look_ahead = false;  // the pitch is tracked a frame ahead; all else is a frame later
  bool variable_rate = false;
};

// Turns samples into the parameters of a frame.
class FrameAnalysis {
 public:
  HvxcParams IPC_HVXCEncParFrm(std::span<const float, kFrameLength> samples, const AnalysisMode& mode);

  // What the codebooks were last searched for, to train them.
  const LpcFrame& lpc() const { return lpc_.last(); }
  const QuantisedHarmonics& harmonics() const { return harmonics_; }
  const QuantisedNoise& noise() const { return noise_; }

 private:
  Window arysRaw_{};  // the newest samples
  int prevVUV_ = kUnvoiced;
  LpcStage lpc_;
  LpcStage variable_rate_lpc_;
  PitchEstimator pitch_;
  VoicingDecision voicing_;
  VxcEncoder vxc_;
  QuantisedHarmonics harmonics_;
  QuantisedNoise noise_;
};

}  // namespace hvxc
