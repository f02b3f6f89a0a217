// Two people see and hear each other: each in a process of its own, as on two computers, over servers on this
// machine.

#include <sys/prctl.h>

#include <csignal>
#include <cstdio>
#include <exception>
#include <memory>
#include <string>
#include <system_error>
#include <vector>

#include "face.h"
#include "options.h"
#include "party.h"
#include "testing/instruments/processes.h"
#include "testing/local_servers/local_ice_server.h"
#include "testing/local_servers/local_servers.h"
#include "testing/local_servers/report_collector.h"

using namespace vocta::rtc::testing;

namespace {

// Jitter and bandwidth are given only in the first call; the second names the way to the relay and
// sets nothing but its loss.
std::unique_ptr<LocalServers> startServers(const Options& options) {
  auto servers = std::make_unique<LocalServers>();
  servers->setConditions({.lossPercent = options.lossPercent,
                          .jitterMs = options.jitterMs,
                          .kbitPerSecond = options.kbitPerSecond});
  servers->setConditions({.lossPercent = options.uplinkLossPercent}, Way::kToRelay);
  return servers;
}

// Engines can't be told another address, so only one call on this machine can have its reports collected.
std::unique_ptr<ReportCollector> startCollector() try {
  // A system error, such as an address in use, costs only the reports: the caller gets null and
  // the call goes on. Other exceptions pass through to `main`.
  return std::make_unique<ReportCollector>(ReportCollector::builtInAddress());
} catch (const std::system_error& error) {
  std::printf("No reports are collected at %s: %s.\n", ReportCollector::builtInAddress().text().c_str(),
              error.code().message().c_str());
  std::fflush(stdout);
  return nullptr;
}

}  // namespace

// Plays two roles. Without `--party` it starts the servers and then itself twice, and waits; with
// it, it is one of those two and only talks. The exit status of each child carries the result of
// `talk` back.
int main(int argc, char** argv) try {
  Options options = Options::parse(argc, argv);
  if (options.party) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);  // when the process that started the two is ended, so is the call
    return talk(options) ? 0 : 1;
  }

  std::unique_ptr<LocalServers> servers;
  std::unique_ptr<ReportCollector> collector;
  // With a directory given, neither servers nor collector are started, and the loss, jitter and
  // bandwidth that `startServers` applies have no servers to act on.
  if (options.directory.empty()) {
    servers = startServers(options);
    collector = startCollector();
    options.directory = "127.0.0.1:" + std::to_string(servers->directoryPort());
  }
  const auto ice = options.direct ? std::make_unique<LocalIceServer>(Nat::kRestricted) : nullptr;
  const auto startParty = [&](const char* party) {
    std::vector<std::string> arguments(argv + 1, argv + argc);
    // Put last because `parse` lets a later option replace an earlier one.
    arguments.insert(arguments.end(), {"--directory", options.directory, "--party", party});
    // Put first, since `settings` are applied in order: a `--set` of the user comes after it and
    // can still change the same parameter.
    if (ice) arguments.insert(arguments.begin(), {"--set", ice->clientParameters()});
    return startMyselfWith(arguments);
  };
  const pid_t first = startParty("1");
  const pid_t second = startParty("2");
  // Each child is asked in its own statement. Joined directly by `&&`, a failure of the first
  // would skip the second, which might still be writing its glimpse.
  const bool firstIsContent = succeeded(first);
  const bool secondIsContent = succeeded(second);
  const bool ok = firstIsContent && secondIsContent;
  if (collector) std::printf("%zu quality reports came.\n", collector->count());
  if (!options.hasVideo()) {
    std::puts(ok ? "They heard each other." : "They did not hear each other.");
  } else {
    std::puts(ok ? "They saw and heard each other." : "They did not both see and hear each other.");
    // Tried after a failed call too, as a picture may show what went wrong.
    if (const auto path = makeCallPicture(options)) {
      std::printf("What each sent (left) and the other saw (right): %s\n", path->c_str());
    }
  }
  return ok ? 0 : 1;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
