#pragma once

#include "rtc/error_codes.h"

namespace vocta::rtc {

// The text of a (positive) code; empty for a code without one.
const char* getErrorDescription(int code);

}  // namespace vocta::rtc
