#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "rtc/device_managers.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc {

struct DeviceEntry {
  int index = 0;  // in the media engine's list
  std::string name = {};
  std::string id = {};
};

// A list of devices of any kind. A subclass says who chooses among them.
class DeviceList : public DeviceCollection {
 public:
  explicit DeviceList(std::vector<DeviceEntry> entries) : m_entries(std::move(entries)) {}
  virtual ~DeviceList() = default;

  int getCount() override { return static_cast<int>(m_entries.size()); }
  int getDevice(int index, char name[kDeviceTextSize], char id[kDeviceTextSize]) override;
  void release() override { delete this; }

 private:
  const std::vector<DeviceEntry> m_entries;
};

// The media engine's parameters about devices, as both managers write and read them. The media engine
// describes a device as [index, id, name].
class DeviceParameters {
 public:
  explicit DeviceParameters(IRtcEngine& engine) : m_engine(engine) {}

  int setParameters(const char* json) const;
  int setString(const char* key, const char* value) const;
  int setInt(const char* key, int value) const;
  // Runs a parameter that is a command.
  int trigger(const char* key) const;

  // Stores 0 in `value` when it fails.
  int getInt(const char* key, int* value) const;
  // Leaves the buffer alone when it fails, and for an empty answer.
  int getId(const char* key, char id[kDeviceTextSize]) const;
  // Returns -1 when the answer lacks the id, or the name: the id is copied then.
  int getDescription(const char* key, int index, char name[kDeviceTextSize], char id[kDeviceTextSize]) const;
  // Returns the devices that have an id, and nothing when the read fails or lists nothing at all.
  std::optional<std::vector<DeviceEntry>> getList(const char* key) const;

 private:
  IRtcEngine& m_engine;
};

}  // namespace vocta::rtc
