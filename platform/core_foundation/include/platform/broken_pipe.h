#pragma once

namespace platform {

// Foundation makes the process ignore SIGPIPE, some versions as soon as they are loaded. A library mustn't do
// that by being loaded: this brings back what the process did about the signal before.
void restoreBrokenPipe();

}  // namespace platform
