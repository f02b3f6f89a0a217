/*
 * Checks the stages by what they do to steps, tones and impulses. The high-pass and the level
 * estimator run inside a whole module through Capture, while the others get the sound directly, in
 * pieces of 10 ms. Most expected figures follow from the constants of the stages, so a change to a
 * threshold, a coefficient or the gain curve shows up here.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "modules/audio_processing/splitting_filter.h"
#include "modules/audio_processing/stages/compressor.h"
#include "modules/audio_processing/stages/equalization.h"
#include "modules/audio_processing/stages/pitch_smoother.h"
#include "modules/audio_processing/testing/streams.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using namespace streams;
using testing::ElementsAre;

// Lets `process` work on the signal as the module's buffer holds it.
Signal InBuffer(const Signal& signal, int rate, const std::function<void(AudioBuffer&)>& process) {
  // One buffer serves all pieces. The result is read from the frame with no step back from the
  // buffer, which relies on a mono buffer working on the frame's own samples.
  AudioBuffer audio(1, rate / 100);
  return InPieces(signal, rate / 100, [&](int16_t* piece, size_t) {
    AudioFrame frame = FrameOf(std::span(piece, rate / 100), rate);
    audio.DeinterleaveFrom(frame);
    process(audio);
    std::ranges::copy(Samples(frame), piece);
  });
}

TEST(HighPassFilterTest, AStepDiesAwayCompletely) {
  const auto apm = AudioProcessing::Create(0);
  apm->high_pass_filter().Enable(true);
  const Signal out = Capture(*apm, Signal(3200, 10000));
  // The first value is 10000 * 4012 / 4096 = 9794.9, from the coefficients for rates other than 8
  // kHz.
  EXPECT_THAT(Signal(out.begin(), out.begin() + 4), ElementsAre(9795, 9341, 8891, 8445));
  // Exactly 0, not just small: the filter keeps the fractions of its outputs, where rounded ones
  // could leave a rest.
  EXPECT_EQ(out.back(), 0);
}

TEST(LevelEstimatorTest, MeasuresAfterTheCaptureGain) {
  const auto apm = AudioProcessing::Create(0);
  LevelEstimator& estimator = apm->level_estimator();
  // What a stage that is off returns, kApmNotEnabled.
  EXPECT_EQ(estimator.RMS(), -12);
  apm->set_sample_rate_hz(32000);
  estimator.Enable(true);
  Signal in(320, 1000);
  for (size_t i = 1; i < in.size(); i += 2) in[i] = -1000;

  estimator.setRecordSignalMultiplier(150);
  // 150 percent lies in the range where the gain changes nothing, so the figures below are those
  // of the input: a mean square of 1000000 is 30.3 dB below full scale, and 96.7 rounds to 97.
  EXPECT_EQ(Capture(*apm, in), in);
  EXPECT_EQ(estimator.Energy(), 123);
  EXPECT_EQ(estimator.RMS(), 97);

  estimator.setRecordSignalMultiplier(200);
  // Doubled to 2000, less the 5.8 percent that the gain curve takes from quiet sound.
  EXPECT_EQ(Capture(*apm, in)[1], -1883);

  // Stereo is written back only while a stage is on that may change the sound.
  apm->set_sample_rate_hz(16000);
  apm->set_num_channels(2, 2);
  // Serves only to have the stereo written back. The gain of 200 percent is still set, and
  // opposite signs at the end show that the channels are handled apart.
  apm->music_detection().Enable(true);
  AudioFrame stereo = FrameOf(Signal(320, 1000), 16000, 2);
  stereo.data_[319] = -1000;
  apm->ProcessStream(&stereo);
  EXPECT_THAT(std::vector(stereo.data_ + 318, stereo.data_ + 320), ElementsAre(1883, -1883));
}

TEST(SplittingFilterTest, EachToneLandsInItsBandAndComesBack) {
  for (const auto& [hz, band] : {std::pair{1000, 0}, {12000, 1}, {20000, 2}}) {
    SplittingFilter splitter(1);
    std::array<double, 3> levels;
    const Signal tone = sounds::Tone(4800, hz, 48000, 20000);
    const Signal merged = InBuffer(tone, 48000, [&](AudioBuffer& audio) {
      splitter.SplitIntoFrequencyBands(audio);
      // Each piece overwrites the levels, so those of the last one are compared, when the filters
      // have settled.
      levels = {Dbfs(audio.low_pass_split_data(0)), Dbfs(audio.high_pass_split_data(0)),
                Dbfs(audio.extra_pass_split_data(0))};
      splitter.MergeFrequencyBands(audio);
    });
    EXPECT_GT(levels[band], std::max(levels[(band + 1) % 3], levels[(band + 2) % 3]) + 55) << hz;
    EXPECT_NEAR(GainDb(tone, merged, 480), 0, 0.1) << hz;
  }
}

TEST(SplittingFilterTest, TonesComeBackAloneAtTheBordersToo) {
  // The bands meet at 8000 and 16000 Hz. A tone near there lands in two of them, and what is
  // mirrored in each must cancel out in the merge.
  for (const int hz : {50, 4000, 7000, 7900, 8000, 8100, 9000, 15000, 15900, 16100, 17000, 23000}) {
    SplittingFilter splitter(1);
    const Signal merged = InBuffer(sounds::Tone(4800, hz, 48000, 20000), 48000, [&](AudioBuffer& audio) {
      splitter.SplitIntoFrequencyBands(audio);
      splitter.MergeFrequencyBands(audio);
    });
    // The last 60 ms leave out the start and hold three whole periods even at 50 Hz.
    const auto [amplitude, rest, phase] = sounds::MeasureTone(std::span(merged).last(2880), hz, 48000);
    EXPECT_NEAR(amplitude, 20000, 400) << hz;
    EXPECT_LT(rest, 20) << hz;
  }
}

TEST(SplittingFilterTest, AnImpulseTakes45Samples) {
  SplittingFilter splitter(1);
  Signal impulse(480);
  impulse[0] = 10000;
  const Signal out = InBuffer(impulse, 48000, [&](AudioBuffer& audio) {
    splitter.SplitIntoFrequencyBands(audio);
    splitter.MergeFrequencyBands(audio);
  });
  EXPECT_EQ(std::ranges::max_element(out) - out.begin(), 45);
}

TEST(CompressorTest, LagsByABlockAndRaisesOnlyWhatIsQuiet) {
  // 1000 is below the floor, so the envelope stays at 0.1 and the gain is 10 dB. 32000 is 0.98 of
  // full scale: half of the missing 0.2 dB is made up.
  for (const auto& [amplitude, gain] : {std::pair{1000.0, 10.0}, {32000.0, 0.1}}) {
    Compressor compressor(2, Compressor::kWide);
    // A block holds five whole periods of 500 Hz, so the lag of one block doesn't shift the phase.
    const Signal tone = sounds::Tone(1600, 500, 16000, amplitude);
    const Signal out = InPieces(tone, 160, [&](int16_t* piece, size_t) {
      compressor.ProcessBlock({piece, 160});
    });
    EXPECT_TRUE(std::equal(tone.begin(), tone.begin() + 160, out.begin()));
    EXPECT_NEAR(GainDb(tone, out, 320), gain, 0.1);
  }
}

TEST(PitchSmootherTest, OpensForAVoiceOnASpeakerphone) {
  const auto apm = AudioProcessing::Create(0);
  PitchSmoother smoother(*apm);
  smoother.set_enabled(true);
  const auto last_sample = [&](float probability, bool near_end_on) {
    return InBuffer(
               Signal(480, 1000), 48000,
               [&](AudioBuffer& audio) { smoother.ProcessStream(audio, probability, true, near_end_on); })
        .back();
  };
  // The calls share a smoother and build on each other. This one passes through, as the routing
  // isn't yet the speakerphone's; then come the floor of 0.1, the onset gain of 0.8 and a certain
  // voice.
  EXPECT_EQ(last_sample(0, false), 1000);
  apm->set_magicId_routing(0, kRoutingSpeakerphone);
  EXPECT_EQ(last_sample(0, false), 100);
  EXPECT_EQ(last_sample(0, true), 800);
  EXPECT_EQ(last_sample(1, true), 1000);
}

class EqualizationTest : public testing::Test {
 protected:
  double GainAt(double hz, int howls_at_hz = 0) {
    const auto apm = AudioProcessing::Create(0);
    apm->set_magicId_routing(0, kRoutingSpeakerphone);
    Equalization equalization(*apm);
    equalization.Initialize(32000);
    equalization.Enable(true);
    const Signal tone = sounds::Tone(48000, hz, 32000, 10000);
    const Signal out = InBuffer(tone, 32000, [&](AudioBuffer& audio) {
      // Reports the howl in the first block only, as each report would lower the bands by another
      // 3 dB.
      const int howling_hz = std::exchange(howls_at_hz, 0);
      equalization.ProcessStream(audio, howling_hz != 0, true, static_cast<float>(howling_hz));
    });
    return GainDb(tone, out, 16000);
  }
};

TEST_F(EqualizationTest, IsFlatUntilItHowls) {
  for (int hz = 31; hz <= 8000; hz *= 2) EXPECT_NEAR(GainAt(hz), 0, 0.2) << hz;
  // A howl at 3000 Hz lowers the bands at 2000 and 4000 Hz, and 2800 Hz lies between them; 124 Hz
  // is far enough away to stay.
  EXPECT_NEAR(GainAt(2800, 3000), -3, 1);
  EXPECT_NEAR(GainAt(124, 3000), 0, 0.3);
}

}  // namespace
}  // namespace VoctaRTC
