/*
 * Rebuilds line spectral pairs from indices and turns them into the coefficients of A(z). The base
 * layer is a row of the first stage, perhaps mixed with the previous frame, plus a signed vector
 * for each half, made stable at the end; the enhancement then refines a copy. Nothing is
 * remembered here: the caller hands in the previous base layer, and both ends must hand in the
 * same one. Frequencies are fractions of half the sampling rate.
 */
#include "codecs/hvxc/lsp.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "codecs/hvxc/tables.h"

namespace hvxc {
namespace {

constexpr float kPrediction = 0.7f;
constexpr float kEnhancedGap = 0.02f;

// Indices past the end of the book stand for its rows negated.
template <size_t kRows>
void AddSigned(const float (&book)[kRows][kLspSplit], size_t index, std::span<float, kLspSplit> values) {
  // With 64 rows, index 70 is row 6 negated, so seven bits address 128 vectors.
  const float sign = index < kRows ? 1 : -1;
  for (int i = 0; i < kLspSplit; ++i) values[i] += sign * book[index % kRows][i];
}

// (1 + sign z^-1) times the pairs of zeros on the unit circle at every second frequency from `first` on.
std::array<double, kOrder + 2> FromZeros(const Lsp& lsp, int first, double sign) {
  std::array<double, kOrder + 2> product = {1, sign};
  for (int i = first; i < kOrder; i += 2) {
    const double middle = -2 * std::cos(std::numbers::pi * lsp[i]);
    // Runs downwards so that the two lower coefficients still have their values from before this
    // factor.
    for (int k = kOrder + 1; k >= 2; --k) product[k] += middle * product[k - 1] + product[k - 2];
    product[1] += middle;
  }
  return product;
}

}  // namespace

Lsp FlatLsp() {
  Lsp lsp;
  for (int i = 0; i < kOrder; ++i) lsp[i] = static_cast<float>(i + 1) / (kOrder + 1);
  return lsp;
}

Polynomial IPC_lsp_lpc(const Lsp& lsp) {
  const auto symmetric = FromZeros(lsp, 0, 1);
  const auto antisymmetric = FromZeros(lsp, 1, -1);
  Polynomial a;
  // The coefficients of z^-11 are 1 and -1 and cancel, which leaves a polynomial of order 10.
  for (int k = 0; k <= kOrder; ++k) a[k] = static_cast<float>((symmetric[k] + antisymmetric[k]) / 2);
  return a;
}

Lsp LspBase(int first_stage, bool predictive, const Lsp& previous) {
  Lsp base;
  for (int i = 0; i < kOrder; ++i) {
    const float value = lsp_tbl[first_stage][i];
    // A row value of 0.2 after a previous 0.4 gives 0.06 + 0.28 = 0.34.
    base[i] = predictive ? (1 - kPrediction) * value + kPrediction * previous[i] : value;
  }
  return base;
}

void pan_stab(Lsp& lsp) {
  std::ranges::sort(lsp);
  float limit = 0;
  // The upward pass secures the gaps from 0 on and may push values past the top; the downward pass
  // brings them back. Both can be met, as ten values need only 11/64 of the band.
  for (float& value : lsp) limit = value = std::max(value, limit + kMinLspGap);
  limit = 1;
  for (int i = kOrder - 1; i >= 0; --i) limit = lsp[i] = std::min(lsp[i], limit - kMinLspGap);
}

Lsp pan_lspdec(const LspIndices& indices, const Lsp& previous) {
  const bool predictive = indices[kLspPredictive] != 0;
  const LspSecondStage& stage = predictive ? pd_tbl : d_tbl;
  Lsp lsp = LspBase(indices[kLspFirst], predictive, previous);
  AddSigned(stage.lower, indices[kLspLower], std::span(lsp).first<kLspSplit>());
  AddSigned(stage.upper, indices[kLspUpper], std::span(lsp).last<kLspSplit>());
  pan_stab(lsp);
  return lsp;
}

Lsp IPC_DecLspEnh(Lsp lsp, int index) {
  for (int i = 0; i < kOrder; ++i) lsp[i] += cbLsp[index][i];
  // Neighbours that came too close part away from the nearer end of the band; in its middle both move.
  for (int i = 0; i + 1 < kOrder; ++i) {
    float& lower = lsp[i];
    float& upper = lsp[i + 1];
    // A crossed pair in the middle needs no swap, since both values are set anew around their
    // mean: 0.30 and 0.31 become 0.295 and 0.315.
    const bool middle = i >= 2 && i < 6;
    if (!middle && lower > upper) std::swap(lower, upper);
    if (upper - lower >= kEnhancedGap) continue;
    if (middle) {
      const float mean = (lower + upper) / 2;
      lower = mean - kEnhancedGap / 2;
      upper = mean + kEnhancedGap / 2;
    } else if (i < 2) {
      upper = lower + kEnhancedGap;
    } else {
      lower = upper - kEnhancedGap;
    }
  }
  return lsp;
}

}  // namespace hvxc
