// PushResampler beside the Speex resampler, each converting 10 ms of mono audio.
//
// Speex runs at the quality whose stop-band is the same: from 48 to 16 kHz, what lies beyond 12 kHz comes out
// 76 dB lower there and 75 dB lower here.
#include <benchmark/benchmark.h>
#include <speex/speex_resampler.h>

#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "benchmarks/comparison.h"
#include "common_audio/resampler/push_resampler.h"

namespace {

// Two adapters with the same constructor and the same Convert let one template time either
// resampler. The template builds the converter, one block of input and the output before its loop,
// so the loop times conversion alone. The rows at the end find their figures by benchmark name, so
// they must repeat the template argument and the rates as registered.
constexpr int kSpeexQuality = 2;

std::vector<int16_t> Sine(double hz, int rate, int count) {
  std::vector<int16_t> samples(count);
  for (int i = 0; i < count; ++i) {
    // The peak of 30000 stays below 32767, so the cast cannot overflow. At 48000 Hz, sample 12 of
    // a 1000 Hz tone is a quarter period in and gives 30000.
    samples[i] = static_cast<int16_t>(std::lround(30000 * std::sin(2 * std::numbers::pi * hz * i / rate)));
  }
  return samples;
}

class Ours {
 public:
  Ours(int in_hz, int out_hz) { resampler_.InitializeIfNeeded(in_hz, out_hz, 1); }
  void Convert(const int16_t* in, int in_length, int16_t* out, int out_length) {
    resampler_.Resample(in, in_length, out, out_length);
  }

 private:
  VoctaRTC::PushResampler resampler_;
};

class Speex {
 public:
  Speex(int in_hz, int out_hz) : state_(speex_resampler_init(1, in_hz, out_hz, kSpeexQuality, nullptr)) {}
  ~Speex() { speex_resampler_destroy(state_); }
  void Convert(const int16_t* in, int in_length, int16_t* out, int out_length) {
    // Speex overwrites both counts with what it consumed and produced, so it gets fresh copies on
    // each call.
    spx_uint32_t in_count = in_length;
    spx_uint32_t out_count = out_length;
    speex_resampler_process_int(state_, 0, in, &in_count, out, &out_count);
  }

 private:
  SpeexResamplerState* const state_;
};

template <typename Converter>
void Resample(benchmark::State& state) {
  const int in_hz = static_cast<int>(state.range(0));
  const int out_hz = static_cast<int>(state.range(1));
  Converter converter(in_hz, out_hz);
  // Ten whole periods of 1000 Hz fit into 10 ms, 441 samples at 44100 Hz, so the repeated block
  // continues the tone without a jump.
  const auto in = Sine(1000, in_hz, in_hz / 100);
  std::vector<int16_t> out(out_hz / 100);
  for (auto _ : state) {
    converter.Convert(in.data(), in_hz / 100, out.data(), out_hz / 100);
    benchmark::DoNotOptimize(out.data());
    benchmark::ClobberMemory();
  }
}

void Rates(benchmark::internal::Benchmark* benchmark) {
  benchmark->Args({48000, 16000})->Args({16000, 48000})->Args({44100, 48000});
}
BENCHMARK(Resample<Ours>)->Apply(Rates);
BENCHMARK(Resample<Speex>)->Apply(Rates);

using namespace comparison;
const Rows kRows = {
    {"Resampler, 48000 to 16000 Hz / Speex", "Resample<Ours>/48000/16000", "Resample<Speex>/48000/16000"},
    {"Resampler, 16000 to 48000 Hz / Speex", "Resample<Ours>/16000/48000", "Resample<Speex>/16000/48000"},
    {"Resampler, 44100 to 48000 Hz / Speex", "Resample<Ours>/44100/48000", "Resample<Speex>/44100/48000"},
};

}  // namespace
