/*
 * Tests the codec at three depths: the packing of parameters into bits, single steps of the
 * analysis, and whole streams. Whole streams pass through TestCodec where the two rates of the
 * interface suffice, and through the frame layer's own functions for the other modes. Decoded
 * sound is mostly judged by envelope, level or pitch, because the codec doesn't preserve the
 * waveform; exact equality is asked only of silence and of two runs over the same input.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <random>

#include "codecs/hvxc/decoder/dec_par.h"
#include "codecs/hvxc/decoder/parameter_decoder.h"
#include "codecs/hvxc/encoder/enc_par.h"
#include "codecs/hvxc/encoder/global_pitch.h"
#include "codecs/hvxc/encoder/harmonics.h"
#include "codecs/hvxc/encoder/lpc_analysis.h"
#include "codecs/hvxc/test_codec.h"
#include "system_wrappers/logging/test_trace.h"
#include "testing/sounds/sounds.h"

namespace hvxc {
namespace {

using namespace codec_checks;
using std::numbers::pi;
using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;

// Chooses the layout by size alone: 5 bytes are a base frame, more are an enhanced one. The
// payload may have 10 bytes at most, since the copy doesn't check the room in the frame.
HvxcParams Unpack(const Payload& payload) {
  PackedFrame frame{};
  std::ranges::copy(payload, frame.begin());
  return IPC_UnPackBit2Prm(frame, payload.size() > 5 ? Layout::kEnhanced : Layout::kBase);
}

// The frame layer, which has more modes than the interface.
Payloads EncodeWith(const HvxcEncConfig& config, const Signal& sound, uint8_t* header) {
  const CodecHandle<HvxcEncoder, EncHvxcFree> encoder(EncHvxcOpen());
  EXPECT_EQ(EncHvxcInit(config, encoder.get(), header), 0);
  // Ten bytes are room for the largest frame; each payload is then cut to the size that the
  // encoder reports. Samples at the end that don't fill a frame are left out.
  Payloads payloads(sound.size() / kFrameLength, Payload(10));
  for (size_t i = 0; i < payloads.size(); ++i) {
    int bytes = 0;
    EXPECT_EQ(EncHvxcFrame(encoder.get(), &sound[i * kFrameLength], payloads[i].data(), &bytes), 0);
    payloads[i].resize(bytes);
  }
  return payloads;
}

// The first case can be read off its bits: 0x1C 0x68 0xE3 starts with 00011 1000110 10001 1 10,
// which is 3, 70, 17, 1 and a vuv of 2. The pitch follows as 0011110, or 30, which is 50.5 less
// the shortest lag of 20, with the fraction cut off.
TEST(HvxcFormat, FieldsStandWhereTheyBelong) {
  const struct {
    HvxcParams params;
    Layout layout;
    int bits;
    PackedFrame bytes;
  } cases[] = {
      {{{3, 0, 70, 17, 1}, 2, 50.5f, {5, 9, 12}, {1, 1, 1, 1}},
       Layout::kBase,
       40,
       {0x1C, 0x68, 0xE3, 0xCB, 0x2C}},
      {{{3, 0, 70, 17, 0}, 0, 148, {1, 1, 1}, {33, 12, 7, 9}},
       Layout::kBase,
       40,
       {0x1C, 0x68, 0x88, 0x5C, 0xC9}},
      {{{0, 0, 0, 0, 0, 0xA5}, 1, 20, {0, 0, 0, 127, 0, 511, 1}},
       Layout::kEnhanced,
       80,
       {0, 0, 0x10, 0, 0, 0xA5, 0xFE, 0x00, 0x7F, 0xC1}},
      {{{}, 0, 148, {}, {0, 0, 0, 0, 31, 0, 1, 16, 0, 7, 1, 4}},
       Layout::kEnhanced,
       80,
       {0, 0, 0, 0, 0, 0, 0xF8, 0x07, 0x09, 0x84}},
      {{{3, 0, 70, 17, 0}, 0, 148, {}, {33, 12, 7, 9}}, Layout::kVariableRate, 28, {0x07, 0x1A, 0x27, 0x90}},
      {{{3, 0, 70, 17, 0}, 1}, Layout::kVariableRate, 2, {0x40}},
  };
  for (const auto& [params, layout, bits, bytes] : cases) {
    // Left uninitialised on purpose of the comparison: it holds only if packing also clears the
    // bits after the last field, as in the case that uses 2 of 80.
    PackedFrame frame;
    EXPECT_EQ(IPC_PackPrm2Bit(params, layout, frame), bits);
    EXPECT_EQ(frame, bytes);
  }
  // What isn't sent comes back as its default: the pitch has lost its half sample, and the noise
  // indices of this voiced frame are 0. In the unvoiced frame below, the same happens to the
  // envelope indices.
  EXPECT_EQ(Unpack({0x1C, 0x68, 0xE3, 0xCB, 0x2C}), (HvxcParams{{3, 0, 70, 17, 1}, 2, 50, {5, 9, 12}}));
  EXPECT_EQ(Unpack({0x1C, 0x68, 0x88, 0x5C, 0xC9}),
            (HvxcParams{{3, 0, 70, 17, 0}, 0, 148, {}, {33, 12, 7, 9}}));
}

// The sound itself may differ in its last bit between processors; what the indices stand for may not.
TEST(HvxcFormat, AStoredStreamMeansWhatItDid) {
  const Signal speech = sounds::Speech(8000, 0.8);
  const Payloads stream = StoredStream("mediacore/src/codecs/hvxc/stored_stream.bin",
                                       [&] { return TestCodec(4000).EncodeAll(speech); });
  ParameterDecoder decoder;
  Signal values;
  for (const Payload& payload : stream) {
    const DecodedFrame frame = decoder.Decode(Unpack(payload), true);
    // Line spectral pairs lie between 0 and 1, so they are scaled before they become integers:
    // 0.25 counts as 2500. Cutting off the rest keeps most tiny differences in arithmetic out of
    // the checksum.
    for (const float value : frame.lsp) values.push_back(static_cast<int16_t>(value * 10000));
    values.insert(values.end(), frame.harmonics.begin(), frame.harmonics.end());
    values.insert(values.end(), frame.noise.begin(), frame.noise.end());
  }
  // Depends on the order of the fields, the codebooks and the decoding of parameters. If it
  // changes, streams that were stored earlier no longer mean the same.
  EXPECT_EQ(Checksum(values), 1775649958u);
  EXPECT_GT(MatchEnvelopes(speech, TestCodec(4000).DecodeAll(stream), 8000).likeness, 0.95);
}

TEST(HvxcAnalysis, LineSpectralPairsAreWhereThePolynomialsVanish) {
  const Lsp lsp = {0.05f, 0.08f, 0.2f, 0.25f, 0.4f, 0.55f, 0.58f, 0.7f, 0.85f, 0.95f};
  const Polynomial a = IPC_lsp_lpc(lsp);
  // Shifting A(z) by 5.5 samples, half of kOrder + 1, makes its symmetric part purely real and its
  // antisymmetric part purely imaginary. The even pairs are zeros of the first and the odd pairs
  // of the second, so one component must vanish at each frequency.
  for (int i = 0; i < kOrder; ++i) {
    std::complex<double> centred = 0;
    for (int k = 0; k <= kOrder; ++k) centred += double{a[k]} * std::polar(1.0, pi * lsp[i] * (5.5 - k));
    EXPECT_NEAR(i % 2 == 0 ? centred.real() : centred.imag(), 0, 1e-5);
  }
  EXPECT_THAT(*pc2lsf(a), testing::Pointwise(testing::FloatNear(1e-3f), lsp));
}

TEST(HvxcAnalysis, RefinesThePitchApartForTheLowAndTheHighBand) {
  Window residual{};
  for (int k = 1; k < 30; ++k) {
    // Harmonics up to the 12th get a slightly shorter lag than those above. With 60.25 for all,
    // the 29th would be sought at 0.4813 of the sampling rate instead of 0.4774, and its magnitude
    // would come out wrong.
    const double lag = k <= 12 ? 60.25 : 60.75;
    for (int n = 0; n < kWindowLength; ++n)
      residual[n] += static_cast<float>(100 * std::cos(2 * pi * k * n / lag + k * k));
  }
  const HarmonicFrame frame = harm_srew(residual, 61);
  // The pitch that is reported is that of the low band.
  EXPECT_EQ(frame.pitch, 60.25f);
  // A cosine of amplitude 100 has a magnitude of 50 at its positive frequency. Harmonic 0 is
  // skipped, as the signal has none.
  EXPECT_THAT(std::span(frame.harmonics).subspan(1, 29), Each(testing::FloatNear(50, 3)));
}

TEST(HvxcAnalysis, TheGlobalPitchNeedsTwoFramesAndLapsesAfterFive) {
  // 50 and 33 are about a half and a third of 100, where a pitch search easily errs; 80 is no such
  // fraction.
  EXPECT_TRUE(Ambiguous(100, 50) && Ambiguous(100, 33) && !Ambiguous(100, 80));
  GlobalPitch pitch;
  std::vector<float> seen;
  // The first strong frame sets nothing yet and the second sets 70. Four weak frames keep it, and
  // the fifth clears it to 0, while prevGp still remembers 70.
  for (const float correlation : {0.9f, 0.9f, 0.1f, 0.1f, 0.1f, 0.1f, 0.1f}) {
    pitch.CheckGlobalPitch({.correlation = correlation, .strongest_lag = 70}, 70, {Balance::kVoice, 1000});
    seen.push_back(pitch.global_pitch());
  }
  EXPECT_THAT(seen, ElementsAre(0, 70, 70, 70, 70, 70, 0));
  EXPECT_EQ(pitch.prevGp(), 70);
}

TEST(Hvxc, AVowelComesBackAtItsPitchAndLevel) {
  for (const int rate : {2000, 4000}) {
    // The lag is the sampling rate over the pitch: 8000 / 100 = 80 samples and 8000 / 250 = 32.
    for (const auto& [hz, lag] : {std::pair(100, 80), std::pair(250, 32)}) {
      SCOPED_TRACE(testing::Message() << hz << " Hz at " << rate);
      TestCodec codec(rate);
      const Signal vowel = sounds::Vowel(4800, hz, 8000);
      const Payloads payloads = codec.EncodeAll(vowel);
      for (size_t i = 3; i < payloads.size(); ++i) EXPECT_NEAR(Unpack(payloads[i]).pitch, lag, 1) << i;
      const Signal heard = codec.DecodeAll(payloads);
      const auto steady = std::span(heard).subspan(1600);
      // The search covers the lags that a frame can express: seven bits above the shortest of 20
      // reach 147.
      EXPECT_NEAR(PitchLag(steady, 20, 147), lag, 1);
      EXPECT_NEAR(20 * std::log10(sounds::Level(steady) / sounds::Level(vowel)), 0, 4);
    }
  }
}

TEST(Hvxc, NoiseStaysNoiseAndSilenceSilence) {
  for (const int rate : {2000, 4000}) {
    TestCodec codec(rate);
    // Digital silence must come back as exact zeros, not merely as something quiet. The same codec
    // then goes on to the noise.
    EXPECT_THAT(codec.RoundTrip(Signal(1600)), Each(0));
    const Payloads payloads = codec.EncodeAll(sounds::WhiteNoise(4800, 2000));
    for (const Payload& payload : payloads) EXPECT_EQ(Unpack(payload).vuv, kUnvoiced);
    // The gain stays below that of equal energy, and the output's filter ends before 4 kHz.
    EXPECT_NEAR(20 * std::log10(sounds::Level(codec.DecodeAll(payloads)) / 2000), -4, 2);
  }
}

TEST(Hvxc, TheBaseLayerIsTheSameAtBothRates) {
  const Signal speech = sounds::Speech(8000, 1.6);
  // 3999 stands for the low rate, as any value but 4000 does; the sizes below confirm it.
  const Payloads low = TestCodec(3999).EncodeAll(speech);
  const Payloads high = TestCodec(4000).EncodeAll(speech);
  ASSERT_THAT(low, Each(SizeIs(5)));
  ASSERT_THAT(high, Each(SizeIs(10)));
  for (size_t i = 0; i < low.size(); ++i) {
    // The first five bytes of a long frame are cut out so that Unpack reads them as a base frame.
    EXPECT_EQ(Unpack(low[i]).idLsp, Unpack(Payload(high[i].begin(), high[i].begin() + 5)).idLsp) << i;
  }
  // A decoder of the low rate gets the ten-byte frames here and must make do with their first
  // half.
  EXPECT_GT(MatchEnvelopes(speech, TestCodec(2000).DecodeAll(high), 8000).likeness, 0.95);
}

TEST(Hvxc, StreamsDontDisturbEachOther) {
  const Signal speech = sounds::Speech(8000, 0.8);
  TestCodec codecs[] = {TestCodec(2000), TestCodec(4000)};
  Signal heard[2];
  // Both codecs take turns at each frame, so state shared between them would make the result
  // differ from that of a codec running alone. The speech must be a whole number of frames, as
  // subspan requires the full length to be there.
  for (size_t start = 0; start < speech.size(); start += kFrameLength) {
    for (int i = 0; i < 2; ++i) {
      const Signal frame = codecs[i].RoundTrip(std::span(speech).subspan(start, kFrameLength));
      heard[i].insert(heard[i].end(), frame.begin(), frame.end());
    }
  }
  EXPECT_EQ(heard[0], TestCodec(2000).RoundTrip(speech));
  EXPECT_EQ(heard[1], TestCodec(4000).RoundTrip(speech));
}

TEST(Hvxc, RecoversFromAnyInput) {
  const Signal speech = sounds::Speech(8000, 0.8);
  for (const int rate : {2000, 4000}) {
    TestCodec codec(rate);
    codec.RoundTrip(HardSounds(800));
    std::mt19937 random(1);
    // The payloads are far longer than a frame, so these calls succeed in size and put random
    // indices into the decoder's state.
    Payloads garbage(200, Payload(100));
    for (Payload& payload : garbage) std::ranges::generate(payload, std::ref(random));
    codec.DecodeAll(garbage);

    int16_t samples[kFrameLength], type = 1;
    // The middle length is one byte short of a frame: 2000 / 400 - 1 = 4 and 4000 / 400 - 1 = 9.
    for (const int length : {0, rate / 400 - 1, -1}) {
      EXPECT_EQ(VoctaRtcHvxc_Decode(codec.decoder.get(), garbage[0].data(), length, samples, &type), -1);
    }
    EXPECT_EQ(type, 0);
    // Silence lets the effects of the garbage fade before the speech is measured.
    codec.RoundTrip(Signal(1600));
    EXPECT_GT(MatchEnvelopes(speech, codec.RoundTrip(speech), 8000).likeness, 0.95);
  }
  // Six characters and the terminator need exactly 7 bytes, so a capacity of 6 must fail.
  char version[7];
  EXPECT_EQ(VoctaRtcHvxc_Version(version, 6), -1);
  EXPECT_EQ(VoctaRtcHvxc_Version(version, 7), 0);
  EXPECT_STREQ(version, "1.0.0\n");
}

TEST(Hvxc, AShortPayloadIsReportedInTheTraceAlone) {
  VoctaRTC::TraceCapture trace;
  testing::internal::CaptureStderr();
  // Five bytes are half of what a decoder at 4000 needs. The failed frame is heard as silence.
  EXPECT_THAT(TestCodec(4000).DecodeAll({Payload(5, 0xFF)}), Each(0));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_THAT(trace.LastLine(), testing::EndsWith("ERROR[1]: DecHvxcFrame: error reading bit stream"));
}

TEST(HvxcModes, AllFixedRatesDecode) {
  const Signal speech = sounds::Speech(8000, 1.6);
  // The header holds, from the top, one bit for the variable rate, two for the rate mode and one
  // for the extension: mode 2 for 3700 gives 0x40, mode 1 gives 0x20. The delay mode leaves no
  // trace in it, but costs one more frame of delay: 208 + 160 = 368 samples.
  const struct {
    HvxcEncConfig config;
    uint8_t header;
    int bits;
    int delay;
  } cases[] = {{{.extension = 1}, 0x10, 40, 208},
               {{.delay_mode = 1}, 0x00, 40, 368},
               {{.bit_rate = 3700}, 0x40, 74, 208},
               {{.bit_rate = 4000, .scalable = 1}, 0x20, 80, 208}};
  for (const auto& [config, expected_header, expected_bits, delay] : cases) {
    SCOPED_TRACE(int{expected_header});
    uint8_t header = 0;
    const Payloads payloads = EncodeWith(config, speech, &header);
    EXPECT_EQ(header, expected_header);
    const CodecHandle<HvxcDecoder, DecHvxcFree> decoder(DecHvxcOpen());
    ASSERT_EQ(DecHvxcInit({.DPbitRate = static_cast<float>(config.bit_rate)}, decoder.get(), header), 0);
    Signal heard(speech.size());
    int bits = 0, count = 0;
    for (size_t i = 0; i < payloads.size(); ++i) {
      ASSERT_EQ(DecHvxcFrame(decoder.get(), payloads[i], &heard[i * kFrameLength], &bits, &count, 1, 1), 0);
    }
    EXPECT_EQ(bits, expected_bits);
    const EnvelopeMatch match = MatchEnvelopes(speech, heard, 8000);
    EXPECT_GT(match.likeness, 0.95);
    EXPECT_NEAR(match.delay, delay, 100);
    // A factor of 2 in place of the first 1 must be refused, even for a payload that decoded
    // before.
    EXPECT_NE(DecHvxcFrame(decoder.get(), payloads[0], heard.data(), &bits, &count, 2, 1), 0);
  }
}

TEST(HvxcModes, AVariableRateSendsLittleOfTheBackground) {
  Signal sound = sounds::Vowel(1600, 120, 8000);
  const Signal background = sounds::WhiteNoise(16000, 40);
  sound.insert(sound.end(), background.begin(), background.end());
  uint8_t header = 0;
  std::string sizes;
  for (const Payload& payload : EncodeWith({.EPvrMode = 1}, sound, &header))
    sizes += std::to_string(payload.size());
  // Each digit is the size of a frame. After up to three frames of settling, the vowel takes 40
  // bits or 5 bytes, and the first noise frames 28 bits or 4 bytes. Then the noise counts as
  // background: eight frames of 2 bits, a byte each, between updates of 4 bytes.
  EXPECT_THAT(sizes, testing::MatchesRegex(".{1,3}5{6,}4{3,}(1{8}4){3,}1*"));
  const CodecHandle<HvxcDecoder, DecHvxcFree> decoder(DecHvxcOpen());
  // The header says that the rate is variable, which the decoder doesn't support.
  EXPECT_NE(DecHvxcInit({}, decoder.get(), header), 0);
}

}  // namespace
}  // namespace hvxc
