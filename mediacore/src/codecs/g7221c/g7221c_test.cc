/*
 * Checks the codec from the inside out: the transform against its formula, then the format's
 * details, then whole round trips, damaged frames and refused calls. Most round trips go through
 * TestCodec and thus the public interface; where a test needs the narrower band or a single
 * frame's spectrum, it calls the transform, encoder and decoder directly. Such tests keep one
 * history for all frames of a sound, as the transform spans two frames.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "codecs/g7221c/decoder.h"
#include "codecs/g7221c/encoder.h"
#include "codecs/g7221c/test_codec.h"
#include "testing/sounds/sounds.h"

namespace g7221c {
namespace {

using namespace codec_checks;
using std::numbers::pi;
using testing::Each;

constexpr int kRate = 32000;
constexpr int kFrame = 640;
constexpr int kBitRates[] = {24000, 32000, 48000};

TEST(G7221cTransform, IsTheLappedTransformAndUndoesItself) {
  for (const TransformTables& tables : {kTransform14kHz, kTransform7kHz}) {
    for (const double level : {3, 9000}) {
      const size_t length = tables.window.size();
      const Signal sound = sounds::WhiteNoise(2 * length, level);
      Signal history(length), back(length);
      std::vector<int32_t> overlap(length / 2);
      Spectrum spectrum;
      // The second transform covers both frames, and its inverse completes the first one, so
      // `back` ends up holding the first half of the sound.
      for (const auto frame : {std::span(sound).first(length), std::span(sound).last(length)}) {
        spectrum = samples_to_rmlt_coefs(tables, frame, history);
        rmlt_coefs_to_samples(tables, spectrum, overlap, back);
      }
      EXPECT_GT(SignalToNoise(sound, back, 0), 70);
      // Each sum runs over 2N samples, so only every seventh coefficient is compared.
      for (size_t k = 0; k < length; k += 7) {
        double sum = 0;
        for (size_t n = 0; n < 2 * length; ++n) {
          sum += sound[n] * std::sin(pi * (n + 0.5) / (2 * length)) *
                 std::cos(pi / length * (n + 0.5 + length / 2.0) * (k + 0.5));
        }
        // Takes the scale off again. The tolerance follows the level: 9 at 9000, but 0.003 at 3,
        // which only a scaled-up spectrum can meet.
        EXPECT_NEAR(std::ldexp(spectrum.coefficients[k], -spectrum.magnitude_shift),
                    sum * std::sqrt(2.0 / length), level / 1000);
      }
    }
  }
}

TEST(G7221cFormat, WeakAndHighRegionsGetCoarserFirst) {
  std::vector<int> powers(kMaxRegions, 10);
  powers[3] = 7;
  const Categorisation rich = categorize(powers, 10000);
  EXPECT_THAT(rich.categories, Each(0));
  // The weak region 3 gives way twice before the equally strong others do, and those start from
  // the top.
  EXPECT_THAT(std::span(rich.steps).first(4), testing::ElementsAre(3, 3, 27, 26));
  EXPECT_THAT(rate_adjust_categories(categorize(powers, 0), kMaxControl), Each(kNoiseCategory));

  const auto expected_bits = [&](int control) {
    int bits = 0;
    for (const int category : rate_adjust_categories(categorize(powers, 700), control))
      bits += expected_bits_table[category];
    return bits;
  };
  // By the table's estimate, control 16 is the first to fit into 700 bits.
  EXPECT_GT(expected_bits(15), 700);
  EXPECT_LE(expected_bits(16), 700);
}

TEST(G7221cFormat, TheNoiseDoesntStick) {
  NoiseGenerator noise;
  std::vector<int> draws;
  for (int i = 0; i < 200; ++i) draws.push_back(noise.Next());
  // A draw is the last one plus the fourth last: from four ones come 2, 3, 4, 5, then 5 + 2 = 7
  // and 7 + 3 = 10.
  EXPECT_THAT(std::span(draws).first(6), testing::ElementsAre(2, 3, 4, 5, 7, 10));
  EXPECT_GT(std::set(draws.begin(), draws.end()).size(), 190u);
}

TEST(G7221cFormat, AStoredStreamSoundsAsItDid) {
  const Payloads stream = StoredStream("mediacore/src/codecs/g7221c/stored_stream.bin",
                                       [] { return TestCodec(32000).EncodeAll(sounds::Speech(kRate, 0.6)); });
  // A checksum instead of a noise level: the output has to stay the same, not just close.
  EXPECT_EQ(Checksum(TestCodec(32000).DecodeAll(stream)), 2095575917u);
}

TEST(G7221cFormat, WordsHaveTheirLowByteFirstAndEndInOnes) {
  // Spread over 20 coefficients that is a mean square of 1.6e9, with the logarithm 30.6, rounded
  // to 31, less 10. Byte 1 is the first in the order of the bits, and its upper six bits hold the
  // power less kMinPower.
  const Payload frame = TestCodec(48000).EncodeAll(sounds::Tone(2 * kFrame, 250, kRate, 10000))[1];
  // The frame's energy, 640 * 10000^2 / 2, lies in the first region: power 21.
  EXPECT_EQ(frame[1] >> 2, 21 + 15);
  const Payloads speech = TestCodec(48000).EncodeAll(sounds::Speech(kRate, 0.6));
  // Byte 118 comes last in the order of the bits. Not every frame need end in a one, since a word
  // may fill it to the end or be cut off there.
  EXPECT_GT(std::ranges::count_if(speech, [](const Payload& payload) { return payload[118] & 1; }), 24);
}

TEST(G7221c, CarriesSoundUpTo14kHz) {
  for (const int rate : kBitRates) {
    SCOPED_TRACE(rate);
    const Signal tone = sounds::Tone(20 * kFrame, 1000, kRate, 10000);
    const Signal heard = TestCodec(rate).RoundTrip(tone);
    // Skips the onset, and allows for the output being a frame late.
    EXPECT_GT(SignalToNoise(std::span(tone).subspan(kFrame), std::span(heard).subspan(kFrame), kFrame), 28);
    EXPECT_TRUE(std::ranges::all_of(heard, [](int16_t sample) { return sample % 4 == 0; }));
    // Coefficients lie 25 Hz apart, so the regions end at 14 kHz and a tone at 15 kHz isn't sent.
    for (const auto& [hz, amplitude] : {std::pair(13500, 10000), std::pair(15000, 0)}) {
      const Signal high = TestCodec(rate).RoundTrip(sounds::Tone(8 * kFrame, hz, kRate, 10000));
      EXPECT_NEAR(sounds::Amplitude(std::span(high).last(4 * kFrame), hz, kRate), amplitude, 300);
    }
  }
}

TEST(G7221c, CodesTheNarrowerBandToo) {
  const Signal speech = sounds::Speech(16000, 0.4);
  Signal history(320), heard(speech.size());
  std::vector<int32_t> overlap(160);
  Decoder decoder;
  for (size_t start = 0; start < speech.size(); start += 320) {
    Payload frame(60);
    // The public interface handles just the wider band, so this puts the parts together itself. 60
    // bytes for 20 ms are 24 kbit/s.
    encoder(samples_to_rmlt_coefs(kTransform7kHz, std::span(speech).subspan(start, 320), history),
            kRegions7kHz, frame);
    rmlt_coefs_to_samples(kTransform7kHz, decoder.decoder(frame, kRegions7kHz), overlap,
                          std::span(heard).subspan(start, 320));
  }
  EXPECT_GT(SignalToNoise(speech, heard, 320), 12);
}

// A frame that the decoder took for bad would repeat the one before, or be silent.
TEST(G7221c, TheHardestSoundsMakeGoodFrames) {
  const Signal sound = HardSounds(3 * kFrame);
  for (const int rate : kBitRates) {
    Signal history(kFrame);
    for (size_t start = 0; start < sound.size(); start += kFrame) {
      Payload frame(rate / 400);
      encoder(samples_to_rmlt_coefs(kTransform14kHz, std::span(sound).subspan(start, kFrame), history),
              kMaxRegions, frame);
      // A new decoder for each frame has nothing to repeat, so a value other than 0 proves that
      // the frame was accepted.
      EXPECT_THAT(Decoder().decoder(frame, kMaxRegions).coefficients, testing::Contains(testing::Ne(0)))
          << start;
    }
  }
  // A sample of -1 comes out as -4 once its low bits are cleared, so that counts as silence too.
  EXPECT_THAT(TestCodec(24000).RoundTrip(Signal(4 * kFrame)), Each(testing::AnyOf(0, -4)));
}

TEST(G7221c, ABadFrameRepeatsTheLastAndASecondIsSilence) {
  Payloads frames = TestCodec(48000).EncodeAll(sounds::Tone(12 * kFrame, 1000, kRate, 10000));
  const Signal intact = TestCodec(48000).DecodeAll(frames);
  for (const int bad : {4, 5, 6}) {
    // A one here is taken for the tail; in a vector, the flipped bit could pass for sound.
    ASSERT_EQ(frames[bad][118] & 1, 1);
    frames[bad][118] ^= 1;  // the last bit of the tail
  }
  const Signal heard = TestCodec(48000).DecodeAll(frames);
  const auto frame = [](const Signal& sound, int i) { return std::span(sound).subspan(i * kFrame, kFrame); };
  EXPECT_GT(sounds::Level(frame(heard, 4)), 6000);
  // Frame 5 is silent already, but its output still overlaps with the repeated frame 4. Likewise
  // frame 8 is the first whose output comes from two good frames, 7 and 8.
  EXPECT_THAT(frame(heard, 6), Each(0));
  EXPECT_GT(SignalToNoise(frame(intact, 8), frame(heard, 8), 0), 28);
}

TEST(G7221c, GathersAFrameAndRefusesMore) {
  for (const int rate : kBitRates) {
    TestCodec codec(rate);
    const Signal block(400);
    uint8_t payload[120];
    EXPECT_EQ(codec.frame_bytes, rate / 400u);
    EXPECT_EQ(VoctaRtcG7221C_Encode(codec.encoder.get(), block.data(), 320, payload), 0);
    EXPECT_EQ(VoctaRtcG7221C_Encode(codec.encoder.get(), block.data(), 400, payload), -1);
    // Completes the frame only if the refused call left the 320 samples before it in place.
    EXPECT_EQ(VoctaRtcG7221C_Encode(codec.encoder.get(), block.data(), 320, payload), rate / 400);
    EXPECT_EQ(VoctaRtcG7221C_EncoderInit(codec.encoder.get(), 64000), -1);
    EXPECT_EQ(VoctaRtcG7221C_DecoderInit(codec.decoder.get(), 64000), -1);
  }
}

}  // namespace
}  // namespace g7221c
