// Linear prediction of a window, and its line spectral frequencies.
#pragma once

#include <optional>

#include "codecs/hvxc/dimensions.h"

namespace hvxc {

// A(z) for the spectral envelope, its resonances widened.
Polynomial celp_lpc_analysis(const Window& samples);

// A(z) that flattens the spectrum for the search of the pitch.
Polynomial PitchLpcAnalysis(const Window& samples);

// Returns nothing, after a warning, if it can't find all the frequencies.
std::optional<Lsp> pc2lsf(const Polynomial& a);

}  // namespace hvxc
