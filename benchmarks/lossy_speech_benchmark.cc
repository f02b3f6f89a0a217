// What repeating frames buys on a lossy network, and what it costs: whole calls in real time, with the rule
// for that loss beside one frame a packet. Only the way to the listener loses, so the tactics change nothing.
//
// What "arrived" is judged by the likeness of some forty pieces of 100 ms: it scatters by several points, and
// stays at 95 to 100 % on a clean line. What was "concealed" is counted by the listener's jitter buffer. Lost
// packets are asked for again, and on loopback they come at once: that is why one frame a packet does so
// well.

#include <benchmark/benchmark.h>

#include <atomic>
#include <numeric>

#include "benchmarks/comparison.h"
#include "testing/calls/party.h"
#include "testing/instruments/voice.h"
#include "testing/source_tree/source_tree.h"

namespace vocta::rtc::testing {
namespace {

constexpr auto kDuration = 10s;

struct Band {
  int lossPercent, frames, repeated;
};
constexpr Band kBands[] = {{10, 4, 2}, {20, 6, 3}, {30, 6, 3}};

// The engines of one process share their devices. Bob is muted, so the loudspeaker has what he hears of Ann.
void speak(benchmark::State& state, Band band) {
  const Sound speech = readWavFile(InSourceTree("testing/sounds/first.wav"));
  Voice voice(speech, speech.sampleRate);
  voice.plugInDevices();
  std::atomic<size_t> sentBytes = 0;
  LocalServers servers;
  Party ann(servers), bob(servers);
  ann.set(R"({"rtc.audio.frames_per_packet": )" + std::to_string(band.frames) +
          R"(, "rtc.audio.interleaves_per_packet": )" + std::to_string(band.repeated) +
          R"(, "che.audio.mute_output": true})");
  bob.set(R"({"rtc.audio.mute_me": true})");
  ann.join(1);
  bob.join(2);
  if (!bob.events.waitFor("online 1")) return state.SkipWithError("they never met");
  servers.setConditions({.lossPercent = static_cast<double>(band.lossPercent)});
  servers.watchRelay([&](std::span<const uint8_t> datagram, int) { sentBytes += datagram.size(); });

  voice.startToSpeak();
  bob.events.takeConcealedPercents();
  for (auto _ : state) std::this_thread::sleep_for(kDuration);
  const auto saidAt = voice.takeTimesOfPieces();
  state.counters["kbps"] = static_cast<double>(sentBytes) * 8 / 1000 / kDuration.count();
  // The first figure began before the loss.
  const std::vector<int> concealed = bob.events.takeConcealedPercents();
  if (concealed.size() < 2) return state.SkipWithError("nothing was heard");
  state.counters["concealed_percent"] = std::accumulate(concealed.begin() + 1, concealed.end(), 0.0) /
                                        static_cast<double>(concealed.size() - 1);
  std::this_thread::sleep_for(1s);
  const Reception reception = compare(speech, saidAt, voice.heard());
  state.counters["arrived_percent"] = reception.arrivedShare * 100;
  state.counters["delay_ms"] = reception.delayMs;
}

const bool kRegistered = [] {
  for (const Band& band : kBands) {
    const std::string loss = std::to_string(band.lossPercent);
    const std::string byRule = "byRule" + loss, oneFrame = "oneFrame" + loss;
    benchmark::RegisterBenchmark(byRule.c_str(), speak, band)->Iterations(1);
    benchmark::RegisterBenchmark(oneFrame.c_str(), speak, Band{band.lossPercent, 1, 0})->Iterations(1);
    for (const std::string figure : {"arrived_percent", "concealed_percent", "delay_ms", "kbps"}) {
      comparison::AddRow({"Speech at " + loss + " % loss, " + figure + ", by the rule / one frame a packet",
                          byRule + ":" + figure, oneFrame + ":" + figure});
    }
  }
  return true;
}();

}  // namespace
}  // namespace vocta::rtc::testing
