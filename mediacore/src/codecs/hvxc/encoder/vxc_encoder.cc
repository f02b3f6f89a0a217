/*
 * Codes a frame subframe by subframe, choosing for each a shape and a gain from a codebook. The
 * target is the weighted input less the ringing of earlier subframes; correlation narrows the
 * shapes to a few, and only these are filtered to find their energy. The decoded result is then
 * subtracted from the samples in place, so the enhancement layer codes what the base layer left.
 * Filter memories run on between subframes, which must therefore be coded in order.
 */
#include "codecs/hvxc/encoder/vxc_encoder.h"

#include <algorithm>
#include <functional>
#include <type_traits>

#include "codecs/hvxc/encoder/search.h"
#include "codecs/hvxc/encoder/weighting.h"
#include "codecs/hvxc/tables.h"

namespace hvxc {
namespace {

using WeightedSynthesis = PoleZero<VxcLayer::kWeightingTaps>;

// Also the number of lanes in the vectors of ZeroStateSynthesis, so it must stay a power of two.
constexpr int kPreselected = 16;

struct Candidate {
  int shape = 0;
  float correlation = 0;  // with the target, after H(z)
  float energy = 0;       // likewise
};

void Subtract(std::span<float> from, std::span<const float> values) {
  std::ranges::transform(from, values, from.begin(), std::minus());
}

// The shapes that correlate best, the weakest first. Filtering the target backwards spares filtering them
// all.
template <typename Book>
std::array<Candidate, kPreselected> Preselect(const Book& book, const VxcLayer::Filters& filters,
                                              std::span<const float> target) {
  std::array<float, Book::kLength> backward;
  // Reversing, filtering from rest and reversing again moves H(z) from the shapes to the target.
  // For a response h0, h1 and a target t0, t1 this gives t0*h0 + t1*h1 and t1*h0, whose product
  // with a shape equals that of the target with the filtered shape.
  std::ranges::reverse_copy(target, backward.begin());
  WeightedSynthesis().Run(filters.weighting, filters.synthesis, backward);
  std::ranges::reverse(backward);

  std::array<float, std::extent_v<decltype(book.shapes)>> negated;
  WithWidestVectors([&] {
    for (size_t shape = 0; shape < negated.size(); ++shape)
      negated[shape] = -Dot(backward, book.shapes[shape]);
  });
  const auto order = RisingOrder(negated);
  std::array<Candidate, kPreselected> kept{};  // where too few are positive, shape 0 stands in
  // Stops at the first correlation that isn't positive: ChooseShape squares it, and would take a
  // shape of the wrong sign for a good one.
  for (int rank = 0; rank < kPreselected && negated[order[rank]] < 0; ++rank) {
    kept[kPreselected - 1 - rank] = {order[rank], -negated[order[rank]]};
  }
  return kept;
}

// Sets the energy of each candidate's shape after H(z). Every lane of the vectors is one candidate.
template <typename Book>
void ZeroStateSynthesis(const Book& book, const VxcLayer::Filters& filters,
                        std::span<Candidate, kPreselected> candidates) {
  constexpr int kTaps = VxcLayer::kWeightingTaps;
  using Lanes = float __attribute__((vector_size(kPreselected * sizeof(float))));
  WithWidestVectors([&] {
    Lanes input[kTaps + Book::kLength], output[kOrder + Book::kLength];
    // The zeros stand for the silence before the subframe, which the sums below reach back into
    // during their first samples.
    std::fill_n(input, kTaps, Lanes{});
    std::fill_n(output, kOrder, Lanes{});
    for (int lane = 0; lane < kPreselected; ++lane) {
      const float* const shape = book.shapes[candidates[lane].shape];
      float* const column = reinterpret_cast<float*>(input + kTaps) + lane;
      for (int n = 0; n < Book::kLength; ++n) column[n * kPreselected] = shape[n];
    }
    Lanes energies{};
    for (int n = 0; n < Book::kLength; ++n) {
      Lanes sum{};
      for (int k = 0; k < kTaps; ++k) sum += filters.weighting[k] * input[kTaps + n - k];
      for (int k = kOrder; k > 0; --k) sum -= filters.synthesis[k] * output[kOrder + n - k];
      output[kOrder + n] = sum;
      energies += sum * sum;
    }
    for (int lane = 0; lane < kPreselected; ++lane) candidates[lane].energy = energies[lane];
  });
}

template <typename Book>
Candidate ChooseShape(const Book& book, const VxcLayer::Filters& filters, std::span<const float> target) {
  auto candidates = Preselect(book, filters, target);
  ZeroStateSynthesis(book, filters, candidates);
  // With its best gain, correlation / energy, a shape lowers the squared error by this score.
  // Correlation 2 with energy 2 scores 2 and beats correlation 3 with energy 9, which scores 1.
  return std::ranges::max(candidates, {},
                          [](const Candidate& c) { return c.correlation * c.correlation / c.energy; });
}

}  // namespace

template <typename Book>
VxcLayer::Choice VxcLayer::EncSGVQResBF(const Book& book, const Filters& filters, float level_share,
                                        std::span<float> samples) {
  std::array<float, Book::kLength> target;
  std::ranges::copy(samples, target.begin());
  PerceptualWeightingFilter(filters, target);
  ZeroInputResponseSubtraction(filters, target);

  const auto [shape, correlation, energy] = ChooseShape(book, filters, target);
  // For correlation 2, energy 4 and a target energy of 9, a share of 0 gives 0.5, the gain of
  // least error; 0.6 gives (0.8 + 3.6) / 4 = 1.1.
  const float wanted_gain =
      ((1 - level_share) * correlation + level_share * std::sqrt(energy) * std::sqrt(Energy(target))) /
      energy;
  const int gain = NearestGain(wanted_gain, book.gains);

  auto excitation = std::to_array(book.shapes[shape]);
  for (float& value : excitation) value *= book.gains[gain];
  // A copy, because synthesis works in place and the filter memory below still needs the
  // excitation itself.
  auto decoded = excitation;
  synthesis_.Run(filters.synthesis, decoded);
  Subtract(samples, decoded);
  UpdateFilterStates(filters, excitation);
  return {shape, gain, wanted_gain};
}

void VxcLayer::PerceptualWeightingFilter(const Filters& filters, std::span<float> samples) {
  input_weighting_.Run(filters.weighting, samples);
}

void VxcLayer::ZeroInputResponseSubtraction(const Filters& filters, std::span<float> target) const {
  std::array<float, kFrameLength / 2> ringing{};
  // Feeds zeros to a copy of the filter, so the member keeps its memory until UpdateFilterStates
  // runs the chosen excitation through it for this same subframe.
  WeightedSynthesis(weighted_synthesis_)
      .Run(filters.weighting, filters.synthesis, std::span(ringing).first(target.size()));
  Subtract(target, std::span(ringing).first(target.size()));
}

void VxcLayer::UpdateFilterStates(const Filters& filters, std::span<float> excitation) {
  weighted_synthesis_.Run(filters.weighting, filters.synthesis, excitation);
}

QuantisedNoise VxcEncoder::td_encoder(const LpcFrame& frame, bool enhanced) {
  const VxcLayer::Filters filters{
      .weighting = SpectralWeightingFilter<VxcLayer::kWeightingTaps>(IPC_lsp_lpc(frame.rawLsp)),
      .synthesis = IPC_lsp_lpc(frame.qLsp)};

  QuantisedNoise result;
  // A copy that both layers work on: each call replaces its part with the error that remains.
  Frame samples = frame.arys;
  const auto code = [&]<typename Book>(VxcLayer& layer, const Book& book, float level_share, int shapes,
                                       int gains, std::span<float> wanted_gains) {
    for (int i = 0; i < Book::kSubframes; ++i) {
      const std::span<float> part = std::span(samples).subspan(i * Book::kLength, Book::kLength);
      const VxcLayer::Choice choice = layer.EncSGVQResBF(book, filters, level_share, part);
      result.indices[shapes + i] = choice.shape;
      result.indices[gains + i] = choice.gain;
      wanted_gains[i] = choice.wanted_gain;
    }
  };
  code(base_, cb, 0.6f, kBaseShapes, kBaseGains, result.base_gains);
  // Must follow the base layer, whose error it codes. A share of 0 asks for the least error alone.
  // Without this layer its indices and gains stay zero and its filters don't advance.
  if (enhanced) code(enhancement_, cbL1, 0, kQuarterShapes, kQuarterGains, result.quarter_gains);
  return result;
}

}  // namespace hvxc
