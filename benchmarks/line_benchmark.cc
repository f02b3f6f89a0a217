// How a call bears its network: two people see and hear each other in real time, each behind a line of their
// own. Of what the two get, the worse counts.
//
// Without RTC_LINE_SECONDS, one line stands for all and the calls are short. The whole table, or a part of
// it:
//
//   RTC_LINE_SECONDS=45 build/release/benchmarks/line_benchmark --benchmark_filter="loss|VP8"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <regex>
#include <string_view>

#include "benchmarks/comparison.h"
#include "testing/local_servers/local_servers.h"

namespace vocta::rtc::testing {
namespace {

struct Line {
  std::string name;
  NetworkConditions down;
  NetworkConditions downInMiddle = down;  // for the middle third of the call
  NetworkConditions up = {};
  bool isBroadcast = false;
};
const std::vector<Line> kLines = {
    {"250 kbit/s", {.kbitPerSecond = 250}},
    {"150 kbit/s", {.kbitPerSecond = 150}},
    {"300 kbit/s", {.kbitPerSecond = 300}},
    {"600 kbit/s", {.kbitPerSecond = 600}},
    {"1200 kbit/s", {.kbitPerSecond = 1200}},
    {"250 kbit/s for a while", {}, {.kbitPerSecond = 250}},
    {"120 kbit/s for a while", {}, {.kbitPerSecond = 120}},
    {"1000 kbit/s, with somebody's upload for a while",
     {.kbitPerSecond = 1000},
     {.kbitPerSecond = 1000, .queueMs = 600, .hasUpload = true}},
    {"any amount", {}},
    {"3 % loss", {.lossPercent = 3}},
    {"10 % loss", {.lossPercent = 10}},
    {"20 % loss", {.lossPercent = 20}},
    {"50 ms jitter", {.jitterMs = 50}},
    {"200 ms jitter", {.jitterMs = 200}},
    {"300 ms delay", {.delayMs = 300}},
    {"300 ms delay and 10 % loss", {.lossPercent = 10, .delayMs = 300}},
    {"any amount, broadcast", {}, {}, {}, true},
    {"250 kbit/s, broadcast", {}, {}, {.kbitPerSecond = 250}, true},
    {"150 kbit/s, broadcast", {}, {}, {.kbitPerSecond = 150}, true},
    {"10 % loss, broadcast", {}, {}, {.lossPercent = 10}, true},
};

// What the example prints at the end of a call.
struct Figure {
  std::string name;
  std::regex text;
  double worst;  // of somebody who saw or heard nothing
};
const Figure kFigures[] = {
    {"pictures", std::regex(", ([0-9.]+) a second, at"), 0},
    {"freeze_ms", std::regex("longest freeze was ([0-9]+) ms"), INFINITY},
    {"picture_ms", std::regex("saw them ([0-9]+) ms after"), INFINITY},
    {"voice_ms", std::regex(" said, ([0-9]+) ms after"), INFINITY},
    {"heard", std::regex("heard ([0-9]+) % of"), 0},
};
constexpr const char* kSent = "kbps";
constexpr uint32_t kUsers[] = {1001, 1002};  // of the example

// Moves as a hand-held camera does: the drawn one needs so little that it would hide most of this.
#define FILM FOOTAGE_DIR "/cockatoo.mp4"

// Both send. The names of the codecs are others there.
std::string broadcastSettings(const std::string& codec) {
  return R"( --set '{"rtc.channel_profile": 1, "rtc.client_role": [1, ""], "rtc.video.codec": ")" +
         (codec == "vp8" ? codec : "") + "\"}'";
}

double worseOfTwo(const Figure& figure, const std::string& printed) {
  std::vector<double> values;
  for (std::sregex_iterator match(printed.begin(), printed.end(), figure.text), end; match != end; ++match)
    values.push_back(std::stod((*match)[1]));
  if (values.size() < 2) return figure.worst;
  return figure.worst == 0 ? std::ranges::min(values) : std::ranges::max(values);
}

void call(benchmark::State& state, const Line& line, const std::string& codec, int seconds) {
  std::atomic<size_t> sentBytes = 0;
  LocalServers servers;
  const auto setLines = [&](const NetworkConditions& down) {
    for (const uint32_t uid : kUsers) {
      servers.setLine(uid, Way::kFromRelay, down);
      servers.setLine(uid, Way::kToRelay, line.up);
    }
  };
  setLines(line.down);
  servers.watchRelay([&](std::span<const uint8_t> datagram, int) { sentBytes += datagram.size(); });

  std::string printed;
  state.counters[kSent] = 0;
  for (auto _ : state) {
    const std::string command =
        "\"" CALL "\" --first-video \"" FILM "\" --second-video \"" FILM "\" --directory 127.0.0.1:" +
        std::to_string(servers.directoryPort()) + " --seconds " + std::to_string(seconds) + " --video " +
        codec + (line.isBroadcast ? broadcastSettings(codec) : "");
    FILE* const output = popen(command.c_str(), "re");
    int second = 0;
    for (char text[400]; std::fgets(text, sizeof text, output);) {
      printed += text;
      if (!std::string_view(text).starts_with("Ann hears")) continue;  // she says so each second
      const bool isInMiddle = ++second * 3 >= seconds && second * 3 < 2 * seconds;
      setLines(isInMiddle ? line.downInMiddle : line.down);
      if (second == 1) sentBytes = 0;
      if (second > 1) state.counters[kSent] = static_cast<double>(sentBytes) * 8 / 1000 / (second - 1) / 2;
    }
    pclose(output);
  }
  for (const Figure& figure : kFigures) state.counters[figure.name] = worseOfTwo(figure, printed);
}

const bool kRegistered = [] {
  const char* const wanted = std::getenv("RTC_LINE_SECONDS");
  const int seconds = wanted ? std::atoi(wanted) : 5;
  for (const Line& line : std::span(kLines).first(wanted ? kLines.size() : 1)) {
    const std::string h264 = line.name + ", H.264", vp8 = line.name + ", VP8";
    benchmark::RegisterBenchmark(h264.c_str(), call, line, "h264", seconds)->Iterations(1);
    benchmark::RegisterBenchmark(vp8.c_str(), call, line, "vp8", seconds)->Iterations(1);
    std::vector<std::string> names = {kSent};
    for (const Figure& figure : kFigures) names.push_back(figure.name);
    for (const std::string& name : names) {
      comparison::AddRow(
          {"A line of " + line.name + ", " + name + " of H.264 / VP8", h264 + ":" + name, vp8 + ":" + name});
    }
  }
  return true;
}();

}  // namespace
}  // namespace vocta::rtc::testing
