#include "platform/simulated_host.h"

namespace {

// First to begin and last to end of the program's static objects.
[[gnu::init_priority(101)]] const host::Simulation kSimulation;

}  // namespace
