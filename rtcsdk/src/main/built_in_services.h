#pragma once

#include "context/call_services.h"

namespace vocta::rtc {

// What an engine is made of. It works without what is taken out, as if that were switched off.
CallServices builtInServices();

}  // namespace vocta::rtc
