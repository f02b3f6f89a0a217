#pragma once

#include "testing/soak/options.h"

namespace soak {

// The life of a guest's process: an application that joins the call, does as it is told, and watches its own
// engine. Returns when it has released the engine, or nobody gives orders any more.
void beGuest(const Options& options);

}  // namespace soak
