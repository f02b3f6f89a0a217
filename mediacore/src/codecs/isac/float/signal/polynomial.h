// The three forms of a prediction filter: polynomial, reflection coefficients and log-area ratios.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "codecs/isac/format/constants.h"

namespace isac {

// a[0] is 1; a filter of a lower order leaves the rest alone.
using Polynomial = std::array<double, kLowOrder + 1>;

// The perceptual filter of one subframe.
struct ShapingFilter {
  double gain = 1;
  Polynomial a = {1};
};
using ShapingFilters = std::array<ShapingFilter, kSubframes>;

// The logarithm is finite even where a payload limit has left no room at all, and so a gain of 0.
inline double LogOfGain(double gain) { return std::log(std::max(gain, 1e-20)); }

}  // namespace isac

void VrtcIsac_Poly2Rc(isac::Polynomial a, int order, double* rc);
isac::Polynomial VrtcIsac_Rc2Poly(const double* rc, int order);
double VrtcIsac_Rc2Lar(double rc);
double VrtcIsac_Lar2Rc(double lar);

void VrtcIsac_Poly2Lar(const isac::Polynomial& a, int order, double* lars);
isac::Polynomial VrtcIsac_Lar2Poly(const double* lars, int order);
