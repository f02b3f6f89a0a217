#include "common/system_info.h"

#include <unistd.h>

#include <array>
#include <cerrno>
#include <mutex>
#include <system_error>

#include "common/log.h"
#include "platform/host.h"

namespace vocta::rtc {

bool getProcessCpuUsage(int32_t& appUsage, int32_t& totalUsage) {
  static std::mutex lock;
  static host::CpuMeter meter;
  std::lock_guard guard(lock);
  appUsage = 0;
  totalUsage = meter.read().process;
  return true;
}

std::string getDocumentsDirectory() { return host::documentsDirectory(); }
std::string getCachesDirectory() { return host::cachesDirectory(); }

std::string getDeviceInfo() {
  constexpr size_t kMaxModelLength = 127;
  const std::string model = host::hardwareModel().substr(0, kMaxModelLength);
  if (!model.empty()) log(kLogError, " Hardware model: %s", model.c_str());
  const host::System system = host::system();
  return model + "/" + system.machine + "/" + system.name + "/" + system.version;
}

std::string generateSessionId() {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::array<uint8_t, 16> uuid{};
  if (getentropy(uuid.data(), uuid.size()) != 0) throw std::system_error(errno, std::generic_category());
  uuid[6] = (uuid[6] & 0x0F) | 0x40;  // version: random
  uuid[8] = (uuid[8] & 0x3F) | 0x80;  // variant

  std::string text;
  for (uint8_t byte : uuid) {
    text += kDigits[byte >> 4];
    text += kDigits[byte & 15];
  }
  return text;
}

void setThreadName(const char* name) { host::beginThread(name); }

int getLastError() { return errno; }
std::string getErrorString(int code) { return std::generic_category().message(code); }

}  // namespace vocta::rtc
