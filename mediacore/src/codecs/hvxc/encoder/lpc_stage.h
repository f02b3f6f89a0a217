#pragma once

#include "codecs/hvxc/encoder/window_filter.h"
#include "codecs/hvxc/lsp.h"
#include "codecs/hvxc/params.h"

namespace hvxc {

// The spectral envelope of a window, quantised, and what it leaves.
struct LpcFrame {
  Frame arys{};        // the middle of the window after the high-pass
  Polynomial alpha{};  // not quantised
  Lsp rawLsp = FlatLsp();
  Lsp weights{};
  Lsp base = FlatLsp();  // quantised, without the enhancement
  Lsp qLsp{};
  LspIndices indices{};
  Window residual{};
};

class LpcStage {
 public:
  const LpcFrame& Analyse(const Window& window, bool enhanced);
  const LpcFrame& last() const { return frame_; }

 private:
  void Quantise(bool enhanced);
  void IPC_calc_residue256(const Window& filtered);

  WindowHighPass<double> IPC_hp_filter4_;
  std::array<float, kOrder> before_window_{};  // the samples before the next window
  LpcFrame frame_;
};

}  // namespace hvxc
