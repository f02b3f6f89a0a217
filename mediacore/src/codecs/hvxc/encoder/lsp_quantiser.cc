/*
 * Quantises line spectral frequencies in stages under a weighted squared error. The first stage
 * keeps several candidates, the second refines each in two halves, once directly and once with
 * prediction from the previous frame, and the smaller total error wins. The enhancement then codes
 * what the base layer leaves.
 */
#include "codecs/hvxc/encoder/lsp_quantiser.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "codecs/hvxc/encoder/search.h"
#include "codecs/hvxc/lsp.h"
#include "codecs/hvxc/tables.h"

namespace hvxc {
namespace {

constexpr int kCandidates = 8;
using Candidates = std::array<int, kCandidates>;
using LowerSplit = Columns<std::size(d_tbl.lower), kLspSplit, true>;
using UpperSplit = Columns<std::size(d_tbl.upper), kLspSplit, true>;

Lsp Difference(const Lsp& a, const Lsp& b) {
  Lsp difference;
  std::ranges::transform(a, b, difference.begin(), std::minus());
  return difference;
}

// The best rows of the first stage, the best first.
Candidates pan_v_qtz_w_dd(const Lsp& target, const Lsp& weights) {
  static const Columns book(lsp_tbl);
  std::array<float, std::size(lsp_tbl)> errors;
  book.Compare(target.data(), weights.data(), errors);
  Candidates best;
  // The best row of this stage alone need not be the best once the second stage has refined it, so
  // several go on.
  std::copy_n(RisingOrder(errors).begin(), kCandidates, best.begin());
  return best;
}

struct Choice {
  LspIndices indices{};
  float error = INFINITY;
};

// The candidate that the second stage brings nearest to the target.
Choice SecondStage(const Lsp& target, const Lsp& weights, const Candidates& candidates, bool predictive,
                   const Lsp& previous) {
  static const LowerSplit lower[] = {LowerSplit(d_tbl.lower), LowerSplit(pd_tbl.lower)};
  static const UpperSplit upper[] = {UpperSplit(d_tbl.upper), UpperSplit(pd_tbl.upper)};
  Choice best;
  for (const int first : candidates) {
    const Lsp rest = Difference(target, LspBase(first, predictive, previous));
    LowerSplit::Errors lower_errors;
    UpperSplit::Errors upper_errors;
    // The error is a sum over the frequencies, so the two halves can be searched apart and still
    // give the best pair for this candidate.
    const float lower_error = lower[predictive].Compare(&rest[0], &weights[0], lower_errors);
    const float upper_error = upper[predictive].Compare(&rest[kLspSplit], &weights[kLspSplit], upper_errors);
    // A tie keeps the earlier candidate. Rows are looked up only for one that wins.
    if (lower_error + upper_error >= best.error) continue;
    best.error = lower_error + upper_error;
    best.indices[kLspFirst] = first;
    best.indices[kLspLower] = LowerSplit::RowOf(lower_errors, lower_error);
    best.indices[kLspUpper] = UpperSplit::RowOf(upper_errors, upper_error);
    best.indices[kLspPredictive] = predictive;
  }
  return best;
}

Choice pan_d_qtz_w(const Lsp& target, const Lsp& weights, const Candidates& candidates) {
  return SecondStage(target, weights, candidates, /*predictive=*/false, {});
}

Choice pan_rd_qtz2_w(const Lsp& target, const Lsp& weights, const Candidates& candidates,
                     const Lsp& previous) {
  return SecondStage(target, weights, candidates, /*predictive=*/true, previous);
}

}  // namespace

Lsp LspWeights(const Lsp& lsp) {
  constexpr float kEmphasis[kOrder] = {1, 1, 1, 1, 0.694f, 0.694f, 0.694f, 0.694f, 0.35394f, 0.35394f};
  Lsp weights;
  for (int k = 0; k < kOrder; ++k) {
    // The ends of the band, 0 and 1, act as neighbours of the first and last frequency. The floor
    // on the gaps bounds the weight where two frequencies meet. With gaps of 0.05 and 0.1, both
    // above the floor, the sum is 20 + 10 = 30, which the ninth frequency scales to about 10.6.
    const float below = lsp[k] - (k > 0 ? lsp[k - 1] : 0);
    const float above = (k + 1 < kOrder ? lsp[k + 1] : 1) - lsp[k];
    weights[k] = (1 / std::max(below, kMinLspGap) + 1 / std::max(above, kMinLspGap)) * kEmphasis[k];
  }
  return weights;
}

LspIndices pan_lspqtz2_dd(const Lsp& target, const Lsp& previous, const Lsp& weights) {
  const Candidates candidates = pan_v_qtz_w_dd(target, weights);
  const Choice direct = pan_d_qtz_w(target, weights, candidates);
  const Choice predictive = pan_rd_qtz2_w(target, weights, candidates, previous);
  // Prediction must be strictly better to be used; a tie goes to the direct form.
  return predictive.error < direct.error ? predictive.indices : direct.indices;
}

int IPC_quanlsp_enh(const Lsp& target, const Lsp& base, const Lsp& weights) {
  static const Columns book(cbLsp);
  // The weights are those of the base search, so both layers measure error alike.
  return book.Nearest(Difference(target, base).data(), weights.data());
}

}  // namespace hvxc
