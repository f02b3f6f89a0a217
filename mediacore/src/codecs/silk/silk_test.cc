#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "codecs/silk/silk_interface.h"

namespace {

// The sound's energy, and how much of it `other` shares when it comes `delay` samples later.
double Likeness(const std::vector<int16_t>& sound, const std::vector<int16_t>& other, size_t delay) {
  double both = 0, one = 1, two = 1;
  for (size_t i = 0; i + delay < other.size(); ++i) {
    both += double(sound[i]) * other[i + delay];
    one += double(sound[i]) * sound[i];
    two += double(other[i + delay]) * other[i + delay];
  }
  return both / std::sqrt(one * two);
}

TEST(Silk, VoiceComesBackAndLostFramesAreConcealed) {
  for (const int rate : {8000, 16000}) {
    SCOPED_TRACE(rate);
    SilkEncInst* encoder;
    SilkDecInst* decoder;
    ASSERT_EQ(VoctaRtcSilk_CreateEncoder(&encoder, rate, rate), 0);
    ASSERT_EQ(VoctaRtcSilk_CreateDecoder(&decoder, rate), 0);
    const int frame = rate / 50;
    std::vector<int16_t> voice(frame * 100), heard(voice.size());
    for (size_t i = 0; i < voice.size(); ++i) {
      const double phase = 2 * M_PI * 140 * double(i) / rate;
      for (int k = 1; k < 12; ++k)
        voice[i] = static_cast<int16_t>(voice[i] + 4000 / k * std::sin(k * phase + k));
    }
    for (size_t i = 0; i < voice.size(); i += frame) {
      uint8_t payload[1000];
      int16_t primary, speech_type;
      const int length =
          VoctaRtcSilk_Encode(encoder, &voice[i], static_cast<int16_t>(frame), 1000, &primary, payload);
      ASSERT_GT(length, 0);
      EXPECT_EQ(primary, length);
      const bool lost = i == voice.size() / 2;
      ASSERT_EQ(
          lost ? VoctaRtcSilk_DecodePLC(decoder, &heard[i], 1)
               : VoctaRtcSilk_Decode(decoder, payload, static_cast<int16_t>(length), &heard[i], &speech_type),
          frame);
    }
    double best = 0;
    for (int delay = 0; delay < frame; ++delay) best = std::max(best, Likeness(voice, heard, delay));
    EXPECT_GT(best, 0.6);
    VoctaRtcSilk_FreeEncoder(encoder);
    VoctaRtcSilk_FreeDecoder(decoder);
  }
}

}  // namespace
