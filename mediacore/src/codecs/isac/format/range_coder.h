// The range coder. A CDF rises from 0 to 65535; symbol s has the interval from cdf[s] to cdf[s + 1].
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/isac/format/constants.h"

// One layer being written or read. A copy is a checkpoint to which an encoder can go back: it includes the
// bytes that a later carry changes.
struct IsacBitStream {
  IsacBitStream() = default;
  // A reader of the first 600 of these bytes. What is missing reads as 0.
  explicit IsacBitStream(std::span<const uint8_t> received);

  // The position in 16-bit words.
  int word_index() const { return position / 2; }

  std::array<uint8_t, isac::kMaxPayloadBytes> buffer = {};
  uint32_t rangeWidth = 0xFFFFFFFF;
  uint32_t rangeLow = 0;  // of a reader: the code value above the interval's low end
  int position = 0;       // the bytes written, or the index of the last one read
};

void VrtcIsac_ResetBitstream(IsacBitStream& stream);

// Writes one symbol for each CDF. Returns 0, or -kStreamFull once the stream has 400 bytes; it writes on even
// then.
int VrtcIsac_EncHistMulti(IsacBitStream& stream, std::span<const int> symbols, const uint16_t* const* cdfs);
// Returns the stream's length.
int VrtcIsac_EncTerminate(IsacBitStream& stream);

// The decoders return how many bytes the encoder had made for all symbols so far; or -2 for an interval of no
// width, -3 for a code value outside the alphabet.

// Searches from the initial indices, one step at a time.
int VrtcIsac_DecHistOneStepMulti(std::span<int> symbols, IsacBitStream& stream, const uint16_t* const* cdfs,
                                 const uint16_t* initial_indices);
// Searches by halving. Each CDF is padded with 65535 to its size, a power of two.
int VrtcIsac_DecHistBisectMulti(std::span<int> symbols, IsacBitStream& stream, const uint16_t* const* cdfs,
                                const uint16_t* sizes);

// The next two code values in Q7, on a grid of 128 that the dither shifts, under a logistic distribution. The
// envelope (Q8, never 0) is the inverse of its spread; each entry serves as many values in a row.

// A value too unlikely to have an interval is moved toward zero, also in `values`. Returns 0 or -kStreamFull.
int VrtcIsac_EncLogisticMulti2(IsacBitStream& stream, std::span<int16_t> values,
                               std::span<const uint16_t> envelope);
// Returns the length as above, or -1.
int VrtcIsac_DecLogisticMulti2(std::span<int16_t> values, IsacBitStream& stream,
                               std::span<const uint16_t> envelope, std::span<const int16_t> dither);
