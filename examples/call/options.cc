/*
 * Turns the command line into `Options` by way of one table, which also supplies the usage text.
 * Each entry has a function that checks its value and stores it. The type of exception decides the
 * answer to a bad value: a logic error brings the whole usage, a runtime error a message about
 * that option. Defaults that depend on other options are filled in once all arguments are read.
 */
#include "options.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include "rtc/json_value.h"
#include "testing/instruments/speech_codecs.h"
#include "testing/instruments/video/film.h"

namespace {

using Text = const std::string&;

// Both arguments must have the same type, hence 0.0 beside `std::stod` and 0 beside `std::stoi`.
// What it throws is a logic error, like those of the conversions themselves, so `parse` treats
// "too small" and "not a number" alike.
template <class Number>
Number atLeast(Number least, Number value) {
  if (value < least) throw std::out_of_range("too small");
  return value;
}

// The message lists the choices in the order of the set, so a wrong `--video` yields "not one of
// h264 off vp8".
std::string oneOf(const std::set<std::string>& names, Text name) {
  if (names.contains(name)) return name;
  std::string choices = "not one of";
  for (Text known : names) choices += " " + known;
  throw std::runtime_error(choices);
}

// The film is made only to test the file and is dropped at once; the path is what gets stored.
std::string filmFile(Text path) {
  Film({}, path);  // throws when it is none
  return path;
}

// The engine passes over any other text in silence.
std::string jsonObject(Text text) {
  if (!vocta::rtc::JsonValue(text.c_str()).isObject()) throw std::runtime_error("not a JSON object");
  return text;
}

// One row of the table. An empty `value` tells `parse` not to consume a further argument, and an
// empty `help` keeps the row out of the usage.
struct Option {
  std::string name;
  std::string value;  // empty where it takes none
  std::string help;   // empty where it isn't for people
  // A plain function pointer, so the lambdas in the table can't capture anything.
  void (*take)(Options&, Text);
};

// clang-format off
const Option kOptions[] = {
    {"--seconds", "N", "how long they talk (5; with --echo 12)",
     [](Options& o, Text text) { o.seconds = atLeast(1, std::stoi(text)); }},
    {"--key", "SECRET", "encrypts the call",
     [](Options& o, Text text) { o.key = text; }},
    {"--loss", "PERCENT", "of the packets on the way to each of them (0)",
     [](Options& o, Text text) { o.lossPercent = atLeast(0.0, std::stod(text)); }},
    {"--uplink-loss", "PERCENT", "of the packets on the way from each of them (0)",
     [](Options& o, Text text) { o.uplinkLossPercent = atLeast(0.0, std::stod(text)); }},
    {"--direct", "", "video may take the direct path; they fail unless both take it",
     [](Options& o, Text) { o.direct = true; }},
    {"--jitter", "MS", "some of the packets come up to this much later (0)",
     [](Options& o, Text text) { o.jitterMs = atLeast(0, std::stoi(text)); }},
    {"--bandwidth", "KBITS", "that the line to each of them carries in a second (any amount)",
     [](Options& o, Text text) { o.kbitPerSecond = atLeast(1, std::stoi(text)); }},
    {"--directory", "HOST:PORT", "uses directory servers that run elsewhere in place of its own",
     [](Options& o, Text text) { o.directory = text; }},
    {"--first", "FILE.wav", "what the first one says",
     [](Options& o, Text text) { o.speech[0] = text; }},
    {"--second", "FILE.wav", "what the second one says",
     [](Options& o, Text text) { o.speech[1] = text; }},
    {"--echo", "DB", "each loudspeaker comes back into its microphone this much quieter; they take turns",
     [](Options& o, Text text) { o.echoLossDb = std::stod(text); }},
    {"--noise", "DBFS", "steady white noise of this level in each microphone (none; with --echo -60)",
     [](Options& o, Text text) { o.noiseDbfs = std::stod(text); }},
    {"--codec", "NAME", "RYXA, OPUS, SILKWB, G722, ... (the engine chooses)",
     [](Options& o, Text text) { o.codec = oneOf(speechCodecs(), text); }},
    {"--video", "off|h264|vp8", "whether they see each other, and through which codec (h264)",
     [](Options& o, Text text) { o.video = oneOf({"off", "h264", "vp8"}, text); }},
    {"--first-video", "FILE.y4m", "what the first one's camera shows",
     [](Options& o, Text text) { o.film[0] = filmFile(text); }},
    {"--second-video", "FILE.y4m", "what the second one's camera shows",
     [](Options& o, Text text) { o.film[1] = filmFile(text); }},
    {"--profile", "N", "size, frame rate and bitrate of the video (30: 640 x 360, 15, 400 kbit/s)",
     [](Options& o, Text text) { o.profile = std::stoi(text); }},
    {"--screen", "", "the first one shares a simulated screen",
     [](Options& o, Text) { o.sharesScreen = true; }},
    {"--device", "simulated", "goes through simulated hardware, not through the application",
     [](Options& o, Text text) { o.device = oneOf({"external", "simulated"}, text); }},
    {"--set", "JSON", "parameters for both, set last before joining; may be repeated",
     [](Options& o, Text text) { o.settings.push_back(jsonObject(text)); }},
    {"--out", "FOLDER", "keeps there what each heard (.wav) and saw (.y4m), and call.png",
     [](Options& o, Text text) { std::filesystem::create_directories(o.folder = text); }},
    {"--party", "N", "",
     [](Options& o, Text text) { o.party = std::stoi(text); }},
};
// clang-format on

[[noreturn]] void exitWithUsage(bool isAsked = false) {
  // Usage that was asked for is a result and goes to stdout with status 0; otherwise it is an
  // error, on stderr with status 2.
  FILE* const out = isAsked ? stdout : stderr;
  std::fputs("Two people meet in a channel and see and hear each other.\n\n", out);
  for (const Option& option : kOptions) {
    if (option.help.empty()) continue;
    std::fprintf(out, "  %-26s%s\n", (option.name + " " + option.value).c_str(), option.help.c_str());
  }
  std::exit(isAsked ? 0 : 2);
}

}  // namespace

// Returns only when every argument was accepted; otherwise the process ends here. A repeated
// option replaces its earlier value, except `--set`, which adds to a list.
Options Options::parse(int argc, char** argv) {
  Options options;
  for (int i = 1; i < argc; ++i) {
    // Looked for only where an option may stand: in `--key --help` the second word is the key.
    if (std::string(argv[i]) == "--help") exitWithUsage(/*isAsked=*/true);
    const Option* option = std::ranges::find(kOptions, argv[i], &Option::name);
    if (option == std::end(kOptions)) exitWithUsage();
    // `++i` runs only for an option that takes a value and moves on to that value. For the others
    // `argv[i]` stays the option itself, which their functions ignore.
    if (!option->value.empty() && ++i == argc) exitWithUsage();
    try {
      option->take(options, argv[i]);
    } catch (const std::logic_error&) {
      // Reached by text that isn't a number, by numbers out of range and by those that `atLeast`
      // refuses.
      exitWithUsage();
    } catch (const std::runtime_error& error) {
      // Reached by `oneOf` and `jsonObject`, and also by `--out` when its folder can't be made,
      // since a filesystem error is a runtime error.
      std::fprintf(stderr, "%s %s: %s\n", option->name.c_str(), argv[i], error.what());
      std::exit(2);
    }
  }
  // Must wait until the loop is over, as `--echo` may come after `--seconds` or not at all. Zero
  // can only mean that no length was given, because `--seconds` takes nothing below 1. What counts
  // is that `--echo` is present, not its value: even `--echo 0` gives 12.
  if (options.seconds == 0) options.seconds = options.echoLossDb ? 12 : 5;
  // No microphone is perfectly silent. Against one that is, the least error of a young echo canceller looks
  // like divergence, and it would start anew after each gap in what it plays.
  if (options.echoLossDb && !options.noiseDbfs) options.noiseDbfs = -60;
  return options;
}
