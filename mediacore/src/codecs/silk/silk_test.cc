/*
 * Sends two seconds of a steady synthetic voice through an encoder and a decoder at both sampling
 * rates, dropping one packet on the way. Pitch and level of the output are compared with the
 * input's instead of the samples themselves.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <span>
#include <vector>

#include "codecs/silk/silk_interface.h"
#include "testing/codec_checks/codec_checks.h"
#include "testing/sounds/sounds.h"

namespace {

TEST(Silk, VoiceComesBackAndLostFramesAreConcealed) {
  for (const int rate : {8000, 16000}) {
    SCOPED_TRACE(rate);
    SilkEncInst* encoder;
    SilkDecInst* decoder;
    // The sampling rate serves as the bit rate too: 8 kbit/s at 8 kHz, 16 at 16 kHz.
    ASSERT_EQ(VoctaRtcSilk_CreateEncoder(&encoder, rate, rate), 0);
    ASSERT_EQ(VoctaRtcSilk_CreateDecoder(&decoder, rate), 0);
    const int frame = rate / 50;
    std::vector<int16_t> voice(frame * 100), heard(voice.size());
    for (size_t i = 0; i < voice.size(); ++i) {
      const double phase = 2 * M_PI * 140 * double(i) / rate;
      // Eleven harmonics of 140 Hz. Their amplitudes add up to about 12080, so the sum fits 16
      // bits.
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
      // Frame 50 of 100. It is still encoded, so just the decoder misses it.
      const bool lost = i == voice.size() / 2;
      ASSERT_EQ(
          lost ? VoctaRtcSilk_DecodePLC(decoder, &heard[i], 1)
               : VoctaRtcSilk_Decode(decoder, payload, static_cast<int16_t>(length), &heard[i], &speech_type),
          frame);
    }
    // Pitch and level (the high-pass takes some of the first harmonic), around the lost frame too: the
    // filters turn the phases, which nobody hears.
    for (const int first_frame : {20, 50, 90}) {
      const auto part = std::span(heard).subspan(first_frame * frame, 2 * frame);
      // At 8 kHz the period is 57 samples and the search covers 20 to 80, which leaves out twice
      // the period.
      EXPECT_NEAR(codec_checks::PitchLag(part, rate / 400, rate / 100), rate / 140.0, 1) << first_frame;
      EXPECT_NEAR(20 * std::log10(sounds::Level(part) / sounds::Level(voice)), -2, 4) << first_frame;
    }
    VoctaRtcSilk_FreeEncoder(encoder);
    VoctaRtcSilk_FreeDecoder(decoder);
  }
}

}  // namespace
