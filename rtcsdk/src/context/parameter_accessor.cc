/*
 * Turns typed reads and writes of single parameters into the JSON text that the engine takes and
 * gives. The setters build an object with one member and pass it to the engine's `setParameters`;
 * the getters send a list with one key and pick that key's member out of the answer. Nothing is
 * cached here, so each read asks the engine again. Errors of the engine are handed on unchanged,
 * and those found here use the same negative codes.
 */
#include "rtc/parameter_accessor.h"

#include <algorithm>

#include "common/errors.h"
#include "context/string_holder.h"
#include "rtc/json_value.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {
namespace {

bool isEmpty(const char* text) { return !text || !*text; }

}  // namespace

// Wraps one value in an object under `key` and sends it. The key is checked before `put` runs, so
// the callers' lambdas never see a null or empty one. `put` is called before this returns, which
// is why a lambda may capture by reference.
template <class Put>
int ParameterAccessor::set(const char* key, Put put) {
  if (isEmpty(key)) return -kErrorInvalidArgument;
  JsonValue parameters;
  parameters.makeObject();
  put(parameters);
  return m_engine.setParameters(parameters.toString().c_str());
}

int ParameterAccessor::setBool(const char* key, bool value) {
  return set(key, [=](JsonValue& parameters) { parameters.setMemberBool(key, value); });
}

int ParameterAccessor::setInt(const char* key, int32_t value) { return setNumber(key, value); }

int ParameterAccessor::setUInt(const char* key, uint32_t value) { return setNumber(key, value); }

// The integer setters come through here too: a double holds every 32-bit integer exactly, so
// 4000000000 is sent as 4000000000.
int ParameterAccessor::setNumber(const char* key, double value) {
  return set(key, [=](JsonValue& parameters) { parameters.setMemberNumber(key, value); });
}

int ParameterAccessor::setString(const char* key, const char* value) {
  // Null is refused, but an empty string is a value like any other.
  if (!value) return -kErrorInvalidArgument;
  return set(key, [=](JsonValue& parameters) { parameters.setMemberString(key, value); });
}

int ParameterAccessor::setObject(const char* key, const char* value) {
  if (isEmpty(key) || !value) return -kErrorInvalidArgument;
  // The value is JSON text already, so it is spliced in rather than added as a string, and parsing
  // the whole is the check. With key `a`, the value `{` gives `{"a":{}`, which lacks a brace and
  // is refused.
  const JsonValue parameters((std::string("{\"") + key + "\":" + value + "}").c_str());
  if (!parameters.isValid()) return -kErrorInvalidArgument;
  return m_engine.setParameters(parameters.toString().c_str());
}

int ParameterAccessor::setArray(const char* key, const JsonValue& array) {
  if (!array.isArray()) return -kErrorInvalidArgument;
  return set(key, [&](JsonValue& parameters) { parameters.setMember(key, array); });
}

int ParameterAccessor::getParameter(const char* key, const char* arguments, JsonValue& value) {
  std::string request = key ? key : "";
  // Arguments travel behind the key: `a` with `x:y` is asked as `["a:x:y"]`. The answer is still
  // looked up under the bare key `a`.
  if (!isEmpty(arguments)) request.append(":").append(arguments);
  JsonValue keys;
  keys.makeArray();
  keys.appendString(request.c_str());

  JsonValue answer;
  if (const int error = m_engine.getParameters(keys.toString().c_str(), answer)) return error;
  const JsonValue member(answer.getItem(key), false);
  // The engine reported no error but its answer has no such member. `value` is written only after
  // this check.
  if (!member.isValid()) return -kErrorFailed;
  value = member;
  return 0;
}

// Asks for the parameter, checks its type and only then lets `read` store it, so on any error the
// caller's variable keeps its old value. A missing member gives `-kErrorFailed`, one of another
// type `-kErrorInvalidArgument`.
template <class Read>
int ParameterAccessor::get(const char* key, const char* arguments, bool (JsonValue::*hasType)() const,
                           Read read) {
  JsonValue value;
  if (const int error = getParameter(key, arguments, value)) return error;
  if (!(value.*hasType)()) return -kErrorInvalidArgument;
  read(value);
  return 0;
}

int ParameterAccessor::getBool(const char* key, bool& value, const char* arguments) {
  return get(key, arguments, &JsonValue::isBool, [&](const JsonValue& json) { value = json.asBool(false); });
}

int ParameterAccessor::getInt(const char* key, int32_t& value, const char* arguments) {
  // Any JSON number will do, not just a whole one: 1.5 is read as 1.
  return get(key, arguments, &JsonValue::isNumber, [&](const JsonValue& json) { value = json.asInt(0); });
}

int ParameterAccessor::getUInt(const char* key, uint32_t& value, const char* arguments) {
  return get(key, arguments, &JsonValue::isNumber, [&](const JsonValue& json) { value = json.asUInt(0); });
}

int ParameterAccessor::getNumber(const char* key, double& value, const char* arguments) {
  return get(key, arguments, &JsonValue::isNumber, [&](const JsonValue& json) { value = json.asDouble(0); });
}

int ParameterAccessor::getString(const char* key, AutoPtr<IString>& value, const char* arguments) {
  return get(key, arguments, &JsonValue::isString,
             [&](const JsonValue& json) { value = StringHolder::make(json.asString("")); });
}

// Gives the object back as JSON text, not as a tree; `getArray` does the same for a list.
int ParameterAccessor::getObject(const char* key, AutoPtr<IString>& value, const char* arguments) {
  return get(key, arguments, &JsonValue::isObject,
             [&](const JsonValue& json) { value = StringHolder::make(json.toString()); });
}

int ParameterAccessor::getArray(const char* key, AutoPtr<IString>& value, const char* arguments) {
  return get(key, arguments, &JsonValue::isArray,
             [&](const JsonValue& json) { value = StringHolder::make(json.toString()); });
}

int ParameterAccessor::setParameters(const char* parameters) {
  return isEmpty(parameters) ? -kErrorInvalidArgument : m_engine.setParameters(parameters);
}

int ParameterAccessor::setProfile(const char* profile, bool merge) {
  return isEmpty(profile) ? -kErrorInvalidArgument : m_engine.setProfile(profile, merge);
}

int ParameterAccessor::convertPath(const char* path, AutoPtr<IString>& converted) {
  if (isEmpty(path)) return -kErrorInvalidArgument;
  std::string text = path;
  // Only the separators change: `a\b/c` becomes `a/b/c`. The path is not looked up or made
  // absolute.
  std::ranges::replace(text, '\\', '/');
  converted = StringHolder::make(std::move(text));
  return 0;
}

}  // namespace vocta::rtc
