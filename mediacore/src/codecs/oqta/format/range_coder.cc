#include "codecs/oqta/format/range_coder.h"

#include <algorithm>
#include <bit>

namespace oqta {
namespace {

// `range` has 16 bits and stands for the upper half of a 32-bit width, so a symbol's interval is a plain
// product. Widths below this shift bytes out, which keeps at least 8 bits of precision for the next symbol.
constexpr uint32_t kMinWidth = 1u << 24;

void PropagateCarry(RangeCoder& coder) {
  for (int i = coder.index - 1; i >= 0 && ++coder.buffer[i] == 0; --i) {
  }
}

void AddToBase(RangeCoder& coder, uint32_t offset) {
  coder.base += offset;
  if (coder.base < offset) PropagateCarry(coder);
}

// How many bits after the whole bytes name the interval, whatever bits follow them.
int TailBits(const RangeCoder& coder) { return 18 - std::bit_width(coder.range); }

}  // namespace

void OQTA_range_enc_init(RangeCoder& coder) {
  coder.buffer_length = kMaxRangeCodedBytes;
  coder.index = 0;
  coder.base = 0;
  coder.range = 65535;
  coder.error = kRangeCoderOk;
}

void OQTA_range_encoder(RangeCoder& coder, int symbol, Cdf cdf) {
  if (coder.error) return;
  if (symbol < 0 || symbol + 1 >= static_cast<int>(cdf.size())) {
    coder.error = kSymbolOutOfRange;
    return;
  }
  const uint32_t low = coder.range * cdf[symbol];
  uint32_t width = coder.range * cdf[symbol + 1] - low;
  if (cdf[symbol + 1] <= cdf[symbol]) {
    coder.error = kZeroIntervalWidth;
    return;
  }
  AddToBase(coder, low);
  for (; width < kMinWidth; width <<= 8) {
    if (coder.index >= coder.buffer_length) {
      coder.error = kWriteBeyondBuffer;
      return;
    }
    coder.buffer[coder.index++] = static_cast<uint8_t>(coder.base >> 24);
    coder.base <<= 8;
  }
  coder.range = width >> 16;
}

void OQTA_range_enc_wrap_up(RangeCoder& coder) {
  if (coder.error) return;
  const int bits = TailBits(coder);
  const uint32_t unused = (1u << (32 - bits)) - 1;
  // The first multiple of 2^(32 - bits) in the interval: everything that starts like it lies inside.
  AddToBase(coder, unused);
  const uint32_t code = coder.base | unused;
  const int tail_bytes = (bits + 7) / 8;
  if (coder.index + tail_bytes > coder.buffer_length) {
    coder.error = kWriteBeyondBuffer;
    return;
  }
  for (int i = 0; i < tail_bytes; ++i) {
    coder.buffer[coder.index + i] = static_cast<uint8_t>(code >> (24 - 8 * i));
  }
}

void OQTA_range_dec_init(RangeCoder& coder, std::span<const uint8_t> payload) {
  coder.index = 0;
  coder.base = 0;
  coder.range = 65535;
  coder.error = kRangeCoderOk;
  coder.buffer_length = 0;
  if (payload.size() > kMaxRangeCodedBytes) {
    coder.error = kPayloadTooLong;
    return;
  }
  coder.buffer_length = static_cast<int32_t>(payload.size());
  std::copy(payload.begin(), payload.end(), coder.buffer.begin());
  for (int i = 0; i < 4; ++i) {
    coder.base = coder.base << 8 | (i < coder.buffer_length ? coder.buffer[i] : 0u);
  }
}

int OQTA_range_decoder(RangeCoder& coder, Cdf cdf) {
  if (coder.error) return 0;
  const uint32_t range = coder.range;
  const uint32_t base = coder.base;
  if (base >= range * cdf.back()) {
    coder.error = kSymbolOutOfRange;
    return 0;
  }
  const auto next = std::partition_point(cdf.begin() + 1, cdf.end() - 1,
                                         [=](uint32_t start) { return range * start <= base; });
  const int symbol = static_cast<int>(next - cdf.begin()) - 1;
  const uint32_t low = range * cdf[symbol];
  uint32_t width = range * *next - low;
  coder.base = base - low;
  for (; width < kMinWidth; width <<= 8) {
    const int next_byte = coder.index++ + 4;
    coder.base = coder.base << 8 | (next_byte < coder.buffer_length ? coder.buffer[next_byte] : 0u);
  }
  coder.range = width >> 16;
  // What the new range rounded off isn't reached by any encoder.
  if (coder.base >> 16 >= coder.range) coder.error = kSymbolOutOfRange;
  return symbol;
}

int OQTA_range_coder_get_length(const RangeCoder& coder, int* bytes) {
  const int bits = 8 * coder.index + TailBits(coder);
  *bytes = (bits + 7) / 8;
  return bits;
}

void OQTA_range_coder_check_after_decoding(RangeCoder& coder) {
  if (coder.error) return;
  int bytes = 0;
  const int bits = OQTA_range_coder_get_length(coder, &bytes);
  const int unused = 0xFF >> (((bits - 1) & 7) + 1);
  if (bytes > coder.buffer_length || (coder.buffer[bytes - 1] & unused) != unused) coder.error = kCheckFailed;
}

}  // namespace oqta
