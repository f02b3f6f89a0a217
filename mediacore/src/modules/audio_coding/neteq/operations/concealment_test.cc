// Lost sound is concealed, and the sound that returns is joined to it.
#include <gmock/gmock.h>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/control/post_decode_vad.h"
#include "modules/audio_coding/neteq/operations/background_noise.h"
#include "modules/audio_coding/neteq/operations/expand.h"
#include "modules/audio_coding/neteq/operations/merge.h"
#include "modules/audio_coding/neteq/operations/normal.h"
#include "modules/audio_coding/neteq/operations/random_vector.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using Samples = std::vector<int16_t>;
// Lengths below are fractions of the rate, such as rate / 1000 for 1 ms; these rates divide
// without remainder.
constexpr int kRates[] = {8000, 16000, 32000, 48000};

// The largest step from one sample to the next: a click shows.
int LargestStep(std::span<const int16_t> samples) {
  int largest = 0;
  for (size_t i = 1; i < samples.size(); ++i) {
    largest = std::max(largest, std::abs(samples[i] - samples[i - 1]));
  }
  return largest;
}

// What the jitter buffer has for concealment.
struct Player {
  // The sync buffer holds 1.44 s, 11520 samples per channel at 8 kHz. The mute factors start at
  // 16384, full volume in Q14.
  explicit Player(int rate, size_t channels = 1, BackgroundNoise::Mode mode = BackgroundNoise::kOn)
      : rate(rate),
        sync_buffer(channels, rate * 1440 / 1000),
        background_noise(channels, mode),
        expand(background_noise, sync_buffer, random_vector, rate, channels),
        merge(rate, channels, expand, sync_buffer),
        normal(rate, channels, decoders, background_noise, expand),
        mute_factors(channels, 16384),
        output(channels) {
    VrtcSpl_Init();
  }

  // Plays the samples; the overlap stays ahead.
  void Play(const Samples& samples) {
    sync_buffer.PushBackInterleaved(samples);
    // The overlap counts as not yet played, so the sound that follows can still blend into it.
    sync_buffer.SetFutureLength(expand.overlap_length());
  }
  // Conceals at least as much, plays it and returns it.
  Samples Conceal(int ms) {
    Samples concealed;
    // Process decides how much it makes, so the result can be longer than asked for. Only the
    // first channel is collected.
    while (concealed.size() < static_cast<size_t>(rate / 1000 * ms)) {
      output.Clear();
      expand.Process(&output);
      concealed.insert(concealed.end(), output[0].Samples().begin(), output[0].Samples().end());
      // Each round must reach the sync buffer before the next, since concealment continues from
      // what stands there.
      sync_buffer.PushBack(output);
    }
    return concealed;
  }

  // Members are built in this order, not in that of the initializer list: expand takes the three
  // objects above it, and merge and normal take expand, so these must stay below what they use.
  const int rate;
  SyncBuffer sync_buffer;
  BackgroundNoise background_noise;
  RandomVector random_vector;
  DecoderDatabase decoders;
  Expand expand;
  Merge merge;
  Normal normal;
  std::vector<int16_t> mute_factors;
  AudioMultiVector output;
};

TEST(ExpandTest, GoesOnAsTheVoiceWould) {
  for (const int rate : kRates) {
    for (const double pitch : {85.0, 123.0, 200.0, 317.0}) {
      Player player(rate);
      const Samples voice = sounds::Vowel(rate, pitch, rate);
      const auto lost = voice.begin() + rate / 2;
      player.Play({voice.begin(), lost});
      // Asking for 1 ms yields a single call's worth, whatever its length. It is compared with the
      // voice that really followed, sample by sample, so a wrong pitch or phase shows as a large
      // error.
      Samples error = player.Conceal(1);
      std::ranges::transform(error, std::span(lost, error.size()), error.begin(), std::minus());
      EXPECT_LT(sounds::Level(error), 0.15 * sounds::Level(voice)) << rate << " Hz, pitch " << pitch;
    }
  }
}

TEST(ExpandTest, FadesSoonerWhenNoPacketIsNear) {
  for (const int rate : kRates) {
    const Samples voice = sounds::Vowel(rate, 123, rate);
    double level[2];
    for (const bool near : {false, true}) {
      Player player(rate);
      player.Play(voice);
      Samples concealed;
      for (int i = 0; i < 20; ++i) {
        // The distance is set anew before each of the 20 calls, so the packet stays 50 ms away and
        // never comes closer.
        player.expand.set_distance_to_next_packet(near ? rate / 20 : Expand::kNoPacket);
        concealed = player.Conceal(1);
        EXPECT_LT(sounds::Level(concealed), 1.1 * sounds::Level(voice));
      }
      // The level of the last call alone, relative to the voice: earlier calls were only checked
      // for not growing louder.
      level[near] = sounds::Level(concealed) / sounds::Level(voice);
    }
    EXPECT_LT(level[false], 0.05) << rate;
    EXPECT_GT(level[true], 3 * level[false]) << rate;
  }
}

TEST(ExpandTest, EndsInTheBackgroundNoise) {
  // Each case names a mode, how long concealment has run, and the level expected then. kFade
  // appears twice: the noise is still whole after 600 ms and gone after 8 s. kOff has nothing left
  // after 600 ms.
  struct {
    BackgroundNoise::Mode mode;
    int after_ms;
    double level;
    double tolerance;
  } constexpr kCases[] = {
      {BackgroundNoise::kOn, 3000, 100, 40},
      {BackgroundNoise::kFade, 600, 100, 40},
      {BackgroundNoise::kFade, 8000, 0, 1},
      {BackgroundNoise::kOff, 600, 0, 1},
  };
  for (const int rate : kRates) {
    for (const auto& c : kCases) {
      Player player(rate, 1, c.mode);
      player.Play(sounds::WhiteNoise(rate, 100));
      // A default detector isn't running, so the energy threshold decides. A deviation of 100
      // means an energy near 10000, well below the initial 500000: the noise is learnt and the
      // threshold falls to its level. The voice played next exceeds that, so it only raises the
      // threshold a little and leaves the estimate alone.
      player.background_noise.Update(player.sync_buffer, PostDecodeVad());
      ASSERT_TRUE(player.background_noise.initialized());
      player.Play(sounds::Vowel(rate, 123, rate));
      player.background_noise.Update(player.sync_buffer, PostDecodeVad());  // too loud to be noise
      player.Conceal(c.after_ms);
      EXPECT_NEAR(sounds::Level(player.Conceal(100)), c.level, c.tolerance) << rate << " mode " << c.mode;
    }
  }
}

TEST(ExpandTest, SilenceStaysSilent) {
  Player player(16000, 2);
  // With nothing played before, there is no voice to continue and no noise estimate, so neither
  // may make a sound.
  EXPECT_THAT(player.Conceal(100), testing::Each(0));
}

TEST(MergeTest, JoinsWithoutAClick) {
  for (const int rate : kRates) {
    for (const double pitch : {85.0, 200.0}) {
      const Samples voice = sounds::Vowel(rate, pitch, rate);
      for (const int lost_ms : {10, 20, 25, 60}) {
        Player player(rate);
        const auto lost = voice.begin() + rate / 2;
        player.Play({voice.begin(), lost});
        player.Conceal(lost_ms);
        // The input resumes exactly lost_ms after the gap began, while concealment runs in whole
        // calls and may have gone further. The two can therefore be out of phase, and merging has
        // to line them up.
        const auto back = lost + rate / 1000 * lost_ms;
        const Samples input(back, back + rate / 50);
        // All but the last period was played.
        player.sync_buffer.SetFutureLength(player.expand.max_lag());
        // The output still holds the last concealed block, so equal sizes show that merging
        // replaces it instead of appending.
        const size_t added = player.merge.Process(input, player.mute_factors, &player.output);
        EXPECT_EQ(added, player.output.Size());
        player.sync_buffer.PushBack(player.output);
        // Enough must remain for 10 ms of playout and for the overlap that later operations blend
        // with.
        EXPECT_GE(player.sync_buffer.FutureLength(), rate / 100 + player.expand.overlap_length());
        const std::span<const int16_t> played = player.sync_buffer[0].Samples().last(rate / 10);
        // A vowel has steep steps of its own, so the limit is relative to them. The last 100 ms
        // include the join.
        EXPECT_LT(LargestStep(played), 1.3 * LargestStep(voice)) << rate << ' ' << pitch << ' ' << lost_ms;
      }
    }
  }
}

// However much or little concealment waits, and however short the input is.
TEST(MergeTest, TakesAnyAmountOfFuture) {
  for (const int rate : kRates) {
    const Samples voice = sounds::Vowel(rate / 5, 100, 2 * rate);  // 100 ms of two channels
    // Samples per channel, from nothing waiting to nearly all of the buffer: at 8 kHz it holds
    // 11520.
    for (const int future : {0, 10, 500, 1500, 10000}) {
      // Lengths per channel: a single sample, 1 ms, 10 ms and 60 ms. The span takes twice as many
      // because the voice is interleaved, and 60 ms still fits into its 100 ms.
      for (const size_t input_length : {1, rate / 1000, rate / 100, rate * 6 / 100}) {
        Player player(rate, 2);
        player.Play(voice);
        player.Conceal(20);
        player.sync_buffer.SetFutureLength(future);
        player.merge.Process(std::span(voice).first(2 * input_length), player.mute_factors, &player.output);
        player.sync_buffer.PushBack(player.output);
        // Even the shortest input must leave a whole overlap, or the next operation would have
        // nothing to blend into.
        EXPECT_GE(player.sync_buffer.FutureLength(), player.expand.overlap_length());
      }
    }
  }
}

TEST(NormalTest, RisesFromTheLevelOfTheNoise) {
  for (const int rate : kRates) {
    Player player(rate);
    const Samples voice = sounds::Vowel(rate, 123, rate);
    player.Play(sounds::WhiteNoise(rate, 100));
    player.background_noise.Update(player.sync_buffer, PostDecodeVad());
    player.Play(voice);
    player.Conceal(3000);
    // The test needs concealment that has faded out completely, so that only the noise, at a level
    // of about 100, is heard when the voice returns.
    ASSERT_EQ(player.expand.MuteFactor(0), 0);
    player.normal.Process(voice, kModeExpand, player.mute_factors, &player.output);
    const std::span<const int16_t> output = player.output[0].Samples();
    // The first millisecond must start near the noise instead of jumping to the voice. By the last
    // half second the gain is back at 16384, and the samples must match the input exactly.
    EXPECT_LT(sounds::Level(output.first(rate / 1000)), 400) << rate;
    EXPECT_EQ(player.mute_factors[0], 16384);
    EXPECT_THAT(output.last(rate / 2), testing::ElementsAreArray(std::span(voice).last(rate / 2)));
  }
}

TEST(NormalTest, LeavesOrdinarySoundAlone) {
  Player player(16000, 2);
  const Samples voice = sounds::Vowel(640, 100, 16000);
  for (const Modes mode : {kModeNormal, kModeComfortNoise}) {
    // The count covers both channels: 640 samples are 320 per channel, or 20 ms. Neither mode
    // follows concealment here, so not a single sample may change.
    EXPECT_EQ(player.normal.Process(voice, mode, player.mute_factors, &player.output), voice.size());
    Samples output(voice.size());
    player.output.ReadInterleaved(320, output.data());
    EXPECT_EQ(output, voice);
  }
  // Empty input must also clear the output, which still holds the block from the loop, even in the
  // mode that otherwise joins the sound to concealment.
  EXPECT_EQ(player.normal.Process({}, kModeExpand, player.mute_factors, &player.output), 0U);
  EXPECT_TRUE(player.output.Empty());
}

}  // namespace
}  // namespace VoctaRTC
