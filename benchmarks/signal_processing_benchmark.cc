// The vector routines of the signal processing library beside their plain loops.
//
// `vs_loop` says how many times faster a routine is than a loop that takes one sample at a time,
// `vs_compiler` the same for what the compiler makes of that loop with its own vectorisation.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <random>
#include <vector>

#include "benchmarks/comparison.h"
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace {

#define ONE_AT_A_TIME _Pragma("clang loop vectorize(disable) interleave(disable)")

template <typename T>
T MaxValue(const T* vector, int length) {
  // Starting from the first sample rather than 0 keeps the result right when all samples are
  // negative; the vector must not be empty.
  T max = vector[0];
  ONE_AT_A_TIME
  for (int i = 0; i < length; ++i) max = std::max(max, vector[i]);
  return max;
}

template <typename T>
T MinValue(const T* vector, int length) {
  T min = vector[0];
  ONE_AT_A_TIME
  for (int i = 0; i < length; ++i) min = std::min(min, vector[i]);
  return min;
}

template <typename T>
T MaxAbsValue(const T* vector, int length) {
  // No magnitude is below 0, so 0 can be the start here.
  T max = 0;
  ONE_AT_A_TIME
  for (int i = 0; i < length; ++i) max = std::max(max, spl::LargestMagnitude(vector[i], vector[i]));
  return max;
}

void CrossCorrelation(int32_t* out, const int16_t* seq1, const int16_t* seq2, int dim_seq, int dim_cross,
                      int shift, int step) {
  for (int i = 0; i < dim_cross; ++i) {
    // For lag i, seq2 is read from i * step on, so a negative step walks back in front of the
    // pointer. Each product is shifted before it is added; even so, full-scale samples with a
    // shift of 6 give 2^24 each, and 128 of them reach 2^31, hence WrapAdd.
    int32_t sum = 0;
    ONE_AT_A_TIME
    for (int j = 0; j < dim_seq; ++j) sum = spl::WrapAdd(sum, (seq1[j] * seq2[i * step + j]) >> shift);
    out[i] = sum;
  }
}

int DownsampleFast(const int16_t* in, int /*in_length*/, int16_t* out, int out_length, const int16_t* b,
                   int b_length, int factor, int delay) {
  for (int i = 0; i < out_length; ++i) {
    // Output i filters the input that ends at delay + i * factor, reading backwards, so delay must
    // be at least b_length - 1. With factor 4, 5 taps and delay 4, output 1 reads samples 8 down
    // to 4.
    int32_t sum = 0;
    ONE_AT_A_TIME
    for (int j = 0; j < b_length; ++j) sum = spl::WrapAdd(sum, b[j] * in[delay + i * factor - j]);
    out[i] = spl::RoundQ12(sum);
  }
  return 0;
}

template <typename T>
std::vector<T> Noise(int length) {
  // The fixed seed gives each version and each run the same samples. The cast keeps the low bits,
  // so 16-bit noise covers the whole range, negative values too.
  std::mt19937 random(1);
  std::vector<T> samples(length);
  for (T& sample : samples) sample = static_cast<T>(random());
  return samples;
}

// The best of many short runs: other programs disturb some of them.
template <typename Run>
double Seconds(const Run& run) {
  using Clock = std::chrono::steady_clock;
  // A hundred calls between two clock readings make the cost of the readings small; the result is
  // divided by the same number, so it is seconds for one call.
  constexpr int kCalls = 100;
  auto best = Clock::duration::max();
  for (int i = 0; i < 200; ++i) {
    const auto start = Clock::now();
    for (int call = 0; call < kCalls; ++call) run();
    best = std::min(best, Clock::now() - start);
  }
  return std::chrono::duration<double>(best).count() / kCalls;
}

// `call` runs any of the three versions.
template <typename Function, typename Call>
void Compare(benchmark::State& state, Function routine, Function loop, Function compiled, const Call& call) {
  for (auto _ : state) call(routine);
  // The routine is measured again here, so that both sides of a ratio come from the same method.
  // If the loop takes 300 ns and the routine 100 ns, the counter says 3.
  const double seconds = Seconds([&] { call(routine); });
  state.counters["vs_loop"] = Seconds([&] { call(loop); }) / seconds;
  state.counters["vs_compiler"] = Seconds([&] { call(compiled); }) / seconds;
}

// An extreme of 30 ms at 16 kHz.
template <typename T>
void Extreme(benchmark::State& state, T (**routine)(const T*, int), T (*loop)(const T*, int),
             T (*compiled)(const T*, int)) {
  // `routine` is the address of the library's function pointer, and it is read only below, after
  // the initialisation. Passed by value, it would be the pointer as it stood before this call.
  VrtcSpl_Init();
  const std::vector<T> samples = Noise<T>(480);
  Compare(state, *routine, loop, compiled, [&](auto function) {
    benchmark::DoNotOptimize(function(samples.data(), static_cast<int>(samples.size())));
  });
}
BENCHMARK_CAPTURE(Extreme, MaxAbsValueW16, &VoctaRtcSpl_MaxAbsValueW16, MaxAbsValue, VrtcSpl_MaxAbsValueW16C);
BENCHMARK_CAPTURE(Extreme, MaxAbsValueW32, &VoctaRtcSpl_MaxAbsValueW32, MaxAbsValue, VrtcSpl_MaxAbsValueW32C);
BENCHMARK_CAPTURE(Extreme, MaxValueW16, &VoctaRtcSpl_MaxValueW16, MaxValue, VrtcSpl_MaxValueW16C);
BENCHMARK_CAPTURE(Extreme, MaxValueW32, &VoctaRtcSpl_MaxValueW32, MaxValue, VrtcSpl_MaxValueW32C);
BENCHMARK_CAPTURE(Extreme, MinValueW16, &VoctaRtcSpl_MinValueW16, MinValue, VrtcSpl_MinValueW16C);
BENCHMARK_CAPTURE(Extreme, MinValueW32, &VoctaRtcSpl_MinValueW32, MinValue, VrtcSpl_MinValueW32C);

// The search for a pitch period: 60 lags.
void CrossCorrelation(benchmark::State& state) {
  VrtcSpl_Init();
  const int length = static_cast<int>(state.range(0));
  // Lag 59 starts at sample 0 and lag 0 at sample 59. With a length of 240 the last sample read is
  // 298, within the 300 made here.
  const std::vector<int16_t> samples = Noise<int16_t>(length + 60);
  std::vector<int32_t> out(60);
  // The name CrossCorrelation also stands for this benchmark; the library's functions fix the type
  // by which the compiler picks the plain loop.
  Compare(state, VoctaRtcSpl_CrossCorrelation, CrossCorrelation, VrtcSpl_CrossCorrelationC,
          [&](auto function) {
            function(out.data(), samples.data(), samples.data() + 59, length, 60, 6, -1);
            benchmark::ClobberMemory();
          });
}
BENCHMARK(CrossCorrelation)->ArgName("length")->Arg(50)->Arg(240);

// Makes 110 samples at 4 kHz from 8, 16 and 48 kHz.
void DownsampleFast(benchmark::State& state) {
  VrtcSpl_Init();
  const int factor = static_cast<int>(state.range(0));
  const int taps = static_cast<int>(state.range(1));
  // The furthest sample read is taps - 1 + 109 * factor: 440 for factor 4 and 5 taps, where 445
  // are made.
  const std::vector<int16_t> samples = Noise<int16_t>(110 * factor + taps);
  // The coefficients count 4096 as 1, so this is an average that does not amplify: 5 taps of 819
  // add up to 4095, and the sums stay well within 32 bits.
  const std::vector<int16_t> coefficients(taps, static_cast<int16_t>(4096 / taps));
  std::vector<int16_t> out(110);
  Compare(state, VoctaRtcSpl_DownsampleFast, DownsampleFast, VrtcSpl_DownsampleFastC, [&](auto function) {
    function(samples.data(), static_cast<int>(samples.size()), out.data(), 110, coefficients.data(), taps,
             factor, taps - 1);
    benchmark::ClobberMemory();
  });
}
BENCHMARK(DownsampleFast)->ArgNames({"factor", "taps"})->Args({2, 3})->Args({4, 5})->Args({12, 7});

using namespace comparison;
// These counters are ratios already, so no second benchmark is named.
const Rows kRows = {
    {"Largest magnitude, times as fast as a plain loop", "Extreme/MaxAbsValueW16:vs_loop", "", AtLeast(3)},
    {"Cross-correlation, times as fast as a plain loop", "CrossCorrelation/length:240:vs_loop", "",
     AtLeast(3)},
    {"Down-sampling, times as fast as a plain loop", "DownsampleFast/factor:4/taps:5:vs_loop", "",
     AtLeast(3)},
};

}  // namespace
