// How the kit's methods reach the engine. All answer -7 when the kit has none any more.
#pragma once

#include <functional>

#include "objc/devices/with_accessor.h"
#include "objc/kit_private.h"

namespace vocta::rtc {

int callEngine(VoctaRtcEngineKit* kit, auto operation, auto&&... arguments) {
  IRtcEngineEx* const engine = kit.engine;
  return engine ? std::invoke(operation, *engine, arguments...) : -kErrorNotInitialized;
}

// Each writes one parameter.
int setBool(VoctaRtcEngineKit* kit, const char* key, bool value);
int setInt(VoctaRtcEngineKit* kit, const char* key, int32_t value);
int setUInt(VoctaRtcEngineKit* kit, const char* key, uint32_t value);
int setNumber(VoctaRtcEngineKit* kit, const char* key, double value);
// Returns -2 for nil or an empty text.
int setString(VoctaRtcEngineKit* kit, const char* key, NSString* value);

// The first writes a JSON object of parameters, the second one parameter's JSON value. The text is cut after
// 510 bytes.
[[gnu::format(printf, 2, 3)]] int setParametersWithFormat(VoctaRtcEngineKit* kit, const char* format, ...);
[[gnu::format(printf, 3, 4)]] int setObjectWithFormat(VoctaRtcEngineKit* kit, const char* key,
                                                      const char* format, ...);

inline const char* jsonBool(bool value) { return value ? "true" : "false"; }
inline int32_t int32Of(NSInteger value) { return static_cast<int32_t>(value); }
inline uint32_t uint32Of(NSUInteger value) { return static_cast<uint32_t>(value); }
inline const char* bytesOf(NSData* data) { return static_cast<const char*>(data.bytes); }

// Returns nil for a missing text.
inline NSString* stringOf(const char* text) { return text ? [NSString stringWithUTF8String:text] : nil; }

}  // namespace vocta::rtc
