// Drives the module with any order of settings, formats, delays and frames. An input is a row of pairs of
// bytes: what to do, and with which value.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>

#include "modules/audio_processing/testing/streams.h"
#include "profile/device_profile.h"
#include "testing/fuzzing/fuzzer.h"

namespace VoctaRTC {
namespace {

using Apm = AudioProcessing;

constexpr int kRates[] = {8000, 16000, 32000, 48000, 44100};
// Bounds the time an input takes, as a single step can run up to eight rounds of frames.
constexpr size_t kMaxSteps = 64;

// Shared by all frames and seeded anew for each input, so that an input meets the same noise
// whenever it is run.
std::minstd_rand noise_source;

// Silence, full scale, a tone, and noise from the faintest to the loudest.
AudioFrame MakeFrame(int kind, int rate, int channels) {
  AudioFrame frame = streams::FrameOf(streams::Signal(rate / 100 * channels), rate, channels);
  int i = 0;
  for (int16_t& sample : Samples(frame)) {
    // Kind 0 is silence, 1 the lowest sample and 2 a square wave of four samples up and four down.
    // From 3 on it is noise shifted right by the kind: about 4096 either way at 3, and only 0 or
    // -1 at 15.
    const int values[] = {0, INT16_MIN, i++ / 4 % 2 == 0 ? INT16_MAX : INT16_MIN};
    sample = static_cast<int16_t>(kind % 16 < 3 ? values[kind % 16] : int16_t(noise_source()) >> (kind % 16));
  }
  return frame;
}

// Runs one to eight rounds of a call in the module's own format: the far end first, then what is
// set for each frame, then the captured sound. The delay goes from -20 to 745 ms, so values below
// zero are tried too.
void Talk(Apm& apm, int value) {
  for (int i = 0; i <= value / 32; ++i) {
    AudioFrame played = MakeFrame(value / 2, apm.sample_rate_hz(), apm.num_reverse_channels());
    apm.AnalyzeReverseStream(&played);
    apm.ScaleReverseStream(&played);
    apm.set_stream_delay_ms(value * 3 - 20);
    apm.echo_cancellation().set_stream_drift_samples(value * value - 1000);
    apm.gain_control().set_stream_analog_level(value);
    AudioFrame captured = MakeFrame(value, apm.sample_rate_hz(), apm.num_input_channels());
    apm.ProcessStream(&captured);
  }
}

// Unlike Talk, picks a format that needn't be the module's: 7 means 32 kHz in stereo. The value
// also chooses the way in, below 100 the capture side, below 200 the far end, and above that the
// mixer of packets.
void Feed(Apm& apm, int value) {
  AudioFrame frame = MakeFrame(value, kRates[value % 5], 1 + value / 5 % 2);
  if (value < 100) {
    apm.ProcessStream(&frame);
  } else if (value < 200) {
    apm.AnalyzeReverseStream(&frame);
  } else {
    for (int i = 0; i < 3; ++i) {
      // The length is one sample short, exact or one too long.
      apm.PushAudioPacket(frame.data_, frame.samples_per_channel_ + value % 3 - 1, frame.num_channels_,
                          frame.sample_rate_hz_, FileMixMode(value % 2));
    }
  }
}

void Switch(Apm& apm, int value) {
  ProcessingStage* const stages[] = {
      &apm.echo_cancellation(),  &apm.echo_control_mobile(), &apm.gain_control(),
      &apm.high_pass_filter(),   &apm.level_estimator(),     &apm.noise_suppression(),
      &apm.noise_suppression2(), &apm.voice_detection(),     &apm.bss(),
      &apm.music_detection(),    &apm.exception_detection()};
  // The remainder by 11 picks the stage. Values from 192 up turn it off, so stages are on more
  // often than off.
  stages[value % std::size(stages)]->Enable(value < 192);
}

void SetDevice(Apm& apm, int value) {
  // The six routings and the device number, 0 to 42, come from one value, and each component that
  // keeps its own copy is told the same.
  const auto routing = RoutingMode(value % 6);
  apm.set_magicId_routing(value / 6, routing);
  apm.echo_cancellation().SetAECSpecialConfig(value / 6, value % 2, 0);
  apm.echo_control_mobile().set_routing_mode(routing);
  apm.echo_control_mobile().set_magic_id(value / 6);
  apm.exception_detection().SetEDSpecialConfig(value / 6, routing);
}

// clang-format off
constexpr void (*kSteps[])(Apm&, int) = {
    Talk, Switch, Feed, SetDevice, Talk, Talk,
    [](Apm& apm, int v) { apm.set_sample_rate_hz(kRates[v % 5]); },
    [](Apm& apm, int v) { apm.set_num_channels(v % 3, v / 3 % 3); },
    [](Apm& apm, int v) { vocta::profile::set(vocta::profile::kApplicationMode, v % 2); },
    [](Apm& apm, int v) { apm.NotifyUsingStereoCodec(v & 1); apm.enable_voice_activity_detection(v & 2); },
    [](Apm& apm, int v) { apm.SetDownlinkCompressionStatus(v & 1); apm.SetIntelligibilityStatus(v & 2); },
    [](Apm& apm, int v) { apm.echo_cancellation().enable_drift_compensation(v & 1); },
    [](Apm& apm, int v) { apm.echo_cancellation().enable_metrics(v & 1); apm.echo_cancellation().enable_nlp(v & 2); },
    [](Apm& apm, int v) { apm.echo_cancellation().set_suppression_level(EchoCancellation::SuppressionLevel(v % 4)); },
    [](Apm& apm, int v) { apm.echo_control_mobile().SetEchoPath(MakeFrame(v, 8000, 1).data_, 130); },
    [](Apm& apm, int v) { apm.gain_control().set_mode(AgcModes(v % 5)); },
    [](Apm& apm, int v) { apm.gain_control().set_compression_gain_db(v); },
    [](Apm& apm, int v) { apm.gain_control().set_target_level_dbfs(v / 4); apm.gain_control().enable_limiter(v & 1); },
    [](Apm& apm, int v) { apm.gain_control().set_analog_level_limits(v % 4, v * v); },
    [](Apm& apm, int v) { apm.noise_suppression2().set_level(NoiseSuppression::Level(v % 5)); },
    [](Apm& apm, int v) { apm.level_estimator().setRecordSignalMultiplier(2 * v); },
    [](Apm& apm, int v) { apm.voice_detection().set_frame_size_ms(v % 4 * 10); },
    [](Apm& apm, int v) { apm.exception_detection().set_howling_control(v & 1); },
    [](Apm& apm, int v) { apm.bss().set_microphone_spacing(v / 8.0f); apm.bss().set_doa_tracking(v & 1); },
};
// clang-format on

void CheckFigures(Apm& apm) {
  // Starts at 0 so that the check below has a defined value even if the call leaves it alone. The
  // other figures are only fetched: reading them must work after any step.
  int erl, erle, poor, quality, suppression = 0, resets;
  apm.echo_cancellation().GetAECReportMetrics(&erl, &erle, &poor, &quality, &suppression, &resets);
  apm.echo_control_mobile().db_suppressed();
  apm.noise_suppression2().signal2noise_ratio();
  apm.noise_suppression2().background_noise();
  apm.GetIntelligibilityIntensity();
  // A NaN or an infinite noise estimate fails as well as a negative one.
  const bool is_sound = suppression >= 0 && suppression <= 102 &&
                        apm.LoudnessOfSignal(kLoudnessProcessed) <= 127 &&
                        std::ranges::all_of(apm.noise_suppression2().noise_estimate(),
                                            [](float noise) { return std::isfinite(noise) && noise >= 0; });
  // An abort is what the fuzzer records as a crash, with the input that led to it.
  if (!is_sound) std::abort();
}

}  // namespace
}  // namespace VoctaRTC

// Gives the fuzzer eight inputs to start from: four rates, each with one of the two echo controls.
// The bytes are indices into kSteps, kRates and the stages in Switch, so a new entry belongs at
// the end of those lists; in between, it would change what these inputs do.
std::vector<FuzzInput> RealInputs() {
  std::vector<FuzzInput> inputs;
  for (uint8_t rate = 0; rate < 4; ++rate) {
    for (uint8_t echo_control = 0; echo_control < 2; ++echo_control) {
      // Application mode 1, the rate, the channels, one echo control, then its metrics and nlp.
      // For the channels 4 means one in and one out, and 8 means two and two.
      FuzzInput input = {8, 1, 6, rate, 7, static_cast<uint8_t>(4 + 4 * (rate % 2)), 1, echo_control, 12, 3};
      for (uint8_t stage = 2; stage < 11; ++stage) input.insert(input.end(), {1, stage});
      // Howling control and a device, then talk with packets pushed in between, a change of the
      // gain control's mode and at last application mode 0. With the steps before, that makes 25,
      // well below kMaxSteps.
      input.insert(input.end(),
                   {22, 1, 3, 3, 0, 100, 0, 0, 2, 202, 2, 202, 0, 98, 15, 2, 0, 97, 8, 0, 0, 52});
      inputs.push_back(input);
    }
  }
  return inputs;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace VoctaRTC;
  // The profile and the noise outlive an input. Without a fresh start, a crash could depend on the
  // inputs that ran before and not be repeatable.
  vocta::profile::SetProfile("{}");
  noise_source.seed();
  const auto apm = AudioProcessing::Create(0);
  // A last odd byte is ignored, and an input of less than two bytes only creates the module.
  for (size_t i = 0; i < std::min(size / 2, kMaxSteps); ++i) {
    kSteps[data[2 * i] % std::size(kSteps)](*apm, data[2 * i + 1]);
    // Checked after each step, so that a bad figure is caught at the step that caused it.
    CheckFigures(*apm);
  }
  return 0;
}
