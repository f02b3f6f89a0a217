#include "system_wrappers/logging/system_log.h"

#include <syslog.h>

#include <cstdarg>

namespace vocta::media {

void ns_log(const char* text) { ns_logv("%s", text); }

void ns_logv(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsyslog(LOG_USER | LOG_NOTICE, format, arguments);
  va_end(arguments);
}

}  // namespace vocta::media
