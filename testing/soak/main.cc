// Everything at once: calls in which people, devices, the network and the relay keep failing. Each person is
// a process of its own; all stays on loopback.

#include <cstdio>
#include <exception>

#include "testing/soak/guest.h"
#include "testing/soak/troubled_call.h"

using namespace soak;

int main(int argc, char** argv) try {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  const Options options = Options::parse(argc, argv);
  if (options.uid) {
    beGuest(options);
    return 0;
  }

  std::printf("Seed %u.\n", options.seed);
  const std::vector<Setting> settings = options.settings();
  const milliseconds length = options.seconds * 1000ms / std::ssize(settings);
  bool hasPassed = true;
  for (const Setting& setting : settings) hasPassed &= TroubledCall(options, setting, length).run();
  std::printf("Seed %u has %s.\n", options.seed, hasPassed ? "passed" : "FAILED");
  return hasPassed ? 0 : 1;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 2;
}
