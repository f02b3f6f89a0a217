/*
 * Makes test signals, sends them through the audio processing module and measures their levels.
 * InPieces hands whole pieces to a callback in order, so the callback can carry filter state from
 * one to the next. Capture does the like for the module in 10 ms frames, which FrameOf packs.
 * Functions that change a signal work on their own copy and return it.
 */
#include "modules/audio_processing/testing/streams.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "common_audio/audio_frame_operations.h"
#include "common_audio/audio_util.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "testing/instruments/wav_file.h"
#include "testing/sounds/sounds.h"
#include "testing/source_tree/source_tree.h"

namespace VoctaRTC::streams {

Signal RecordedSpeech(int talker, int seconds, int rate) {
  const Sound file =
      readWavFile(InSourceTree(talker == 0 ? "testing/sounds/first.wav" : "testing/sounds/second.wav"));
  Signal speech(seconds * file.sampleRate);
  for (size_t i = 0; i < speech.size(); ++i) speech[i] = file.samples[i % file.samples.size()];
  if (rate == file.sampleRate) return speech;
  std::array<int32_t, 8> state = {};
  // A rate other than the recording's own yields twice that rate. `at` counts output samples, so
  // the piece at 320 reads its 160 inputs from 160 on; `state` carries the filter across the
  // seams.
  return InPieces(Signal(2 * speech.size()), 320, [&](int16_t* piece, size_t at) {
    VrtcSpl_UpsampleBy2(&speech[at / 2], 160, piece, state.data());
  });
}

Signal NoiseAt(double dbfs, size_t length, uint32_t seed) {
  // -20 dBFS gives a level of 32768 * 0.1 = 3276.8.
  return sounds::WhiteNoise(length, 32768 * std::pow(10, dbfs / 20), seed);
}

Signal Buzz(size_t length) {
  constexpr double kRadius = 0.97;
  const double feedback = 2 * kRadius * std::cos(2 * std::numbers::pi * 500 / 16000);
  Signal buzz(length);
  double last = 0, before = 0;
  for (size_t i = 0; i < length; ++i) {
    // A two-pole resonator, struck once in 128 samples. Its memory stays in double and only the
    // output is cut to 16 bits: 2000, then 3805.
    const double next = (i % 128 == 0 ? 2000 : 0) + feedback * last - kRadius * kRadius * before;
    before = last;
    buzz[i] = static_cast<int16_t>(last = next);
  }
  return buzz;
}

Signal Delayed(const Signal& signal, size_t samples, double gain) {
  Signal delayed(signal.size());
  for (size_t i = samples; i < signal.size(); ++i) {
    delayed[i] = static_cast<int16_t>(std::lround(gain * signal[i - samples]));
  }
  return delayed;
}

Signal Sum(Signal first, const Signal& second) {
  // Only the first length is passed on, so `second` must be at least as long.
  SaturateAddS16(first.data(), second.data(), first.size());
  return first;
}

double Dbfs(std::span<const int16_t> signal, size_t start) {
  // The floor of 0.01 puts silence at about -130 dB instead of minus infinity, so GainDb of two
  // silent signals is 0, not NaN.
  return 20 * std::log10(std::max(sounds::Level(signal.subspan(start)), 0.01) / 32768);
}

Signal InPieces(Signal signal, size_t length, const std::function<void(int16_t*, size_t)>& process) {
  // A remainder shorter than `length` is never handed out and comes back unchanged.
  for (size_t at = 0; at + length <= signal.size(); at += length) process(&signal[at], at);
  return signal;
}

AudioFrame FrameOf(std::span<const int16_t> samples, int rate, int channels) {
  AudioFrame frame;
  frame.sample_rate_hz_ = rate;
  frame.num_channels_ = channels;
  frame.samples_per_channel_ = static_cast<int>(samples.size()) / channels;
  std::ranges::copy(samples, frame.data_);
  return frame;
}

Signal Capture(AudioProcessing& apm, Signal captured, const Signal& played, int played_channels) {
  const int rate = apm.sample_rate_hz();
  const size_t length = rate / 100;
  AudioFrame frame = FrameOf(Signal(length), rate);
  for (size_t at = 0; at + length <= captured.size(); at += length) {
    if (!played.empty()) {
      // The played frame goes in before the captured one of the same 10 ms. `played` must reach as
      // far as the whole frames of `captured`.
      AudioFrame reference = FrameOf(std::span(played).subspan(at, length), rate);
      if (played_channels == 2) AudioFrameOperations::MonoToStereo(&reference);
      if (apm.AnalyzeReverseStream(&reference) != 0) return {};
    }
    std::copy_n(&captured[at], length, frame.data_);
    apm.set_stream_delay_ms(0);
    // Hands the level the module proposed back as the microphone's present one, closing the loop
    // of the adaptive analog gain control.
    apm.gain_control().set_stream_analog_level(apm.gain_control().stream_analog_level());
    if (apm.ProcessStream(&frame) != 0) return {};
    std::copy_n(frame.data_, length, &captured[at]);
  }
  return captured;
}

std::unique_ptr<AudioProcessing> AsInDefaultCall(int rate) {
  std::unique_ptr<AudioProcessing> apm = AudioProcessing::Create(0);
  apm->set_sample_rate_hz(rate);
  apm->high_pass_filter().Enable(true);
  apm->level_estimator().Enable(true);
  apm->echo_cancellation().Enable(true);
  apm->echo_cancellation().enable_metrics(true);
  apm->echo_cancellation().enable_auto_delay(true);
  apm->noise_suppression2().set_level(NoiseSuppression::kHigh);
  apm->noise_suppression2().Enable(true);
  apm->gain_control().set_mode(kAgcAdaptiveAnalog);
  apm->gain_control().set_compression_gain_db(3);
  apm->gain_control().Enable(true);
  return apm;
}

}  // namespace VoctaRTC::streams
