// What 10 ms of speech with echo cost the audio processing, beside libspeexdsp with a filter of the same 128
// ms; and what both make of the sound. The figures of the sound, all in dB, are to be known and not to be
// tuned for.
#include <benchmark/benchmark.h>
#include <speex/speex_echo.h>
#include <speex/speex_preprocess.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <string>

#include "benchmarks/comparison.h"
#include "benchmarks/heap.h"
#include "modules/audio_processing/echo_canceller/vrtc_aec.h"
#include "modules/audio_processing/echo_control_mobile/vrtc_aecm.h"
#include "modules/audio_processing/noise_suppression/vrtc_nsx.h"
#include "modules/audio_processing/testing/streams.h"
#include "testing/sounds/room.h"

namespace VoctaRTC {
namespace {

using namespace streams;
using namespace comparison;

// Takes 10 ms that were played, and changes 10 ms that were captured.
using Processor = std::function<void(const int16_t* played, int16_t* captured)>;

constexpr int kWideband = 16000;
constexpr int kSuperWideband = 32000;
constexpr int kFrame = kWideband / 100;

// The lambda owns the instance through its shared_ptr, so the state lives as long as any copy of
// the Processor. A std::function must be copyable, which rules out a unique_ptr in the capture.
Processor Canceller() {
  const std::shared_ptr aec = Own(VrtcAec_Create, VrtcAec_Free);
  VrtcAec_Init(aec.get(), kWideband, 48000);
  VrtcAec_set_config(aec.get(), {.metrics_mode = 1, .delay_logging = 1});
  return [aec](const int16_t* played, int16_t* captured) {
    // The played sound goes in first, so that the canceller has it when the captured sound of the
    // same 10 ms comes.
    VrtcAec_BufferFarend(aec.get(), played, kFrame);
    VrtcAec_Process(aec.get(), captured, nullptr, captured, nullptr, kFrame, 0, 0, -1);
  };
}

Processor MobileControl() {
  const std::shared_ptr aecm = Own(VrtcAecm_Create, VrtcAecm_Free);
  VrtcAecm_Init(aecm.get(), kWideband);
  return [aecm](const int16_t* played, int16_t* captured) {
    VrtcAecm_BufferFarend(aecm.get(), played, kFrame, nullptr, 0);
    VrtcAecm_Process(aecm.get(), captured, nullptr, captured, kFrame, 0, nullptr, nullptr, 0);
  };
}

Processor Suppressor() {
  const std::shared_ptr nsx = Own(VrtcNsx_Create, VrtcNsx_Free);
  VrtcNsx_Init(nsx.get(), kWideband);
  VrtcNsx_set_policy(nsx.get(), 2);
  return [nsx](const int16_t*, int16_t* captured) {
    VrtcNsx_Process(nsx.get(), captured, nullptr, captured, nullptr, 1, 0, 1);
  };
}

Processor DefaultCall() {
  constexpr int kLength = kSuperWideband / 100;
  // One frame serves both directions: it carries the 320 played samples to AnalyzeReverseStream,
  // then is overwritten with the 320 captured ones.
  return [apm = std::shared_ptr(AsInDefaultCall()), frame = FrameOf(Signal(kLength), kSuperWideband)](
             const int16_t* played, int16_t* captured) mutable {
    std::copy_n(played, kLength, frame.data_);
    apm->AnalyzeReverseStream(&frame);
    std::copy_n(captured, kLength, frame.data_);
    apm->set_stream_delay_ms(0);
    apm->gain_control().set_stream_analog_level(128);
    apm->ProcessStream(&frame);
    std::copy_n(frame.data_, kLength, captured);
  };
}

Processor Peer(int rate, bool cancels, bool suppresses) {
  // The filter's length is counted in samples: 128 ms are 2048 at 16 kHz and 4096 at 32 kHz.
  const std::shared_ptr<SpeexEchoState> echo(speex_echo_state_init(rate / 100, rate * 128 / 1000),
                                             speex_echo_state_destroy);
  const std::shared_ptr<SpeexPreprocessState> noise(speex_preprocess_state_init(rate / 100, rate),
                                                    speex_preprocess_state_destroy);
  speex_echo_ctl(echo.get(), SPEEX_ECHO_SET_SAMPLING_RATE, &rate);
  // Given the echo state, the preprocessor also takes down echo that the canceller left, so it is
  // passed on only if both run. Gain control is turned on at 32 kHz alone, where Peer stands
  // beside the whole DefaultCall.
  if (int on = 1; cancels && suppresses) {
    speex_preprocess_ctl(noise.get(), SPEEX_PREPROCESS_SET_ECHO_STATE, echo.get());
    if (rate == kSuperWideband) speex_preprocess_ctl(noise.get(), SPEEX_PREPROCESS_SET_AGC, &on);
  }
  return [=, heard = Signal(rate / 100)](const int16_t* played, int16_t* captured) mutable {
    // The canceller reads from this copy and writes into captured, so its input and output stay
    // apart. The preprocessor then works in place on the result, or on the untouched capture if
    // nothing was cancelled.
    std::copy_n(captured, heard.size(), heard.begin());
    if (cancels) speex_echo_cancellation(echo.get(), heard.data(), played, captured);
    if (suppresses) speex_preprocess_run(noise.get(), captured);
  };
}

Processor PeerCanceller() { return Peer(kWideband, true, false); }
Processor PeerSuppressor() { return Peer(kWideband, false, true); }
Processor PeerCancellerAndSuppressor() { return Peer(kWideband, true, true); }
Processor PeerCall() { return Peer(kSuperWideband, true, true); }

Signal Through(const Processor& process, const Signal& played, const Signal& captured, int rate = kWideband) {
  // The offset of a piece in the captured sound also finds what was played at that moment, so
  // played must be at least as long as captured.
  return InPieces(captured, rate / 100, [&](int16_t* piece, size_t at) { process(&played[at], piece); });
}

// Measures after 10 s of the speech or, with `in_silence`, after 10 s more of silence.
void Time(benchmark::State& state, Processor (*make)(), int rate, bool in_silence = false) {
  Signal played = RecordedSpeech(0, 10, rate);
  Signal captured = sounds::InRoom({.microphone_rate = rate, .echo_loss_db = 10, .noise_dbfs = -60}, played,
                                   RecordedSpeech(1, 10, rate));
  Signal frame(rate / 100);
  // Read once the speech and the frame are allocated but before the processor is, so the
  // difference at the end is what the processor took and still holds.
  const double kilobytes = heap::Kilobytes();
  const Processor process = make();
  // An untimed pass over the 10 s, so that the adaptive filters and noise estimates have settled
  // when timing begins.
  Through(process, played, captured, rate);
  if (in_silence) {
    std::ranges::fill(played, 0);
    std::ranges::fill(captured, 0);
    Through(process, played, captured, rate);
  }
  size_t at = 0;
  for (auto _ : state) {
    // The processor overwrites its input; working on a copy keeps captured the same for the next
    // time round.
    std::copy_n(&captured[at], frame.size(), frame.begin());
    process(&played[at], frame.data());
    // At 16 kHz the 10 s hold 1000 frames of 160 samples, so after 1000 iterations this is 0
    // again. The length is a whole number of frames, so no frame runs past the end.
    at = (at + frame.size()) % played.size();
  }
  state.counters["kb"] = heap::Kilobytes() - kilobytes;
}

void Echo(benchmark::State& state, Processor (*make)()) {
  const Signal far = RecordedSpeech(0, 10);
  const Signal near = RecordedSpeech(1, 10);
  const sounds::Room::Settings room = {.microphone_rate = kWideband, .echo_loss_db = state.range(0)};
  const Signal echo = sounds::InRoom(room, far, Signal(far.size()));
  constexpr size_t kFirst = 2 * kWideband;
  for (auto _ : state) {
    const Processor process = make();
    const Signal out = Through(process, far, echo);
    // The levels are subtracted: echo at -30 dBFS that comes out at -50 counts as 20 dB removed.
    // These are the first 2 s, 32000 samples, while the filter is still adapting.
    state.counters["first"] = Dbfs(std::span(echo).first(kFirst)) - Dbfs(std::span(out).first(kFirst));
    state.counters["later"] = -GainDb(echo, out, kFirst);
    // The same processor goes on, already adapted to the room, so this is double talk after
    // convergence. A new one would mix in the echo that it lets through at first.
    state.counters["near_loss"] = -GainDb(near, Through(process, far, Sum(echo, near)));
  }
}

void Noise(benchmark::State& state, Processor (*make)()) {
  const Signal speech = RecordedSpeech(0, 10);
  // The argument is a positive number: 40 means noise at -40 dBFS.
  const Signal noise = NoiseAt(-static_cast<double>(state.range(0)), speech.size());
  for (auto _ : state) {
    // Both measurements begin with a new processor, which has no noise estimate yet. As played
    // sound the noise just gives Through a signal of the right length; neither suppressor reads
    // it.
    state.counters["removed"] = -GainDb(noise, Through(make(), noise, noise), 3 * kWideband);
    state.counters["speech_loss"] =
        -GainDb(speech, Through(make(), noise, Sum(speech, noise)), 3 * kWideband);
  }
}

void Timed(benchmark::internal::Benchmark* benchmark) { benchmark->Unit(benchmark::kMicrosecond); }
// One iteration will do, since the result lies in the counters and not in the time.
void InRooms(benchmark::internal::Benchmark* benchmark) { benchmark->DenseRange(0, 20, 10)->Iterations(1); }
void InNoises(benchmark::internal::Benchmark* benchmark) { benchmark->DenseRange(30, 50, 10)->Iterations(1); }

BENCHMARK_CAPTURE(Time, Canceller, Canceller, kWideband)->Apply(Timed);
BENCHMARK_CAPTURE(Time, MobileControl, MobileControl, kWideband)->Apply(Timed);
BENCHMARK_CAPTURE(Time, PeerCanceller, PeerCanceller, kWideband)->Apply(Timed);
BENCHMARK_CAPTURE(Time, Suppressor, Suppressor, kWideband)->Apply(Timed);
BENCHMARK_CAPTURE(Time, PeerSuppressor, PeerSuppressor, kWideband)->Apply(Timed);
BENCHMARK_CAPTURE(Time, Call, DefaultCall, kSuperWideband)->Apply(Timed);
BENCHMARK_CAPTURE(Time, SilentCall, DefaultCall, kSuperWideband, true)->Apply(Timed);
BENCHMARK_CAPTURE(Time, PeerCall, PeerCall, kSuperWideband)->Apply(Timed);
BENCHMARK_CAPTURE(Echo, Canceller, Canceller)->Apply(InRooms);
BENCHMARK_CAPTURE(Echo, MobileControl, MobileControl)->Apply(InRooms);
BENCHMARK_CAPTURE(Echo, Peer, PeerCancellerAndSuppressor)->Apply(InRooms);
BENCHMARK_CAPTURE(Noise, Suppressor, Suppressor)->Apply(InNoises);
BENCHMARK_CAPTURE(Noise, Peer, PeerSuppressor)->Apply(InNoises);

// The second and third strings must match the names registered above; a counter follows after a
// colon, as in Time/Call:kb. The last row has no peer, so its bound is on the figure itself.
const Rows kRows = {
    {"Echo canceller / speexdsp", "Time/Canceller", "Time/PeerCanceller", AtMost(0.8)},
    {"Mobile echo control / speexdsp", "Time/MobileControl", "Time/PeerCanceller", AtMost(0.8)},
    {"Noise suppressor / speexdsp", "Time/Suppressor", "Time/PeerSuppressor", AtMost(1.5)},
    {"Processing of a call / speexdsp", "Time/Call", "Time/PeerCall", AtMost(1.25)},
    {"Processing of silence / of speech", "Time/SilentCall", "Time/Call", AtMost(1.1)},
    {"Processing of a call, memory in KB", "Time/Call:kb", "", AtMost(1024)},
};

// The lambda runs during static initialisation and adds its rows in loops: for 10 dB,
// Echo/Canceller/10:first stands beside Echo/Peer/10:first. The levels repeat the arguments of
// InRooms and InNoises, and have to change with them.
const bool kHasSoundRows = [] {
  const auto add = [](const std::string& what, const std::string& kind, const std::string& ours, int db,
                      const std::string& counter) {
    const std::string figure = "/" + std::to_string(db) + ":" + counter;
    AddRow({what, kind + ours + figure, kind + "Peer" + figure});
  };
  for (const int db : {0, 10, 20}) {
    for (const std::string ours : {"Canceller", "MobileControl"}) {
      const std::string what = ours + ", room of " + std::to_string(db) + " dB: ";
      add(what + "echo removed at first", "Echo/", ours, db, "first");
      add(what + "later", "Echo/", ours, db, "later");
      add(what + "voice lost in double talk", "Echo/", ours, db, "near_loss");
    }
  }
  for (const int db : {50, 40, 30}) {
    const std::string what = "Noise at -" + std::to_string(db) + " dBFS: ";
    add(what + "removed", "Noise/", "Suppressor", db, "removed");
    add(what + "speech lost", "Noise/", "Suppressor", db, "speech_loss");
  }
  return true;
}();

}  // namespace
}  // namespace VoctaRTC
