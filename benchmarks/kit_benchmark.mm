// What the Objective-C kit adds to the engine beneath it.
#include <benchmark/benchmark.h>
#include <dispatch/dispatch.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

#include "benchmarks/comparison.h"
#include "benchmarks/heap.h"
#include "objc/kit_private.h"
#include "platform/main_loop.h"
#include "rtc/parameter_accessor.h"
#include "testing/instruments/processes.h"

using Clock = std::chrono::steady_clock;

static std::atomic<Clock::time_point> g_arrival;

@interface Arrivals : NSObject <VoctaRtcEngineDelegate>
@end

@implementation Arrivals
- (void)rtcEngine:(VoctaRtcEngineKit*)engine didJoinedOfUid:(NSUInteger)uid elapsed:(NSInteger)elapsed {
  g_arrival = Clock::now();
}
- (void)rtcEngine:(VoctaRtcEngineKit*)engine
    receiveStreamMessageFromUid:(NSUInteger)uid
                       streamId:(NSInteger)streamId
                           data:(NSData*)data {
  benchmark::DoNotOptimize(data.length);
}
@end

namespace {

using namespace comparison;
using namespace vocta::rtc;

void withKit(auto use) {
  @autoreleasepool {
    use([VoctaRtcEngineKit sharedEngineWithAppId:@"0123456789abcdef" delegate:[[Arrivals new] autorelease]]);
    [VoctaRtcEngineKit destroy];
    platform::runMainLoop();
  }
}

// Another thread sends, as the engine's does, each time that the main thread has gone to sleep.
void timeArrivals(benchmark::State& state, auto send) {
  constexpr size_t kEvents = 3000;
  std::vector<double> microseconds;
  for (auto _ : state) {
    std::atomic<bool> isOver = false;
    const std::jthread sender([&] {
      while (microseconds.size() < kEvents) {
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        const Clock::time_point start = Clock::now();
        send();
        while (g_arrival.load() < start) std::this_thread::sleep_for(std::chrono::microseconds(50));
        microseconds.push_back(std::chrono::duration<double, std::micro>(g_arrival.load() - start).count());
      }
      isOver = true;
    });
    while (!isOver) platform::runMainLoop(std::chrono::milliseconds(100));
  }
  std::ranges::sort(microseconds);
  state.counters["median_us"] = microseconds[kEvents / 2];
}

void BM_EventToDelegate(benchmark::State& state) {
  withKit([&](VoctaRtcEngineKit* kit) {
    timeArrivals(state, [handler = kit.eventHandler] { handler->onUserJoined(1, 2); });
  });
}
BENCHMARK(BM_EventToDelegate)->Iterations(1);

void BM_BareTask(benchmark::State& state) {
  timeArrivals(state, [] {
    dispatch_async(dispatch_get_main_queue(), ^{
      g_arrival = Clock::now();
    });
  });
}
BENCHMARK(BM_BareTask)->Iterations(1);

// Without the delegate, whose reports would pile up in the main queue.
void BM_KitParameter(benchmark::State& state) {
  withKit([&](VoctaRtcEngineKit* kit) {
    kit.voctaRtcEngineDelegate = nil;
    for (auto _ : state) [kit muteAllRemoteAudioStreams:YES];
  });
}
BENCHMARK(BM_KitParameter)->Iterations(50'000);

void BM_AccessorParameter(benchmark::State& state) {
  withKit([&](VoctaRtcEngineKit* kit) {
    kit.voctaRtcEngineDelegate = nil;
    const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(*kit.engine);
    for (auto _ : state) parameters->setBool("rtc.audio.mute_peers", true);
  });
}
BENCHMARK(BM_AccessorParameter)->Iterations(50'000);

// What the rounds leave behind, after a few that fill the caches.
void measureGrowth(benchmark::State& state, auto round) {
  for (int i = 0; i < 20; ++i) round();
  const double kilobytes = heap::Kilobytes();
  const int threads = resourcesOfProcess().threads;
  for (auto _ : state) round();
  state.counters["heap_kB"] = heap::Kilobytes() - kilobytes;
  state.counters["threads"] = resourcesOfProcess().threads - threads;
}

void BM_ThousandMessages(benchmark::State& state) {
  withKit([&](VoctaRtcEngineKit* kit) {
    const std::string message(100, 'x');
    measureGrowth(state, [&] {
      for (int i = 0; i < 1000; ++i) kit.eventHandler->onStreamMessage(1, 1, message.data(), message.size());
      platform::runMainLoop();
    });
  });
}
BENCHMARK(BM_ThousandMessages)->Iterations(1000);

void BM_KitLifetime(benchmark::State& state) {
  measureGrowth(state,
                [] { withKit([](VoctaRtcEngineKit* kit) { [kit enumerateDevices:kPlaybackDevice]; }); });
}
BENCHMARK(BM_KitLifetime)->Iterations(200);

constexpr double kFlatKb = 64;

const Rows kRows = {
    {"Kit: event to the delegate, beside a bare task (us)", "BM_EventToDelegate:median_us",
     "BM_BareTask:median_us", AtMost(2)},
    {"Kit: a parameter, beside the C++ accessor", "BM_KitParameter", "BM_AccessorParameter", AtMost(1.5)},
    {"Kit: heap left by 1,000,000 messages (kB)", "BM_ThousandMessages:heap_kB", {}, AtMost(kFlatKb)},
    {"Kit: heap left by 200 kits (kB)", "BM_KitLifetime:heap_kB", {}, AtMost(kFlatKb)},
    {"Kit: threads left by 200 kits", "BM_KitLifetime:threads", {}, AtMost(0)},
};

}  // namespace
