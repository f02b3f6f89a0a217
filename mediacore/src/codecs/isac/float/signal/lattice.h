// The perceptual filters as normalised lattices, which stay quiet when their coefficients change.
#pragma once

#include "codecs/isac/float/signal/polynomial.h"
#include "codecs/isac/float/signal/transform.h"

namespace isac {

// The last backward value of each stage. The forward values need no memory.
using LatticeState = std::array<float, kLowOrder + 1>;

struct Lattice {
  std::array<float, kLowOrder> sine;
  std::array<float, kLowOrder> cosine;
};

}  // namespace isac

isac::Lattice VrtcIsac_Dir2Lat(const isac::Polynomial& a, int order);

// Both take 240 samples, 40 with each filter. The second undoes the first.
isac::BandSignal VrtcIsac_NormLatticeFilterMa(int order, isac::LatticeState& state, const float* in,
                                              const isac::ShapingFilters& filters);
void VrtcIsac_NormLatticeFilterAr(int order, isac::LatticeState& state, const isac::BandSignal& in,
                                  const isac::ShapingFilters& filters, float* out);
