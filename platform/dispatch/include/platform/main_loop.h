// The main thread's run loop, for programs in plain C++. Views appear only once it has run. Call these on the
// main thread.
#pragma once

#include <chrono>
#include <functional>

namespace platform {

// Runs what waits in the main queue, and what comes within the time.
void runMainLoop(std::chrono::milliseconds time = {});

// Does the same until `isDone`, which is asked every few milliseconds. Returns false when the time ran out
// first.
bool runMainLoopUntil(const std::function<bool()>& isDone,
                      std::chrono::milliseconds limit = std::chrono::seconds(60));

}  // namespace platform
