/*
 * Slides 160 new samples into a window of 256 and derives the frame's parameters from it. Linear
 * prediction, pitch and harmonic fit feed the voicing decision, which selects noise or harmonic
 * coding. The stages keep history, so frames must come in order.
 */
#include "codecs/hvxc/encoder/frame_analysis.h"

#include <algorithm>

namespace hvxc {

HvxcParams FrameAnalysis::IPC_HVXCEncParFrm(std::span<const float, kFrameLength> samples,
                                            const AnalysisMode& mode) {
  const Window previous_window = arysRaw_;
  // shift_left returns the end of the 96 samples kept, where the new ones belong.
  std::ranges::copy(samples, std::shift_left(arysRaw_.begin(), arysRaw_.end(), kFrameLength));
  const Window& window = mode.look_ahead ? previous_window : arysRaw_;

  const LpcFrame& lpc = (mode.variable_rate ? variable_rate_lpc_ : lpc_).Analyse(window, mode.enhanced);
  const PitchEstimate estimate = pitch_.pitch_estimation(arysRaw_, prevVUV_ != kUnvoiced, mode.look_ahead);
  const HarmonicFrame fit = harm_srew(lpc.residual, estimate.lag);
  HvxcParams params{.idLsp = lpc.indices};
  params.vuv = prevVUV_ = mode.variable_rate ? voicing_.HvxcVUVDecisionVR(window, estimate)
                                             : voicing_.vuv_decision(window, estimate, fit);

  if (params.vuv == kUnvoiced) {
    noise_ = vxc_.td_encoder(lpc, mode.enhanced);
    params.idVX = noise_.indices;
    return params;
  }
  // Resets the noise coder, so the next unvoiced frame starts without old state.
  vxc_ = {};
  if (mode.variable_rate && params.vuv == kBackground) return params;
  harmonics_ = harm_quant(fit.harmonics, fit.pitch, percep_weight_alpha(lpc.alpha), mode.enhanced);
  params.pitch = harmonics_.pitch;
  params.idSE = harmonics_.indices;
  return params;
}

}  // namespace hvxc
