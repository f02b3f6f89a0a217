#pragma once

#include <cstdint>
#include <span>

namespace g7221c {

// --- The transform ---

struct Complex {
  int32_t re;
  int32_t im;
};

// The tables for one frame length N.
struct TransformTables {
  std::span<const int16_t> window;    // Q15: the rising half, N values
  std::span<const Complex> rotation;  // Q30: (2 / N)^(1/4) e^(-i pi (n + 1/8) / N), N / 2 values
  std::span<const Complex> roots;     // Q30: e^(-2 pi i n / (N / 2)), N / 2 values
};
extern const TransformTables kTransform14kHz;  // 640 samples
extern const TransformTables kTransform7kHz;   // 320 samples

// --- Powers of the regions ---

constexpr int kMinPower = -15;
constexpr int kMaxPower = 24;
constexpr int kPowers = kMaxPower - kMinPower + 1;
constexpr int kMinPowerStep = -16;  // from a region to the next
constexpr int kMaxPowerStep = 15;
constexpr int kPowerSteps = kMaxPowerStep - kMinPowerStep + 1;

// The level 2^((power + 10) / 2), from kMinPower on.
extern const int32_t int_region_standard_deviation_table[kPowers];  // Q12
extern const int32_t standard_deviation_inverse_table[kPowers];     // Q28

// Where the bits 0 and 1 lead: to another node if positive, else to minus the symbol.
using TreeNode = int16_t[2];

extern const uint8_t differential_region_power_bits[kPowerSteps];
extern const uint16_t differential_region_power_codes[kPowerSteps];
extern const int16_t differential_region_power_decoder_tree[kPowerSteps - 1][2];

// --- Categories, from the finest ---

constexpr int kCodedCategories = 7;
constexpr int kNoiseCategory = 7;  // nothing of such a region is sent
constexpr int kMaxWordBits = 16;
constexpr int kMaxMagnitude = 36;

extern const int16_t step_size_inverse_table[kCodedCategories];  // Q12, steps in a region's level
extern const int16_t int_dead_zone[kCodedCategories];            // Q15 of a step, added before rounding down
extern const int16_t max_bin[kCodedCategories];
extern const int32_t max_bin_plus_one_inverse[kCodedCategories];  // Q16, rounded up
extern const int16_t vector_dimension[kCodedCategories];
extern const int16_t expected_bits_table[kNoiseCategory + 1];  // of a region

// A vector's symbol has its magnitudes as digits to the base max_bin + 1, the first one highest.
extern const std::span<const uint8_t> table_of_bitcount_tables[kCodedCategories];
extern const std::span<const uint16_t> table_of_code_tables[kCodedCategories];
extern const TreeNode* const table_of_decoder_tables[kCodedCategories];

// What a decoder puts in place of each magnitude, in Q12 of the region's level. For magnitude 0 that is
// noise, whose signs come from the generator.
extern const int16_t mlt_quant_centroid[kNoiseCategory + 1][kMaxMagnitude + 1];

}  // namespace g7221c
