/*
 * Checks three sources of decisions and sound for pauses: noise described by the sender, noise
 * learnt locally from the background, and the detector that tells speech from silence. Learn and
 * Generate serve the LocalCng tests: the first feeds white noise of a known deviation, the second
 * collects blocks whose level can be compared with it. Levels are compared within wide margins,
 * since the noise is random.
 */
#include "modules/audio_coding/neteq/operations/comfort_noise.h"

#include <gmock/gmock.h>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/control/post_decode_vad.h"
#include "modules/audio_coding/neteq/operations/local_cng.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using testing::Each;
using Samples = std::vector<int16_t>;

TEST(ComfortNoiseTest, PlaysWhatTheSenderDescribes) {
  VrtcSpl_Init();
  DecoderDatabase decoders;
  decoders.RegisterPayload(98, kNetEqCngWb);
  SyncBuffer sync_buffer(1, 1000);
  ComfortNoise noise(16000, decoders, sync_buffer);
  AudioMultiVector output(1);
  // No decoder is active before the first description arrives.
  EXPECT_EQ(noise.Generate(160, &output), ComfortNoise::kUnknownPayloadType);
  EXPECT_EQ(noise.UpdateParameters({.payload_type = 99}), ComfortNoise::kUnknownPayloadType);

  double level[2];
  for (const bool loud : {false, true}) {
    noise.Reset();
    // The byte is a level in dB below overload, so 30 is 20 dB louder than 50: ten times the
    // amplitude, the ratio expected below.
    const uint8_t attenuation = loud ? 30 : 50;
    ASSERT_EQ(noise.UpdateParameters({.payload_type = 98, .payload = {attenuation}}), ComfortNoise::kOk);
    for (int i = 0; i < 50; ++i) {
      output.Clear();
      ASSERT_EQ(noise.Generate(160, &output), ComfortNoise::kOk);
      // Holds for the first block too: the extra samples that it blends don't count.
      ASSERT_EQ(output.Size(), 160U);
    }
    level[loud] = sounds::Level(output[0].Samples());
  }
  EXPECT_NEAR(level[true] / level[false], 10, 3);
  EXPECT_GT(sounds::Level(sync_buffer[0].Samples().last(10)), 0);  // it blends into what was there

  // More than the decoder makes in one call. The block must then be silent, with nothing left of
  // the earlier noise.
  EXPECT_EQ(noise.Generate(10000, &output), ComfortNoise::kInternalError);
  EXPECT_NE(noise.internal_error_code(), 0);
  EXPECT_THAT(output[0].Samples(), Each(0));
  AudioMultiVector stereo(2);
  EXPECT_EQ(noise.Generate(160, &stereo), ComfortNoise::kMultiChannelNotSupported);
}

// Hears 6 s of noise, in blocks of 20 ms.
void Learn(LocalCng& cng, int rate, double deviation) {
  // Set by hand, so that learning doesn't depend on a detector's verdict.
  cng.SetSilenceMode(PostDecodeVad::kNoSpeech);
  const Samples noise = sounds::WhiteNoise(6 * rate, deviation);
  // Six seconds divide evenly into these blocks, 300 in all, so the last subspan stays within the
  // noise.
  for (size_t i = 0; i < noise.size(); i += rate / 50)
    cng.Update(std::span(noise).subspan(i, rate / 50), rate);
}

Samples Generate(LocalCng& cng, int rate, int blocks) {
  SyncBuffer sync_buffer(1, 1000);
  Samples noise;
  for (int i = 0; i < blocks; ++i) {
    AudioMultiVector output(1);
    // Each block is 10 ms with an overlap of 0.625 ms, which is 5 samples at 8 kHz. The overlap
    // goes to the sync buffer and isn't part of what is returned.
    cng.GenerateCN(rate / 100, rate / 1600, &output, &sync_buffer);
    EXPECT_EQ(output.Size(), static_cast<size_t>(rate / 100));
    noise.insert(noise.end(), output[0].Samples().begin(), output[0].Samples().end());
  }
  return noise;
}

TEST(LocalCngTest, SoundsAsLoudAsTheBackground) {
  VrtcSpl_Init();
  for (const int rate : {8000, 16000, 32000}) {
    LocalCng cng;
    EXPECT_THAT(Generate(cng, rate, 1), Each(0)) << rate;
    Learn(cng, rate, 100);
    const double level = sounds::Level(Generate(cng, rate, 100));
    // It follows the quiet moments, and half of the band is missing at 32 kHz.
    EXPECT_GT(level, 20) << rate;
    EXPECT_LT(level, 110) << rate;
  }
  LocalCng cng;
  // At 48 kHz nothing is learnt, so the output stays silent even after 6 s of noise.
  Learn(cng, 48000, 100);
  EXPECT_THAT(Generate(cng, 48000, 1), Each(0));
  // One sample short of 10 ms, which is 320 at this rate.
  EXPECT_EQ(cng.Update(Samples(319), 32000), -1);
}

TEST(LocalCngTest, FadesWithinHalfASecond) {
  VrtcSpl_Init();
  LocalCng cng;
  cng.EnableFading(true);
  Learn(cng, 8000, 100);
  const Samples noise = Generate(cng, 8000, 60);
  EXPECT_GT(sounds::Level(std::span(noise).first(800)), 20);
  // At 8 kHz, sample 4100 is 512.5 ms after the start; the 60 blocks reach 600 ms.
  EXPECT_THAT(std::span(noise).subspan(4100), Each(0));
  // Reset brings the noise back without learning again: it restarts the fade but keeps the
  // estimate.
  cng.Reset();
  EXPECT_GT(sounds::Level(Generate(cng, 8000, 10)), 20);
}

// Noise that stretches a pause is blended in over as much as 2.5 ms.
TEST(LocalCngTest, BlendsInOverAnyOverlap) {
  for (const size_t overlap : {5, 20, 80}) {
    LocalCng cng;  // has learnt nothing yet: its noise is silence
    SyncBuffer sync_buffer(1, 100);
    sync_buffer.PushBackInterleaved(Samples(100, 6000));
    AudioMultiVector output(1);
    cng.GenerateCN(320, overlap, &output, &sync_buffer);
    const auto tail = sync_buffer[0].Samples().last(overlap);
    // The old sound fades towards silence in equal steps that reach neither end: an overlap of 5
    // turns 6000 into 5000, 4000, 3000, 2000 and 1000. The tolerance leaves room for fixed-point
    // rounding.
    for (size_t i = 0; i < overlap; ++i)
      ASSERT_NEAR(tail[i], 6000.0 * (overlap - i) / (overlap + 1), 10) << overlap << ' ' << i;
  }
}

TEST(LocalCngTest, AddsToConcealmentWithoutWeakeningIt) {
  VrtcSpl_Init();
  LocalCng cng;
  SyncBuffer sync_buffer(1, 100);
  sync_buffer.PushBackInterleaved(Samples(100, 5000));
  AudioMultiVector output(1);
  output.PushBackInterleaved(Samples(160, 5000));
  cng.AddCN(160, 10, &output, &sync_buffer);  // has learnt nothing yet
  EXPECT_THAT(sync_buffer[0].Samples(), Each(5000));
  EXPECT_THAT(output[0].Samples(), Each(5000));

  Learn(cng, 16000, 100);
  cng.Reset();
  output.Clear();
  // At full scale the sum must saturate: a sample that wrapped round would be negative and fail
  // the check below.
  output.PushBackInterleaved(Samples(160, 32767));
  cng.AddCN(160, 10, &output, &sync_buffer);
  EXPECT_THAT(sync_buffer[0].Samples(), Each(testing::AllOf(testing::Gt(4500), testing::Lt(5500))));
  EXPECT_THAT(output[0].Samples(), Each(testing::Gt(32000)));
}

TEST(PostDecodeVadTest, TellsSpeechFromSilence) {
  VrtcSpl_Init();
  constexpr auto kSpeech = AudioDecoder::kSpeechTypeSpeech;
  for (const int rate : {8000, 16000, 32000, 48000}) {
    PostDecodeVad vad;
    const Samples voice = sounds::Vowel(rate / 40, 123, rate);  // 25 ms
    const Samples silence(rate / 40);
    vad.Update(silence, kSpeech, false, rate);
    EXPECT_TRUE(vad.active_speech());  // it isn't running
    vad.Enable();
    // The detector gets 1.25 s of silence before its verdict counts; a single block of voice must
    // be enough to turn it back.
    for (int i = 0; i < 50; ++i) vad.Update(silence, kSpeech, false, rate);
    EXPECT_FALSE(vad.active_speech()) << rate;
    EXPECT_EQ(vad.silence_mode(), PostDecodeVad::kNoSpeech);
    vad.Update(voice, kSpeech, false, rate);
    EXPECT_TRUE(vad.active_speech()) << rate;
    EXPECT_EQ(vad.silence_mode(), PostDecodeVad::kSound);
    // An update without samples leaves the verdict on the voice as it was.
    vad.Update({}, kSpeech, true, rate);
    EXPECT_TRUE(vad.active_speech());

    for (int i = 0; i < 50; ++i) vad.Update(silence, kSpeech, false, rate);
    // Disabling must also drop the verdict of silence just reached, so that sound counts as speech
    // again.
    vad.Disable();
    EXPECT_TRUE(vad.active_speech());
    EXPECT_EQ(vad.silence_mode(), PostDecodeVad::kSound);
  }
}

}  // namespace
}  // namespace VoctaRTC
