/*
 * Finds the stretch of residual from which the rest of the frame is predicted, and codes it sample
 * by sample. PlaceStartState comes first: it picks the most energetic pair of subframes and the
 * end of it that holds the state. StateSearch relies on both choices to pick its filters, then
 * scales the state and quantises it in a loop that feeds each decoded sample into the error of the
 * next.
 */
#include "codecs/ilbc/encoder/state_search.h"

#include <iterator>

#include "codecs/ilbc/excitation.h"
#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

// The two subframes with the most energy, those in the middle preferred; counted from 1.
int16_t VrtcIlbcfix_FrameClassify(const Mode& mode, ConstSamples residual) {
  constexpr int kMargin = 2;
  std::array<int32_t, kMaxSubframes - 1> all;
  const std::span<int32_t> energies = std::span(all).first(mode.subframes - 1);
  const int shift = ShiftForSquares(Largest(residual), 24);
  for (size_t n = 0; n < energies.size(); ++n) {
    energies[n] =
        Energy(residual.subspan(n * kSubframeLength + kMargin, kStartBlockLength - 2 * kMargin), shift);
  }
  // An energy of 20 bits times a weight of up to 2048 still fits in 32 bits.
  const int energy_shift = ShiftToFit(*std::ranges::max_element(energies), 20);
  // With two subframes fewer than the maximum, the window starts one entry in, so its middle stays
  // over the middle pair.
  const int16_t* const window = VrtcIlbcfix_kStartSequenceEnrgWin + (all.size() - energies.size()) / 2;
  for (size_t n = 0; n < energies.size(); ++n) energies[n] = (energies[n] >> energy_shift) * window[n];
  return static_cast<int16_t>(1 + IndexOfMax(energies));
}

// The nearest entry of a rising table.
int16_t VrtcIlbcfix_SortSq(int x, ConstSamples table) {
  // Moves up while `x` is above the rounded midpoint: between 10 and 20 that is 15, so 15 stays
  // and 16 moves. Values outside the table end at its first or last entry.
  int16_t i = 0;
  while (i + 1 < Length(table) && x > (table[i] + table[i + 1] + 1) >> 1) ++i;
  return i;
}

// `output` takes the weighted sound of the levels, which follows `target` as closely as it can.
void VrtcIlbcfix_AbsQuantLoop(const Filter& weighting, ConstSamples target, Samples output, int16_t* levels) {
  for (size_t n = 0; n < target.size(); ++n) {
    // Filtering a zero yields what earlier output still contributes here. Only the remainder is
    // quantised: for a target of 1000 and a contribution of 400, 4 * 600 = 2400 is looked up, and
    // the level is divided by 4 again before it is added.
    output[n] = 0;
    AllPole(weighting, output.subspan(n, 1));
    levels[n] = VrtcIlbcfix_SortSq(spl::Sat16(4 * (target[n] - output[n])), VrtcIlbcfix_kStateSq3);
    output[n] = spl::Sat16(output[n] + ((VrtcIlbcfix_kStateSq3[levels[n]] + 2) >> 2));
  }
}

// `state` is in Q11, with zeros before it. It lies in two subframes, each with its own filter.
void VrtcIlbcfix_AbsQuant(Samples state, const Filter* weighting, IlbcFrameParameters& parameters) {
  // A state of 57 with subframes of 40 splits into 40 and 17 at the start of the block, or into 17
  // and 40 at its end.
  const int boundary = parameters.state_at_start ? kSubframeLength : Length(state) - kSubframeLength;
  const int limits[] = {0, boundary, Length(state)};
  WithMemory<kMaxStateLength> output;
  for (int part = 0; part < 2; ++part) {
    const int first = limits[part];
    const Samples target = state.subspan(first, limits[part + 1] - first);
    // Works in place, so the second part continues from the weighted samples of the first.
    AllPole(weighting[part], target);
    VrtcIlbcfix_AbsQuantLoop(weighting[part], target, output.first(Length(state)).subspan(first),
                             &parameters.state_levels[first]);
  }
}

int16_t ScaleIndex(int largest) {
  // 4 * 23169^2 is still below 2^31; larger values are saturated.
  const int32_t square = largest < 23170 ? 4 * largest * largest : spl::kMax32;
  const auto limits = std::span(VrtcIlbcfix_kChooseFrgQuant).first(std::size(VrtcIlbcfix_kScale) - 1);
  return static_cast<int16_t>(std::ranges::upper_bound(limits, square) - limits.begin());
}

}  // namespace

void PlaceStartState(const Mode& mode, ConstSamples residual, IlbcFrameParameters& parameters) {
  parameters.start_block = VrtcIlbcfix_FrameClassify(mode, residual);
  const ConstSamples block =
      residual.subspan((parameters.start_block - 1) * kSubframeLength, kStartBlockLength);
  const int shift = ShiftForSquares(Largest(block), 25);
  parameters.state_at_start =
      Energy(block.first(mode.state_samples), shift) > Energy(block.last(mode.state_samples), shift);
}

void VrtcIlbcfix_StateSearch(ConstSamples state, const EncoderFilters& filters,
                             IlbcFrameParameters& parameters) {
  const int subframe = parameters.start_block - 1;
  // Keeps 12 bits for the filtering. The shift is undone when the scale is chosen, and again by
  // the smaller right shift in the scaling.
  const int headroom = ShiftToFit(Largest(state), 12);
  WithMemory<kMaxStateLength> buffer;
  const Samples dispersed = buffer.first(Length(state));
  std::ranges::copy(state, dispersed.begin());
  DisperseState(filters.synthesis[subframe], headroom, dispersed);

  const int16_t index = parameters.state_scale_index = ScaleIndex(Largest(dispersed) << headroom);
  VrtcSpl_ScaleVectorWithSat(dispersed.data(), dispersed.data(), VrtcIlbcfix_kScale[index], Length(dispersed),
                             static_cast<int16_t>((index < 27 ? 4 : 9) - headroom));
  VrtcIlbcfix_AbsQuant(dispersed, &filters.weighting[subframe], parameters);
}

}  // namespace ilbc
