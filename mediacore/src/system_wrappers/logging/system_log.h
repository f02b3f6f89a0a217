#pragma once

namespace vocta::media {

// Writes to the system's log.
void ns_log(const char* text);
[[gnu::format(printf, 1, 2)]] void ns_logv(const char* format, ...);

}  // namespace vocta::media
