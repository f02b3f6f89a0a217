// What a caller pays for a line of the trace: from four threads at once, beside the same line written with
// the C library's own means, and for a line that the filter drops.
#include <benchmark/benchmark.h>
#include <time.h>
#include <unistd.h>

#include <cstdio>

#include "benchmarks/comparison.h"
#include "system_wrappers/logging/trace.h"

namespace {

using VoctaRTC::Trace;

constexpr char kText[] = "uid %u: %d packets, %d lost, delay %d ms";
// The queue is emptied in time, or the rest of the lines would cost next to nothing.
constexpr int kLinesBetweenFlushes = 100;

void TraceAdd(benchmark::State& state) {
  if (state.thread_index() == 0) {
    Trace::CreateTrace();
    Trace::SetTraceFile("/dev/null", 1, 0);
  }
  int line = 0;
  for (auto _ : state) {
    Trace::Add(VoctaRTC::kTraceInfo, VoctaRTC::kTraceVoice, -1, kText, 42u, line, 3, 120);
    if (++line % kLinesBetweenFlushes == 0) {
      state.PauseTiming();
      Trace::Flush();
      state.ResumeTiming();
    }
  }
  if (state.thread_index() == 0) Trace::ReturnTrace();
}

void Fprintf(benchmark::State& state) {
  static FILE* file = nullptr;
  if (state.thread_index() == 0) file = fopen("/dev/null", "a");
  int line = 0;
  for (auto _ : state) {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm local;
    localtime_r(&now.tv_sec, &local);
    char text[256];
    snprintf(text, sizeof(text), kText, 42u, ++line, 3, 120);
    fprintf(file, "INFO    (%2d:%2d:%2d:%3ld |%5d) %6d; %s\n", local.tm_hour, local.tm_min, local.tm_sec,
            now.tv_nsec / 1'000'000, 0, gettid(), text);
    // A log is worth little if a crash takes its last lines.
    fflush(file);
  }
  if (state.thread_index() == 0) fclose(file);
}

void FilteredTraceAdd(benchmark::State& state) {
  if (state.thread_index() == 0) Trace::CreateTrace();
  for (auto _ : state) {
    Trace::Add(VoctaRTC::kTraceDebug, VoctaRTC::kTraceVoice, -1, kText, 42u, 1, 3, 120);
  }
  if (state.thread_index() == 0) Trace::ReturnTrace();
}

BENCHMARK(TraceAdd)->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(Fprintf)->Threads(1)->Threads(4)->UseRealTime();
BENCHMARK(FilteredTraceAdd)->Threads(4)->UseRealTime();

using namespace comparison;
const Rows kRows = {
    {"Trace line from four threads / fprintf", "TraceAdd:real", "Fprintf:real"},
};

}  // namespace
