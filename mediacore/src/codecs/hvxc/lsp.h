// Line spectral pairs from their indices, as both ends must rebuild them.
#pragma once

#include "codecs/hvxc/dimensions.h"
#include "codecs/hvxc/params.h"

namespace hvxc {

constexpr float kMinLspGap = 1.0f / 64;

// The line spectral pairs of A(z) = 1, a flat spectrum.
Lsp FlatLsp();

Polynomial IPC_lsp_lpc(const Lsp& lsp);

// What the second stage is added to: a row of the first, alone or mixed with the frame before.
Lsp LspBase(int first_stage, bool predictive, const Lsp& previous);

// Makes the values rise, and keeps them kMinLspGap or more from each other and from both ends.
void pan_stab(Lsp& lsp);

// Decodes the base layer. `previous` is the base layer of the frame before, never its enhanced form, which a
// decoder may lack.
Lsp pan_lspdec(const LspIndices& indices, const Lsp& previous);

// Adds a row of the enhancement to the base layer.
Lsp IPC_DecLspEnh(Lsp lsp, int index);

}  // namespace hvxc
