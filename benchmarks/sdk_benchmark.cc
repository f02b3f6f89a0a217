// What an API call costs on its way to the engine thread, beside a bare libevent loop that is woken through a
// socket pair; and what it costs to pack and unpack a media message.
#include <benchmark/benchmark.h>
#include <event2/event.h>
#include <event2/util.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/comparison.h"
#include "common/queues/api_command_queue.h"
#include "context/join_channel_command.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

// Two benchmarks share one Loop: an event base runs on a thread of its own while the benchmark's
// thread wakes it and spins until the loop has stored the time it was reached. The difference
// becomes the iteration's manual time, and the median goes into a counter. What the loop watches
// has to be set up before run, and a last message ends the loop so that join can return. Packing
// and unpacking need no loop and run on the benchmark's thread.
int64_t now() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

// A loop on its own thread, which notes when it was reached.
class Loop {
 public:
  // libevent refuses to change the number of priorities while events are active, so this comes
  // before anything is attached to the base.
  Loop() { event_base_priority_init(m_base.get(), static_cast<int>(EventPriority::kCount)); }

  event_base* base() const { return m_base.get(); }
  void run() {
    // Dispatch returns at once if no event is pending, so one must be added before run. The thread
    // holds `this`, so the Loop has to stay in place until join.
    m_thread = std::thread([this] { event_base_dispatch(base()); });
  }

  void join() { m_thread.join(); }

  void reached() { m_reachedAt.store(now(), std::memory_order_release); }
  // Median of the time from `wake` until the loop is reached; the loop sleeps each time before.
  void measure(benchmark::State& state, const std::function<void()>& wake) {
    std::vector<int64_t> times;
    for (auto _ : state) {
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      // Zero means "not reached yet". Cleared after the wake-up, it could wipe out the time of a
      // quick loop, and the spin below would not end.
      m_reachedAt = 0;
      const int64_t start = now();
      wake();
      int64_t end;
      // The end is the time the loop noted, not the moment this thread sees it. The acquire pairs
      // with the release in reached.
      while (!(end = m_reachedAt.load(std::memory_order_acquire))) {
      }
      times.push_back(end - start);
      state.SetIterationTime((end - start) * 1e-9);
    }
    // Only the middle element has to be in place, so no full sort is needed; of 20000 times it is
    // the one at index 10000.
    std::ranges::nth_element(times, times.begin() + times.size() / 2);
    state.counters["median_ns"] = static_cast<double>(times[times.size() / 2]);
  }

 private:
  std::unique_ptr<event_base, void (*)(event_base*)> m_base{event_base_new(), event_base_free};
  std::thread m_thread;
  std::atomic<int64_t> m_reachedAt = 0;
};

void wakeBareLoop(benchmark::State& state) {
  Loop loop;
  evutil_socket_t pair[2];
  evutil_socketpair(AF_UNIX, SOCK_STREAM, 0, pair);
  struct Target {
    Loop& loop;
    event* readable = nullptr;
  } target{loop};
  const auto onReadable = [](evutil_socket_t socket, short, void* argument) {
    auto& target = *static_cast<Target*>(argument);
    char byte = 0;
    [[maybe_unused]] const ssize_t received = recv(socket, &byte, 1, 0);
    target.loop.reached();
    // A byte of 0 leaves the event pending for the next wake-up. The final 1 removes the only
    // event of the base, so dispatch runs out of work and returns.
    if (byte) event_del(target.readable);  // the last one
  };
  target.readable = event_new(loop.base(), pair[1], EV_READ | EV_PERSIST, onReadable, &target);
  event_add(target.readable, nullptr);
  loop.run();

  const auto send = [&](char byte) { ::send(pair[0], &byte, 1, 0); };
  loop.measure(state, [&] { send(0); });
  send(1);
  // The callback uses `target` on the loop's thread, so that thread must have ended before the
  // event and the sockets go.
  loop.join();
  event_free(target.readable);
  for (evutil_socket_t socket : pair) evutil_closesocket(socket);
}
// The fixed count bounds the run: 20000 sleeps of 50 microseconds take at least a second, none of
// which is in the manual time.
BENCHMARK(wakeBareLoop)->UseManualTime()->Iterations(20'000);

struct StopCommand : Message<StopCommand, 0, 2> {};

void executeApiCall(benchmark::State& state) {
  Loop loop;
  PacketDispatcher dispatcher;
  dispatcher.registerHandler<JoinChannelCommand>([&](const auto&...) { loop.reached(); });
  dispatcher.registerHandler<StopCommand>([&](const auto&...) { event_base_loopbreak(loop.base()); });
  ApiCommandQueue commands(loop.base(), EventPriority::kApiCommand, dispatcher);
  // The handlers and the queue are in place before the thread starts, so the loop does not run
  // beside their set-up.
  loop.run();

  JoinChannelCommand join;
  join.channelKey = "0123456789abcdef0123456789abcdef";
  join.channelName = "benchmark";
  loop.measure(state, [&] { commands.post(join); });
  commands.post(StopCommand());
  loop.join();
}
BENCHMARK(executeApiCall)->UseManualTime()->Iterations(20'000);

VosAudioPacket audioPacket() {
  static const std::string payload(73, 'a');  // 100 bytes in all
  VosAudioPacket packet;
  packet.payload = payload;
  return packet;
}

void packMediaMessage(benchmark::State& state) {
  VosAudioPacket packet = audioPacket();
  for (auto _ : state) {
    Packer packer;
    ++packet.seq;
    benchmark::DoNotOptimize(packet.pack(packer).data());
  }
}
BENCHMARK(packMediaMessage);

void unpackMediaMessage(benchmark::State& state) {
  Packer packer;
  const auto bytes = audioPacket().pack(packer);
  VosAudioPacket packet;
  for (auto _ : state) {
    Unpacker unpacker(bytes);
    uint16_t service, uri;
    unpacker.checkHeader(service, uri);
    packet.unmarshal(unpacker);
    benchmark::DoNotOptimize(packet);
  }
}
BENCHMARK(unpackMediaMessage);

using namespace comparison;
// The row takes the median, because a few late wake-ups would pull the mean up.
const Rows kRows = {
    {"API call to the engine thread, median ns / bare event loop", "executeApiCall:median_ns",
     "wakeBareLoop:median_ns", AtMost(1.5)},
};

}  // namespace
}  // namespace vocta::rtc
