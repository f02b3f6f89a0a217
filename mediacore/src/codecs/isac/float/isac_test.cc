/*
 * Sends synthetic sounds through the encoder and decoder and measures what comes back: level,
 * bandwidth, packet length and error codes. Cluster makes a group of tones and ClusterIn measures
 * the same group, so the two must agree in reach and spacing. Several tests look only at the last
 * 3200 samples, 100 ms at 32 kHz, to keep the codec's start out of the measurement. The last few
 * call the rate allocation, the bandwidth estimator and the Fourier transform directly.
 */
#include <gmock/gmock.h>

#include <complex>
#include <numbers>
#include <numeric>

#include "codecs/isac/float/instance.h"
#include "codecs/isac/float/test_codec.h"
#include "testing/sounds/sounds.h"

namespace isac {
namespace {

using namespace codec_checks;

// 300 ms of tones 100 Hz apart, each of amplitude 300. A lone tone would be beyond the reach of the
// spectrum's model and come back weaker.
constexpr int kClusterReach = 700;

Signal Cluster(int hz, int rate) {
  Signal sound(rate * 3 / 10);
  for (int offset = -kClusterReach; offset <= kClusterReach; offset += 100) {
    std::ranges::transform(sound, sounds::Tone(sound.size(), hz + offset, rate, 300, offset * offset / 1100),
                           sound.begin(), std::plus());
  }
  return sound;
}

// The mean amplitude of its tones, at 32 kHz.
double ClusterIn(std::span<const int16_t> sound, int hz) {
  double sum = 0;
  for (int offset = -kClusterReach; offset <= kClusterReach; offset += 100)
    sum += sounds::Amplitude(sound, hz + offset, 32000);
  // The number of tones is 2 * 700 / 100 + 1 = 15, both ends included.
  return sum / (2 * kClusterReach / 100 + 1);
}

TEST(IsacFloat, KeepsTheWaveform) {
  const Signal vowel = sounds::Vowel(14400, 400, 16000);
  EXPECT_GT(SignalToNoise(vowel, TestCodec(32000).RoundTrip(vowel), 48), 8);
}

// Each rate is tried on both sides of its band's edge: 32000 passes 2 kHz but not 10, 44000 passes
// 10 but not 14, and 56000 passes 14. A blocked cluster must all but vanish, so its tolerance is 5
// instead of 50.
TEST(IsacFloat, TheBandwidthGrowsWithTheRate) {
  const struct {
    int bit_rate, hz, input_rate;
    bool passes;
  } kCases[] = {{56000, 14000, 32000, true},  {44000, 14000, 32000, false}, {44000, 10000, 32000, true},
                {32000, 10000, 32000, false}, {32000, 2000, 32000, true},   {56000, 10000, 48000, true}};
  for (const auto& c : kCases) {
    const Payloads packets = TestCodec(c.bit_rate, 30, c.input_rate).EncodeAll(Cluster(c.hz, c.input_rate));
    // A second codec decodes, at 32 kHz whatever the input rate was, because ClusterIn measures at
    // that rate.
    const Signal decoded = TestCodec(c.bit_rate, 30, 32000).DecodeAll(packets);
    EXPECT_NEAR(ClusterIn(std::span(decoded).last(3200), c.hz), c.passes ? 300 : 0, c.passes ? 50 : 5)
        << c.bit_rate << " " << c.hz;
  }
}

// One flipped bit in the last byte of each packet must silence the upper band's tone at 14 kHz,
// while the tone at 1 kHz in the lower band survives.
TEST(IsacFloat, AWrongCrcLeavesTheLowerBandAlone) {
  Signal sound = sounds::Tone(9600, 1000, 32000, 3000);
  std::ranges::transform(sound, sounds::Tone(9600, 14000, 32000, 3000), sound.begin(), std::plus());
  Payloads packets = TestCodec(56000, 30, 32000).EncodeAll(sound);
  for (Payload& packet : packets) packet.back() ^= 1;
  const Signal decoded = TestCodec(56000, 30, 32000).DecodeAll(packets);
  EXPECT_NEAR(sounds::Amplitude(std::span(decoded).last(3200), 1000, 32000), 3000, 800);
  EXPECT_LT(sounds::Amplitude(std::span(decoded).last(3200), 14000, 32000), 30);
}

TEST(IsacFloat, ANew12KhzBandFadesIn) {
  TestCodec codec(32000, 30, 32000);
  const Signal sound = Cluster(10000, 32000);
  // This first pass runs at 32000, where there is no upper band, so the 12 kHz band is new in the
  // second pass.
  codec.RoundTrip(sound);
  VrtcIsac_Control(codec.get(), 44000, 30);
  const Signal decoded = codec.RoundTrip(sound);
  // A window of 320 samples is 10 ms, a whole number of periods for any multiple of 100 Hz, so the
  // tones of the cluster don't disturb each other's measurement. The windows begin 35, 47.5 and 75
  // ms into the sound: before, amid and after the fade.
  const auto amplitude = [&](int start) { return ClusterIn(std::span(decoded).subspan(start, 320), 10000); };
  EXPECT_LT(amplitude(1120), 5);
  EXPECT_NEAR(amplitude(1520), 150, 50);
  EXPECT_NEAR(amplitude(2400), 300, 100);
}

TEST(IsacFloat, SecondCopiesAreShorterAndAboutAsLoud) {
  const struct {
    int bit_rate, frame_ms, hz, new_rate;  // 0 for the redundant copy
  } kCases[] = {{32000, 30, 16000, 0},
                {32000, 60, 16000, 0},
                {56000, 30, 32000, 0},
                {32000, 60, 16000, 16000},
                {49000, 30, 32000, 38000}};
  for (const auto& c : kCases) {
    TestCodec codec(c.bit_rate, c.frame_ms, c.hz);
    Payload packet, copy(600);
    // Nothing has been encoded yet, so there is nothing to copy.
    EXPECT_EQ(VrtcIsac_GetRedPayload(codec.get(), copy.data()), -1);
    const Signal speech = sounds::Speech(c.hz, 0.6);
    Payloads packets, copies;
    for (size_t start = 0; start < speech.size(); start += codec.frame_length) {
      codec.Encode(&speech[start], packet);
      // The copy is taken right after its packet, since the codec can only repeat the last one.
      const int length = c.new_rate == 0
                             ? VrtcIsac_GetRedPayload(codec.get(), copy.data())
                             : VrtcIsac_GetNewBitStream(codec.get(), 3, 1, c.new_rate, copy.data(), 0);
      ASSERT_GT(length, 0);
      packets.push_back(packet);
      copies.emplace_back(copy.begin(), copy.begin() + length);
    }
    const auto bytes = [](const Payloads& all) {
      return std::accumulate(all.begin(), all.end(), size_t{0},
                             [](size_t sum, const Payload& p) { return sum + p.size(); });
    };
    EXPECT_LT(bytes(copies), bytes(packets));
    // Redundant copies are coarser and need their own decoding call; copies at a new rate are
    // ordinary packets.
    if (c.new_rate == 0) codec.decode = VrtcIsac_DecodeRcu;
    // In decibels: the copies may be at most 3 dB louder or weaker than the speech.
    EXPECT_NEAR(20 * std::log10(sounds::Level(codec.DecodeAll(copies)) / sounds::Level(speech)), 0, 3);
  }
}

TEST(IsacFloat, ARedundantCopyAtANewRateKeepsTheLevelOfItsUpperBand) {
  TestCodec codec(56000, 30, 32000);
  Signal sound = Cluster(14000, 32000);
  Payloads copies;
  for (size_t start = 0; start < sound.size(); start += codec.frame_length) {
    Payload packet, copy(600);
    codec.Encode(&sound[start], packet);
    // A failure gives -1, which as a size would be enormous; it becomes an empty packet instead.
    copy.resize(std::max<int>(VrtcIsac_GetNewBitStream(codec.get(), 3, 1, 52000, copy.data(), 1), 0));
    copies.push_back(copy);
  }
  codec.decode = VrtcIsac_DecodeRcu;
  const Signal decoded = codec.DecodeAll(copies);
  EXPECT_NEAR(ClusterIn(std::span(decoded).last(3200), 14000), 300, 60);
}

// Tries the smallest and the largest cap with both upper bandwidths: 40000 gives 12 kHz and 56000
// gives 16.
TEST(IsacFloat, SuperWidebandPacketsKeepTheirLimitAndCarryFiller) {
  for (const int limit : {120, 600}) {
    for (const int rate : {40000, 56000}) {
      TestCodec codec(0, 30, 32000);
      VrtcIsac_ControlBwe(codec.get(), rate, 30, 0);
      VrtcIsac_SetMaxPayloadSize(codec.get(), limit);
      Signal sound = HardSounds(1920);
      // Adds 300 ms of silence, which needs few bytes, after sounds that press against the limit.
      sound.resize(sound.size() + 9600);
      for (const Payload& packet : codec.EncodeAll(sound)) {
        int16_t samples[960], type;
        EXPECT_LE(packet.size(), limit);
        // 960 samples are 30 ms at 32 kHz, so the packet must decode whole even when it was
        // squeezed into the limit.
        EXPECT_EQ(VrtcIsac_Decode(codec.get(), packet.data(), packet.size(), samples, &type), 960);
      }
    }
  }
}

// Six blocks of 10 ms make up one packet of 60 ms. After the third, the caller asks for 30 ms and
// a wider band, yet the packet under way must still decode to 1920 samples, 60 ms at 32 kHz.
TEST(IsacFloat, APacketKeepsTheLengthItBeganWith) {
  TestCodec codec(20000, 60, 32000);
  const Signal block(320);
  uint8_t packet[600];
  int16_t length = 0, samples[1920], type;
  for (int i = 0; i < 6; ++i) {
    if (i == 3) {
      EXPECT_EQ(VrtcIsac_GetRedPayload(codec.get(), packet), -1);  // half a packet has no copy
      VrtcIsac_Control(codec.get(), 56000, 30);
    }
    length = VrtcIsac_Encode(codec.get(), block.data(), packet);
  }
  EXPECT_EQ(VrtcIsac_Decode(codec.get(), packet, length, samples, &type), 1920);
}

TEST(IsacFloat, RefusedCallsSayWhy) {
  const auto codec = std::make_unique<IsacInstance>();
  IsacInstance* const c = codec.get();
  // Takes the stored code and clears it, so that one left by an earlier call can't satisfy a later
  // check. A result of 0 means that the call returned -1 without storing a reason, as the limit
  // setters do; -1 means that it didn't fail.
  const auto error = [&](int result) { return result == -1 ? std::exchange(c->errorCode, 0) : -1; };
  int16_t samples[1920] = {}, type;
  uint8_t packet[600] = {};
  EXPECT_EQ(error(VrtcIsac_Encode(c, samples, packet)), 6410);
  EXPECT_EQ(error(VrtcIsac_Decode(c, packet, 20, samples, &type)), 6610);
  EXPECT_EQ(error(VrtcIsac_EncoderInit(c, 2)), 6420);
  EXPECT_EQ(error(VrtcIsac_SetDecSampRate(c, 48000)), 6050);
  VrtcIsac_EncoderInit(c, 1);
  VrtcIsac_DecoderInit(c);
  EXPECT_EQ(error(VrtcIsac_ControlBwe(c, 0, 30, 0)), 6020);
  EXPECT_EQ(error(VrtcIsac_Control(c, 9999, 30)), 6030);
  EXPECT_EQ(error(VrtcIsac_Control(c, 20000, 45)), 6040);
  EXPECT_EQ(error(VrtcIsac_UpdateUplinkBw(c, 24)), 6240);
  EXPECT_EQ(error(VrtcIsac_Decode(c, packet, 0, samples, &type)), 6620);
  EXPECT_EQ(error(VrtcIsac_Decode(c, packet, 20, samples, &type)), 6730);
  EXPECT_EQ(error(VrtcIsac_SetMaxRate(c, 60000)), 0);
  // 60000 was lowered to 53400, which gives 200 bytes per 30 ms.
  EXPECT_EQ(c->rateCapBytesPer30Ms, 200);
  EXPECT_EQ(error(VrtcIsac_SetMaxPayloadSize(c, 100)), 0);
  // 100 was raised to 120, which is less than twice 200 and so also bounds a packet of 60 ms.
  EXPECT_EQ(c->lowerBand.encoder.limit60, 120);
  // Five lost frames are cut to two of 480 samples each.
  EXPECT_EQ(VrtcIsac_DecodePlc(c, samples, 5), 960);
  VrtcIsac_SetEncSampRate(c, 48000);
  EXPECT_EQ(error(VrtcIsac_Control(c, 56000, 60)), 6040);
  EXPECT_EQ(VrtcIsac_GetNewFrameLen(c), 1440);
}

// Checks the borders: 37999 still goes to the lower band alone, 38000 opens the 12 kHz band, and
// 56001 is past the highest rate.
TEST(IsacFloat, ARateIsSharedBetweenTheBands) {
  using testing::FieldsAre;
  EXPECT_THAT(*VrtcIsac_RateAllocation(37999), FieldsAre(8, 32000, 0));
  EXPECT_THAT(*VrtcIsac_RateAllocation(38000), FieldsAre(12, 29000, 25000));
  EXPECT_THAT(*VrtcIsac_RateAllocation(44000), FieldsAre(12, 32000, 29428));
  EXPECT_THAT(*VrtcIsac_RateAllocation(56000), FieldsAre(16, 32000, 31999));
  EXPECT_FALSE(VrtcIsac_RateAllocation(56001));
}

// Twenty packets come evenly, 960 samples or 60 ms apart, but for the last. The delays lie at the
// thresholds: 5120 samples, 320 ms, change nothing, one more lowers the estimate, and 8001, just
// over 500 ms, lowers it further.
TEST(IsacFloat, ASuddenDelayLowersTheEstimate) {
  for (const auto& [late, expected] : {std::pair{5120u, 20000}, {5121u, 16000}, {8001u, 14000}}) {
    IsacBandwidthEstimator estimator;
    for (uint16_t n = 1; n <= 20; ++n)
      VrtcIsac_UpdateBandwidthEstimator(estimator, {n, 960u * n, 960u * n + (n == 20 ? late : 0), 50}, 60);
    EXPECT_NEAR(VrtcIsac_GetDownlinkBandwidth(estimator), expected, 2);
  }
}

TEST(IsacFloat, TheFourierTransformTakesAnySizes) {
  const int sizes[] = {14, 9};
  std::vector<double> re(126), im(126);
  // A single coefficient at (3, 2), with the first dimension running fastest, must turn into one
  // plane wave. Its value of 126, the number of points, cancels the transform's scaling, so the
  // wave has amplitude 1.
  re[3 + 14 * 2] = 126;
  ASSERT_EQ(VrtcIsac_Fftns(2, sizes, re.data(), im.data(), -1, -1), 0);
  for (int i = 0; i < 126; ++i) {
    const auto expected = std::polar(1.0, -2 * std::numbers::pi * (3.0 * (i % 14) / 14 + 2.0 * (i / 14) / 9));
    EXPECT_LT(std::abs(expected - std::complex(re[i], im[i])), 1e-12);
  }
}

}  // namespace
}  // namespace isac
