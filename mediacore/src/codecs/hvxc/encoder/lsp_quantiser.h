#pragma once

#include "codecs/hvxc/dimensions.h"
#include "codecs/hvxc/params.h"

namespace hvxc {

// What a squared error in each frequency costs: most where they crowd, at a formant.
Lsp LspWeights(const Lsp& lsp);

// The indices of the base layer, for pan_lspdec with the same `previous`.
LspIndices pan_lspqtz2_dd(const Lsp& target, const Lsp& previous, const Lsp& weights);

// The index for IPC_DecLspEnh.
int IPC_quanlsp_enh(const Lsp& target, const Lsp& base, const Lsp& weights);

}  // namespace hvxc
