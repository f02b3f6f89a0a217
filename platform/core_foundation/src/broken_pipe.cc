#include "platform/broken_pipe.h"

#include <csignal>

namespace {

// Set before the libraries that are loaded together with this one begin: it's linked with `initfirst`.
const struct sigaction beforeLoading = [] {
  struct sigaction action {};
  sigaction(SIGPIPE, nullptr, &action);
  return action;
}();

}  // namespace

void platform::restoreBrokenPipe() { sigaction(SIGPIPE, &beforeLoading, nullptr); }
