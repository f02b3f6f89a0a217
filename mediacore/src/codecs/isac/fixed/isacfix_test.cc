/*
 * Checks the codec through its interface with whole packets, and the pitch analysis, concealment
 * weights and bandwidth estimator on their own. Synthetic vowels have a known pitch, so lags and
 * levels are compared within tolerances, while error codes and a repeated packet must match
 * exactly. Several tests depend on the order of their calls, because the codec or estimator
 * carries its state from one to the next.
 */
#include <gmock/gmock.h>

#include "codecs/isac/fixed/bandwidth_estimator.h"
#include "codecs/isac/fixed/concealment.h"
#include "codecs/isac/fixed/signal/pitch_estimator.h"
#include "codecs/isac/fixed/test_codec.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "testing/sounds/sounds.h"

namespace isacfix {
namespace {

using namespace codec_checks;
using testing::Each;
using testing::FieldsAre;

TEST(IsacFixed, FindsThePitchOfAVowel) {
  // No codec is made in this test, whose constructor would otherwise do this.
  VrtcSpl_Init();
  for (const double lag : {25.0, 47.5, 100.0}) {
    const Signal vowel = sounds::Vowel(1500, 8000 / lag, 8000);
    PitchAnalysis state;
    Pitch pitch;
    // The analysis keeps state from block to block, and only the result of the fifth, which starts
    // at 960, is checked.
    for (int start = 0; start < 1200; start += 240) {
      HalfBandAhead low, remainder;
      std::copy_n(&vowel[start], low.size(), low.begin());
      pitch = VrtcIsacfix_PitchAnalysis(low, remainder, state);
    }
    // Lags are in Q7: 47.5 samples are 6080.
    for (const int16_t found : pitch.lags) EXPECT_NEAR(found / 128.0, lag, 0.6);
    EXPECT_THAT(pitch.gains, Each(testing::Gt(1600)));
  }
}

TEST(IsacFixed, BridgesALostFrameOfAVowelAtItsPitch) {
  Payloads packets = TestCodec(32000).EncodeAll(sounds::Vowel(9600, 125, 16000));
  const Signal whole = TestCodec(32000).DecodeAll(packets);
  packets[12].clear();
  const Signal bridged = TestCodec(32000).DecodeAll(packets);
  // A packet yields 480 samples, so packet 12 covers 5760 to 6239. The expected lag of 128 is
  // 16000 / 125.
  const std::span gap = std::span(bridged).subspan(12 * 480, 480);
  EXPECT_NEAR(PitchLag(gap, 60, 200), 128, 5);
  EXPECT_GT(sounds::Level(gap), 0.5 * sounds::Level(whole));
  EXPECT_LT(LargestStep(bridged), 1.3 * LargestStep(whole));
}

TEST(IsacFixed, ConcealmentFadesOutAndIsSilentBeforeTheFirstFrame) {
  EXPECT_THAT(TestCodec(32000).DecodeAll(Payloads(3)), Each(0));
  for (const Signal& sound :
       {sounds::Vowel(4800, 58, 16000), sounds::Vowel(4800, 300, 16000), sounds::WhiteNoise(4800, 2000)}) {
    TestCodec codec(32000);
    codec.RoundTrip(sound);
    EXPECT_GT(sounds::Level(codec.DecodeAll(Payloads(1))), 0.15 * sounds::Level(sound));
    // A single loss had to stay audible; after 150 more, or 4.5 s, less than 2% of the level may
    // remain.
    codec.DecodeAll(Payloads(150));
    EXPECT_LT(sounds::Level(codec.DecodeAll(Payloads(1))), 0.02 * sounds::Level(sound));
  }
  EXPECT_THAT(MemshipValQ15(700), FieldsAre(32767, 0));
  EXPECT_THAT(MemshipValQ15(5000), FieldsAre(0, 32767));
}

TEST(IsacFixed, CodesTheLastPacketAgain) {
  TestCodec codec(32000, 60);
  Payload copy(600);
  EXPECT_EQ(VrtcIsacfix_GetNewBitStream(codec.get(), 0, 1, copy.data()), -1);
  // The store has to exist before the packet is encoded, or there is nothing to code again.
  VrtcIsacfix_CreateInternal(codec.get());
  const Payload packet = codec.EncodeAll(sounds::Vowel(2880, 150, 16000)).back();
  int16_t index = 0, samples[960], type;
  VrtcIsacfix_ReadBwIndex(packet.data(), packet.size(), &index);
  // With its own index and a scale of 1 the packet must come back byte for byte. The call fills
  // copy before the vector's constructor reads it, since arguments are evaluated first.
  EXPECT_EQ(
      Payload(copy.begin(), copy.begin() + VrtcIsacfix_GetNewBitStream(codec.get(), index, 1, copy.data())),
      packet);

  const int16_t length = VrtcIsacfix_GetNewBitStream(codec.get(), 23, 0.4f, copy.data());
  EXPECT_LT(length, packet.size());
  EXPECT_EQ(VrtcIsacfix_Decode(codec.get(), copy.data(), length, samples, &type), 960);
  VrtcIsacfix_ReadBwIndex(copy.data(), length, &index);
  EXPECT_EQ(index, 23);

  // Three blocks are 480 samples, half of the 960 that a 60 ms packet takes.
  for (int block = 0; block < 3; ++block) VrtcIsacfix_Encode(codec.get(), samples, copy.data());
  EXPECT_EQ(VrtcIsacfix_GetNewBitStream(codec.get(), 0, 1, copy.data()), -1);  // half a packet has no copy
}

TEST(IsacFixed, RefusedCallsSayWhy) {
  CodecHandle<IsacFixInstance, VrtcIsacfix_Free> codec;
  VrtcIsacfix_Create(Out(codec));
  IsacFixInstance* const c = codec.get();
  // An unexpected success gives -1, which matches none of the expected codes. A refusal that
  // stores no code shows the previous one, which is still 0 for the first call below.
  const auto error = [&](int result) { return result == -1 ? VrtcIsacfix_GetErrorCode(c) : -1; };
  int16_t samples[960] = {}, type;
  uint8_t payload[601] = {};
  EXPECT_EQ(error(VrtcIsacfix_SetMaxPayloadSize(c, 99)), 0);
  EXPECT_EQ(error(VrtcIsacfix_Encode(c, samples, payload)), 6410);
  EXPECT_EQ(error(VrtcIsacfix_UpdateBwEstimate1(c, payload, 601, 0, 0)), 6730);
  EXPECT_EQ(error(VrtcIsacfix_Decode(c, payload, 20, samples, &type)), 6610);
  VrtcIsacfix_EncoderInit(c, 0);
  EXPECT_EQ(error(VrtcIsacfix_Control(c, 20000, 30)), 6020);
  EXPECT_EQ(error(VrtcIsacfix_ControlBwe(c, 9999, 30, 0)), 6030);
  // The refused mode keeps the 960 samples of mode 0 but is itself stored, so the next
  // VrtcIsacfix_Control passes the check for the adaptive mode and gets as far as the frame size.
  EXPECT_EQ(error(VrtcIsacfix_EncoderInit(c, 2)), 6420);
  EXPECT_EQ(VrtcIsacfix_GetNewFrameLen(c), 960);
  EXPECT_EQ(error(VrtcIsacfix_Control(c, 20000, 45)), 6040);
  EXPECT_EQ(error(VrtcIsacfix_UpdateUplinkBw(c, 24)), 6240);
  VrtcIsacfix_DecoderInit(c);
  EXPECT_EQ(error(VrtcIsacfix_Decode(c, payload, 0, samples, &type)), 6620);
  EXPECT_EQ(error(VrtcIsacfix_Decode(c, payload, 1, samples, &type)), 6640);
}

TEST(IsacFixed, ASuddenDelayLowersTheEstimateUnlessTheLinkIsFast) {
  for (const auto& [fast, expected] : {std::pair{false, 14004}, {true, 20000}}) {
    IsacFixBandwidthEstimator estimator;
    estimator.sending.reached = estimator.receiving.reached = fast;
    // Packets are sent and arrive every 960 samples, until the last comes 11000 samples late,
    // about 690 ms.
    for (uint16_t n = 1; n <= 20; ++n)
      VrtcIsacfix_UpdateUplinkBwImpl(estimator, {n, 960u * n, 960u * n + (n == 20 ? 11000 : 0), 50}, 60, 0);
    EXPECT_NEAR(VrtcIsacfix_GetDownlinkBandwidth(estimator), expected, 2);
  }
}

}  // namespace
}  // namespace isacfix
