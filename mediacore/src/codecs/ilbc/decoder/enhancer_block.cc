#include "codecs/ilbc/decoder/enhancer_block.h"

#include <cstdlib>
#include <iterator>

#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

// Positions are in quarter samples.
constexpr int kPhases = 4;
constexpr int kHalfBlock = kPhases * kEnhancerBlockLength / 2;
constexpr int kTaps = std::size(VrtcIlbcfix_kEnhPolyPhaser[0]);
constexpr int kSlack = 2;  // samples to either side in which a segment is sought
constexpr int kShifts = 2 * kSlack + 1;
constexpr int kNeighbours = std::size(VrtcIlbcfix_kEnhWt);

int VrtcIlbcfix_NearestNeighbor(ConstSamples places, int place) {
  const auto distance = [&](int other) { return std::abs(other - place); };
  return static_cast<int>(std::ranges::min_element(places, {}, distance) - places.begin());
}

// The correlations of the block with `region` at each of its shifts along that, brought to 16 bits.
std::array<int16_t, kShifts> VrtcIlbcfix_MyCorr(ConstSamples region, ConstSamples block) {
  const int count = Length(region) - Length(block) + 1;
  std::array<int32_t, kShifts> products{};
  Correlate(block, region.data(), 1, std::max(0, 2 * spl::BitSize(Largest(region)) - 26),
            std::span(products).first(count));
  std::array<int16_t, kShifts> reduced;
  VrtcSpl_VectorBitShiftW32ToW16(reduced.data(), kShifts, products.data(),
                                 ShiftToFit(VoctaRtcSpl_MaxAbsValueW32(products.data(), count), 15));
  return reduced;
}

std::array<int32_t, kPhases * kShifts> VrtcIlbcfix_EnhUpsample(const std::array<int16_t, kShifts>& values) {
  std::array<int32_t, kPhases * kShifts> fine{};
  for (int i = 0; i < kShifts; ++i) {
    for (int j = std::max(0, i - kTaps / 2); j <= std::min(kShifts - 1, i + kTaps / 2); ++j) {
      for (int phase = 0; phase < kPhases; ++phase) {
        fine[kPhases * i + phase] += VrtcIlbcfix_kEnhPolyPhaser[phase][i + kTaps / 2 - j] * values[j];
      }
    }
  }
  return fine;
}

// The block that begins at `position`; outside the buffer stand zeros.
EnhancerBlock SegmentAt(ConstSamples buffer, int position) {
  const int whole = (position + kPhases - 1) / kPhases;
  const int first = whole - kTaps / 2;
  std::array<int16_t, kEnhancerBlockLength + kTaps - 1> input{};
  const int from = std::max(first, 0);
  const int to = std::min<int>(first + std::ssize(input), Length(buffer));
  std::ranges::copy(buffer.subspan(from, to - from), &input[from - first]);

  std::array<int16_t, kTaps> taps;
  std::ranges::reverse_copy(VrtcIlbcfix_kEnhPolyPhaser[kPhases * whole - position], taps.begin());
  EnhancerBlock segment;
  VrtcSpl_FilterMAFastQ12(&input[kTaps - 1], segment.data(), taps.data(), kTaps, kEnhancerBlockLength);
  return segment;
}

// Adds the segment near `estimate` that is most like the block. Returns the position to go on from.
int VrtcIlbcfix_Refiner(ConstSamples buffer, ConstSamples block, int estimate, int16_t weight,
                        EnhancerBlock& surround) {
  const int rounded = (estimate - 2) >> 2;
  const int start = std::max(0, rounded - kSlack);
  const int count = std::min(rounded + kSlack, Length(buffer) - kEnhancerBlockLength - 1) - start + 1;
  const auto fine = VrtcIlbcfix_EnhUpsample(
      VrtcIlbcfix_MyCorr(buffer.subspan(start, count + kEnhancerBlockLength - 1), block));
  const int position = kPhases * start + IndexOfMax(std::span(fine).first(kPhases * count));
  VrtcSpl_AddAffineVectorToVector(surround.data(), SegmentAt(buffer, position).data(), weight, 32768, 16,
                                  kEnhancerBlockLength);
  return position + kPhases;
}

// The weighted sum of the segments whole periods before and after the block, as far as the buffer has them.
EnhancerBlock VrtcIlbcfix_GetSyncSeq(ConstSamples buffer, int start, const Periods& periods) {
  constexpr int kMargin = kPhases * kSlack;
  EnhancerBlock surround{};
  const auto refine = [&](int estimate, int neighbour) {
    return VrtcIlbcfix_Refiner(buffer, buffer.subspan(start, kEnhancerBlockLength), estimate,
                               VrtcIlbcfix_kEnhWt[neighbour], surround);
  };

  int position = kPhases * start;
  int block = VrtcIlbcfix_NearestNeighbor(VrtcIlbcfix_kEnhPlocs, position + kHalfBlock - 2);
  for (int neighbour = kNeighbours - 1; neighbour >= 0; --neighbour) {
    position -= periods[block];
    block = VrtcIlbcfix_NearestNeighbor(VrtcIlbcfix_kEnhPlocs, position + kHalfBlock - periods[block]);
    if (position >= kMargin) position = refine(position, neighbour);
  }

  // A block's period leads to it from a period before.
  Periods origins;
  for (int i = 0; i < kEnhancerBlocks; ++i)
    origins[i] = static_cast<int16_t>(VrtcIlbcfix_kEnhPlocs[i] - periods[i]);
  position = kPhases * start;
  for (int neighbour = kNeighbours - 1; neighbour >= 0; --neighbour) {
    position += periods[VrtcIlbcfix_NearestNeighbor(origins, position + kHalfBlock)];
    if (position + 2 * kHalfBlock + kMargin < kPhases * Length(buffer))
      position = refine(position, neighbour);
  }
  return surround;
}

// The energies of the block and of its surround, and their product, all after a right shift by `shift`.
struct Products {
  int shift;
  int32_t block;
  int32_t surround;
  int32_t mixed;
};

Products ProductsOf(ConstSamples block, ConstSamples surround) {
  const int shift = std::max(0, 2 * spl::BitSize(std::max(Largest(block), Largest(surround))) - 26);
  const auto energy = [&](ConstSamples samples) {
    const int32_t sum = Energy(samples, shift);
    return sum < 0 ? spl::kMax32 : sum;
  };
  return {shift, energy(block), energy(surround), Dot(surround, block.data(), shift)};
}

// Writes the surround at the block's level. Returns false if that is too far from the block.
bool VrtcIlbcfix_Smooth_odata(ConstSamples block, ConstSamples surround, const Products& w,
                              EnhancerBlock& result) {
  constexpr int kAllowedError = 819;  // 0.05 in Q14
  const int norm = 31 - std::max(spl::BitSize(w.block), spl::BitSize(w.surround));
  const int32_t block_energy = spl::WrapShl(w.block, norm);
  const int32_t surround_energy = spl::ShiftRight(w.surround, 16 - norm);
  const int32_t gain =
      surround_energy > 64 ? VrtcSpl_SqrtFloor((block_energy / surround_energy) << 6) : 1;  // Q11

  int64_t error = 0;
  for (int i = 0; i < kEnhancerBlockLength; ++i) {
    result[i] = spl::Sat16((gain * surround[i] + 1024) >> 11);
    const int32_t difference = (block[i] - result[i]) >> 3;
    error += difference * difference;
  }
  const int shift = 6 - w.shift + norm;
  return error <= (shift > 31 ? 0 : (kAllowedError * (block_energy >> 14)) >> shift);
}

struct Mix {
  int16_t surround = 0;   // Q9
  int16_t block = 16384;  // Q14
};

// Mixes in as much of the surround as the allowed error takes, at the block's energy.
Mix ConstrainedMix(const Products& w) {
  constexpr int32_t kErrorTerm = 848256041;   // 0.05 - 0.05^2 / 4 in Q34
  constexpr int32_t kBlockTerm = 1046898278;  // 1 - 0.05 / 2 in Q30
  const int32_t block_energy = std::max(w.block, 1);
  const int block_bits = spl::BitSize(w.block);
  const int scale = std::max(block_bits, spl::BitSize(w.surround)) - 15;
  const int64_t w00 = spl::ShiftRight(block_energy, scale);
  const int64_t w11 = spl::ShiftRight(w.surround, scale);
  const int64_t w10 = spl::ShiftRight(w.mixed, scale);
  // Q16: the part of the surround that isn't in the block, over the block.
  const auto novelty = static_cast<int32_t>(
      w00 * w00 > 65536 ? std::max<int64_t>(0, w11 * w00 - w10 * w10) / ((w00 * w00) >> 16) : 65536);
  if (novelty <= 7 || w.mixed <= 0) return {};
  const int excess = ShiftToFit(novelty, 15);
  const int32_t a = VrtcSpl_SqrtFloor((kErrorTerm >> excess) / (novelty >> excess));

  const int mixed_bits = spl::BitSize(w.mixed);
  const int further = std::max(0, block_bits - (mixed_bits - 10) - 15);
  const int32_t numerator = (w.mixed << (31 - mixed_bits)) >> further;
  const int32_t denominator = spl::ShiftRight(block_energy, mixed_bits - 10 + further);
  if (numerator <= 0 || denominator <= 0) return {};
  const int32_t share = numerator / denominator;  // Q21: of the block in the surround
  const int32_t b = spl::BitSize(share) + spl::BitSize(a) > 31 ? 0 : (kBlockTerm - a * share) >> 16;
  return {static_cast<int16_t>(a), static_cast<int16_t>(b)};
}

EnhancerBlock VrtcIlbcfix_Smooth(ConstSamples block, ConstSamples surround) {
  const Products products = ProductsOf(block, surround);
  EnhancerBlock result;
  if (VrtcIlbcfix_Smooth_odata(block, surround, products, result)) return result;
  const Mix mix = ConstrainedMix(products);
  VrtcSpl_ScaleAndAddVectors(surround.data(), mix.surround, 9, block.data(), mix.block, 14, result.data(),
                             kEnhancerBlockLength);
  return result;
}

}  // namespace

EnhancerBlock VrtcIlbcfix_Enhancer(ConstSamples buffer, int start, const Periods& periods) {
  return VrtcIlbcfix_Smooth(buffer.subspan(start, kEnhancerBlockLength),
                            VrtcIlbcfix_GetSyncSeq(buffer, start, periods));
}

}  // namespace ilbc
