/*
 * Checks how decoders are registered by RTP payload type, how the active one is switched, and how
 * RTP timestamps become counts of output samples. Failed calls come first, so that their results
 * can be told from an entry that is really there. The scaler reads the codecs from the database
 * it's given, so payload types are registered before it converts anything.
 */
#include "modules/audio_coding/neteq/buffers/decoder_database.h"

#include <gmock/gmock.h>

#include "modules/audio_coding/neteq/control/timestamp_scaler.h"

namespace VoctaRTC {
namespace {

class ExternalDecoder : public AudioDecoder {
 public:
  ExternalDecoder() : AudioDecoder(kNetEqPcm16b) {}
  int Decode(std::span<const uint8_t>, std::span<int16_t>, SpeechType*) override { return 0; }
  // Counts its calls, which shows how often the database initialises a decoder.
  int Init() override { return ++initialised; }
  int initialised = 0;
};

TEST(DecoderDatabaseTest, RefusesWhatItCannotRegister) {
  DecoderDatabase decoders;
  ExternalDecoder external;
  // RTP payload types have 7 bits, so 128 is the first value out of range.
  EXPECT_EQ(decoders.RegisterPayload(128, kNetEqPcm16b), DecoderDatabase::kInvalidRtpPayloadType);
  EXPECT_EQ(decoders.RegisterPayload(96, static_cast<NetEqDecoder>(999)),
            DecoderDatabase::kCodecNotSupported);
  EXPECT_EQ(decoders.InsertExternal(96, static_cast<NetEqDecoder>(999), -1, &external),
            DecoderDatabase::kCodecNotSupported);
  EXPECT_EQ(decoders.InsertExternal(96, kNetEqPcm16b, 44100, &external), DecoderDatabase::kInvalidSampleRate);
  EXPECT_EQ(decoders.InsertExternal(96, kNetEqPcm16b, 8000, nullptr), DecoderDatabase::kInvalidPointer);
  EXPECT_TRUE(decoders.Empty());

  EXPECT_EQ(decoders.RegisterPayload(96, kNetEqPcm16b), DecoderDatabase::kOk);
  EXPECT_EQ(decoders.RegisterPayload(96, kNetEqPcm16bWb), DecoderDatabase::kDecoderExists);
  // The refused second registration left the first one in place.
  EXPECT_TRUE(decoders.IsType(96, kNetEqPcm16b));
  EXPECT_EQ(decoders.Remove(97), DecoderDatabase::kDecoderNotFound);
  EXPECT_EQ(decoders.GetRtpPayloadType(kNetEqPcm16b), 96);
  EXPECT_EQ(decoders.GetRtpPayloadType(kNetEqCngWb), DecoderDatabase::kNoPayloadType);
}

TEST(DecoderDatabaseTest, OnlyTheActiveDecoderKeepsItsState) {
  DecoderDatabase decoders;
  ExternalDecoder external;
  decoders.RegisterPayload(96, kNetEqPcm16bWb);
  decoders.InsertExternal(97, kNetEqPcm16b, 8000, &external);
  decoders.RegisterPayload(101, kNetEqAvt);
  EXPECT_EQ(decoders.GetDecoder(101), nullptr);
  EXPECT_EQ(decoders.GetActiveDecoder(), nullptr);

  bool changed = false;
  EXPECT_EQ(decoders.SetActiveDecoder(96, &changed), DecoderDatabase::kOk);
  EXPECT_TRUE(changed);
  EXPECT_NE(decoders.GetActiveDecoder(), nullptr);
  decoders.SetActiveDecoder(96, &changed);
  EXPECT_FALSE(changed);

  decoders.SetActiveDecoder(97, &changed);
  EXPECT_TRUE(changed);
  // Leaving 96 dropped the decoder that the database had made for it. The external one at 97
  // outlives the next switch.
  EXPECT_EQ(decoders.GetDecoderInfo(96)->decoder(), nullptr);
  decoders.SetActiveDecoder(96, &changed);
  EXPECT_EQ(decoders.GetDecoder(97), &external);
  EXPECT_EQ(external.initialised, 1);
  EXPECT_EQ(decoders.SetActiveDecoder(98, &changed), DecoderDatabase::kDecoderNotFound);
  EXPECT_FALSE(changed);
}

TEST(TimestampScalerTest, CountsOutputSamples) {
  DecoderDatabase decoders;
  decoders.RegisterPayload(9, kNetEqG722);
  decoders.RegisterPayload(96, kNetEqPcm16b);
  decoders.RegisterPayload(101, kNetEqAvt);
  TimestampScaler scaler(decoders);
  EXPECT_EQ(scaler.ToInternal(0xFFFFFF60, 9), 0xFFFFFF60);  // the first one anchors
  // 160 ticks after the anchor. G.722 puts out two samples per tick: 0xFFFFFF60 + 320 wraps to
  // 160.
  EXPECT_EQ(scaler.ToInternal(0, 9), 160U);
  EXPECT_EQ(scaler.ToInternal(160, 101), 480U);  // an event between the speech counts as it does
  EXPECT_EQ(scaler.ToInternal(0, 9), 160U);      // late
  // Back again: 320 samples after 480 are 160 ticks after 160.
  EXPECT_EQ(scaler.ToExternal(800), 320U);
  scaler.Reset();
  EXPECT_EQ(scaler.ToInternal(5000, 9), 5000U);
  // At one sample per tick, 160 ticks stay 160. The factor of G.722 would give 5320.
  EXPECT_EQ(scaler.ToInternal(5160, 96), 5160U);
  EXPECT_EQ(scaler.ToExternal(5160), 5160U);
}

}  // namespace
}  // namespace VoctaRTC
