/*
 * Runs the short-term analysis of each window: high-pass, predictor, quantised line spectral
 * frequencies, then the residual through the quantised filter. The one LpcFrame is reused, so what
 * a call leaves in it is the history of the next.
 */
#include "codecs/hvxc/encoder/lpc_stage.h"

#include "codecs/hvxc/encoder/lpc_analysis.h"
#include "codecs/hvxc/encoder/lsp_quantiser.h"

namespace hvxc {

const LpcFrame& LpcStage::Analyse(const Window& window, bool enhanced) {
  const Window& filtered = IPC_hp_filter4_.Filter(window);
  std::copy_n(filtered.begin() + kFrameOffset, kFrameLength, frame_.arys.begin());
  frame_.alpha = celp_lpc_analysis(filtered);
  // If the search for the roots fails, the frequencies of the last frame stand in.
  frame_.rawLsp = pc2lsf(frame_.alpha).value_or(frame_.rawLsp);
  Quantise(enhanced);
  IPC_calc_residue256(filtered);
  return frame_;
}

void LpcStage::Quantise(bool enhanced) {
  // A copy, as base is overwritten below. It never includes the enhancement, so prediction doesn't
  // depend on that layer.
  const Lsp prevQLsp = frame_.base;
  frame_.weights = LspWeights(frame_.rawLsp);
  frame_.indices = pan_lspqtz2_dd(frame_.rawLsp, prevQLsp, frame_.weights);
  frame_.qLsp = frame_.base = pan_lspdec(frame_.indices, prevQLsp);
  if (!enhanced) return;
  frame_.indices[kLspEnhancement] = IPC_quanlsp_enh(frame_.rawLsp, frame_.base, frame_.weights);
  frame_.qLsp = IPC_DecLspEnh(frame_.base, frame_.indices[kLspEnhancement]);
}

void LpcStage::IPC_calc_residue256(const Window& filtered) {
  std::array<float, kOrder + kWindowLength> input;
  std::ranges::copy(filtered, std::ranges::copy(before_window_, input.begin()).out);
  Convolve(IPC_lsp_lpc(frame_.qLsp), input, frame_.residual);
  std::copy_n(filtered.begin() + kFrameLength - kOrder, kOrder, before_window_.begin());
}

}  // namespace hvxc
