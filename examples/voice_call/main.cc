// Two people talk: each in a process of its own, as on two computers, over servers on this machine.

#include <spawn.h>
#include <sys/wait.h>

#include <cstdio>
#include <exception>
#include <memory>
#include <string>
#include <vector>

#include "local_servers/local_servers.h"
#include "options.h"
#include "party.h"

namespace {

pid_t startParty(Options options, int party) {
  options.party = party;
  std::vector<std::string> arguments = options.toArguments();
  std::vector<char*> pointers = {const_cast<char*>("voice_call")};
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);
  pid_t process = -1;
  posix_spawn(&process, "/proc/self/exe", nullptr, nullptr, pointers.data(), environ);
  return process;
}

bool succeeded(pid_t process) {
  int status = 0;
  return process > 0 && waitpid(process, &status, 0) == process && WIFEXITED(status) && !WEXITSTATUS(status);
}

}  // namespace

int main(int argc, char** argv) try {
  Options options = Options::parse(argc, argv);
  if (options.party) return talk(options) ? 0 : 1;

  std::unique_ptr<vocta::rtc::testing::LocalServers> servers;
  if (options.directory.empty()) {
    servers = std::make_unique<vocta::rtc::testing::LocalServers>();
    servers->setConditions({.lossPercent = options.lossPercent, .jitterMs = options.jitterMs});
    options.directory = "127.0.0.1:" + std::to_string(servers->directoryPort());
  }
  const pid_t first = startParty(options, 1);
  const pid_t second = startParty(options, 2);
  const bool firstHeardAll = succeeded(first);
  const bool secondHeardAll = succeeded(second);
  const bool ok = firstHeardAll && secondHeardAll;
  std::puts(ok ? "They heard each other." : "They did not hear each other.");
  return ok ? 0 : 1;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
