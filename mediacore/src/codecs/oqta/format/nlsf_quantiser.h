#pragma once

#include <cstdint>
#include <span>

#include "codecs/oqta/tables.h"

namespace oqta {

struct NlsfSearch {
  std::span<const int32_t> weights_Q6;
  int32_t rate_weight_Q15 = 0;         // what a bit costs in weighted error
  int32_t fluctuation_weight_Q16 = 0;  // what a change since the previous frame costs; 0 right after a reset
  std::span<const int32_t> previous_nlsf_Q15;
  int survivors = 1;  // candidates that each stage hands to the next
};

// Finds a vector for each stage of the codebook; `nlsf_Q15` becomes what the decoder will make of them.
void OQTA_NLSF_MSVQ_encode_FIX(std::span<int> indices, std::span<int32_t> nlsf_Q15,
                               const NlsfCodebook& codebook, const NlsfSearch& search);
void OQTA_NLSF_MSVQ_decode(std::span<int32_t> nlsf_Q15, const NlsfCodebook& codebook,
                           std::span<const int> indices);

}  // namespace oqta
