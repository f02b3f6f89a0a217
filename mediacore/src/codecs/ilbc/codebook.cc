/*
 * Rebuilds excitation from codebook indices and gains. CbConstruct goes through the stages, takes
 * each one's gain from GainDequant and its vector from GetCbVec, and adds up the products.
 * GetCbVec reads the memory directly or through the filter, and has the vectors with short lags
 * completed by repetition.
 */
#include "codecs/ilbc/codebook.h"

#include <cstdlib>
#include <iterator>

#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

constexpr int kFadeLength = std::size(VrtcIlbcfix_kAlpha);

// The last samples before `end`, fading into those a lag earlier.
void VrtcIlbcfix_InterpolateSamples(int lag, const int16_t* end, int16_t* junction) {
  for (int i = 0; i < kFadeLength; ++i) {
    const int leaving = (VrtcIlbcfix_kAlpha[kFadeLength - 1 - i] * end[i - kFadeLength]) >> 15;
    const int entering = (VrtcIlbcfix_kAlpha[i] * end[i - kFadeLength - lag]) >> 15;
    junction[i] = static_cast<int16_t>(leaving + entering);
  }
}

}  // namespace

void CodebookMemory::VrtcIlbcfix_FilteredCbVecs(int distance, Samples filtered) const {
  // The input starts kGuard samples late to make up for the filter's delay. For the vector at the
  // very end of the memory, the newest sample read is thus end()[3], the last zero of the guard.
  VrtcSpl_FilterMAFastQ12(end() - distance + kGuard, filtered.data(), VrtcIlbcfix_kCbFiltersRev,
                          std::size(VrtcIlbcfix_kCbFiltersRev), Length(filtered));
}

// The lag must be at least 20, or the second copy would read beyond `end`, and kFadeLength more
// samples must lie before those of the lag. The fade replaces the end of the first copy, so that
// it leads into the repetition.
Vector VrtcIlbcfix_CreateAugmentedVec(int lag, const int16_t* end) {
  Vector vector;
  std::copy_n(end - lag, lag, vector.begin());
  std::copy_n(end - lag, kSubframeLength - lag, vector.begin() + lag);
  VrtcIlbcfix_InterpolateSamples(lag, end, &vector[lag - kFadeLength]);
  return vector;
}

// For 40 samples there are 147 - 40 + 1 = 108 plain vectors and 20 augmented ones, 128 in a
// section. Index 110 is augmented with lag 22; index 130 is place 2 of the filtered section, 42
// samples before the end. A shorter vector is filled up with zeros.
Vector VrtcIlbcfix_GetCbVec(const CodebookMemory& memory, int index, int length) {
  const Section section(length);
  const bool filtered = index >= section.section_size();
  const int place = index % section.section_size();
  const auto fetch = [&](int distance, Samples samples) {
    if (filtered) return memory.VrtcIlbcfix_FilteredCbVecs(distance, samples);
    std::copy_n(memory.end() - distance, samples.size(), samples.begin());
  };
  if (place < section.plain) {
    Vector vector{};
    fetch(place + length, std::span(vector).first(length));
    return vector;
  }
  const int lag = kMinAugmentedLag + place - section.plain;
  std::array<int16_t, kSubframeLength + kFadeLength> last;
  fetch(lag + kFadeLength, std::span(last).first(lag + kFadeLength));
  return VrtcIlbcfix_CreateAugmentedVec(lag, last.data() + lag + kFadeLength);
}

// Only the size of the previous gain counts, and at least 0.1 of it, so that a stage near zero
// doesn't silence those after it.
int16_t VrtcIlbcfix_GainDequant(int index, int previous_gain, int stage) {
  const int scale = std::max(kMinGainScale, std::abs(previous_gain));
  return static_cast<int16_t>((scale * VrtcIlbcfix_kGain[stage][index] + 8192) >> 14);
}

void VrtcIlbcfix_CbConstruct(const CodebookMemory& memory, const int16_t* indices,
                             const int16_t* gain_indices, Samples vector) {
  std::array<int32_t, kSubframeLength> sums;
  // Half of the final divisor, 1 << 14, so that the shift at the end rounds.
  sums.fill(8192);
  int16_t gain = kUnitGain;
  for (int stage = 0; stage < kStages; ++stage) {
    // Each gain is the scale for the next, so the stages must be taken in order.
    gain = VrtcIlbcfix_GainDequant(gain_indices[stage], gain, stage);
    const Vector part = VrtcIlbcfix_GetCbVec(memory, indices[stage], Length(vector));
    for (int i = 0; i < kSubframeLength; ++i) sums[i] = spl::WrapAdd(sums[i], gain * part[i]);
  }
  for (size_t i = 0; i < vector.size(); ++i) vector[i] = static_cast<int16_t>(sums[i] >> 14);
}

}  // namespace ilbc
