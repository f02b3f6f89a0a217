/*
 * Checks both laws of G.711 over their full input range. One test runs each 16-bit sample through
 * encoding and decoding and bounds the error, then sends each of the 256 codes the other way
 * round. The second looks at extreme samples, an odd count and negative counts.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "codecs/g711/g711_interface.h"

namespace {

// Every sample comes back within half a step of its segment, and every code as itself.
TEST(G711, EverySampleComesBackWithinHalfAStep) {
  const struct {
    decltype(&VoctaRtcG711_EncodeA) encode;
    decltype(&VoctaRtcG711_DecodeA) decode;
    int bias, least_step, clip;
  } laws[] = {{VoctaRtcG711_EncodeA, VoctaRtcG711_DecodeA, 0, 16, 32767},
              {VoctaRtcG711_EncodeU, VoctaRtcG711_DecodeU, 132, 8, 32635}};
  for (const auto& law : laws) {
    for (int x = -32768; x <= 32767; ++x) {
      const auto sample = static_cast<int16_t>(x);
      // Two bytes, since an odd count makes the encoder write a zero after the code.
      uint8_t code[2];
      int16_t decoded, speech_type;
      ASSERT_EQ(law.encode(nullptr, &sample, 1, code), 1);
      ASSERT_EQ(law.decode(nullptr, code, 1, &decoded, &speech_type), 1);
      const int magnitude = std::min(std::abs(x), law.clip);
      // Above the first segments the step doubles with each octave. For A-law, 1000 gives 1001 /
      // 256 = 3.9, so octave 1, step 32 and an allowed error of 17.
      const int octave = std::max(0, static_cast<int>(std::log2((magnitude + law.bias + 1) / 256.0)));
      const int step = std::max(law.least_step, 16 << octave);
      ASSERT_LE(std::abs(std::abs(decoded) - magnitude), step / 2 + 1) << x;
      ASSERT_GE(decoded * x, 0) << x;
    }
    for (int code = 0; code < 256; ++code) {
      const auto sent = static_cast<uint8_t>(code);
      uint8_t again[2];
      int16_t sample, speech_type;
      law.decode(nullptr, &sent, 1, &sample, &speech_type);
      law.encode(nullptr, &sample, 1, again);
      // Mu-law has two zeros.
      if (sample != 0) {
        EXPECT_EQ(again[0], sent);
      }
    }
  }
}

TEST(G711, Limits) {
  const int16_t samples[] = {-32768, 32767, 0, -1};
  uint8_t codes[6] = {9, 9, 9, 9, 9, 9};
  EXPECT_EQ(VoctaRtcG711_EncodeU(nullptr, samples, 3, codes), 3);
  EXPECT_EQ(codes[0], 0x00);
  EXPECT_EQ(codes[1], 0x80);
  EXPECT_EQ(codes[3], 0) << "an odd count ends with a zero";
  // The filler 9 still stands here, so three samples wrote four bytes and no more.
  EXPECT_EQ(codes[4], 9);
  EXPECT_EQ(VoctaRtcG711_EncodeA(nullptr, samples + 3, 1, codes), 1);
  EXPECT_EQ(codes[0], 0x55);
  EXPECT_EQ(VoctaRtcG711_EncodeA(nullptr, samples, -1, codes), -1);
  int16_t out[1], speech_type;
  EXPECT_EQ(VoctaRtcG711_DecodeA(nullptr, codes, -1, out, &speech_type), -1);
}

}  // namespace
