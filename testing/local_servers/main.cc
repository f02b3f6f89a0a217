// Runs the local servers where the engines of this build look for them, until it is interrupted.
#include <unistd.h>

#include <cstdio>
#include <system_error>

#include "common/formats/split_string.h"
#include "testing/local_servers/local_servers.h"

namespace {

using namespace vocta::rtc;

constexpr uint16_t kDirectoryPort = 8000;  // the first that clients try
constexpr uint16_t kLastmilePort = 5888;   // echo and last-mile tests know no other

void serve() {
  testing::LocalServers servers({.lastmile = kLastmilePort});
  for (const std::string& address : splitString(RTC_DIRECTORY_ADDRESSES, ',')) {
    servers.openDirectoryAt(SocketAddress::fromText(address, kDirectoryPort));
  }
  std::printf("Directory at %s, port %u; relay at port %u. Ctrl-C ends them.\n", RTC_DIRECTORY_ADDRESSES,
              kDirectoryPort, servers.relayPort());
  std::fflush(stdout);
  pause();
}

}  // namespace

int main() {
  try {
    serve();
  } catch (const std::system_error& error) {
    std::fprintf(stderr, "The servers can't start: %s\n", error.what());
    return 1;
  }
}
