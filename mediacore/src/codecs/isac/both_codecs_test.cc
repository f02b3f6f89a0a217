// What holds for both codecs, and between them.
#include <gmock/gmock.h>

#include <complex>
#include <deque>
#include <numbers>

#include "codecs/isac/fixed/signal/transform.h"
#include "codecs/isac/fixed/test_codec.h"
#include "codecs/isac/float/signal/transform.h"
#include "codecs/isac/float/test_codec.h"
#include "codecs/isac/format/layers.h"
#include "testing/sounds/sounds.h"

namespace isac {
namespace {

using namespace codec_checks;
using Fixed = isacfix::TestCodec;
using Float = isac::TestCodec;
using std::numbers::pi;

double DecibelsOver(const Signal& a, const Signal& b) {
  return 20 * std::log10(sounds::Level(a) / sounds::Level(b));
}

// The calls that differ only by name.
struct FloatCalls {
  using Codec = Float;
  using Other = Fixed;
  static constexpr auto Encode = VrtcIsac_Encode;
  static constexpr auto Decode = VrtcIsac_Decode;
  static constexpr auto ControlBwe = VrtcIsac_ControlBwe;
  static constexpr auto SetMaxPayloadSize = VrtcIsac_SetMaxPayloadSize;
  static constexpr auto UpdateBwEstimate = VrtcIsac_UpdateBwEstimate;
  static constexpr auto GetNewFrameLen = VrtcIsac_GetNewFrameLen;
  static constexpr auto AssignSize = VrtcIsac_AssignSize;
  static int32_t GetUplinkBw(IsacInstance* instance) {
    int32_t rate = 0;
    VrtcIsac_GetUplinkBw(instance, &rate);
    return rate;
  }
};

struct FixedCalls {
  using Codec = Fixed;
  using Other = Float;
  static constexpr auto Encode = VrtcIsacfix_Encode;
  static constexpr auto Decode = VrtcIsacfix_Decode;
  static constexpr auto ControlBwe = VrtcIsacfix_ControlBwe;
  static constexpr auto SetMaxPayloadSize = VrtcIsacfix_SetMaxPayloadSize;
  static constexpr auto UpdateBwEstimate = VrtcIsacfix_UpdateBwEstimate;
  static constexpr auto GetNewFrameLen = VrtcIsacfix_GetNewFrameLen;
  static constexpr auto AssignSize = VrtcIsacfix_AssignSize;
  static constexpr auto GetUplinkBw = VrtcIsacfix_GetUplinkBw;
};

template <typename Calls>
class Isac : public testing::Test {
 protected:
  using Codec = typename Calls::Codec;

  // One direction of a link that sends a packet after the other, each with 35 bytes of headers.
  struct Link {
    struct Packet {
      Payload bytes;
      uint16_t number;
      uint32_t sent, arrives;
    };

    // Passes one block of 10 ms to the sender, whose encoder gives bytes once a frame is full, and
    // then hands the receiver the packets that have arrived by `now`. A failed encoding counts as
    // no packet.
    void Run(const int16_t* block, uint32_t now) {
      Payload bytes(600);
      bytes.resize(std::max<int>(Calls::Encode(from.get(), block, bytes.data()), 0));
      if (!bytes.empty()) {
        // A packet waits until the one before is through. With 65 bytes at 18000 bit/s it takes
        // (65 + 35) x 8 x 16000 / 18000 = 711 samples, longer than a frame of 480, so a queue
        // builds up and the growing delays show the receiver that the link is full.
        busy_until = std::max(busy_until, now) + (bytes.size() + 35) * 8 * 16000 / rate;
        under_way.push_back({bytes, ++number, now, busy_until});
      }
      for (; !under_way.empty() && under_way.front().arrives <= now; under_way.pop_front()) {
        const Packet& packet = under_way.front();
        EXPECT_EQ(Calls::UpdateBwEstimate(to.get(), packet.bytes.data(), packet.bytes.size(), packet.number,
                                          packet.sent, packet.arrives),
                  0);
      }
    }

    // Both directions use the same two codecs, because what one end measures on arriving packets
    // travels back in those it sends.
    Codec &from, &to;
    int rate;
    uint32_t busy_until = 0;
    uint16_t number = 0;
    std::deque<Packet> under_way = {};
  };

  // Returns the rate and the frame length at which one end sends in the end.
  static std::pair<int, int> Talk(int link_rate, int seconds) {
    Codec a(0), b(0);
    Link there = {a, b, link_rate}, back = {b, a, link_rate};
    // At 160 samples a block, the three seconds are 300 blocks and the shift of 8000 below is 50,
    // so no block reaches past the end.
    const Signal speech = sounds::Speech(16000, 3);
    for (uint32_t now = 0; now < seconds * 16000u; now += 160) {
      there.Run(&speech[now % speech.size()], now);
      back.Run(&speech[(now + 8000) % speech.size()], now);
    }
    return {Calls::GetUplinkBw(a.get()), Calls::GetNewFrameLen(a.get())};
  }

  static int SamplesIn(const Payload& packet, Codec& codec) {
    int16_t samples[960], type;
    return Calls::Decode(codec.get(), packet.data(), packet.size(), samples, &type);
  }

  const Signal speech_ = sounds::Speech(16000, 1.2);
};

using BothCodecs = testing::Types<FloatCalls, FixedCalls>;
TYPED_TEST_SUITE(Isac, BothCodecs);

TYPED_TEST(Isac, SpeechComesBackBetterAtAHigherRate) {
  // New codecs serve both sounds, so neither rate inherits any state. The vowel of 200 Hz repeats
  // every 80 samples at 16 kHz, and noise from the coding makes it less periodic; its first half
  // is left out while the codec settles.
  const auto quality = [&](int rate) {
    const Signal decoded = typename TypeParam::Codec(rate).RoundTrip(this->speech_);
    EXPECT_GT(MatchEnvelopes(this->speech_, decoded, 16000).likeness, 0.95);
    return Periodicity(
        std::span<const int16_t>(typename TypeParam::Codec(rate).RoundTrip(sounds::Vowel(9600, 200, 16000)))
            .last(4800),
        80);
  };
  EXPECT_GT(quality(32000), std::max(quality(10000), 0.95));

  int size = 0;
  TypeParam::AssignSize(&size);
  EXPECT_LE(size, 64 * 1024);
}

TYPED_TEST(Isac, SpendsAboutTheRateItIsGiven) {
  constexpr int kSeconds = 3;
  for (const int rate : {20000, 32000}) {
    size_t bytes = 0;
    for (const Payload& packet : typename TypeParam::Codec(rate).EncodeAll(sounds::Speech(16000, kSeconds)))
      bytes += packet.size();
    EXPECT_NEAR(8.0 * bytes / kSeconds, rate, 0.25 * rate);
  }
}

TYPED_TEST(Isac, ReadsEveryPacketOfTheOtherCodec) {
  for (const int16_t frame_ms : {30, 60}) {
    const Payloads packets = typename TypeParam::Other(32000, frame_ms).EncodeAll(this->speech_);
    typename TypeParam::Codec codec(32000, frame_ms);
    EXPECT_NEAR(DecibelsOver(codec.DecodeAll(packets), this->speech_), 0, 4);
    for (Payload packet : packets) {
      EXPECT_EQ(this->SamplesIn(packet, codec), 16 * frame_ms);
      // The first of the added bytes is their count, itself included. With 5 it fits what follows
      // the speech, and the frame still decodes; with 4 it doesn't, and the whole packet is
      // refused.
      packet.insert(packet.end(), {5, 0xFF, 0xFF, 0xFF, 0xFF});
      EXPECT_EQ(this->SamplesIn(packet, codec), 16 * frame_ms);
      packet.end()[-5] = 4;
      EXPECT_EQ(this->SamplesIn(packet, codec), -1);
    }
  }
}

TYPED_TEST(Isac, FillsFivePacketsToProbeTheLink) {
  typename TypeParam::Codec codec(0);
  TypeParam::ControlBwe(codec.get(), 10000, 30, 1);
  // Silence needs few bytes, so a size of 75 comes from filling: 75 x 8 bits in 30 ms are 20000
  // bit/s, twice the rate set above. Below, a full packet before index 10 fails just as a small
  // one after it does.
  const Payloads packets = codec.EncodeAll(Signal(480 * 15));
  for (size_t i = 1; i < packets.size(); ++i) {
    EXPECT_EQ(packets[i].size() == 75, i >= 10) << i;
    EXPECT_EQ(this->SamplesIn(packets[i], codec), 480);
  }
}

TYPED_TEST(Isac, KeepsToAPayloadLimit) {
  for (const int16_t frame_ms : {30, 60}) {
    typename TypeParam::Codec codec(32000, frame_ms);
    // At 32000 bit/s a frame of 30 ms has 120 bytes on average and one of 60 ms has 240, so the
    // limit presses hardest on the long frames.
    TypeParam::SetMaxPayloadSize(codec.get(), 120);
    for (const Payload& packet : codec.EncodeAll(sounds::WhiteNoise(9600, 8000))) {
      EXPECT_LE(packet.size(), 120);
      EXPECT_EQ(this->SamplesIn(packet, codec), 16 * frame_ms);
    }
  }
}

TYPED_TEST(Isac, TakesHardSoundsAndRecoversFromRubbish) {
  typename TypeParam::Codec codec(32000);
  for (const Payload& packet : codec.EncodeAll(HardSounds(2400)))
    EXPECT_EQ(this->SamplesIn(packet, codec), 480);
  // The results don't matter here: the decoder has to survive, and the vowel below shows whether
  // its state recovers.
  for (int seed = 0; seed < 100; ++seed) this->SamplesIn(sounds::Noise<uint8_t>(200, seed), codec);
  const Signal vowel = sounds::Vowel(19200, 160, 16000);
  const Signal decoded = codec.RoundTrip(vowel);
  EXPECT_NEAR(DecibelsOver(Signal(decoded.end() - 4800, decoded.end()), vowel), 0, 3);
}

TYPED_TEST(Isac, FindsTheRateOfItsLink) {
  // The link's 18000 bit/s carry the headers too. With frames of 60 ms these take 35 x 8 / 0.06 =
  // 4667, which leaves 13333 for the codec; with 30 ms they would take 9333, so the codec has to
  // settle on the long frames.
  const auto [thin_rate, thin_frame] = this->Talk(18000, 30);
  EXPECT_NEAR(thin_rate, 13300, 1500);
  EXPECT_EQ(thin_frame, 960);
  const auto [fast_rate, fast_frame] = this->Talk(1000000, 10);
  EXPECT_GT(fast_rate, 31000);
  EXPECT_EQ(fast_frame, 480);
}

TEST(IsacBoth, TheFixedDecoderPlaysTheLowerBandOfASuperWidebandPacket) {
  const Signal vowel = sounds::Vowel(9600, 150, 32000);
  const Signal decoded = Fixed(32000).DecodeAll(Float(56000, 30, 32000).EncodeAll(vowel));
  EXPECT_NEAR(DecibelsOver(decoded, vowel), 0, 4);
  // The fixed-point decoder gives 16 kHz, where a pitch of 150 Hz has a period of 16000 / 150 =
  // 107 samples.
  EXPECT_NEAR(PitchLag(std::span(decoded).last(1600), 60, 200), 107, 1);
}

// Each half of the spectrum is one signal's transform, about its middle and at frequencies half a bin up.
TEST(IsacBoth, TheTransformsAgreeWithTheirDefinition) {
  isacfix::HalfBand q9[2];
  BandSignal x[2];
  for (int i = 0; i < 2; ++i) {
    std::ranges::copy(sounds::WhiteNoise(240, 1500, i + 1), q9[i].begin());
    std::ranges::transform(q9[i], x[i].begin(), [](int16_t value) { return value / 512.0; });
  }
  const Spectrum from_float = VrtcIsac_Time2Spec(x[0], x[1]);
  const Spectrum from_fixed = isacfix::VrtcIsacfix_Time2SpecC(q9[0], q9[1]);
  BandSignal re, im, back[2];
  for (int k = 0; k < 240; ++k) {
    std::complex<double> bin;
    // Bins 0 to 119 belong to the first signal from low to high, and 120 to 239 to the second from
    // high to low: bin 229 has the frequency of bin 10.
    const double frequency = 2 * pi * (std::min(k, 239 - k) + 0.5) / 240;
    for (int n = 0; n < 240; ++n)
      bin += x[k / 120][n] * std::polar(128 / std::sqrt(240), frequency * (119.5 - n));
    // The second half is stored as the conjugate, turned by a quarter.
    if (k >= 120) bin = {-bin.imag(), -bin.real()};
    // Rounding both parts to whole numbers moves a bin by at most the root of 0.25 + 0.25, just
    // under 0.71. The fixed-point transform may be off by 16, which is an eighth in this Q7 scale.
    EXPECT_LT(std::abs(bin - std::complex<double>(from_float.re[k], from_float.im[k])), 0.71) << k;
    EXPECT_LT(std::abs(bin - std::complex<double>(from_fixed.re[k], from_fixed.im[k])), 16) << k;
    re[k] = from_float.re[k] / 128.0;
    im[k] = from_float.im[k] / 128.0;
  }

  isacfix::WideHalfBand q16[2];
  VrtcIsac_Spec2time(re, im, back[0], back[1]);
  // Starts from the floating-point spectrum, so that errors of the fixed-point forward transform
  // don't count here.
  isacfix::VrtcIsacfix_Spec2TimeC(from_float, q16[0], q16[1]);
  for (int n = 0; n < 480; ++n) {
    EXPECT_NEAR(back[n / 240][n % 240], x[n / 240][n % 240], 0.02);
    EXPECT_NEAR(q16[n / 240][n % 240] / 65536.0, x[n / 240][n % 240], 0.15);
  }
}

TEST(IsacBoth, TheInverseTransformsAgreeOnTheLoudestSpectrum) {
  Spectrum spectrum{};
  BandSignal re{}, im{}, back[2];
  // These two bins mirror each other, so both halves carry the same frequency, with values close
  // to the limit of 16 bits. An overflow in the fixed-point transform would show as a large
  // difference.
  for (const int k : {10, 229}) {
    spectrum.re[k] = spectrum.im[k] = 32000;
    re[k] = im[k] = 32000 / 128;
  }
  isacfix::WideHalfBand q16[2];
  VrtcIsac_Spec2time(re, im, back[0], back[1]);
  isacfix::VrtcIsacfix_Spec2TimeC(spectrum, q16[0], q16[1]);
  for (int n = 0; n < 480; ++n) EXPECT_NEAR(q16[n / 240][n % 240] / 65536.0, back[n / 240][n % 240], 1);
}

// The first frame of a noise after silence needs the most room.
TEST(IsacBoth, AFrameWithoutRoomForItsSpectrumIsNoBurst) {
  Signal sound = sounds::WhiteNoise(48000, 1000);
  for (size_t start = 0; start < sound.size(); start += 4800) std::fill_n(&sound[start], 2400, int16_t{0});
  const Signal decoded = Float(32000).DecodeAll(Fixed(32000).EncodeAll(sound));
  // Just an excess fails: a frame may come out too quiet for want of room, but not as a burst.
  EXPECT_LT(DecibelsOver(decoded, sound), 6);
}

// The floating-point decoder's sound may differ in its last bit between processors; the symbols may not.
TEST(IsacBoth, AStoredStreamMeansWhatItDid) {
  const Signal speech = sounds::Speech(32000, 0.6);
  const Payloads stream = StoredStream("mediacore/src/codecs/isac/stored_stream.bin", [&] {
    Float codec(50000, 30, 32000);
    VrtcIsac_SetMaxPayloadSize(codec.get(), 255);
    return codec.EncodeAll(speech);
  });
  Signal values;
  // The order of the calls and of their arguments goes into the checksum, so it has to stay as it
  // is.
  const auto add = [&](const auto&... parts) {
    (values.insert(values.end(), parts.begin(), parts.end()), ...);
  };
  for (const Payload& packet : stream) {
    IsacBitStream lower(packet);
    Header header;
    FrameSymbols symbols;
    Spectrum spectrum;
    // Each part is decoded from where the one before has left the stream, so the reads must follow
    // the order of the packet.
    ReadHeader(lower, header);
    ReadFrameSymbols(lower, symbols);
    const int length =
        ReadSpectrum(lower, Band::kLower, AveragePitchGain(PitchGainsOf(symbols.pitch_gain)), spectrum);
    // The upper band begins at this length, so a failed read must end the test before it serves as
    // an offset.
    ASSERT_GT(length, 0);
    add(PitchGainsOf(symbols.pitch_gain), symbols.lags, symbols.shape, symbols.gains, spectrum.re,
        spectrum.im);

    IsacBitStream upper(UpperBandOf(std::span(packet).subspan(length)));
    int jitter_bit, khz;
    UpperShapeSymbols shape;
    UpperGainSymbols first_gains, second_gains;
    VrtcIsac_DecodeJitterInfo(upper, jitter_bit);
    VrtcIsac_DecodeBandwidth(upper, khz);
    ReadUpperShape(upper, UpperBandTablesFor(16), shape);
    ReadUpperGains(upper, first_gains);
    ReadUpperGains(upper, second_gains);
    // The two bands and the overhead have to make up the whole packet.
    ASSERT_EQ(length + ReadSpectrum(upper, Band::kUpper16, 0, spectrum) + kLayerOverhead, packet.size());
    add(shape, first_gains, second_gains, spectrum.re, spectrum.im);
  }
  EXPECT_EQ(Checksum(values), 2788777494u);
  EXPECT_GT(MatchEnvelopes(speech, Float(50000, 30, 32000).DecodeAll(stream), 32000).likeness, 0.95);

  Payloads with_losses = stream;
  // Two losses in a row and a single one bring the concealment, and the recovery after it, into
  // the checksum.
  for (const int lost : {3, 4, 9}) with_losses[lost].clear();
  EXPECT_EQ(Checksum(Fixed(32000).DecodeAll(with_losses)), 3318481065u);
}

}  // namespace
}  // namespace isac
