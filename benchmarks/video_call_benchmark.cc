// The video engine as a whole, calling itself.

#include <benchmark/benchmark.h>

#include <ctime>
#include <semaphore>
#include <thread>

#include "benchmarks/comparison.h"
#include "benchmarks/heap.h"
#include "system_wrappers/tick_time.h"
#include "testing/instruments/processes.h"
#include "testing/instruments/video/eye.h"
#include "testing/instruments/video/projector.h"
#include "testing/looped_video/looped_video.h"
#include "video_engine/frame_observer.h"

namespace {

using namespace comparison;
using namespace std::chrono_literals;
using namespace vocta::media;
using VoctaRTC::TickTime;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int kFrameMs = 67;

const Rows kRows = {
    {"Video call 640 x 360, beside its encoder and decoder", "BM_Call:call_ms", "BM_Call:codec_ms",
     AtMost(1.5)},
    {"Source to encoder, ms", "BM_Call:prepare_ms"},
    {"Encoder to packets, ms", "BM_Call:encode_ms"},
    {"Packets to picture, ms", "BM_Call:decode_ms"},
    {"Picture to screen without a voice to wait for, ms", "BM_Call:render_ms"},
    {"A frame of 4 users, beside one user's", "BM_Users/4:cpu_ms", "BM_Users/1:cpu_ms", AtMost(1.1)},
    {"A frame of 16 users, beside one user's", "BM_Users/16:cpu_ms", "BM_Users/1:cpu_ms", AtMost(1.1)},
    {"Frames a second of 4 users, beside one user's", "BM_Users/4:rate", "BM_Users/1:rate", AtLeast(3)},
    {"Memory that 8 more minutes of video take, MB", "BM_LongCall:more_mb", "", AtMost(1)},
    {"Memory that 160 more starts of video take, MB", "BM_Restarts:more_mb", "", AtMost(1)},
    {"Threads that they leave", "BM_Restarts:more_threads", "", AtMost(0)},
};

const pictures::Footage& Film640() {
  static const pictures::Footage footage = pictures::Footage::Cockatoo(640, 360);
  return footage;
}

double ProcessorMs() { return 1000.0 * static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

void Start(LoopedVideo& video) {
  video.useSource();
  video->setMaxVideoBitrate(400'000);
  video->startCapture(nullptr);
}

// Tells of each decoded frame, while it lives.
struct DecodedFrames final : IVideoFrameObserver {
  DecodedFrames() { ExternalVideoFrameObserver.Set(this); }
  ~DecodedFrames() { ExternalVideoFrameObserver.Set(nullptr); }
  bool deliverCapturedFrame(ExternalVideoFrame&) override { return true; }
  bool deliverRemoteFrame(uint32_t, ExternalVideoFrame&) override {
    count.release();
    return true;
  }
  bool Await() { return count.try_acquire_for(1s); }

  std::counting_semaphore<> count{0};
};

// Runs in real time. The codecs time themselves by the clock, so the machine should be idle.
void BM_Call(benchmark::State& state) {
  const pictures::Footage& film = Film640();
  DecodedFrames decoded;
  std::counting_semaphore<> shown{0};
  LoopedVideo video;
  video.show(7, {.show = [&](const OwnView::Shown&) { shown.release(); }});
  Start(video);
  video->checkUserOffline();

  const double beginMs = ProcessorMs();
  CallClock::time_point due = CallClock::now(), last;
  const auto lap = [&](const char* name) {
    const CallClock::time_point before = std::exchange(last, CallClock::now());
    state.counters[name].flags = benchmark::Counter::kAvgIterations;
    state.counters[name].value += Milliseconds(last - before).count();
  };
  for (int number = 0; auto _ : state) {
    std::this_thread::sleep_until(due += std::chrono::milliseconds(kFrameMs));
    last = CallClock::now();
    video.deliver(film[number++]);
    lap("prepare_ms");
    if (video.carry(50ms).empty()) continue;
    lap("encode_ms");
    decoded.Await();
    lap("decode_ms");
    if (shown.try_acquire_for(30ms)) lap("render_ms");
  }
  const auto frames = static_cast<double>(state.iterations());
  state.counters["call_ms"] = (ProcessorMs() - beginMs) / frames;
  video->checkUserOffline();
  const LoopedVideo::Heard heard = video.heard();
  state.counters["codec_ms"] = (heard.local.encodeMs + heard.remotes.at(0).decodeMs) / frames;
}
BENCHMARK(BM_Call)->Iterations(150)->Unit(benchmark::kMillisecond);

// Each frame's packets, as one receiver has steered them.
const std::vector<std::vector<LoopedVideo::Packet>>& RecordedFrames() {
  static const auto frames = [] {
    const VoctaRTC::ScopedFakeClock clock;
    DecodedFrames decoded;
    LoopedVideo video;
    Start(video);
    std::vector<std::vector<LoopedVideo::Packet>> recorded;
    for (int number = 0; recorded.size() < 300; ++number) {
      TickTime::AdvanceFakeClock(kFrameMs);
      video.deliver(Film640()[number]);
      auto packets = video.carry(500ms);
      if (!packets.empty() && decoded.Await()) recorded.push_back(std::move(packets));
    }
    return recorded;
  }();
  return frames;
}

// The users' frames come as fast as they are decoded.
void BM_Users(benchmark::State& state) {
  const auto& frames = RecordedFrames();
  const auto users = static_cast<uint32_t>(state.range(0));
  const VoctaRTC::ScopedFakeClock clock;
  DecodedFrames decoded;
  LoopedVideo video;
  const double beginMs = ProcessorMs();
  const CallClock::time_point begin = CallClock::now();
  double count = 0;
  for (size_t i = 0; auto _ : state) {
    TickTime::AdvanceFakeClock(kFrameMs);
    for (uint32_t uid = 1; uid <= users; ++uid) {
      for (const LoopedVideo::Packet& packet : frames[i]) video->receiveNetPacket(uid, packet.record());
    }
    for (uint32_t uid = 1; uid <= users; ++uid) count += decoded.Await();
    ++i;
  }
  state.counters["cpu_ms"] = (ProcessorMs() - beginMs) / count;
  state.counters["rate"] = 1000 * count / Milliseconds(CallClock::now() - begin).count();
}
BENCHMARK(BM_Users)->Arg(1)->Arg(4)->Arg(16)->Iterations(300)->Unit(benchmark::kMillisecond);

// Eight seconds of the drawn film, with that share of packets and reports lost.
void BM_Loss(benchmark::State& state, IVideoEngine::VideoCodecType codec) {
  const Film film({});
  Eye eye(film);
  LoopedVideo video;
  video.lossPercent = static_cast<int>(state.range(0));
  video.show(7, {.show = [&](const OwnView::Shown& shown) { eye.see(shown.picture); }});
  video->setCodec(codec);
  Start(video);
  const Projector projector(film, [&](const pictures::Picture& picture) { video.deliver(picture); });
  for (auto _ : state) {
    eye.beginWatching();
    for (const auto end = CallClock::now() + 8s; CallClock::now() < end;) video.carry(10ms);
    eye.endWatching();
  }
  state.counters["psnr"] = eye.sight().psnr;
  state.counters["freeze_ms"] = eye.sight().longestFreezeMs;
}

const bool kLossRows = [] {
  for (const auto& [name, codec] :
       {std::pair("H264", IVideoEngine::kCodecE264), {"VP8", IVideoEngine::kCodecEvp}}) {
    const std::string run = std::string("BM_Loss") + name;
    auto* const registered = benchmark::RegisterBenchmark(run.c_str(), BM_Loss, codec)->Iterations(1);
    for (const int loss : {0, 5, 20}) {
      registered->Arg(loss);
      const std::string what = std::string(name) + " call at " + std::to_string(loss) + " % loss, ";
      AddRow({what + "PSNR", run + "/" + std::to_string(loss) + ":psnr"});
      AddRow({what + "longest freeze, ms", run + "/" + std::to_string(loss) + ":freeze_ms"});
    }
  }
  return true;
}();

// Runs `round` again and again on a clock that moves with the pictures, and notes what the resources grow by
// after the first fifth.
void WatchResources(benchmark::State& state,
                    const std::function<void(LoopedVideo&, std::function<void()>)>& round) {
  const pictures::Footage film = pictures::Footage::Short(320, 180);
  const VoctaRTC::ScopedFakeClock clock;
  LoopedVideo video;
  video.show(7);
  video->setCodecResolution(320, 180);
  Start(video);
  int number = 0;
  const auto nextFrame = [&] {
    TickTime::AdvanceFakeClock(kFrameMs);
    video.deliver(film[number]);
    video.carry(20ms);
    if (++number % 30 == 0) video->checkUserOffline();
  };
  double megabytesBefore = 0;
  int threadsBefore = 0;
  for (benchmark::IterationCount rounds = 0; auto _ : state) {
    round(video, nextFrame);
    video.forgetHeard();
    if (++rounds != state.max_iterations / 5) continue;
    megabytesBefore = heap::Megabytes();
    threadsBefore = resourcesOfProcess().threads;
  }
  state.counters["more_mb"] = heap::Megabytes() - megabytesBefore;
  state.counters["more_threads"] = resourcesOfProcess().threads - threadsBefore;
}

void BM_LongCall(benchmark::State& state) {
  WatchResources(state, [](LoopedVideo&, const auto& nextFrame) { nextFrame(); });
}
BENCHMARK(BM_LongCall)->Iterations(10 * 60 * 15)->Unit(benchmark::kMillisecond);

void BM_Restarts(benchmark::State& state) {
  WatchResources(state, [](LoopedVideo& video, const auto& nextFrame) {
    video->startCapture(nullptr);
    for (int i = 0; i < 5; ++i) nextFrame();
    video->stopCapture();
    video->stopRemoteRender();
  });
}
BENCHMARK(BM_Restarts)->Iterations(200)->Unit(benchmark::kMillisecond);

}  // namespace
