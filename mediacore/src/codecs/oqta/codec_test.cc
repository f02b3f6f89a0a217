// The core coder, from one end to the other.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <vector>

#include "codecs/oqta/decoder/decoder.h"
#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/sdk.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "testing/sounds/sounds.h"

namespace oqta {
namespace {

using Packet = std::vector<uint8_t>;

// Keeps the settings beside the state and passes them with each frame, so a test can change them
// in mid-stream. The code returned by the last call stays in result.
class Encoder {
 public:
  explicit Encoder(const OQTA_SDK_EncControlStruct& control) : control(control) {
    // The initialiser gets a struct of its own to write to, so the settings chosen by the test
    // stay as they are.
    OQTA_SDK_EncControlStruct defaults;
    OQTA_SDK_InitEncoder(state.get(), &defaults);
  }
  Packet Encode(std::span<const int16_t> samples, int capacity = 1250) {
    Packet packet(1250);
    // Goes in as the capacity and comes back as the packet's size. It is 0 while frames are still
    // being gathered for a longer packet, and the caller then gets an empty vector.
    int16_t bytes = static_cast<int16_t>(capacity);
    int16_t refresh = 0;
    result = OQTA_SDK_Encode(state.get(), &control, samples.data(), static_cast<int>(samples.size()),
                             packet.data(), &bytes, &refresh);
    packet.resize(bytes);
    return packet;
  }

  OQTA_SDK_EncControlStruct control;
  std::unique_ptr<EncoderState> state = std::make_unique<EncoderState>();
  int result = 0;
};

class Decoder {
 public:
  explicit Decoder(int rate) : control{rate} { OQTA_SDK_InitDecoder(state.get()); }
  std::vector<int16_t> Decode(const Packet& packet, bool lost = false) {
    // Room for 20 ms at 48 kHz, the longest frame these tests ask for. The decoder sets the count
    // that is really used.
    std::vector<int16_t> samples(960);
    int16_t count = 0;
    result = OQTA_SDK_Decode(state.get(), &control, lost, packet.data(), static_cast<int>(packet.size()),
                             samples.data(), &count);
    samples.resize(count);
    return samples;
  }

  OQTA_SDK_DecControlStruct control;
  std::unique_ptr<DecoderState> state = std::make_unique<DecoderState>();
  int result = 0;
};

// Root mean square. It needs at least one sample, because the sum is divided by the count.
double Level(std::span<const int16_t> samples) {
  double sum = 0;
  for (const double sample : samples) sum += sample * sample;
  return std::sqrt(sum / samples.size());
}

// Whether the last frame came out as the encoder meant it, to the bit.
bool Agree(const Encoder& encoder, const Decoder& decoder) {
  // Compares the two states instead of the returned samples, which come at the caller's rate: with
  // 48 kHz outside and a core held to 16 kHz those are 960 a frame. The lengths are compared
  // first, so a decoder running at another internal rate counts as a mismatch.
  const int length = encoder.state->frame_length;
  const auto& meant = encoder.state->quantiser.output;
  return decoder.state->frame_length == length &&
         std::equal(meant.begin(), meant.begin() + length, decoder.state->output.begin());
}

struct Setting {
  int rate, max_rate, bit_rate, complexity, warping;
};

class CoreCodec : public testing::TestWithParam<Setting> {};

TEST_P(CoreCodec, DecoderRebuildsExactlyWhatTheEncoderMeant) {
  const Setting& setting = GetParam();
  // A packet of rate / 50 samples is one 20 ms frame, so each call yields a packet that can be
  // decoded and compared at once.
  Encoder encoder({setting.rate, setting.max_rate, setting.rate / 50, setting.bit_rate, 0, setting.complexity,
                   setting.warping, 0, 0});
  Decoder decoder(setting.rate);
  const auto speech = sounds::Speech(setting.rate, 4);
  const size_t length = setting.rate / 50;
  size_t bytes = 0;
  double heard = 0;
  for (size_t start = 0; start + length <= speech.size(); start += length) {
    const Packet packet = encoder.Encode(std::span(speech).subspan(start, length));
    ASSERT_EQ(encoder.result, 0);
    bytes += packet.size();
    heard = std::max(heard, Level(decoder.Decode(packet)));
    ASSERT_EQ(decoder.result, 0);
    ASSERT_TRUE(Agree(encoder, decoder)) << "at " << start;
  }
  // The speech lasts 4 seconds, so this is the mean bit rate. For a setting of 16400 it must lie
  // between 9840 and 18860.
  EXPECT_LT(bytes * 8 / 4, 1.15 * setting.bit_rate);
  EXPECT_GT(bytes * 8 / 4, 0.6 * setting.bit_rate);
  // Without this the test would also pass if both sides agreed on silence.
  EXPECT_GT(heard, 500);
}

INSTANTIATE_TEST_SUITE_P(
    Rates, CoreCodec,
    testing::Values(Setting{8000, 8000, 9000, 2, 0}, Setting{8000, 8000, 12000, 0, 0},
                    Setting{16000, 12000, 13000, 1, 0}, Setting{16000, 16000, 16400, 0, 0},
                    Setting{16000, 16000, 16400, 0, 1}, Setting{16000, 16000, 16400, 1, 0},
                    Setting{16000, 16000, 16400, 2, 0}, Setting{24000, 24000, 30000, 2, 0},
                    Setting{48000, 16000, 20000, 2, 0}, Setting{44100, 16000, 20000, 1, 0}));

TEST(CoreEncoder, IsUnderstoodWhateverItHears) {
  // Silence, tones, noise and clicks from faint to clipped, while the complexity changes.
  Encoder encoder({16000, 16000, 320, 18000, 0, 0, 1, 0, 0});
  Decoder decoder(16000);
  // The fixed seed gives the same sounds in each run, so a failing frame number can be reproduced.
  std::mt19937 random(9);
  std::vector<int16_t> frame(320);
  double phase = 0;
  for (int i = 0; i < 500; ++i) {
    // Changed between frames of a running stream, so state left by one complexity has to suit the
    // next.
    if (i % 10 == 0) encoder.control.complexity = static_cast<int>(random() % 3);
    // A frame is four pieces of 80 samples, each with its own level, pitch and kind. The iterator
    // moves in the inner loop, and the end is met exactly because 80 divides 320.
    for (auto sample = frame.begin(); sample != frame.end();) {
      // From 1 to 10^4.9, about 79400. The top of that range is beyond 16 bits, so saturate16
      // clips it.
      const double level = std::pow(10, random() % 50 / 10.0);
      // Radians per sample, from 0 to 3.13, which is just below half the sampling rate.
      const double step = random() % 314 / 100.0;
      const uint32_t kind = random() % 4;
      for (int n = 0; n < 80; ++n) {
        phase += step;
        const double noise = random() % 2001 / 1000.0 - 1;
        const double sound[] = {0, std::sin(phase), noise, n == 40 ? 1.0 : 0.0};
        *sample++ = saturate16(static_cast<int64_t>(level * sound[kind]));
      }
    }
    decoder.Decode(encoder.Encode(frame));
    ASSERT_EQ(decoder.result, 0) << "frame " << i;
    ASSERT_TRUE(Agree(encoder, decoder)) << "frame " << i;
  }
}

TEST(CoreEncoder, KeepsTonesPure) {
  for (const int complexity : {0, 1, 2}) {
    Encoder encoder({16000, 16000, 320, 18000, 0, complexity, 1, 0, 0});
    Decoder decoder(16000);
    size_t bytes = 0;
    for (int start = 0; start < 48000; start += 320) {
      std::vector<int16_t> sweep(320);
      for (int n = 0; n < 320; ++n) {
        const double time = (start + n) / 16000.0;
        // The frequency is the derivative of the phase, 300 + 2000 * time, so in 3 seconds the
        // tone climbs from 300 to 6300 Hz.
        sweep[n] = static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * (300 + 1000 * time) * time));
      }
      const Packet packet = encoder.Encode(sweep);
      bytes += packet.size();
      const double level = Level(decoder.Decode(packet));
      // The first eleven frames aren't judged, which gives the coder time to settle. A sine with a
      // peak of 8000 has a level of 8000 / sqrt(2) = 5657, and the output may be between half and
      // twice that.
      if (start > 3200)
        EXPECT_NEAR(std::log2(level / 5657), 0, 1) << "complexity " << complexity << " at " << start;
    }
    EXPECT_LT(bytes * 8 / 3, 28000u);
  }
}

TEST(CoreEncoder, PacksSeveralFrames) {
  Encoder encoder({16000, 16000, 960, 16000, 0, 1, 0, 0, 0});
  Decoder decoder(16000);
  const auto speech = sounds::Speech(16000, 1);
  for (size_t start = 0; start + 320 <= speech.size(); start += 320) {
    const Packet packet = encoder.Encode(std::span(speech).subspan(start, 320));
    // Packets of 960 samples hold three frames, so the first two calls of each three return
    // nothing and the third returns them together.
    ASSERT_EQ(packet.empty(), start / 320 % 3 != 2);
    if (packet.empty()) continue;
    OQTA_SDK_TOC_struct toc;
    OQTA_SDK_get_TOC(packet.data(), static_cast<int>(packet.size()), &toc);
    EXPECT_EQ(toc.framesInPacket, 3);
    EXPECT_EQ(toc.fs_kHz, 16);
    // The same packet is passed three times. The decoder hands out one frame per call and keeps
    // its place in between, and its flag stays set until the last frame is out.
    for (int frame = 0; frame < 3; ++frame) {
      EXPECT_EQ(decoder.Decode(packet).size(), 320u);
      EXPECT_EQ(decoder.control.moreInternalDecoderFrames, frame < 2);
    }
  }
}

TEST(CoreEncoder, SendsAFrameAgainWithTheNextPacket) {
  Encoder encoder({16000, 16000, 320, 24000, 10, 2, 0, 1, 0});
  const auto speech = sounds::Speech(16000, 1);
  Decoder redundant(16000);
  double original_level = 0;
  int copies = 0;
  for (size_t start = 0; start + 320 <= speech.size(); start += 320) {
    const Packet packet = encoder.Encode(std::span(speech).subspan(start, 320));
    uint8_t copy[1250];
    int16_t copy_bytes = 0;
    OQTA_SDK_search_for_LBRR(packet.data(), static_cast<int>(packet.size()), 1, copy, &copy_bytes);
    // A packet is its primary part followed by the copy, with no bytes unaccounted for.
    EXPECT_EQ(packet.size(), static_cast<size_t>(OQTA_SDK_PrimaryLength(encoder.state.get()) + copy_bytes));
    if (copy_bytes > 0) {
      // This decoder hears nothing but the copies, so they have to be decodable without the
      // primary frames.
      const double level = Level(redundant.Decode({copy, copy + copy_bytes}));
      EXPECT_EQ(redundant.result, 0);
      // The first three copies are let off while the decoder settles, and quiet frames are skipped
      // because their ratio means little. A difference of 1.5 in log2 is a factor of about 2.8.
      if (++copies > 3 && original_level > 500) EXPECT_NEAR(std::log2(level / original_level), 0, 1.5);
    }
    const auto& output = encoder.state->quantiser.output;
    // Taken after the comparison, so in the next round it is the level of the frame before, the
    // one that the next packet's copy repeats.
    original_level = Level(std::span(output).first(320));
  }
  EXPECT_GT(copies, 20);
}

TEST(CoreEncoder, ReportsWhatItCannotDoAndDoesTheRest) {
  const std::vector<int16_t> frame(320);
  const OQTA_SDK_EncControlStruct good = {16000, 16000, 320, 16000, 0, 1, 0, 0, 0};
  // Changes one field of settings that work and starts a fresh encoder, so an error can come from
  // that field or the sample count alone.
  const auto result_with = [&](auto member, int32_t value, int count = 320) {
    OQTA_SDK_EncControlStruct control = good;
    control.*member = value;
    Encoder encoder(control);
    encoder.Encode(std::span(frame).first(count));
    return encoder.result;
  };
  using Control = OQTA_SDK_EncControlStruct;
  EXPECT_EQ(result_with(&Control::API_sampleRate, 11025), kEncoderInvalidRate);
  EXPECT_EQ(result_with(&Control::maxInternalSampleRate, 10000), kEncoderInvalidRate);
  EXPECT_EQ(result_with(&Control::packetSize, 480), kEncoderPacketSizeNotSupported);
  EXPECT_EQ(result_with(&Control::packetLossPercentage, 101), kEncoderInvalidLossRate);
  EXPECT_EQ(result_with(&Control::complexity, 3), kEncoderInvalidComplexity);
  EXPECT_EQ(result_with(&Control::useInBandFEC, 2), kEncoderInvalidInbandFec);
  EXPECT_EQ(result_with(&Control::useDTX, 2), kEncoderInvalidDtx);
  // The bit rate is the one in the good settings, so what is refused here is the 100 samples. The
  // next line is the counterpart, with nothing changed and no error.
  EXPECT_EQ(result_with(&Control::bitRate, 16000, 100), kEncoderInputInvalid);
  EXPECT_EQ(result_with(&Control::bitRate, 16000), 0);

  Encoder encoder(good);
  encoder.Encode(sounds::Speech(16000, 0.02), 3);
  EXPECT_EQ(encoder.result, kEncoderPayloadBufferTooShort);
}

TEST(CoreEncoder, PicksTheRateFromTheBits) {
  // The values sit on both sides of each threshold: 9999 still gives 8 kHz and 10000 gives 12,
  // 13999 gives 12 and 14000 gives 16.
  for (const auto& [bit_rate, khz] :
       {std::pair{9999, 8}, {10000, 12}, {13999, 12}, {14000, 16}, {25000, 16}}) {
    Encoder encoder({16000, 16000, 320, bit_rate, 0, 1, 0, 0, 0});
    encoder.Encode(std::vector<int16_t>(320));
    EXPECT_EQ(encoder.state->khz, khz) << bit_rate;
  }
  Encoder encoder({16000, 16000, 320, 100000, 0, 1, 0, 0, 0});
  encoder.Encode(std::vector<int16_t>(320));
  // In Q7 this is 4096 / 128 = 32.
  EXPECT_EQ(encoder.state->snr_Q7, 4096);
}

TEST(CoreEncoder, LowersTheRateInAPauseWhenBitsRunShort) {
  Encoder encoder({16000, 16000, 320, 20000, 0, 0, 1, 0, 0});
  Decoder decoder(16000);
  auto speech = sounds::Speech(16000, 2);
  const auto play = [&](std::span<const int16_t> samples) {
    for (size_t start = 0; start + 320 <= samples.size(); start += 320) {
      EXPECT_EQ(decoder.Decode(encoder.Encode(samples.subspan(start, 320))).size(), 320u);
      // A fatal check leaves just this lambda, so the test itself goes on after a failure.
      ASSERT_EQ(decoder.result, 0);
    }
  };
  play(speech);
  encoder.control.bitRate = 6000;
  // Ten seconds of silence, in which the encoder can change its rate unheard. It ends one step
  // down, at 12 kHz, although a fresh encoder picks 8 kHz even for 9999 bits per second. The
  // speech is then played again across the new rate, and the output must stay at 320 samples a
  // frame.
  for (int i = 0; i < 10; ++i) play(std::vector<int16_t>(16000));
  EXPECT_EQ(encoder.state->khz, 12);
  play(speech);
}

TEST(Decoder, FadesOutAndComesBack) {
  Encoder encoder({16000, 16000, 320, 16400, 0, 1, 0, 0, 0});
  Decoder decoder(16000);
  // A loss before the first packet has nothing to extend, so it must come out silent.
  EXPECT_EQ(Level(decoder.Decode({}, true)), 0);

  // A steady vowel, so that levels can be compared.
  const auto speech = sounds::Speech(16000, 0.3);
  double before = 0;
  for (size_t start = 0; start < 1600; start += 320) {
    before = Level(decoder.Decode(encoder.Encode(std::span(speech).subspan(start, 320))));
  }
  const double first = Level(decoder.Decode({}, true));
  EXPECT_GT(first, before / 3);
  EXPECT_LT(first, before * 1.5);
  double last = first;
  // Thirty more losses, 600 ms, must bring the level below a twentieth.
  for (int i = 0; i < 30; ++i) last = Level(decoder.Decode({}, true));
  EXPECT_LT(last, before / 20);
  // The encoder knows nothing of the losses and goes on from its fifth frame, while the decoder's
  // state has moved away from it. Three frames are allowed for getting back to a tenth of the
  // level.
  for (size_t start = 1600; start < 2560; start += 320) {
    last = Level(decoder.Decode(encoder.Encode(std::span(speech).subspan(start, 320))));
  }
  EXPECT_GT(last, before / 10);
}

TEST(Decoder, ConcealsWhatItCannotRead) {
  Encoder encoder({16000, 16000, 320, 16400, 0, 1, 0, 0, 0});
  Decoder decoder(16000);
  const auto speech = sounds::Speech(16000, 1);
  std::mt19937 random(5);
  for (size_t start = 0; start + 320 <= speech.size(); start += 320) {
    Packet packet = encoder.Encode(std::span(speech).subspan(start, 320));
    decoder.Decode(packet);
    EXPECT_EQ(decoder.result, 0);
    // Half a packet has to be reported, yet it still gives a whole concealed frame. The next whole
    // packet must then decode without an error although concealment has changed the state.
    packet.resize(packet.size() / 2);
    EXPECT_EQ(decoder.Decode(packet).size(), 320u);
    EXPECT_EQ(decoder.result, kDecoderPayloadError);
  }
  EXPECT_EQ(decoder.Decode(Packet(1025)).size(), 320u);
  EXPECT_EQ(decoder.result, kDecoderPayloadTooLarge);
  // The output rate is read from the settings on each call, so a running decoder can be made to
  // refuse it.
  decoder.control.API_sampleRate = 7999;
  decoder.Decode({}, true);
  EXPECT_EQ(decoder.result, kDecoderInvalidRate);
}

}  // namespace
}  // namespace oqta
