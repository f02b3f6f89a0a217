#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/limits.h"

namespace oqta {

// Cumulative probabilities of a symbol: entry s is where the interval of s starts. They rise from 0 to 65535;
// a symbol whose interval is empty can't be coded.
using Cdf = std::span<const uint16_t>;

enum RangeCoderError {
  kRangeCoderOk = 0,
  kWriteBeyondBuffer = -1,
  kSymbolOutOfRange = -2,
  kZeroIntervalWidth = -4,
  kCheckFailed = -5,
  kPayloadTooLong = -8,
};

// State of one payload, being written or read. After the first error every further call does nothing (and
// decodes 0), so that callers check `error` once, at the end.
struct RangeCoder {
  int32_t buffer_length = 0;
  int32_t index = 0;   // whole bytes that were shifted out of `base`
  uint32_t base = 0;   // encoder: low end of the interval; decoder: how far the code lies above it
  uint32_t range = 0;  // width of the interval; 65536 would be one unit of the byte before `base`
  int32_t error = kRangeCoderOk;
  std::array<uint8_t, kMaxRangeCodedBytes> buffer{};
};

void OQTA_range_enc_init(RangeCoder& coder);
void OQTA_range_encoder(RangeCoder& coder, int symbol, Cdf cdf);
// Writes the last bytes: as few as name the interval, their unused bits 1. The payload is the buffer's first
// OQTA_range_coder_get_length bytes.
void OQTA_range_enc_wrap_up(RangeCoder& coder);

void OQTA_range_dec_init(RangeCoder& coder, std::span<const uint8_t> payload);
int OQTA_range_decoder(RangeCoder& coder, Cdf cdf);
// To be called after the last symbol: sets the error of a payload that ended early or wasn't wrapped up.
void OQTA_range_coder_check_after_decoding(RangeCoder& coder);

// Bits written or read so far; `bytes` is what they fill.
int OQTA_range_coder_get_length(const RangeCoder& coder, int* bytes);

}  // namespace oqta
