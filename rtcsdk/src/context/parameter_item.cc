/*
 * Converts parameter values between JSON and the types that the program keeps them in. `readJson`
 * returns whether the JSON had the right form, and `toJson` builds the form that the matching
 * `readJson` accepts. The choices that consist of two values travel as a list of two, whose order
 * has to be the same in both directions.
 */
#include "context/parameter_item.h"

namespace vocta::rtc {
namespace {

constexpr int kPairSize = 2;

// Returns views of both elements of a list that has exactly two, and empty ones for anything else.
std::pair<JsonValue, JsonValue> readPair(const JsonValue& json) {
  // With the size known to be two, both steps below find an element. The values returned for
  // anything else are neither numbers, strings nor booleans, so the type checks of the callers
  // refuse them.
  if (!json.isArray() || json.size() != kPairSize) return {};
  JsonValue first = json.firstChild();
  JsonValue second = first.nextSibling();
  return {std::move(first), std::move(second)};
}

JsonValue emptyArray() {
  JsonValue json;
  json.makeArray();
  return json;
}

}  // namespace

bool readJson(const JsonValue& json, bool& value) {
  if (!json.isBool()) return false;
  value = json.asBool(value);
  return true;
}

bool readJson(const JsonValue& json, int32_t& value) {
  if (!json.isNumber()) return false;
  value = json.asInt(value);
  return true;
}

bool readJson(const JsonValue& json, uint16_t& value) {
  int32_t number = 0;
  if (!readJson(json, number)) return false;
  // Keeps the low 16 bits: 65537 is stored as 1 and -1 as 65535, and both count as read.
  value = static_cast<uint16_t>(number);
  return true;
}

bool readJson(const JsonValue& json, std::string& value) {
  if (!json.isString()) return false;
  value = json.asString("");
  return true;
}

bool readJson(const JsonValue& json, std::vector<std::string>& value) {
  if (!json.isArray()) return false;
  for (JsonValue element = json.firstChild(); element.isValid(); element = element.nextSibling()) {
    // Elements that are not strings are passed over without failing the whole: `["a", 5, "b"]`
    // adds `a` and `b`. They go behind what `value` already holds, as it is not cleared first.
    if (element.isString()) value.emplace_back(element.asString(""));
  }
  return true;
}

// Takes JSON of any form, for parameters whose reader looks into it later.
bool readJson(const JsonValue& json, JsonValue& value) {
  value = json;
  return true;
}

bool readJson(const JsonValue& json, VideoProfileChoice& value) {
  const auto [profile, swap] = readPair(json);
  // Both types are checked before either field is written, so a list like `[30, "x"]` leaves
  // `value` as it was. The reader of `ClientRoleChoice` works in the same way.
  return profile.isNumber() && swap.isBool() && readJson(profile, value.profile) &&
         readJson(swap, value.swapWidthAndHeight);
}

bool readJson(const JsonValue& json, ClientRoleChoice& value) {
  const auto [role, key] = readPair(json);
  return role.isNumber() && key.isString() && readJson(role, value.role) &&
         readJson(key, value.permissionKey);
}

bool readJson(const JsonValue& json, PeerMute& value) {
  // Written even when the result is false, unlike in the other readers: `{"uid": 5}` leaves uid 5
  // and mute false behind. Callers must go by the result.
  value = {json.getUInt("uid", 0), json.getBool("mute", false)};
  // A missing uid reads as 0 and is refused like a real 0. A missing `mute` would look like false,
  // so its presence is checked separately.
  return value.uid && json.hasBool("mute");
}

JsonValue toJson(bool value) {
  JsonValue json;
  json.setBool(value);
  return json;
}

JsonValue toJson(int32_t value) {
  JsonValue json;
  json.setInt(value);
  return json;
}

JsonValue toJson(const std::string& value) {
  JsonValue json;
  json.setString(value.c_str());
  return json;
}

JsonValue toJson(const std::vector<std::string>& value) {
  JsonValue json = emptyArray();
  for (const std::string& text : value) json.appendString(text.c_str());
  return json;
}

JsonValue toJson(const JsonValue& value) { return value; }

JsonValue toJson(const VideoProfileChoice& value) {
  JsonValue json = emptyArray();
  // Profile first, then the swap flag, as `readPair` hands them to the reader: profile 30 without
  // swapping becomes `[30,false]`.
  json.appendInt(value.profile);
  json.appendBool(value.swapWidthAndHeight);
  return json;
}

JsonValue toJson(const ClientRoleChoice& value) {
  JsonValue json = emptyArray();
  json.appendInt(value.role);
  json.appendString(value.permissionKey.c_str());
  return json;
}

}  // namespace vocta::rtc
