// Line spectral pairs from their indices, as both ends must rebuild them.
#pragma once

#include "codecs/hvxc/dimensions.h"
#include "codecs/hvxc/params.h"

namespace hvxc {

constexpr float kMinLspGap = 1.0f / 64;

// Those of A(z) = 1.
Lsp FlatLsp();

Polynomial IPC_lsp_lpc(const Lsp& lsp);

// What the second stage is added to: a row of the first, alone or mixed with the frame before.
Lsp LspBase(int first_stage, bool predictive, const Lsp& previous);

// Rising, and kMinLspGap from each other and from both ends.
void pan_stab(Lsp& lsp);

// The base layer. `previous` is that of the frame before, never an enhanced one: a decoder may lack those.
Lsp pan_lspdec(const LspIndices& indices, const Lsp& previous);

// The base layer with a row of the enhancement.
Lsp IPC_DecLspEnh(Lsp lsp, int index);

}  // namespace hvxc
