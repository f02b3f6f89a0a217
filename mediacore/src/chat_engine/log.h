#pragma once

#include "system_wrappers/logging/trace.h"

namespace vocta::media {

// Adds a line of the media facade to the trace.
[[gnu::format(printf, 2, 3)]] void log(VoctaRTC::TraceLevel level, const char* format, ...);

}  // namespace vocta::media
