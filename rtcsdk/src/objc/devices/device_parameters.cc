/*
 * Carries the device managers' reads and writes to the engine, each through a parameter accessor
 * that withAccessor obtains for that one call. Single values go straight through, while
 * descriptions and lists arrive as JSON arrays that getArray checks before they are taken apart.
 * Texts are copied into the caller's fixed buffers or into DeviceEntry strings, so nothing
 * returned points into the JSON.
 */
#include "objc/devices/device_parameters.h"

#include <algorithm>
#include <string_view>

#include "objc/devices/with_accessor.h"
#include "rtc/json_value.h"

namespace vocta::rtc {
namespace {

constexpr int kIdPlace = 1;
constexpr int kNamePlace = 2;

// The media engine's texts are short enough.
void copyText(std::string_view text, char buffer[kDeviceTextSize]) {
  // A null buffer is skipped, so a caller may ask for the id or the name alone. Any other must
  // have room for kDeviceTextSize characters, the last being kept for the closing zero.
  if (buffer) *std::ranges::copy(text.substr(0, kDeviceTextSize - 1), buffer).out = '\0';
}

// Passes on the accessor's error, and answers -2 when the read succeeds but gives something other
// than an array.
int getArray(IRtcEngine& engine, const char* key, const char* arguments, JsonValue& array) {
  if (const int error = withAccessor(&engine, &ParameterAccessor::getParameter, key, arguments, array))
    return error;
  return array.isArray() ? 0 : -kErrorInvalidArgument;
}

}  // namespace

// `index` is a position in this list, not DeviceEntry::index. Out of range, it leaves both buffers
// untouched.
int DeviceList::getDevice(int index, char name[kDeviceTextSize], char id[kDeviceTextSize]) {
  if (index < 0 || index >= getCount()) return -kErrorInvalidArgument;
  copyText(m_entries[index].name, name);
  copyText(m_entries[index].id, id);
  return 0;
}

int DeviceParameters::setParameters(const char* json) const {
  return json ? withAccessor(&m_engine, &ParameterAccessor::setParameters, json) : -kErrorInvalidArgument;
}

int DeviceParameters::setString(const char* key, const char* value) const {
  return withAccessor(&m_engine, &ParameterAccessor::setString, key, value);
}

int DeviceParameters::setInt(const char* key, int value) const {
  return withAccessor(&m_engine, &ParameterAccessor::setInt, key, value);
}

int DeviceParameters::trigger(const char* key) const {
  return withAccessor(&m_engine, &ParameterAccessor::setBool, key, true);
}

int DeviceParameters::getInt(const char* key, int* value) const {
  // Null is refused before anything is stored. The zero goes in ahead of the read because
  // withAccessor can fail without ever reaching the accessor.
  if (!value) return -kErrorInvalidArgument;
  *value = 0;
  return withAccessor(&m_engine, &ParameterAccessor::getInt, key, *value, nullptr);
}

// An empty answer also returns 0, so a caller who must tell it from a real id has to clear the
// buffer first.
int DeviceParameters::getId(const char* key, char id[kDeviceTextSize]) const {
  AutoPtr<IString> answer;
  if (const int error = withAccessor(&m_engine, &ParameterAccessor::getString, key, answer, nullptr))
    return error;
  if (!answer->empty()) copyText(answer->c_str(), id);
  return 0;
}

int DeviceParameters::getDescription(const char* key, int index, char name[kDeviceTextSize],
                                     char id[kDeviceTextSize]) const {
  const std::string arguments = "[" + std::to_string(index) + "]";
  JsonValue device;
  if (const int error = getArray(m_engine, key, arguments.c_str(), device)) return error;
  // The id comes first, which settles what a partial answer leaves behind: [2,"6"] stores "6" as
  // the id, then returns -1 with the name buffer unchanged.
  for (const auto& [place, buffer] : {std::pair(kIdPlace, id), std::pair(kNamePlace, name)}) {
    const char* const text = device.getStringAt(place, nullptr);
    if (!text) return -kErrorFailed;
    copyText(text, buffer);
  }
  return 0;
}

std::optional<std::vector<DeviceEntry>> DeviceParameters::getList(const char* key) const {
  JsonValue list;
  if (getArray(m_engine, key, nullptr, list) != 0 || list.size() == 0) return std::nullopt;
  std::vector<DeviceEntry> entries;
  for (int i = 0; i < list.size(); ++i) {
    const JsonValue device = list.getArrayAt(i);
    const char* const id = device.getStringAt(kIdPlace, nullptr);
    const char* const name = device.getStringAt(kNamePlace, nullptr);
    // `index` keeps the engine's numbering across skipped elements: in
    // [[0,"","Nameless"],7,[2],[3,"9","Last"]] the entries at positions 0 and 1 get the indexes 0
    // and 3. A missing name becomes an empty text.
    if (id) entries.push_back({.index = i, .name = name ? name : "", .id = id});
  }
  return entries;
}

}  // namespace vocta::rtc
