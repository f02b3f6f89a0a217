/*
 * Codes a block as a sum of scaled vectors cut from earlier samples. Memory and block are weighted
 * together first; then each stage takes, from the plain section or the filtered one, the vector
 * with the largest squared product over energy, quantises its gain and subtracts it, so the next
 * stage works on what is left. Both sections share one product shift and one numbering by place.
 * The first gain is corrected last, once the whole sum is known.
 */
#include "codecs/ilbc/encoder/codebook_search.h"

#include <cstdlib>
#include <iterator>

#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

constexpr int kMaxVectors = Section(kSubframeLength).section_size();
constexpr int kFilteredWindow = 35;  // the filtered section is searched only around the best of the other
constexpr int kMaxGain = 21299;      // 1.3

// 1 / energy = value * 2^(shift - 45).
struct InverseEnergy {
  int16_t value = 0;
  int16_t shift = 0;
};

// Dividing 2^29 by a 15-bit mantissa gives 15 bits again. Energy 1000 has shift 21, mantissa 32000
// and value 16777, and 16777 * 2^(21 - 45) is 0.001. The floor of 16384 keeps the division defined
// for energy 0 and the quotient at most 32767.
InverseEnergy VrtcIlbcfix_EnergyInverse(int32_t energy) {
  const int shift = spl::NormShift32(energy);
  const int32_t mantissa = std::max(spl::WrapShl(energy, shift) >> 16, 16384);
  return {static_cast<int16_t>(536870911 / mantissa), static_cast<int16_t>(shift)};
}

// The vectors of one section in the order of their lags, which puts the augmented ones first: a "place".
class SearchSection {
 public:
  // `range` counts the plain vectors; `shift` is that of all products.
  SearchSection(const CodebookMemory& memory, int length, int range, int shift)
      : end_(memory.end()), length_(length), shift_(shift), augmented_count_(Section(length).augmented) {
    VrtcIlbcfix_CbMemEnergyAugmentation();
    VrtcIlbcfix_CbMemEnergy(range);
  }

  const int16_t* vector(int place) const {
    return place < augmented_count_ ? augmented_[place].data() : end_ - length_ - (place - augmented_count_);
  }
  InverseEnergy inverse_energy(int place) const { return inverse_energies_[place]; }

  // The products of the target with the vectors from `first` on.
  void CorrelateFrom(int first, ConstSamples target, std::span<int32_t> products) const {
    // A run may straddle both kinds. With 20 augmented vectors, a first place of 5 and 35
    // products, 15 are formed one by one and 20 by Correlate, whose step of -1 follows the plain
    // vectors back through the memory.
    const int augmented = std::clamp(augmented_count_ - first, 0, static_cast<int>(products.size()));
    VrtcIlbcfix_AugmentedCbCorr(first, target, products.first(augmented));
    Correlate(target, vector(first + augmented), -1, shift_, products.subspan(augmented));
  }

 private:
  void VrtcIlbcfix_AugmentedCbCorr(int first, ConstSamples target, std::span<int32_t> products) const {
    for (int32_t& product : products) product = Dot(target, vector(first++), shift_);
  }

  void VrtcIlbcfix_CbMemEnergyAugmentation() {
    for (int place = 0; place < augmented_count_; ++place) {
      augmented_[place] = VrtcIlbcfix_CreateAugmentedVec(kMinAugmentedLag + place, end_);
      inverse_energies_[place] = VrtcIlbcfix_EnergyInverse(Energy(augmented_[place], shift_));
    }
  }

  void VrtcIlbcfix_CbMemEnergy(int range) {
    int64_t energy = Energy(ConstSamples(end_ - length_, length_), shift_);
    for (int place = augmented_count_; place < augmented_count_ + range; ++place) {
      inverse_energies_[place] = VrtcIlbcfix_EnergyInverse(spl::Sat32(energy));
      energy = VrtcIlbcfix_CbMemEnergyCalc(place, energy);
    }
  }

  // Returns the energy at the next place, given that at `place`.
  int64_t VrtcIlbcfix_CbMemEnergyCalc(int place, int64_t energy) const {
    const int entering = vector(place)[-1];
    const int leaving = vector(place)[length_ - 1];
    // With a shift of 5, 100 entering and 60 leaving add (10000 - 3600) >> 5 = 200. The shift
    // rounds down, so the running sum can drift low; the floor keeps it from turning negative.
    return std::max<int64_t>(0, energy + ((entering * entering - leaving * leaving) >> shift_));
  }

  // Points into the memory given to the constructor, which must outlive the section.
  const int16_t* const end_;
  const int length_;
  const int shift_;
  const int augmented_count_;
  std::array<Vector, kAugmentedVectors> augmented_;
  std::array<InverseEnergy, kMaxVectors> inverse_energies_;
};

struct Candidate {
  const SearchSection* section;
  int place = 0;
  int32_t criterion = 0;  // the squared product over the energy, before a left shift by `scale`
  int scale = -100;
  int32_t product = 0;
};

// The best of `count` vectors from `first` on. The first stage has no negative gains.
Candidate VrtcIlbcfix_CbSearchCore(const SearchSection& section, int first, int count, ConstSamples target,
                                   int stage) {
  std::array<int32_t, kMaxVectors> products, criteria;
  section.CorrelateFrom(first, target, std::span(products).first(count));
  if (stage == 0) {
    for (int i = 0; i < count; ++i) products[i] = std::max(products[i], 0);
  }
  const int norm = spl::NormShift32(VoctaRtcSpl_MaxAbsValueW32(products.data(), count));
  int largest_shift = 0;
  for (int i = 0; i < count; ++i) {
    const int32_t top = spl::WrapShl(products[i], norm) >> 16;
    const InverseEnergy inverse = section.inverse_energy(first + i);
    criteria[i] = ((top * top) >> 16) * inverse.value;
    // A vector with a zero criterion has no say here, or its shift would cost the others
    // precision.
    if (criteria[i] != 0) largest_shift = std::max<int>(largest_shift, inverse.shift);
  }
  for (int i = 0; i < count; ++i) {
    // Criteria can be compared only at one shift: with shifts of 20 and 18, the second loses 2
    // bits. The lower bound catches zero criteria with a larger shift.
    criteria[i] >>= std::clamp(largest_shift - section.inverse_energy(first + i).shift, 0, 16);
  }
  const int best = IndexOfMax(std::span(criteria).first(count));
  // Taken alone, product 1000 with energy 1000 gives criterion 262140625 and scale 32 - 42 + 21 =
  // 11, which is the quotient 1000 times 2^29. That factor is the same for every candidate, so
  // comparisons are unaffected.
  return {.section = &section,
          .place = first + best,
          .criterion = criteria[best],
          .scale = 32 - 2 * norm + largest_shift,
          .product = products[best]};
}

void VrtcIlbcfix_CbUpdateBestIndex(const Candidate& candidate, Candidate& best) {
  if (Exceeds(candidate.criterion, candidate.scale, best.criterion, best.scale)) best = candidate;
}

// Returns the gain in Q14.
int GainOf(const Candidate& candidate) {
  const int norm = spl::NormShift32(candidate.product);
  const InverseEnergy inverse = candidate.section->inverse_energy(candidate.place);
  // Product 1000 over energy 2000 is 32000 * 16777, shifted left by 20 and right by 15 + 21: 8191,
  // or 0.5 in Q14.
  const int64_t gain = int64_t{spl::WrapShl(candidate.product, norm) >> 16} * inverse.value;
  return static_cast<int>(std::clamp<int64_t>((gain << inverse.shift) >> (15 + norm), -kMaxGain, kMaxGain));
}

int16_t VrtcIlbcfix_GainQuant(int gain, int previous_gain, int stage) {
  const int scale = std::max(kMinGainScale, std::abs(previous_gain));
  const auto excess = [&](int index) { return scale * VrtcIlbcfix_kGain[stage][index] - gain * kUnitGain; };
  const int count = 32 >> stage;
  int index = count / 2;
  // The halving steps need a rising table. With 8 entries they lead from 4 by 2 and 1 to an odd
  // index, and the comparison below settles between that and one neighbour, a tie going to the
  // lower. An index at the top also reads the entry after it, hence the cap at the end.
  for (int step = count / 4; step > 0; step /= 2) index += excess(index) < 0 ? step : -step;
  if (excess(index) < 0) {
    index += excess(index + 1) < -excess(index);
  } else {
    index -= -excess(index - 1) <= excess(index);
  }
  return static_cast<int16_t>(std::min(index, count - 1));
}

// The vector of least error is weaker than its target. Raises the first gain, and with it the others, as far
// as the target's energy allows and to about twice.
void MatchEnergy(int32_t target_energy, int32_t coded_energy, int16_t& gain_index) {
  const int shift = 16 - std::min(spl::NormShift32(target_energy), spl::NormShift32(coded_energy));
  const int gain = VrtcIlbcfix_GainDequant(gain_index, kUnitGain, 0);
  const int32_t wanted = spl::ShiftRight(target_energy, shift) * ((gain * gain) >> 14);
  const int32_t coded = spl::ShiftRight(coded_energy, shift);
  for (int16_t i = gain_index; i < std::ssize(VrtcIlbcfix_kGainSq5Sq); ++i) {
    // The limit of twice the gain is tested on the index held so far, so the last step may pass
    // it. For a gain of 8192 and a target of 2.25 times the coded energy, squares below 2.25 *
    // 4096 = 9216 pass, which is 0.75 squared in Q14.
    if (coded * VrtcIlbcfix_kGainSq5Sq[i] < wanted && VrtcIlbcfix_kGainSq5[gain_index] < 2 * gain - 2)
      gain_index = i;
  }
}

// A block's memory and samples as the ear weighs them.
struct WeightedBlock {
  WeightedBlock(const Block& block, const Filter& weighting) {
    const int range = VrtcIlbcfix_kFilterRange[block.number];
    WithMemory<kMemoryLength + kSubframeLength> buffer;
    const Samples joined = buffer.first(range + Length(block.samples));
    std::ranges::copy(block.samples, std::copy_n(block.memory.end() - range, range, joined.begin()));
    // One run over the joined samples lets the block start from the filter state that its memory
    // leaves.
    AllPole(weighting, joined);
    std::ranges::copy(joined.first(range), memory.end() - range);
    std::ranges::copy(joined.subspan(range), target.begin());
    memory.VrtcIlbcfix_FilteredCbVecs(range, Samples(filtered.end() - range, range));

    const int largest_in_memory = Largest(joined.first(range));
    const int largest_in_target = Largest(joined.subspan(range));
    const bool silent = largest_in_memory == 0 || largest_in_target == 0;
    shift = silent ? 5 : ShiftForSquares(std::max(largest_in_memory, largest_in_target), 25);
  }

  CodebookMemory memory;
  CodebookMemory filtered;
  Vector target{};
  int shift;  // for their products
};

}  // namespace

void VrtcIlbcfix_CbSearch(const Block& block, const Filter& weighting, IlbcFrameParameters& parameters) {
  const WeightedBlock weighted(block, weighting);
  const int length = Length(block.samples);
  const Section numbering(length);
  const auto& ranges = VrtcIlbcfix_kSearchRange[block.number];
  // Inverse energies are filled for the first stage's range, so later stages must not look beyond
  // it.
  const SearchSection base(weighted.memory, length, ranges[0], weighted.shift);
  const SearchSection filtered(weighted.filtered, length, ranges[0], weighted.shift);
  int16_t* const indices = &parameters.codebook_indices[block.number * kStages];
  int16_t* const gain_indices = &parameters.gain_indices[block.number * kStages];

  Vector rest = weighted.target;
  const Samples target = std::span(rest).first(length);
  int16_t gain = kUnitGain;
  for (int stage = 0; stage < kStages; ++stage) {
    const int count = numbering.augmented + ranges[stage];
    Candidate best{.section = &base};
    VrtcIlbcfix_CbUpdateBestIndex(VrtcIlbcfix_CbSearchCore(base, 0, count, target, stage), best);
    // A place means the same lag in both sections. Best place 60 of 64 gives the window 29 to 63.
    // `count` must be at least the window, as clamp needs ordered bounds.
    const int window = std::clamp(best.place - kFilteredWindow / 2, 0, count - kFilteredWindow);
    VrtcIlbcfix_CbUpdateBestIndex(VrtcIlbcfix_CbSearchCore(filtered, window, kFilteredWindow, target, stage),
                                  best);

    // Indices number the plain vectors first, places the augmented ones: with 20 augmented and 108
    // plain, place 0 becomes 108 and place 20 becomes 0.
    const int in_section =
        best.place + (best.place < numbering.augmented ? numbering.plain : -numbering.augmented);
    indices[stage] =
        static_cast<int16_t>(in_section + (best.section == &filtered ? numbering.section_size() : 0));
    gain_indices[stage] = VrtcIlbcfix_GainQuant(GainOf(best), gain, stage);
    // The quantised gain is what gets subtracted, so its error stays in the target for the next
    // stage to reduce.
    gain = VrtcIlbcfix_GainDequant(gain_indices[stage], gain, stage);
    VrtcSpl_AddAffineVectorToVector(target.data(), best.section->vector(best.place),
                                    static_cast<int16_t>(-gain), 8192, 14, length);
  }

  Vector coded;
  // What the stages took away is the coded vector. Past the end of a shorter block both terms are
  // equal and give 0.
  for (int i = 0; i < kSubframeLength; ++i) coded[i] = static_cast<int16_t>(weighted.target[i] - rest[i]);
  MatchEnergy(Energy(weighted.target, weighted.shift), Energy(coded, weighted.shift), gain_indices[0]);
}

}  // namespace ilbc
