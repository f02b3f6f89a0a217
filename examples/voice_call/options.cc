#include "options.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <map>

namespace {

[[noreturn]] void exitWithUsage() {
  std::fputs(
      "Two people meet in a channel and talk to each other.\n\n"
      "  --seconds N            how long they talk (5)\n"
      "  --key SECRET           encrypts the call\n"
      "  --loss PERCENT         of the packets on the way to each of them (0)\n"
      "  --jitter MS            some of the packets come up to this much later (0)\n"
      "  --directory HOST:PORT  uses directory servers that run elsewhere in place of its own\n"
      "  --first FILE.wav       what the first one says\n"
      "  --second FILE.wav      what the second one says\n"
      "  --codec NAME           RYXA, OPUS, SILKWB, G722, ... (the engine chooses)\n"
      "  --device simulated     speaks and hears through simulated audio hardware, not through the "
      "application\n"
      "  --out FOLDER           keeps heard-by-first.wav and heard-by-second.wav there\n",
      stderr);
  std::exit(2);
}

}  // namespace

Options Options::parse(int argc, char** argv) {
  Options options;
  const std::map<std::string, std::function<void(const std::string&)>> known = {
      {"--seconds", [&](const std::string& text) { options.seconds = std::stoi(text); }},
      {"--key", [&](const std::string& text) { options.key = text; }},
      {"--loss", [&](const std::string& text) { options.lossPercent = std::stod(text); }},
      {"--jitter", [&](const std::string& text) { options.jitterMs = std::stoi(text); }},
      {"--directory", [&](const std::string& text) { options.directory = text; }},
      {"--first", [&](const std::string& text) { options.speech[0] = text; }},
      {"--second", [&](const std::string& text) { options.speech[1] = text; }},
      {"--codec", [&](const std::string& text) { options.codec = text; }},
      {"--device", [&](const std::string& text) { options.device = text; }},
      {"--out",
       [&](const std::string& text) {
         options.folder = text;
         std::filesystem::create_directories(text);
       }},
      {"--party", [&](const std::string& text) { options.party = std::stoi(text); }},
  };
  try {
    for (int i = 1; i < argc; i += 2) {
      const auto option = known.find(argv[i]);
      if (option == known.end() || i + 1 == argc) exitWithUsage();
      option->second(argv[i + 1]);
    }
  } catch (const std::exception&) {
    exitWithUsage();
  }
  const bool isDeviceKnown = options.device == "external" || options.device == "simulated";
  if (options.seconds < 1 || options.jitterMs < 0 || !isDeviceKnown) exitWithUsage();
  return options;
}

std::vector<std::string> Options::toArguments() const {
  std::vector<std::string> arguments = {"--seconds", std::to_string(seconds), "--party",
                                        std::to_string(party)};
  const std::pair<const char*, const std::string&> texts[] = {
      {"--directory", directory}, {"--key", key},    {"--first", speech[0]}, {"--second", speech[1]},
      {"--codec", codec},         {"--out", folder}, {"--device", device},
  };
  for (const auto& [name, text] : texts) {
    if (!text.empty()) arguments.insert(arguments.end(), {name, text});
  }
  return arguments;
}
