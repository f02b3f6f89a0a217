/*
 * Pins the format to exact bytes and error codes, and checks that readers give back what writers
 * wrote. The tests build up from a header through the logistic coder and its carry to a whole
 * frame, then cover the envelope, the dither and the layers behind the lower band.
 */
#include <gmock/gmock.h>

#include "codecs/isac/format/fields.h"
#include "codecs/isac/format/layers.h"
#include "codecs/isac/format/spectrum.h"

namespace isac {
namespace {

using Bytes = std::vector<uint8_t>;
using testing::ElementsAre;

// Takes the stream by value, so ending it leaves the caller's own stream open for more symbols.
Bytes Terminated(IsacBitStream stream) {
  const int length = VrtcIsac_EncTerminate(stream);
  return {stream.buffer.begin(), stream.buffer.begin() + length};
}

TEST(IsacFormat, AHeaderAloneIsOneByte) {
  IsacBitStream stream;
  WriteHeader({480, 7}, stream);
  EXPECT_THAT(Terminated(stream), ElementsAre(0x6F));
  WriteHeader({960, 23}, stream);
  EXPECT_THAT(Terminated(stream), ElementsAre(0xFD));
  EXPECT_EQ(WriteHeader({320, 0}, stream), -6430);

  for (const auto& [byte, result] : {std::pair<uint8_t, int>{0xFD, 1}, {0x20, -6630}, {0x00, -6640}}) {
    Header header;
    stream = Peek(&byte, 1);
    EXPECT_EQ(ReadHeader(stream, header), result);
  }
}

TEST(IsacFormat, TheLogisticCoderMovesWhatIsTooUnlikely) {
  std::vector<int16_t> values = {0, 128, -256, 384, 0, -128, 640, 5120};
  const uint16_t envelope[] = {256, 256};
  IsacBitStream stream;
  EXPECT_EQ(VrtcIsac_EncLogisticMulti2(stream, values, envelope), 0);
  EXPECT_THAT(Terminated(stream), ElementsAre(0xA5, 0xBE, 0x3F, 0xD4, 0x07, 0xCF));
  // At envelope 256 the distribution ends at 1280. The coder steps down from 5120 by 128 until it
  // reaches 1280, whose boundaries 65533 and 65535 are the first to lie 2 apart.
  EXPECT_EQ(values.back(), 1280);

  std::vector<int16_t> decoded(8), no_dither(8);
  IsacBitStream reader(Terminated(stream));
  EXPECT_EQ(VrtcIsac_DecLogisticMulti2(decoded, reader, envelope, no_dither), 6);
  EXPECT_EQ(decoded, values);
}

TEST(IsacFormat, ACarryRunsThroughFullBytes) {
  IsacBitStream stream(Bytes{0x12, 0xFF, 0xFF});
  stream.position = 3;
  // The width is still full, so ending adds 0x01000000. The sum wraps to 0x00800000, and the carry
  // turns both 0xFF into 0 and 0x12 into 0x13.
  stream.rangeLow = 0xFF800000;
  EXPECT_THAT(Terminated(stream), ElementsAre(0x13, 0, 0, 0));
}

TEST(IsacFormat, EverySymbolThatTheLimitsAllowCanBeSent) {
  for (int n = 0; n < 4 * kPitchGainSymbols; ++n) {
    FrameSymbols sent = {.pitch_gain = n % kPitchGainSymbols}, received;
    // The gain chooses the lag tables, so it has to be settled before the lags.
    const LagTables& lags = LagTablesFor(PitchGainsOf(sent.pitch_gain));
    for (int c = 0; c < kPitchSubframes; ++c)
      sent.lags[c] = lags.Symbol(c, lags.lower_limit[c] + (c == 0 ? n : n % 70));
    for (int k = 0; k < kShapeCount; ++k) sent.shape[k] = kShapeQuantiser.Symbol(k, n % 65 - 32);
    for (int k = 0; k < kGainCount; ++k) sent.gains[k] = kGainQuantiser.Symbol(k, n - 200);
    IsacBitStream stream;
    ASSERT_EQ(WriteFrameSymbols(sent, stream), 0);
    IsacBitStream reader(Terminated(stream));
    ASSERT_EQ(ReadFrameSymbols(reader, received), Terminated(stream).size());
    ASSERT_EQ(std::tie(sent.pitch_gain, sent.lags, sent.shape, sent.gains),
              std::tie(received.pitch_gain, received.lags, received.shape, received.gains));
  }
}

TEST(IsacFormat, NoEnvelopeValueIsZero) {
  // A zero would put every boundary of the logistic coder at Logistic(0) and leave no value an
  // interval.
  EXPECT_THAT(EnvelopeOf(FindInvArSpec({{8, 0, 5, 4, 3, 4}, 0})), testing::Each(testing::Gt(0)));
}

TEST(IsacFormat, DitherIsSparserFromAPitchGainOf614) {
  // The first argument stays 1, so that only the gain differs. Sparser means about 240 zeros in
  // place of 160.
  EXPECT_NEAR(std::ranges::count(GenerateDitherQ7Lb(1, 613), 0), 160, 8);
  EXPECT_NEAR(std::ranges::count(GenerateDitherQ7Lb(1, 614), 0), 240, 8);
}

TEST(IsacFormat, LayersMustEndWithThePacket) {
  uint32_t crc = 0;
  VrtcIsac_GetCrc(reinterpret_cast<const uint8_t*>("123456789"), 9, &crc);
  EXPECT_EQ(crc, 0xFC891918);

  EXPECT_TRUE(AreLayers(Bytes{}));
  EXPECT_TRUE(AreLayers(Bytes{1, 3, 0, 0}));
  // The parentheses make ten bytes of value 1: ten layers that are only a length. An eleventh is
  // over the limit.
  EXPECT_TRUE(AreLayers(Bytes(10, 1)));
  EXPECT_FALSE(AreLayers(Bytes(11, 1)));
  EXPECT_FALSE(AreLayers(Bytes{0, 1}));
  EXPECT_FALSE(AreLayers(Bytes{3, 0}));
  // The CRC of no bytes is 0, so these four zeros match it; the layer is refused for having no
  // content.
  EXPECT_THAT(UpperBandOf(Bytes{5, 0, 0, 0, 0}), testing::IsEmpty());
}

}  // namespace
}  // namespace isac
