#include "objc/kit/engine_calls.h"

#include <array>
#include <cstdarg>
#include <cstdio>

namespace vocta::rtc {
namespace {

using Text = std::array<char, 511>;

Text formatText(const char* format, va_list arguments) {
  Text text;
  std::vsnprintf(text.data(), text.size(), format, arguments);
  return text;
}

}  // namespace

int setBool(VoctaRtcEngineKit* kit, const char* key, bool value) {
  return withAccessor(kit.engine, &ParameterAccessor::setBool, key, value);
}

int setInt(VoctaRtcEngineKit* kit, const char* key, int32_t value) {
  return withAccessor(kit.engine, &ParameterAccessor::setInt, key, value);
}

int setUInt(VoctaRtcEngineKit* kit, const char* key, uint32_t value) {
  return withAccessor(kit.engine, &ParameterAccessor::setUInt, key, value);
}

int setNumber(VoctaRtcEngineKit* kit, const char* key, double value) {
  return withAccessor(kit.engine, &ParameterAccessor::setNumber, key, value);
}

int setString(VoctaRtcEngineKit* kit, const char* key, NSString* value) {
  if (value.length == 0) return -kErrorInvalidArgument;
  return withAccessor(kit.engine, &ParameterAccessor::setString, key, value.UTF8String);
}

int setParametersWithFormat(VoctaRtcEngineKit* kit, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const Text text = formatText(format, arguments);
  va_end(arguments);
  return withAccessor(kit.engine, &ParameterAccessor::setParameters, text.data());
}

int setObjectWithFormat(VoctaRtcEngineKit* kit, const char* key, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const Text text = formatText(format, arguments);
  va_end(arguments);
  return withAccessor(kit.engine, &ParameterAccessor::setObject, key, text.data());
}

}  // namespace vocta::rtc
