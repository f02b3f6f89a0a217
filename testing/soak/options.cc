#include "testing/soak/options.h"

#include <algorithm>
#include <map>
#include <stdexcept>

namespace soak {
namespace {

constexpr char kUsage[] = R"(Options:
  --seed N       of the troubles (by the clock)
  --seconds N    that the calls share (600)
  --call NAME    only one of: communication, broadcast, pair
  --people N     3 to 6 in the first two (6)
  --lenient      for sanitizers and busy machines: few pictures, a cheap voice codec, and long waits
  --logs FOLDER  keeps the engines' logs there, and prints each trouble)";

using Text = const std::string&;

const std::map<std::string, void (*)(Options&, Text)> kWithValue = {
    {"--seed", [](Options& o, Text text) { o.seed = std::stoul(text); }},
    {"--seconds", [](Options& o, Text text) { o.seconds = std::max(std::stoi(text), 3); }},
    {"--call", [](Options& o, Text text) { o.call = text; }},
    {"--people", [](Options& o, Text text) { o.people = std::clamp(std::stoi(text), 3, kMaxPeople); }},
    {"--logs", [](Options& o, Text text) { o.logFolder = text; }},
    {"--uid", [](Options& o, Text text) { o.uid = std::stoul(text); }},
    {"--socket", [](Options& o, Text text) { o.socket = std::stoi(text); }},
    {"--directory", [](Options& o, Text text) { o.directoryPort = std::stoi(text); }},
    {"--set", [](Options& o, Text text) { o.parameters = text; }},
};

}  // namespace

Options Options::parse(int argc, char** argv) {
  Options options;
  options.arguments.assign(argv + 1, argv + argc);
  options.seed = std::chrono::system_clock::now().time_since_epoch() / 1ms % 1'000'000;
  for (int i = 1; i < argc; ++i) {
    if (argv[i] == std::string_view("--lenient")) {
      options.isLenient = true;
      continue;
    }
    const auto option = kWithValue.find(argv[i]);
    if (option == kWithValue.end() || ++i == argc) throw std::runtime_error(kUsage);
    option->second(options, argv[i]);
  }
  if (options.settings().empty()) throw std::runtime_error(kUsage);
  return options;
}

std::vector<Setting> Options::settings() const {
  std::vector<Setting> all = {{.name = "communication", .people = people},
                              {.name = "broadcast", .people = people, .isBroadcast = true},
                              {.name = "pair", .people = 2}};
  std::erase_if(all, [this](const Setting& setting) { return !call.empty() && setting.name != call; });
  return all;
}

}  // namespace soak
