// The modulated lapped transform. It keeps the energy, and its inverse gives the sound back one frame later.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/g7221c/tables.h"

namespace g7221c {

constexpr int kMaxFrameLength = 640;

struct Spectrum {
  std::array<int16_t, kMaxFrameLength> coefficients{};
  int magnitude_shift = 0;  // 2 to the power of this is how many times too large they are
};

// The orthonormal DCT-IV in place, which is its own inverse. Values may have 24 bits with their sign.
void dct_type_iv(const TransformTables& tables, std::span<int32_t> values);

// `history` holds the frame before, and takes this one.
Spectrum samples_to_rmlt_coefs(const TransformTables& tables, std::span<const int16_t> samples,
                               std::span<int16_t> history);

// `overlap` carries half as many values as a frame has from one call to the next.
void rmlt_coefs_to_samples(const TransformTables& tables, const Spectrum& spectrum,
                           std::span<int32_t> overlap, std::span<int16_t> samples);

}  // namespace g7221c
