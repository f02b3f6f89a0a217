// The adaptive codebook: its vectors are pieces of the excitation that has been decoded so far.
//
// Indices count through two sections, of the memory as it is and of the memory filtered. Each has first the
// vectors that end 0, 1, 2... samples before the memory does; for a whole subframe then twenty that repeat
// the last 20 to 39 samples.
#pragma once

#include <array>

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

constexpr int kMemoryLength = 147;
constexpr int kExtensionMemoryLength = 85;
constexpr int kAugmentedVectors = 20;
constexpr int kMinAugmentedLag = kSubframeLength - kAugmentedVectors;
constexpr int kMinGainScale = 1638;  // 0.1 in Q14
constexpr int kUnitGain = 16384;

using Vector = std::array<int16_t, kSubframeLength>;

// Samples, the newest last, with zeros around them for the filter.
class CodebookMemory {
 public:
  int16_t* end() { return samples_.data() + kGuard + kMemoryLength; }
  const int16_t* end() const { return samples_.data() + kGuard + kMemoryLength; }

  // The filtered memory from `distance` samples before its end on.
  void VrtcIlbcfix_FilteredCbVecs(int distance, Samples filtered) const;

 private:
  static constexpr int kGuard = 4;
  std::array<int16_t, kGuard + kMemoryLength + kGuard> samples_{};
};

// The indices of one section, for vectors of that length.
struct Section {
  explicit constexpr Section(int length)
      : plain((length == kSubframeLength ? kMemoryLength : kExtensionMemoryLength) - length + 1),
        augmented(length == kSubframeLength ? kAugmentedVectors : 0) {}
  constexpr int section_size() const { return plain + augmented; }

  int plain;
  int augmented;
};

// The last `lag` samples before `end`, and their beginning again after a short cross-fade.
Vector VrtcIlbcfix_CreateAugmentedVec(int lag, const int16_t* end);

Vector VrtcIlbcfix_GetCbVec(const CodebookMemory& memory, int index, int length);

// Returns a stage's gain in Q14. It is coded relative to that of the stage before.
int16_t VrtcIlbcfix_GainDequant(int index, int previous_gain, int stage);

// Sets `vector` to the sum of the three stages' vectors.
void VrtcIlbcfix_CbConstruct(const CodebookMemory& memory, const int16_t* indices,
                             const int16_t* gain_indices, Samples vector);

}  // namespace ilbc
