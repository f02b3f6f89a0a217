/*
 * Tests the codec from its bit layout and filter conversions up to whole streams and the public
 * interface. The Ilbc fixture runs its cases at both frame lengths with a fresh encoder and
 * decoder for each, while the plain tests fix their own modes. Most signals are synthetic speech
 * or vowels of known pitch, so that results can be judged by signal-to-noise ratio, pitch and
 * level. Other cases demand exact equality, above all between the excitations of encoder and
 * decoder.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <set>

#include "codecs/ilbc/bitstream.h"
#include "codecs/ilbc/decoder/decoder.h"
#include "codecs/ilbc/decoder/enhancer.h"
#include "codecs/ilbc/encoder/encoder.h"
#include "codecs/ilbc/high_pass.h"
#include "codecs/ilbc/lsf.h"
#include "codecs/ilbc/test_codec.h"
#include "testing/sounds/sounds.h"

namespace ilbc {
namespace {

using namespace codec_checks;
using testing::Each;

class Ilbc : public testing::TestWithParam<int16_t> {
 protected:
  // Both `first` and `count` are in frames of the tested length, not in samples.
  std::span<const int16_t> Frames(const Signal& sound, int first, int count) const {
    return std::span(sound).subspan(first * mode.block_samples, count * mode.block_samples);
  }

  const Mode& mode = *FindMode(GetParam());
  TestCodec codec{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(, Ilbc, testing::Values(20, 30), testing::PrintToStringParamName());

TEST(IlbcFormat, FieldsStandWhereTheyBelong) {
  IlbcFrameParameters parameters{
      .lsf_indices = {37, 90, 101}, .state_scale_index = 40, .state_at_start = 1, .start_block = 2};
  for (int i = 0; i < 57; ++i) parameters.state_levels[i] = i % 8;
  // The fields in order are 100101, 1011010, 1100101, 10 for the block, 1 for the state's place
  // and 101000 for the scale. Joined and cut into bytes, they begin with 10010110, which is 0x96.
  Payload expected = {0x96, 0xD6, 0x5B, 0x40, 0, 0};
  // The levels run from 0 to 7 over and over. Their top bits stand together as 00001111, or 0x0F,
  // and their two low bits as 00 01 10 11, or 0x1B. The 57th level is 0 and adds only zero bits.
  for (const auto& [count, byte] : {std::pair(7, 0x0F), {1, 0}, {14, 0x1B}, {10, 0}}) {
    expected.insert(expected.end(), count, byte);
  }
  // Filled with ones, so that a bit which PackBits failed to clear would show.
  Payload frame(38, 0xFF);
  VrtcIlbcfix_PackBits(kModes[0], parameters, frame);
  EXPECT_EQ(frame, expected);

  // The fifth gain is the last of class 1 but for its two low bits; the last index ends before the last bit.
  parameters.gain_indices[4] = 0b1011;
  parameters.codebook_indices[8] = 0xFF;
  // The gain 1011 is cut in two: 10 ends byte 5, and 11 follows the 57th level's top bit in byte
  // 13. The eight ones of the index straddle bytes 36 and 37 and leave the last bit 0.
  expected[5] |= 0b10;
  expected[13] |= 0b0110'0000;
  expected[36] |= 1;
  expected[37] |= 0xFE;
  VrtcIlbcfix_PackBits(kModes[0], parameters, frame);
  EXPECT_EQ(frame, expected);
  IlbcFrameParameters read;
  EXPECT_FALSE(VrtcIlbcfix_UnpackBits(kModes[0], frame, read));
  EXPECT_EQ(read, parameters);
}

TEST(IlbcLsf, AreWhereThePolynomialsVanish) {
  const Lsf lsf = {1500, 2400, 5000, 6500, 10000, 13000, 14200, 18000, 21000, 24000};
  const Filter a = VrtcIlbcfix_Lsf2Poly(lsf);
  const Lsf found = VrtcIlbcfix_Poly2Lsf(a);
  for (int i = 0; i < kOrder; ++i) {
    std::complex<double> centred = 0;
    // Turning the response by 5.5 samples, half the order of the sum and difference polynomials,
    // makes the first real and the second imaginary. Even places must therefore be zeros of the
    // real part and odd ones of the imaginary part.
    for (int k = 0; k <= kOrder; ++k) centred += a[k] / 4096.0 * std::polar(1.0, lsf[i] / 8192.0 * (5.5 - k));
    EXPECT_NEAR(i % 2 == 0 ? centred.real() : centred.imag(), 0, 0.01);
    EXPECT_NEAR(found[i], lsf[i], 25);
  }
  Lsf crowded[] = {{50, 2000, 2100, 5000, 4900, 9000, 12000, 15000, 18000, 25800}};
  VrtcIlbcfix_LsfCheck(crowded);
  // 50 is raised to the lowest value, and 2000 and 2100 are pushed apart by 160 each. The inverted
  // 5000 and 4900 become 5000 and 5160 in the first pass, then 4840 and 5320 in the second. The
  // last value isn't clamped.
  EXPECT_EQ(crowded[0], (Lsf{82, 1840, 2260, 4840, 5320, 9000, 12000, 15000, 18000, 25800}));
}

TEST_P(Ilbc, AStoredStreamSoundsAsItDid) {
  Payloads stream =
      StoredStream("mediacore/src/codecs/ilbc/stored_stream_" + std::to_string(GetParam()) + ".bin",
                   [&] { return codec.EncodeAll(sounds::Speech(8000, 0.6)); });
  // Two losses in a row bring concealment into the checksum too.
  stream[4] = stream[5] = {};
  EXPECT_EQ(Checksum(codec.DecodeAll(stream)), GetParam() == 20 ? 3734688844u : 3774069170u);
}

TEST_P(Ilbc, BothEndsHaveTheSameExcitation) {
  Signal sound = sounds::Speech(8000, 3);
  std::ranges::copy(HardSounds(720), std::back_inserter(sound));
  std::set<std::pair<int, int>> places;
  for (size_t i = 0; i < sound.size() / mode.block_samples; ++i) {
    Payload frame(mode.frame_bytes);
    const FrameSamples excitation = VrtcIlbcfix_EncodeImpl(*codec.encoder, Frames(sound, i, 1), frame);
    codec.DecodeAll({frame});
    // Compared after each frame, since the decoder keeps only the last excitation.
    ASSERT_EQ(codec.decoder->last_excitation, excitation) << i;
    IlbcFrameParameters parameters;
    VrtcIlbcfix_UnpackBits(mode, frame, parameters);
    places.emplace(parameters.start_block, parameters.state_at_start);
  }
  // Shows that the sounds reached each start block with the state at either end: 6 places at 20 ms
  // and 10 at 30 ms.
  EXPECT_EQ(places.size(), 2u * (mode.subframes - 1));
}

TEST_P(Ilbc, SpeechComesBackAtAnyLevel) {
  for (const bool enhanced : {false, true}) {
    for (const int divisor : {1, 30}) {
      Signal speech = sounds::Speech(8000, 0.48);
      for (int16_t& sample : speech) sample /= divisor;
      TestCodec fresh(GetParam());
      VrtcIlbcfix_InitDecode(*fresh.decoder, GetParam(), enhanced);
      const Signal heard = fresh.RoundTrip(speech);
      // The high-pass filters turn the phase, which isn't noise.
      HighPassMemory input, output;
      // The reference passes through both filters, whose halving and doubling cancel out, so its
      // level still matches.
      VrtcIlbcfix_HpInput(speech, input);
      VrtcIlbcfix_HpOutput(speech, output);
      EXPECT_GT(SignalToNoise(speech, heard, enhanced ? EnhancerDelay(mode) : 0), 9) << divisor;
    }
  }
  EXPECT_LT(sounds::Level(codec.RoundTrip(Signal(2400))), 5);
}

TEST_P(Ilbc, BridgesALostFrameAtItsPitch) {
  Payloads frames = codec.EncodeAll(sounds::Vowel(16 * mode.block_samples, 8000.0 / 57, 8000));
  const Signal intact = TestCodec(GetParam()).DecodeAll(frames);
  frames[8] = {};
  for (const bool enhanced : {false, true}) {
    VrtcIlbcfix_InitDecode(*codec.decoder, GetParam(), enhanced);
    const Signal heard = codec.DecodeAll(frames);
    // With the enhancer on, the sound comes out later, so the stretch that stands for frame 8 is
    // shifted by that delay.
    const auto bridge =
        std::span(heard).subspan(8 * mode.block_samples + EnhancerDelay(mode) * enhanced, mode.block_samples);
    EXPECT_NEAR(PitchLag(bridge, 20, 90), 57, 1);
    EXPECT_NEAR(sounds::Level(bridge) / sounds::Level(Frames(intact, 8, 1)), 1, 0.3);
    // Covers the joins on both sides of the bridge, where a jump between samples would be heard as
    // a click.
    EXPECT_LT(LargestStep(Frames(heard, 7, 4)), 1.3 * LargestStep(Frames(intact, 4, 12)));
  }
}

TEST_P(Ilbc, GoesOnInPhaseAfterAGapThatOthersConcealed) {
  const Payloads frames = codec.EncodeAll(sounds::Vowel(12 * mode.block_samples, 8000.0 / 57, 8000));
  const Signal intact = TestCodec(GetParam()).DecodeAll(frames);
  // Frames 0 to 4 are decoded, 5 to 7 count as concealed elsewhere, and 8 is the next to arrive.
  codec.DecodeAll(Payloads(frames.begin(), frames.begin() + 5));
  EXPECT_EQ(VrtcIlbcfix_NetEqPlc(codec.decoder.get(), nullptr, 3), 0);
  const Signal heard = codec.DecodeAll({frames[8]});
  // These samples lie before the frame: they are made from it.
  EXPECT_GT(SignalToNoise(Frames(intact, 8, 1).first(EnhancerDelay(mode)), heard, 0), 4);
}

TEST_P(Ilbc, ConcealsWhatNoEncoderMakes) {
  Payloads frames = codec.EncodeAll(sounds::Speech(8000, 0.24));
  const auto changed = [&](const auto& change) {
    IlbcFrameParameters parameters;
    Payload frame = frames[4];
    VrtcIlbcfix_UnpackBits(mode, frame, parameters);
    change(parameters);
    VrtcIlbcfix_PackBits(mode, parameters, frame);
    return frame;
  };
  // Start blocks run from 1 to one less than the number of subframes. At 30 ms, 6 is thus too
  // high; at 20 ms the field has only two bits, so a codebook index is spoilt instead. All are
  // made before frames[4] is emptied, because `changed` copies it.
  Payloads bad = {frames[4], changed([](auto& p) { p.start_block = 0; }), changed([&](auto& p) {
                    (GetParam() == 20 ? p.codebook_indices[1] = 126 : p.start_block = 6);
                  })};
  // This is the spare bit after the last field, which the encoder leaves 0.
  bad[0].back() |= 1;
  frames[4] = {};
  const Signal concealed = codec.DecodeAll(frames);
  for (const Payload& frame : bad) {
    frames[4] = frame;
    EXPECT_EQ(TestCodec(GetParam()).DecodeAll(frames), concealed);
  }
  // Losses before any good frame must give silence.
  EXPECT_THAT(TestCodec(GetParam()).DecodeAll(Payloads(2)), Each(0));
}

TEST_P(Ilbc, TheEnhancerMakesANoisyVowelMorePeriodic) {
  Signal noisy = sounds::Vowel(20 * mode.block_samples, 8000.0 / 50, 8000, 1000);
  const Signal noise = sounds::WhiteNoise(noisy.size(), 400);
  std::ranges::transform(noisy, noise, noisy.begin(), std::plus());
  Signal enhanced = noisy;
  for (size_t start = 0; start < enhanced.size(); start += mode.block_samples) {
    VrtcIlbcfix_EnhancerInterface(*codec.decoder, std::span(enhanced).subspan(start, mode.block_samples));
  }
  EXPECT_LT(1 - Periodicity(Frames(enhanced, 4, 16), 50), 0.6 * (1 - Periodicity(Frames(noisy, 4, 16), 50)));
  // The enhanced signal has one frame more, to leave room for the delay. The range bounds the
  // change from both sides: the enhancer must act, but not too strongly.
  EXPECT_NEAR(SignalToNoise(Frames(noisy, 4, 15), Frames(enhanced, 4, 16), EnhancerDelay(mode)), 13, 1);
}

TEST(IlbcInterface, TakesUpToThreeFramesOfEitherLength) {
  TestCodec codec(20);
  Signal samples(720);
  Payload payload(200);
  int16_t type = 0;
  for (const auto& [count, bytes] : {std::pair(320, 76), {480, 114}, {200, -1}, {640, -1}, {0, -1}}) {
    EXPECT_EQ(VrtcIlbcfix_Encode(codec.encoder.get(), samples.data(), count, payload.data()), bytes);
  }
  // The instance starts at 20 ms: 50 bytes switch it to 30 ms, the refused lengths change nothing,
  // and 76 bytes switch it back. That is why the 30 ms call below fails.
  for (const auto& [length, count] :
       {std::pair(50, 240), {150, 720}, {39, -1}, {200, -1}, {76, 320}, {0, -1}}) {
    EXPECT_EQ(VrtcIlbcfix_Decode(codec.decoder.get(), payload.data(), length, samples.data(), &type), count);
  }
  EXPECT_EQ(type, 1);
  EXPECT_EQ(VrtcIlbcfix_Decode30Ms(codec.decoder.get(), payload.data(), 50, samples.data(), &type), -1);
  EXPECT_EQ(VrtcIlbcfix_DecoderInit(codec.decoder.get(), 25), -1);
  EXPECT_EQ(VrtcIlbcfix_Decoderinit30Ms(codec.decoder.get()), 0);
  EXPECT_EQ(VrtcIlbcfix_DecodePlc(codec.decoder.get(), samples.data(), 2), 480);
}

TEST(IlbcInterface, WorksInTheCallersMemory) {
  // The 32-bit elements give the alignment needed, and the ones in every bit show whether Init
  // relies on cleared memory.
  std::vector<int32_t> memory(344 / 2, -1);
  IlbcEncoderRecord* encoder = nullptr;
  int16_t words = 0;
  EXPECT_EQ(VrtcIlbcfix_EncoderAssign(&encoder, nullptr, &words), -1);
  ASSERT_EQ(VrtcIlbcfix_EncoderAssign(&encoder, memory.data(), &words), 0);
  ASSERT_EQ(words, 344);
  VrtcIlbcfix_EncoderInit(encoder, 30);
  const Signal speech = sounds::Vowel(240, 120, 8000);
  Payload payload(50);
  VrtcIlbcfix_Encode(encoder, speech.data(), 240, payload.data());
  EXPECT_EQ(payload, TestCodec(30).EncodeAll(speech)[0]);
}

}  // namespace
}  // namespace ilbc
