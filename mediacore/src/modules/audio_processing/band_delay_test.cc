/*
 * Checks that a stage which is late with one band delays the others equally. Tones set in at the
 * same moment in each band, after half a second of faint noise, and run through an AudioProcessing
 * with a single stage switched on. The onset is then searched for at each tone's frequency, and
 * must come 7 ms late, give or take one.
 */
#include <gtest/gtest.h>

#include "modules/audio_processing/testing/streams.h"
#include "profile/device_profile.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using namespace streams;

constexpr int kBandTones[] = {1000, 12000, 20000};

// Lets tones in all bands set in together, in both channels if there are two.
Signal ProcessedOnset(AudioProcessing& apm, int channels) {
  const int rate = apm.sample_rate_hz();
  const size_t length = rate / 100;
  Signal tones = NoiseAt(-75, rate / 10);
  // 32 kHz carries nothing above 16 kHz, so the 20 kHz tone is left out there.
  for (const int hz : std::span(kBandTones).first(rate == 48000 ? 3 : 2)) {
    tones = Sum(tones, sounds::Tone(rate / 10, hz, rate, 3000));
  }
  Signal signal = NoiseAt(-75, rate / 2);
  signal.insert(signal.end(), tones.begin(), tones.end());
  apm.set_num_channels(channels, channels);
  return InPieces(signal, length, [&](int16_t* piece, size_t) {
    Signal samples;
    for (size_t i = 0; i < length; ++i) samples.insert(samples.end(), channels, piece[i]);
    AudioFrame silence = FrameOf(Signal(length), rate);
    apm.AnalyzeReverseStream(&silence);
    AudioFrame frame = FrameOf(samples, rate, channels);
    apm.set_stream_delay_ms(0);
    EXPECT_EQ(apm.ProcessStream(&frame), 0);
    for (size_t i = 0; i < length; ++i) piece[i] = frame.data_[i * channels];
  });
}

// Returns how many ms after the input's onset it comes.
int OnsetOf(int hz, const Signal& signal, int rate) {
  // One ms holds 1, 12 or 20 whole cycles of the tones, so each can be measured apart from the
  // others.
  const auto amplitude = [&](int ms) {
    return sounds::Amplitude(std::span(signal).subspan(ms * rate / 1000, rate / 1000), hz, rate);
  };
  // The input's tones begin at 500 ms and end at 600. A band of zeros ends the loop at once and
  // gives 0, which the test doesn't take for 7.
  int ms = 500;
  while (ms < 599 && amplitude(ms) < amplitude(598) / 2) ++ms;
  return ms - 500;
}

TEST(BandDelayTest, LateStagesKeepTheBandsInStep) {
  struct Case {
    ProcessingStage& (*stage)(AudioProcessing& apm);
    int channels;
    int silent_hz = 0;
  };
  const Case kCases[] = {
      {[](AudioProcessing& apm) -> ProcessingStage& { return apm.echo_cancellation(); }, 1},
      // It opens its high band after 4 s.
      {[](AudioProcessing& apm) -> ProcessingStage& { return apm.echo_control_mobile(); }, 1, 12000},
      {[](AudioProcessing& apm) -> ProcessingStage& { return apm.noise_suppression(); }, 1},
      {[](AudioProcessing& apm) -> ProcessingStage& { return apm.noise_suppression2(); }, 1},
      {[](AudioProcessing& apm) -> ProcessingStage& { return apm.bss(); }, 2},
  };
  // Without this, 48 kHz isn't processed.
  vocta::profile::SetProfile(R"({"audioEngine": {"applicationMode": 1}})");
  for (const int rate : {32000, 48000}) {
    for (const auto& [stage, channels, silent_hz] : kCases) {
      const auto apm = AudioProcessing::Create(0);
      apm->enable_voice_activity_detection(false);
      apm->set_sample_rate_hz(rate);
      stage(*apm).Enable(true);
      const Signal out = ProcessedOnset(*apm, channels);
      for (const int hz : std::span(kBandTones).first(rate == 48000 ? 3 : 2)) {
        // The signal lasts only 0.6 s, so a band that opens after 4 s has no onset to find.
        if (hz != silent_hz)
          EXPECT_NEAR(OnsetOf(hz, out, rate), 7, 1) << rate << " " << hz << " " << channels;
      }
    }
  }
  vocta::profile::SetProfile("{}");
}

}  // namespace
}  // namespace VoctaRTC
