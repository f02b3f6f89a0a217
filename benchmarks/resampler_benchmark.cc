// PushResampler beside the Speex resampler, each converting 10 ms of mono audio.
//
// Both are given the same stop-band: the lowest Speex quality that keeps out what lies above the lower rate's
// half at least as well as PushResampler does. The numbers come from a sweep of sines (see the counters).
#include <benchmark/benchmark.h>
#include <speex/speex_resampler.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "common_audio/resampler/push_resampler.h"

namespace {

constexpr int kSpeexQuality = 2;

std::vector<int16_t> Sine(double hz, int rate, int count) {
  std::vector<int16_t> samples(count);
  for (int i = 0; i < count; ++i) {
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
    spx_uint32_t in_count = in_length;
    spx_uint32_t out_count = out_length;
    speex_resampler_process_int(state_, 0, in, &in_count, out, &out_count);
  }

 private:
  SpeexResamplerState* const state_;
};

// What is left of a sine that lies beyond the lower rate's band, in dB.
template <typename Converter>
double Rejection(int in_hz, int out_hz, double hz) {
  Converter converter(in_hz, out_hz);
  const auto in = Sine(hz, in_hz, in_hz);
  std::vector<int16_t> out(out_hz / 100);
  double energy = 0;
  for (int block = 0; block < 100; ++block) {
    converter.Convert(&in[block * in_hz / 100], in_hz / 100, out.data(), out_hz / 100);
    if (block < 10) continue;
    for (const double sample : out) energy += sample * sample;
  }
  return 10 * std::log10(std::max(energy, 1.0) / (0.9 * out_hz) / (30000.0 * 30000.0 / 2));
}

template <typename Converter>
void Resample(benchmark::State& state) {
  const int in_hz = static_cast<int>(state.range(0));
  const int out_hz = static_cast<int>(state.range(1));
  Converter converter(in_hz, out_hz);
  const auto in = Sine(1000, in_hz, in_hz / 100);
  std::vector<int16_t> out(out_hz / 100);
  for (auto _ : state) {
    converter.Convert(in.data(), in_hz / 100, out.data(), out_hz / 100);
    benchmark::DoNotOptimize(out.data());
    benchmark::ClobberMemory();
  }
  if (in_hz > out_hz) {
    for (double x : {0.45, 0.5, 0.6, 0.65, 0.7, 0.75, 0.8, 0.9, 1.0, 1.2, 1.4})
      state.counters["r" + std::to_string(x)] = Rejection<Converter>(in_hz, out_hz, x * out_hz);
  }
}

void Rates(benchmark::internal::Benchmark* benchmark) {
  benchmark->Args({48000, 16000})->Args({16000, 48000})->Args({44100, 48000});
}
BENCHMARK(Resample<Ours>)->Apply(Rates);
BENCHMARK(Resample<Speex>)->Apply(Rates);

}  // namespace
