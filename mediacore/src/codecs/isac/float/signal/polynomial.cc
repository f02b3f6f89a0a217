/*
 * Converts filters between polynomials, reflection coefficients and log-area ratios; the
 * reflection coefficients are the step between the other two.
 */
#include "codecs/isac/float/signal/polynomial.h"

#include <algorithm>
#include <cmath>

using namespace isac;

namespace {

// Rounding must not bring a filter on the edge of stability over it.
constexpr double kMaxReflection = 0.999999;

}  // namespace

void VrtcIsac_Poly2Rc(Polynomial a, int order, double* rc) {
  for (int m = order; m > 0; --m) {
    const double k = rc[m - 1] = std::clamp(a[m], -kMaxReflection, kMaxReflection);
    const double scale = 1 / (1 - k * k);
    const Polynomial higher = a;
    for (int i = 1; i < m; ++i) a[i] = (higher[i] - k * higher[m - i]) * scale;
  }
}

Polynomial VrtcIsac_Rc2Poly(const double* rc, int order) {
  Polynomial a = {1};
  for (int m = 1; m <= order; ++m) {
    // The copy is needed because a[i] and a[m - i] each use the other's old value.
    const Polynomial lower = a;
    a[m] = rc[m - 1];
    for (int i = 1; i < m; ++i) a[i] += rc[m - 1] * lower[m - i];
  }
  return a;
}

double VrtcIsac_Rc2Lar(double rc) { return std::log((1 + rc) / (1 - rc)); }

double VrtcIsac_Lar2Rc(double lar) {
  const double ratio = std::exp(lar);
  return (ratio - 1) / (ratio + 1);
}

void VrtcIsac_Poly2Lar(const Polynomial& a, int order, double* lars) {
  VrtcIsac_Poly2Rc(a, order, lars);
  std::transform(lars, lars + order, lars, VrtcIsac_Rc2Lar);
}

Polynomial VrtcIsac_Lar2Poly(const double* lars, int order) {
  std::array<double, kLowOrder> rc;
  std::transform(lars, lars + order, rc.begin(), VrtcIsac_Lar2Rc);
  return VrtcIsac_Rc2Poly(rc.data(), order);
}
