#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "modules/audio_processing/echo_canceller/aec_core.h"
#include "modules/audio_processing/echo_canceller/aec_resampler.h"
#include "modules/audio_processing/echo_canceller/delay_correction.h"
#include "modules/audio_processing/echo_canceller/vrtc_aec.h"
#include "modules/audio_processing/testing/streams.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using namespace streams;

constexpr int kRate = 16000;

class EchoCancellerTest : public testing::Test {
 protected:
  EchoCancellerTest() { Start(kRate); }

  void Start(int rate) {
    VrtcAec_Init(aec, rate, 48000);
    VrtcAec_set_config(aec, {.auto_delay_mode = 1, .metrics_mode = 1, .delay_logging = 1});
  }
  Signal Cancel(const Signal& far, const Signal& near) {
    return InPieces(near, 160, [&](int16_t* piece, size_t at) {
      VrtcAec_BufferFarend(aec, &far[at], 160);
      EXPECT_EQ(VrtcAec_Process(aec, piece, nullptr, piece, nullptr, 160, 0, 0, -1), 0);
      // A call does this too, which starts the regular summing up.
      VrtcAec_GetDelayMetrics(aec, &median_ms, &deviation_ms, &poor_fraction);
    });
  }

  decltype(Own(VrtcAec_Create, VrtcAec_Free)) owner = Own(VrtcAec_Create, VrtcAec_Free);
  AecInstance* const aec = owner.get();
  AecCoreState* const core = VrtcAec_aec_core(aec);
  int median_ms = 0;
  int deviation_ms = 0;
  float poor_fraction = 0;
};

TEST_F(EchoCancellerTest, LearnsAPlainEchoAndMeasuresIt) {
  const Signal far = NoiseAt(-20, 11 * kRate);
  const Signal near = Delayed(far, 640, 0.25);
  const auto part = [](const Signal& signal, int from, int to) {
    return Signal(signal.begin() + from * kRate, signal.begin() + to * kRate);
  };
  Cancel(part(far, 0, 5), part(near, 0, 5));
  EXPECT_GT(VrtcAec_filter_attenuation_db(core), 40);
  EXPECT_EQ(VrtcAec_peak_partition(core), 10);

  Cancel(part(far, 5, 11), part(near, 5, 11));
  EXPECT_EQ(median_ms, 40);
  EXPECT_EQ(deviation_ms, 0);
  EXPECT_EQ(poor_fraction, 0);
}

// Frames of 80 samples and blocks of 64 meet differently each time.
TEST_F(EchoCancellerTest, LearnsTheEchoHoweverMuchEarlierTheMicrophoneBegan) {
  constexpr int kNarrowbandRate = 8000;
  const Signal far = NoiseAt(-20, 3 * kNarrowbandRate);
  const Signal near = Delayed(far, 160, 0.25);
  for (int frames = 0; frames < 8; ++frames) {
    Start(kNarrowbandRate);
    int16_t silence[80] = {};
    for (int i = 0; i < frames; ++i) VrtcAec_Process(aec, silence, nullptr, silence, nullptr, 80, 0, 0, -1);
    InPieces(near, 80, [&](int16_t* piece, size_t at) {
      VrtcAec_BufferFarend(aec, &far[at], 80);
      VrtcAec_Process(aec, piece, nullptr, piece, nullptr, 80, 0, 0, -1);
    });
    EXPECT_GT(VrtcAec_filter_attenuation_db(core), 15) << frames;
  }
}

TEST_F(EchoCancellerTest, WithNothingPlayedTheMicrophoneComesThrough) {
  const Signal near = RecordedSpeech(0, 2);
  const Signal out = Cancel(Signal(near.size()), near);
  EXPECT_LT(GainDb(near, Sum(out, Delayed(near, 112, -1)), kRate), -40);
  EXPECT_EQ(VrtcAec_echo_state(core), 0);
}

TEST_F(EchoCancellerTest, MetricsSurviveDigitalSilence) {
  Signal far = RecordedSpeech(0, 8);
  std::fill_n(far.begin() + 2 * kRate, 2 * kRate, 0);
  Cancel(far, Delayed(far, 640, 0.25));
  EchoCancellation::Metrics metrics;
  ASSERT_EQ(VrtcAec_GetMetrics(aec, &metrics), 0);
  EXPECT_NEAR(metrics.echo_return_loss.average, 12, 2);
  EXPECT_GT(metrics.echo_return_loss_enhancement.average, 20);
}

TEST_F(EchoCancellerTest, CorrectsADelayThatWasReportedTooShort) {
  const Signal far = NoiseAt(-20, 23 * kRate);
  Cancel(far, Delayed(far, 1600, 0.25));
  EXPECT_EQ(VrtcAec_get_report_delay(aec), 92);
  EXPECT_EQ(VrtcAec_peak_partition(core), 2);
}

TEST_F(EchoCancellerTest, BringsALateEchoIntoReachWhereverItMoves) {
  const Signal far = NoiseAt(-20, 7 * kRate);
  for (const int delay_ms : {180, 448, 32, 248}) {
    Cancel(far, Delayed(far, delay_ms * kRate / 1000, 0.25));
    EXPECT_NEAR(VrtcAec_get_report_delay(aec), std::max(delay_ms - 40, 0), 4) << delay_ms;
    EXPECT_GT(VrtcAec_filter_attenuation_db(core), 20) << delay_ms;
  }
}

// Two devices' clocks drift until much of what is played waits for the microphone, or hardly anything.
TEST_F(EchoCancellerTest, FindsAnEchoThatComesBeforeTheDevicesAccountOfIt) {
  const Signal far = NoiseAt(-20, 5 * kRate);
  const Signal echo = Delayed(far, 0, 0.25);
  for (const int waiting_ms : {10, 60}) {
    Start(kRate);
    const int waiting = waiting_ms * kRate / 1000;
    for (int at = 0; at < waiting; at += 160) VrtcAec_BufferFarend(aec, &far[at], 160);
    InPieces(Signal(echo.begin(), echo.end() - waiting), 160, [&](int16_t* piece, size_t at) {
      VrtcAec_BufferFarend(aec, &far[at + waiting], 160);
      VrtcAec_Process(aec, piece, nullptr, piece, nullptr, 160, waiting_ms + 20, 0, -1);
    });
    EXPECT_GT(VrtcAec_filter_attenuation_db(core), 15) << waiting_ms;
  }
}

TEST_F(EchoCancellerTest, BringsTheEchoOfShortWordsIntoReach) {
  Signal far = NoiseAt(-20, 7 * kRate);
  for (size_t i = 0; i < far.size(); ++i) {
    if (i / (kRate / 4) % 2 == 1) far[i] = 0;
  }
  Cancel(far, Delayed(far, 180 * kRate / 1000, 0.25));
  EXPECT_NEAR(VrtcAec_get_report_delay(aec), 140, 4);
}

// Sounds that repeat themselves can mislead the estimate, which then stands still.
TEST_F(EchoCancellerTest, CorrectsNoDelayInAPause) {
  const Signal far = NoiseAt(-20, 3 * kRate);
  Cancel(far, Delayed(far, 640, 0.25));
  VrtcAec_ShiftDelayEstimate(core, -60);  // from 40 to 100 ms
  Cancel(Signal(kRate), NoiseAt(-60, kRate));
  EXPECT_EQ(VrtcAec_get_report_delay(aec), 0);
}

TEST_F(EchoCancellerTest, TakesNoOtherVoiceForALateEcho) {
  Cancel(RecordedSpeech(1, 20), RecordedSpeech(0, 20));
  EXPECT_EQ(VrtcAec_get_report_delay(aec), 0);
}

TEST_F(EchoCancellerTest, TheHighBandFollowsTheDeviceAcrossARestart) {
  const struct {
    int device, routing, out;
  } kCases[] = {{0, 1, 10000}, {2, 1, 5000}, {3, 2, 1}, {0, 3, 1000}, {17, 3, 10}, {12, 0, 1000}, {0, 4, 1}};
  const Signal near = NoiseAt(-30, kRate / 4);
  for (const auto& c : kCases) {
    VrtcAec_set_special_config(aec, c.device, c.routing, 0, 0);
    Start(32000);
    Signal high;
    InPieces(near, 160, [&](int16_t* piece, size_t) {
      high.assign(160, 10000);
      VrtcAec_Process(aec, piece, high.data(), piece, high.data(), 160, 0, 0, -1);
    });
    EXPECT_NEAR(high.back(), c.out, c.out / 8) << c.device << " on " << c.routing;
  }
}

TEST_F(EchoCancellerTest, TellsWhatIsWrong) {
  int16_t frame[160] = {};
  EXPECT_EQ(VrtcAec_Process(aec, frame, nullptr, frame, nullptr, 100, 0, 0, 0), -1);
  EXPECT_EQ(VrtcAec_get_error_code(aec), 12004);
  EXPECT_EQ(VrtcAec_Process(aec, frame, nullptr, frame, nullptr, 160, 600, 0, 0), -1);
  EXPECT_EQ(VrtcAec_get_error_code(aec), 12050);
  EXPECT_EQ(VrtcAec_Init(aec, 44100, 48000), 12004);
  Start(48000);
  EXPECT_EQ(VrtcAec_Process(aec, frame, nullptr, frame, nullptr, 160, 0, 0, 0), -1);
  EXPECT_EQ(VrtcAec_get_error_code(aec), 12003);
}

TEST(DelayCorrectionTest, WaitsForThreeMeasurementsAndThenHolds) {
  aec::DelayCorrection correction;
  std::vector<int> added;
  for (int i = 0; i < 7; ++i) {
    added.push_back(
        correction.Judge({.delay_ms = 120, .poor_fraction = 1, .quality = 12000, .in_range = false},
                         {.enabled = true, .routing = 1, .erl_db = 10, .sound_card_delay_ms = 10}));
  }
  EXPECT_THAT(added, testing::ElementsAre(0, 0, 112, 0, 0, 0, 112));
}

// The echo of a clock that ticks three times a second fits two delays, and is only there to be cancelled at
// each tick.
TEST(DelayCorrectionTest, StaysWhereTheFilterCancelsTheEcho) {
  aec::DelayCorrection correction;
  for (int frame = 0; frame < 1000; ++frame) {
    EXPECT_EQ(correction.BringIntoReach(353, 0.9f, frame % 33 == 0 ? 12 : 0), 0);
  }
}

TEST(AecResamplerTest, EstimatesTheSkewWithoutItsOutliers) {
  AecResampler resampler{.device_sample_rate_hz = 48000};
  float skew = -1;
  for (int i = 0; i < 400; ++i) VrtcAec_GetSkew(&resampler, i % 50 == 0 ? 5000 : 2 + i % 2, &skew);
  EXPECT_EQ(skew, 0);
  EXPECT_EQ(VrtcAec_GetSkew(&resampler, 0, &skew), 0);
  EXPECT_NEAR(skew, 2.5, 0.02);
}

TEST(AecResamplerTest, StretchesWithoutAClick) {
  AecResampler resampler;
  Signal out;
  InPieces(sounds::Tone(3200, 400, kRate, 10000), 160, [&](int16_t* piece, size_t) {
    int16_t stretched[AecResampler::kMaxOutput];
    int length = 0;
    VrtcAec_ResampleLinear(&resampler, piece, 160, stretched, &length, 0.25f);
    out.insert(out.end(), stretched, stretched + length);
  });
  ASSERT_EQ(out.size(), 2560u);
  EXPECT_LT(sounds::MeasureTone(std::span(out).last(1600), 500, kRate).rest, 20);
}

TEST(DelayEstimatorTest, FindsTheDelayAndFollowsIt) {
  EXPECT_EQ(Vrtc_CreateDelayEstimatorFarend(42, 100), nullptr);
  for (const int robust : {0, 1}) {
    const DelayEstimatorFarendPtr far(Vrtc_CreateDelayEstimatorFarend(43, 40));
    const DelayEstimatorPtr estimator(Vrtc_CreateDelayEstimator(far.get(), 3));
    Vrtc_enable_robust_validation(estimator.get(), robust);
    EXPECT_EQ(Vrtc_last_delay(estimator.get()), -2);

    std::minstd_rand random;
    std::vector<std::vector<uint16_t>> spectra(21, std::vector<uint16_t>(43));
    for (const int delay : {20, 7}) {
      for (int block = 0; block < 3000; ++block) {
        std::rotate(spectra.rbegin(), spectra.rbegin() + 1, spectra.rend());
        for (uint16_t& bin : spectra[0]) bin = random() % 1000;
        Vrtc_AddFarSpectrumFix(far.get(), spectra[0].data(), 43, 4);
        Vrtc_DelayEstimatorProcessFix(estimator.get(), spectra[delay].data(), 43, 9);
      }
      EXPECT_EQ(Vrtc_last_delay(estimator.get()), delay + 3) << robust;
      EXPECT_GT(Vrtc_last_delay_quality(estimator.get()), robust ? 1000 : 14000);
    }
    EXPECT_EQ(Vrtc_AddFarSpectrumFix(far.get(), spectra[0].data(), 43, 16), -1);
  }
}

TEST(AecRdftTest, HasItsPackingSignAndScale) {
  float a[128] = {0, 1};
  aec_rdft_forward_128(a);
  EXPECT_NEAR(a[0], 1, 1e-6);
  EXPECT_NEAR(a[1], -1, 1e-6);
  EXPECT_NEAR(a[2 * 32 + 1], 1, 1e-6);
  aec_rdft_inverse_128(a);
  EXPECT_NEAR(a[1], 64, 1e-4);
}

}  // namespace
}  // namespace VoctaRTC
