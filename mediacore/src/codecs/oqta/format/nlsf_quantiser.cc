/*
 * Codes an NLSF vector as a sum of code vectors, one from each stage. The encoder keeps several
 * paths alive: at each stage it pairs every path with every vector, costs the pairs by weighted
 * error plus rate, and lets the cheapest go on with their remainders. Then it picks one path, if
 * asked by its change since the previous frame too, and runs the decoder on the indices, so that
 * both sides end with the same values.
 */
#include "codecs/oqta/format/nlsf_quantiser.h"

#include <algorithm>
#include <array>
#include <limits>

#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/numeric.h"

namespace oqta {
namespace {

using Vector = std::array<int16_t, kMaxLpcOrder>;
using Weights = std::array<int16_t, kMaxLpcOrder>;

// A way through the stages so far, and what it leaves to code.
struct Path {
  Vector remainder_Q15{};
  std::array<int8_t, kMaxNlsfStages> indices{};
  int32_t rate_Q5 = 0;
};
// An index has to fit int8_t, so it may go up to 127.
static_assert(kMaxNlsfStageVectors <= 128);

// The cap leaves half of the 32-bit range for the rate that is added afterwards.
int32_t ToCost(int64_t weighted_error) {
  return static_cast<int32_t>(std::min<int64_t>(weighted_error >> 16, kInt32Max / 2));
}

// Runs over the full kMaxLpcOrder, so entries beyond the order have to be 0 in the weights or in
// both vectors.
int32_t WeightedError(const Vector& a, const Vector& b, const Weights& weights) {
  int64_t sum = 0;
  for (int i = 0; i < kMaxLpcOrder; ++i) {
    const int64_t difference = a[i] - b[i];
    sum += difference * difference * weights[i];
  }
  return ToCost(sum);
}

// Errors of every path (rows) against every vector of the stage, as w * r^2 - 2 * w * r * c + w * c^2: only
// the middle part is new for each pair.
void OQTA_NLSF_VQ_sum_error_FIX(std::span<int32_t> errors, std::span<const Path> paths,
                                const Weights& weights, const NlsfStage& stage, int order) {
  const int size = stage.size();
  std::array<int64_t, kMaxNlsfStageVectors> vector_energies;
  for (int v = 0; v < size; ++v) {
    const int16_t* code = &stage.vectors_Q15[v * order];
    int64_t sum = 0;
    for (int i = 0; i < order; ++i) sum += int64_t{code[i] * code[i]} * weights[i];
    vector_energies[v] = sum;
  }
  // Row by row: path p with vector v lands at p * size + v, which the encoder takes apart again.
  auto error = errors.begin();
  for (const Path& path : paths) {
    std::array<int64_t, kMaxLpcOrder> weighted;
    int64_t path_energy = 0;
    for (int i = 0; i < order; ++i) {
      weighted[i] = path.remainder_Q15[i] * weights[i];
      path_energy += weighted[i] * path.remainder_Q15[i];
    }
    for (int v = 0; v < size; ++v) {
      const int16_t* code = &stage.vectors_Q15[v * order];
      int64_t product = 0;
      for (int i = 0; i < order; ++i) product += weighted[i] * code[i];
      *error++ = ToCost(path_energy - 2 * product + vector_energies[v]);
    }
  }
}

void OQTA_NLSF_VQ_rate_distortion_FIX(std::span<int32_t> costs, std::span<const Path> paths,
                                      const Weights& weights, const NlsfStage& stage, int order,
                                      int32_t rate_weight_Q15) {
  // The remainder's error and the path's rate both cover all stages up to this one, so costs
  // aren't added up from stage to stage.
  OQTA_NLSF_VQ_sum_error_FIX(costs, paths, weights, stage, order);
  auto cost = costs.begin();
  for (const Path& path : paths) {
    for (const int32_t rate_Q5 : stage.rates_Q5) *cost++ += rate_weight_Q15 * (path.rate_Q5 + rate_Q5);
  }
}

// How many of the sorted costs are worth following.
int KeepPromising(std::span<const int32_t> costs, int survivors) {
  int kept = static_cast<int>(costs.size());
  // With 16 survivors, costs above this would overflow the product below.
  if (costs[0] >= (1 << 27) - 1) return kept;
  // 6554 is 0.1 in Q16: with 16 survivors and a lowest cost of 1000 the limit is 2600. At least
  // half the survivors stay, if there were that many.
  const int32_t limit = costs[0] + mulwb(survivors * costs[0], 6554);
  while (kept > std::max(survivors / 2, 1) && costs[kept - 1] > limit) --kept;
  return kept;
}

// Finds, among complete paths with their costs, the one that is cheapest together with its change since the
// previous frame.
size_t FindSteadiest(std::span<const Path> paths, std::span<const int32_t> costs,
                     std::span<const int32_t> nlsf_Q15, const Weights& weights, const NlsfSearch& search) {
  Vector previous{};
  std::transform(search.previous_nlsf_Q15.begin(), search.previous_nlsf_Q15.end(), previous.begin(),
                 saturate16);
  int64_t lowest = std::numeric_limits<int64_t>::max();
  size_t steadiest = 0;
  for (size_t i = 0; i < paths.size(); ++i) {
    Vector coded{};
    // The input less what is left to code is the sum of the chosen vectors, so nlsf_Q15 must still
    // hold the input here.
    for (size_t j = 0; j < nlsf_Q15.size(); ++j)
      coded[j] = static_cast<int16_t>(nlsf_Q15[j] - paths[i].remainder_Q15[j]);
    const int64_t change = WeightedError(coded, previous, weights);
    const int64_t cost = costs[i] + ((change * search.fluctuation_weight_Q16) >> 16);
    if (cost < lowest) {
      lowest = cost;
      steadiest = i;
    }
  }
  return steadiest;
}

}  // namespace

void OQTA_NLSF_MSVQ_encode_FIX(std::span<int> indices, std::span<int32_t> nlsf_Q15,
                               const NlsfCodebook& codebook, const NlsfSearch& search) {
  const int order = codebook.order;
  Weights weights{};
  std::copy(search.weights_Q6.begin(), search.weights_Q6.end(), weights.begin());

  std::array<Path, kMaxNlsfSurvivors> paths;
  std::array<Path, kMaxNlsfSurvivors> extended;
  // The search starts with one path that has coded nothing, so its remainder is the whole input.
  std::transform(nlsf_Q15.begin(), nlsf_Q15.end(), paths[0].remainder_Q15.begin(), saturate16);
  int path_count = 1;

  std::array<int32_t, kMaxNlsfSurvivors * kMaxNlsfStageVectors> storage;
  std::array<int, kMaxNlsfSurvivors> order_of_costs;
  for (size_t s = 0; s < codebook.stages.size(); ++s) {
    const NlsfStage& stage = codebook.stages[s];
    const std::span<int32_t> costs(storage.data(), path_count * stage.size());
    OQTA_NLSF_VQ_rate_distortion_FIX(costs, {paths.data(), static_cast<size_t>(path_count)}, weights, stage,
                                     order, search.rate_weight_Q15);
    // One path and a stage of 8 vectors offer just 8 candidates, even if 16 survivors are allowed.
    const int wanted = std::min(search.survivors, static_cast<int>(costs.size()));
    const std::span<int> best(order_of_costs.data(), wanted);
    OQTA_insertion_sort_increasing(costs, best);
    const int kept = KeepPromising(costs.first(wanted), search.survivors);
    for (int i = 0; i < kept; ++i) {
      const int vector = best[i] % stage.size();
      // With 16 vectors, place 37 is vector 5 of path 2. The result goes to a second array because
      // several survivors may grow from one path.
      Path& path = extended[i] = paths[best[i] / stage.size()];
      path.indices[s] = static_cast<int8_t>(vector);
      path.rate_Q5 += stage.rates_Q5[vector];
      const int16_t* code = &stage.vectors_Q15[vector * order];
      for (int j = 0; j < order; ++j)
        path.remainder_Q15[j] = static_cast<int16_t>(path.remainder_Q15[j] - code[j]);
    }
    std::swap(paths, extended);
    path_count = kept;
  }

  // The last stage's costs are sorted as the paths are.
  const size_t chosen = search.fluctuation_weight_Q16 == 0
                            ? 0
                            : FindSteadiest({paths.data(), static_cast<size_t>(path_count)}, storage,
                                            nlsf_Q15, weights, search);
  std::copy_n(paths[chosen].indices.begin(), codebook.stages.size(), indices.begin());
  // Overwrites the input, so it has to follow the choice of path.
  OQTA_NLSF_MSVQ_decode(nlsf_Q15, codebook, indices);
}

void OQTA_NLSF_MSVQ_decode(std::span<int32_t> nlsf_Q15, const NlsfCodebook& codebook,
                           std::span<const int> indices) {
  std::fill(nlsf_Q15.begin(), nlsf_Q15.end(), 0);
  for (size_t s = 0; s < codebook.stages.size(); ++s) {
    const int16_t* code = &codebook.stages[s].vectors_Q15[indices[s] * codebook.order];
    for (int i = 0; i < codebook.order; ++i) nlsf_Q15[i] += code[i];
  }
  // The summed vectors can lie closer together than the codebook allows; both sides repair that in
  // the same way.
  OQTA_NLSF_stabilize(nlsf_Q15, codebook.min_distance_Q15);
}

}  // namespace oqta
