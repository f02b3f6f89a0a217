#pragma once

#include "mediacore/i_string.h"

namespace vocta::rtc {

// A text, or another object that ends with `release`, and its owner:
//
//   AutoPtr<IString> callId;
//   if (engine->getCallId(callId) == 0) std::puts(callId->c_str());
//
// Without a new interface version only names are added here.
using media::util::AutoPtr;
using media::util::IString;
using media::util::Releaser;

}  // namespace vocta::rtc
