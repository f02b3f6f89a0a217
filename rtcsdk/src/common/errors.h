#pragma once

#include "rtc/error_codes.h"

namespace vocta::rtc {

// Returns the text of a (positive) code, which is empty for a code without one.
const char* getErrorDescription(int code);

}  // namespace vocta::rtc
