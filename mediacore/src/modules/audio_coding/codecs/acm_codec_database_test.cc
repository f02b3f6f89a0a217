/*
 * Checks the codec table through its public lookups: finding an entry by id or by name, validating
 * a CodecInst against it, and building the encoder and the decoder of every entry. The table's ids
 * also index NetEQDecoders(), so inserting or moving an entry shifts the numbers expected here and
 * must shift the decoders with them.
 */
#include "modules/audio_coding/codecs/acm_codec_database.h"

#include <gtest/gtest.h>

#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/codecs/acm_generic_codec.h"
#include "modules/audio_coding/codecs/audio_decoder.h"

namespace VoctaRTC::acm2 {
namespace {

// A result of 0 or more is the table id. The failing L16 rows each spoil one field of the valid
// first row, so the code tells which one: 100 samples give -40, payload type 128 or -1 gives -30,
// rate 64000 gives -10 and rate -1 gives -50.
TEST(CodecDatabase, ValidatesACodecInOrder) {
  const struct {
    CodecInst codec;
    int32_t id;
  } cases[] = {
      {{107, "L16", 8000, 80, 1, 128000}, 0},
      {{107, "L16", 8000, 100, 1, 128000}, -40},
      {{128, "L16", 8000, 80, 1, 128000}, -30},
      {{-1, "L16", 8000, 80, 1, 128000}, -30},
      {{107, "L16", 8000, 80, 1, 64000}, -10},
      {{107, "L16", 8000, 80, 1, -1}, -50},
      {{120, "opus", 16000, 320, 1, 16000}, 5},
      {{120, "opus", 16000, 320, 2, 16000}, 5},
      {{121, "OPUSSWB", 32000, 640, 2, 25000}, -10},
      {{98, "CN", 16000, 123, 1, 0}, 9},
      {{127, "RED", 8000, 7, 1, 0}, 11},
      {{86, "silk", 8000, 160, 1, 8000}, 12},
      {{87, "HELP", 8000, 160, 1, 4000}, 17},
      {{74, "AACLC_2ch", 48000, 960, 2, 192000}, 22},
  };
  for (const auto& [codec, id] : cases) {
    int32_t mirror_id;
    EXPECT_EQ(ACMCodecDB::CodecNumber(codec, &mirror_id), id)
        << codec.name << ", " << codec.payload_type << ", " << codec.packet_size << ", " << codec.rate;
  }
}

TEST(CodecDatabase, TheFirstMatchCounts) {
  EXPECT_EQ(AudioCodingModule::Codec("L16", -1, 1, -1), 0);
  // Both HELP entries fit a rate of -1, and the lower id, 16, wins over 17.
  EXPECT_EQ(AudioCodingModule::Codec("HELP", 8000, 1, -1), 16);
  EXPECT_EQ(AudioCodingModule::Codec("L16", 16000, -1, -1), -1) << "channels have no wildcard";

  CodecInst codec;
  EXPECT_EQ(AudioCodingModule::Codec("opus", &codec, 16000, 2, -1), 0);
  EXPECT_EQ(codec.payload_type, 120);
  EXPECT_EQ(codec.channels, 2);
  // A failed lookup overwrites the result, so the opus entry found above can't linger in it.
  EXPECT_EQ(AudioCodingModule::Codec("none", &codec, 16000, 1, -1), -1);
  EXPECT_EQ(codec.payload_type, -1);
  EXPECT_STREQ(codec.name, "");
}

// Every codec of the table can be validated, sent and received, and both sides agree on the rate.
TEST(CodecDatabase, EveryCodecHasItsEncoderAndDecoder) {
  ASSERT_EQ(AudioCodingModule::NumberOfCodecs(), 23);
  for (int32_t id = 0; id < 23; ++id) {
    CodecInst codec;
    ASSERT_EQ(AudioCodingModule::Codec(id, &codec), 0);
    SCOPED_TRACE(codec.name);
    EXPECT_TRUE(AudioCodingModule::IsCodecValid(codec));
    EXPECT_NE(ACMCodecDB::CreateCodecInstance(codec), nullptr);
    const NetEqDecoder kind = ACMCodecDB::NetEQDecoders()[id];
    EXPECT_TRUE(AudioDecoder::CodecSupported(kind));
    // Of the decoder checks, RED takes only the one above.
    if (kind == kNetEqRed) continue;
    EXPECT_EQ(AudioDecoder::CodecSampleRateHz(kind), codec.frequency);
    const auto decoder = AudioDecoder::CreateAudioDecoder(kind);
    ASSERT_NE(decoder, nullptr);
    EXPECT_EQ(decoder->channels(), codec.channels);
  }
  CodecInst codec;
  // Ids run from 0 to 22, so 23 and -1 are the nearest misses on either side.
  EXPECT_EQ(AudioCodingModule::Codec(23, &codec), -1);
  EXPECT_EQ(AudioCodingModule::Codec(-1, &codec), -1);
  EXPECT_EQ(ACMCodecDB::CreateCodecInstance({0, "PCMU", 8000, 160, 1, 64000}), nullptr);
  EXPECT_EQ(ACMCodecDB::CreateCodecInstance({84, "HELP", 8000, 160, 1, 3000}), nullptr);
  for (const int kind : {4, 19, 20, 24, 29, 47}) {
    EXPECT_EQ(AudioDecoder::CreateAudioDecoder(static_cast<NetEqDecoder>(kind)), nullptr) << kind;
  }
}

}  // namespace
}  // namespace VoctaRTC::acm2
