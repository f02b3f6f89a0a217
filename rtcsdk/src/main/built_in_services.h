#pragma once

#include "context/call_services.h"

namespace vocta::rtc {

// Returns the services that an engine is made of. It works without a service that is taken out, as if that
// were switched off.
CallServices builtInServices();

}  // namespace vocta::rtc
