/*
 * Turns symbols into an ever narrower interval and back. The encoders go through WriteInterval,
 * which moves rangeLow up, shrinks rangeWidth and sends out top bytes; VrtcIsac_EncTerminate comes
 * last. The decoders load four bytes in BeginReading, find the interval that holds the code value
 * and take its low end off rangeLow in TakeInterval. Both sides share Scale and Logistic and must
 * round alike, or they part at the next symbol. All state is in the stream, so table symbols and
 * logistic values can follow each other in it.
 */
#include "codecs/isac/format/range_coder.h"

#include <algorithm>
#include <utility>

#include "codecs/isac/format/logistic_model.h"

using namespace isac;

namespace {

// At this width or more, one step of a CDF scales to at least 256, so a symbol with a nonempty
// step keeps a width above 0.
constexpr uint32_t kMinWidth = 1 << 24;
constexpr uint16_t kCdfEnd = 65535;
constexpr int kStep = 128;  // between two values of the logistic coder

constexpr int kEqualBoundaries = -1;
constexpr int kNoWidth = -2;
constexpr int kOutsideAlphabet = -3;

uint32_t Scale(const IsacBitStream& stream, uint32_t cumulative) {
  return static_cast<uint32_t>(uint64_t{stream.rangeWidth} * cumulative >> 16);
}

// True from 2^25 on. Ending adds 2^24 and keeps one byte; whatever bytes follow add less than
// another 2^24, so the code value stays inside the interval.
bool EndsInOneByte(const IsacBitStream& stream) { return stream.rangeWidth > 0x01FFFFFF; }

void AddWithCarry(IsacBitStream& stream, uint32_t offset) {
  stream.rangeLow += offset;
  // A sum smaller than what was added has wrapped. The carry then goes into the bytes already
  // written and on through each 0xFF.
  if (stream.rangeLow >= offset) return;
  for (int i = stream.position - 1; i >= 0; --i) {
    if (++stream.buffer[i] != 0) break;
  }
}

void WriteTopByte(IsacBitStream& stream) {
  if (stream.position < kMaxPayloadBytes) stream.buffer[stream.position++] = stream.rangeLow >> 24;
  stream.rangeLow <<= 8;
}

// Returns false if a byte written brings the stream to its greatest length.
bool WriteInterval(IsacBitStream& stream, uint32_t low, uint32_t high) {
  // Taken before rangeWidth changes, as both bounds scale the old width. The + 1 leaves out the
  // low bound itself, because the reader tests for "greater than". From the full width, 0 to 32768
  // gives offset 1 and width 0x7FFFFFFE.
  const uint32_t offset = Scale(stream, low) + 1;
  stream.rangeWidth = Scale(stream, high) - offset;
  AddWithCarry(stream, offset);
  bool fits = true;
  for (; stream.rangeWidth < kMinWidth; stream.rangeWidth <<= 8) {
    WriteTopByte(stream);
    fits = stream.position < kMaxStreamBytes;
  }
  return fits;
}

void ReadByte(IsacBitStream& stream) {
  ++stream.position;
  stream.rangeLow =
      stream.rangeLow << 8 | (stream.position < kMaxPayloadBytes ? stream.buffer[stream.position] : 0);
}

void BeginReading(IsacBitStream& stream) {
  // Position 0 means that nothing is loaded yet. Loading leaves it at 3, so later calls on the
  // stream do nothing.
  if (stream.position != 0) return;
  stream.rangeLow = stream.buffer[0];
  while (stream.position < 3) ReadByte(stream);
}

// The bounds are scaled. Returns false if nothing is left between them, which no encoder causes.
bool TakeInterval(IsacBitStream& stream, uint32_t low, uint32_t high) {
  // The callers have found low < rangeLow <= high, so neither subtraction wraps.
  stream.rangeLow -= low + 1;
  stream.rangeWidth = high - low - 1;
  // Has to come before the loop, which would shift a zero for ever. The zero stays in the stream
  // and makes ReadSymbols refuse it from then on.
  if (stream.rangeWidth == 0) return false;
  for (; stream.rangeWidth < kMinWidth; stream.rangeWidth <<= 8) ReadByte(stream);
  return true;
}

// The reader runs three bytes ahead of the writer, which ends with one byte or two. If no byte was
// needed after the first four, a wide interval gives 3 - 2 = 1.
int LengthRead(const IsacBitStream& stream) { return stream.position - (EndsInOneByte(stream) ? 2 : 1); }

// find(i, is_above) gives the entry of the i-th CDF after which the code value lies, or -1.
int ReadSymbols(std::span<int> symbols, IsacBitStream& stream, const uint16_t* const* cdfs,
                const auto& find) {
  if (stream.rangeWidth == 0) return kNoWidth;
  BeginReading(stream);
  for (size_t i = 0; i < symbols.size(); ++i) {
    const uint16_t* cdf = cdfs[i];
    const int symbol = find(i, [&](int entry) { return stream.rangeLow > Scale(stream, cdf[entry]); });
    // The scaled 65535 lies below the full width, so a code value can fall past the last symbol; a
    // code value of 0 falls before the first.
    if (symbol < 0 || cdf[symbol] == kCdfEnd) return kOutsideAlphabet;
    if (!TakeInterval(stream, Scale(stream, cdf[symbol]), Scale(stream, cdf[symbol + 1]))) return kNoWidth;
    symbols[i] = symbol;
  }
  return LengthRead(stream);
}

// Searches outward from the likeliest value.
bool ReadLogistic(IsacBitStream& stream, int envelope, int dither, int16_t& value) {
  const auto scaled = [&](int boundary) { return Scale(stream, Logistic(int64_t{boundary} * envelope)); };
  // The grid runs through -dither: for a dither of 30 it holds -158, -30 and 98.
  int candidate = -dither;
  uint32_t low = scaled(candidate - kStep / 2);
  uint32_t high = scaled(candidate + kStep / 2);
  while (stream.rangeLow > high) {
    candidate += kStep;
    low = std::exchange(high, scaled(candidate + kStep / 2));
    // Equal bounds mean that the distribution has run out, and more steps would never reach the
    // code value.
    if (low == high) return false;
  }
  while (stream.rangeLow <= low) {
    if (low == high) return false;
    candidate -= kStep;
    high = std::exchange(low, scaled(candidate - kStep / 2));
  }
  value = static_cast<int16_t>(candidate);
  return TakeInterval(stream, low, high);
}

}  // namespace

IsacBitStream::IsacBitStream(std::span<const uint8_t> received) {
  std::copy_n(received.begin(), std::min(received.size(), buffer.size()), buffer.begin());
}

void VrtcIsac_ResetBitstream(IsacBitStream& stream) {
  // The buffer keeps its old bytes; new ones overwrite them from the start.
  stream.rangeWidth = 0xFFFFFFFF;
  stream.rangeLow = 0;
  stream.position = 0;
}

int VrtcIsac_EncHistMulti(IsacBitStream& stream, std::span<const int> symbols, const uint16_t* const* cdfs) {
  for (size_t i = 0; i < symbols.size(); ++i)
    WriteInterval(stream, cdfs[i][symbols[i]], cdfs[i][symbols[i] + 1]);
  return stream.position < kMaxStreamBytes ? 0 : -kStreamFull;
}

int VrtcIsac_EncTerminate(IsacBitStream& stream) {
  const bool one_byte = EndsInOneByte(stream);
  AddWithCarry(stream, one_byte ? 0x01000000 : 0x00010000);
  WriteTopByte(stream);
  if (!one_byte) WriteTopByte(stream);
  return stream.position;
}

int VrtcIsac_DecHistOneStepMulti(std::span<int> symbols, IsacBitStream& stream, const uint16_t* const* cdfs,
                                 const uint16_t* initial_indices) {
  return ReadSymbols(symbols, stream, cdfs, [&](size_t i, const auto& is_above) {
    int entry = initial_indices[i];
    // The way up stops on 65535, before entry + 1 could leave the CDF, and ReadSymbols refuses
    // that entry. The way down can end at -1.
    if (is_above(entry)) {
      while (cdfs[i][entry] != kCdfEnd && is_above(entry + 1)) ++entry;
      return entry;
    }
    do --entry;
    while (entry >= 0 && !is_above(entry));
    return entry;
  });
}

int VrtcIsac_DecHistBisectMulti(std::span<int> symbols, IsacBitStream& stream, const uint16_t* const* cdfs,
                                const uint16_t* sizes) {
  return ReadSymbols(symbols, stream, cdfs, [&](size_t i, const auto& is_above) {
    // With size 8 the search starts at 3 and moves by 2, then by 1. For symbol 4 it visits 3, 5
    // and 4, and the last test keeps 4.
    int entry = sizes[i] / 2 - 1;
    for (int step = sizes[i] / 4; step > 0; step /= 2) entry += is_above(entry) ? step : -step;
    return is_above(entry) ? entry : entry - 1;
  });
}

int VrtcIsac_EncLogisticMulti2(IsacBitStream& stream, std::span<int16_t> values,
                               std::span<const uint16_t> envelope) {
  const size_t group = values.size() / envelope.size();
  for (size_t cell = 0; cell < envelope.size(); ++cell) {
    const auto cumulative = [&](int boundary) { return Logistic(int64_t{boundary} * envelope[cell]); };
    for (int16_t& value : values.subspan(cell * group, group)) {
      // Goes on while the boundaries are less than 2 apart. Steps of 128 keep the value on the
      // grid that its dither gave it.
      while (cumulative(value - kStep / 2) + 1 >= cumulative(value + kStep / 2))
        value += value > 0 ? -kStep : kStep;
      if (!WriteInterval(stream, cumulative(value - kStep / 2), cumulative(value + kStep / 2)))
        return -kStreamFull;
    }
  }
  return 0;
}

int VrtcIsac_DecLogisticMulti2(std::span<int16_t> values, IsacBitStream& stream,
                               std::span<const uint16_t> envelope, std::span<const int16_t> dither) {
  BeginReading(stream);
  const size_t group = values.size() / envelope.size();
  for (size_t cell = 0; cell < envelope.size(); ++cell) {
    for (size_t k = cell * group; k < (cell + 1) * group; ++k) {
      // Needs the encoder's envelope and the dither behind its values; with others the boundaries
      // differ and all later values go wrong.
      if (!ReadLogistic(stream, envelope[cell], dither[k], values[k])) return kEqualBoundaries;
    }
  }
  return LengthRead(stream);
}
