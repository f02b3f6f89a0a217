/*
 * Turns the command line into an Options value. Two tables hold the known options, one for those
 * with a value and one for bare switches, and parse() looks each argument up in them before it
 * takes it for a seed or a file name. The settings of an actor's process come through the same
 * tables.
 */
#include "testing/soak/stories/options.h"

#include <map>
#include <stdexcept>

namespace stories {
namespace {

constexpr char kUsage[] =
    R"(stories [FIRST [LAST]] [options]  runs the stories of these seeds; without any, 20 by the clock
stories FILE [options]            runs a story that was printed, or written by hand
  --at-once N    so many at a time (1)
  --shorten      runs a story that ends badly again and again, with fewer steps
  --lenient      for sanitizers and busy machines: few pictures, and long waits
  --logs FOLDER  keeps the engines' logs there)";

using Text = const std::string&;

// std::stoi and std::stoul throw on text that isn't a number or doesn't fit, so a bad value ends
// the parsing with a std::exception too.
const std::map<std::string, void (*)(Options&, Text)> kWithValue = {
    {"--at-once", [](Options& o, Text text) { o.atOnce = std::stoi(text); }},
    {"--logs", [](Options& o, Text text) { o.logFolder = text; }},
    {"--name", [](Options& o, Text text) { o.name = text; }},
    {"--uid", [](Options& o, Text text) { o.uid = std::stoul(text); }},
    {"--socket", [](Options& o, Text text) { o.socket = std::stoi(text); }},
    {"--people", [](Options& o, Text text) { o.people = std::stoi(text); }},
    {"--directory", [](Options& o, Text text) { o.directoryPort = std::stoi(text); }},
};

const std::map<std::string, bool Options::*> kSwitches = {
    {"--shorten", &Options::shortens},
    {"--lenient", &Options::isLenient},
};

}  // namespace

Options Options::parse(int argc, char** argv) {
  Options options;
  options.arguments.assign(argv + 1, argv + argc);
  for (int i = 1; i < argc; ++i) {
    const std::string text = argv[i];
    if (const auto found = kSwitches.find(text); found != kSwitches.end()) {
      options.*found->second = true;
    } else if (const auto option = kWithValue.find(text); option != kWithValue.end() && i + 1 < argc) {
      option->second(options, argv[++i]);
    } else if (text.starts_with("--")) {
      // An option that needs a value also ends here when it is the last argument, as nothing
      // follows it.
      throw std::runtime_error(kUsage);
    } else if (text.find_first_not_of("0123456789") != text.npos) {
      options.file = text;
    } else {
      options.last = std::stoul(text);
      // "7 12" gives first 7 and last 12; "7" alone gives 7 for both.
      if (options.first == 0) options.first = options.last;
    }
  }
  if (options.first == 0) {
    options.first = std::chrono::system_clock::now().time_since_epoch() / 1s % 1'000'000;
    options.last = options.first + 19;
  }
  return options;
}

}  // namespace stories
