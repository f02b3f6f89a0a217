/*
 * Sends random symbols through the range coder and back, then probes the payload's size and the
 * coder's errors. A payload tells neither how many symbols it holds nor which tables they used, so
 * encoding and decoding walk the same list of Symbol in the same order.
 */
#include "codecs/oqta/format/range_coder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace oqta {
namespace {

constexpr uint16_t kEven[] = {0, 32768, 65535};
constexpr uint16_t kSkewed[] = {0, 65471, 65503, 65535};
constexpr uint16_t kFive[] = {0, 100, 30000, 30032, 50000, 65535};
constexpr Cdf kCdfs[] = {kEven, kSkewed, kFive};

struct Symbol {
  int value;
  Cdf cdf;
};

std::vector<Symbol> RandomSymbols(int count, uint32_t seed) {
  std::mt19937 random(seed);
  std::vector<Symbol> symbols(count);
  for (Symbol& symbol : symbols) {
    symbol.cdf = kCdfs[random() % 3];
    // Drawn evenly rather than by probability, so narrow intervals turn up often. A table has one
    // entry more than symbols: kEven's three give 0 or 1.
    symbol.value = static_cast<int>(random() % (symbol.cdf.size() - 1));
  }
  return symbols;
}

std::vector<uint8_t> Encode(const std::vector<Symbol>& symbols) {
  RangeCoder coder;
  OQTA_range_enc_init(coder);
  for (const Symbol& symbol : symbols) OQTA_range_encoder(coder, symbol.value, symbol.cdf);
  OQTA_range_enc_wrap_up(coder);
  EXPECT_EQ(coder.error, kRangeCoderOk);
  int bytes = 0;
  OQTA_range_coder_get_length(coder, &bytes);
  return {coder.buffer.begin(), coder.buffer.begin() + bytes};
}

int DecodeAndCheck(const std::vector<Symbol>& symbols, const std::vector<uint8_t>& payload) {
  RangeCoder coder;
  OQTA_range_dec_init(coder, payload);
  for (const Symbol& symbol : symbols) {
    // After an error the decoder returns 0, so a mismatch counts only while no error is set.
    if (OQTA_range_decoder(coder, symbol.cdf) != symbol.value && !coder.error)
      ADD_FAILURE() << "wrong symbol";
  }
  OQTA_range_coder_check_after_decoding(coder);
  return coder.error;
}

TEST(RangeCoder, GivesBackWhatWasWrittenWhateverFollows) {
  for (uint32_t seed = 0; seed < 500; ++seed) {
    const auto symbols = RandomSymbols(1 + seed % 200, seed);
    auto payload = Encode(symbols);
    EXPECT_EQ(DecodeAndCheck(symbols, payload), kRangeCoderOk);
    // The final check looks at the last byte that the decoder's own count reaches, so bytes behind
    // it must not matter.
    for (const int filler : {0x00, 0xFF, 0x5A}) {
      payload.insert(payload.end(), 5, static_cast<uint8_t>(filler));
      EXPECT_EQ(DecodeAndCheck(symbols, payload), kRangeCoderOk) << "seed " << seed;
      payload.resize(payload.size() - 5);
    }
  }
}

TEST(RangeCoder, TakesHardlyMoreThanTheEntropy) {
  const std::vector<Symbol> symbols(6000, Symbol{0, kSkewed});  // 0.0014 bits each
  // 6000 symbols come to about 8.6 bits; the 24 allowed leave room for the tail and for rounding.
  EXPECT_LE(Encode(symbols).size(), 3u);
}

TEST(RangeCoder, NoticesATruncatedPayload) {
  const auto symbols = RandomSymbols(100, 7);
  auto payload = Encode(symbols);
  RangeCoder coder;
  OQTA_range_dec_init(coder, std::span(payload).first(payload.size() - 2));
  // The missing bytes read as 0. Either a symbol fails on them or the final check counts more
  // bytes than there are.
  for (const Symbol& symbol : symbols) OQTA_range_decoder(coder, symbol.cdf);
  OQTA_range_coder_check_after_decoding(coder);
  EXPECT_NE(coder.error, kRangeCoderOk);
}

TEST(RangeCoder, ReportsWhatItCannotCode) {
  RangeCoder coder;
  OQTA_range_enc_init(coder);
  OQTA_range_encoder(coder, 3, kSkewed);
  EXPECT_EQ(coder.error, kSymbolOutOfRange);

  constexpr uint16_t kWithGap[] = {0, 500, 500, 65535};
  OQTA_range_enc_init(coder);
  OQTA_range_encoder(coder, 1, kWithGap);
  EXPECT_EQ(coder.error, kZeroIntervalWidth);

  OQTA_range_enc_init(coder);
  // Each symbol costs about one bit: 8208 bits against a buffer of 8192.
  for (int i = 0; i < 8 * (kMaxRangeCodedBytes + 2); ++i) OQTA_range_encoder(coder, i % 2, kEven);
  EXPECT_EQ(coder.error, kWriteBeyondBuffer);

  OQTA_range_dec_init(coder, std::vector<uint8_t>(kMaxRangeCodedBytes + 1));
  EXPECT_EQ(coder.error, kPayloadTooLong);
}

}  // namespace
}  // namespace oqta
