#include "common/system_info.h"

#include <pthread.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <system_error>

#include "common/log.h"
#include "platform/host.h"

namespace vocta::rtc {
namespace {

namespace fs = std::filesystem;

std::string environment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::string homeDirectory() {
  if (std::string home = environment("HOME"); !home.empty()) return home;
  const passwd* user = getpwuid(getuid());
  return user ? user->pw_dir : "";
}

// The line XDG_DOCUMENTS_DIR="$HOME/Documents" of the desktop's settings; empty without it.
std::string configuredDocumentsDirectory(const std::string& home) {
  constexpr std::string_view kKey = "XDG_DOCUMENTS_DIR=\"";
  constexpr std::string_view kHome = "$HOME";
  std::string config = environment("XDG_CONFIG_HOME");
  if (config.empty()) config = home + "/.config";

  std::ifstream settings(config + "/user-dirs.dirs");
  for (std::string line; std::getline(settings, line);) {
    if (!line.starts_with(kKey)) continue;
    std::string path = line.substr(kKey.size(), line.rfind('"') - kKey.size());
    return path.starts_with(kHome) ? home + path.substr(kHome.size()) : path;
  }
  return {};
}

std::string hardwareModel() {
  constexpr size_t kMaxLength = 127;
  std::ifstream file("/sys/class/dmi/id/product_name");
  std::string model;
  if (std::getline(file, model)) {
    log(kLogError, " Hardware model: %s", model.c_str());
  } else {
    log(kLogError, "Error in sysctlbyname(): %d", getLastError());
  }
  return model.substr(0, kMaxLength);
}

}  // namespace

bool getProcessCpuUsage(int32_t& appUsage, int32_t& totalUsage) {
  static std::mutex lock;
  static host::CpuMeter meter;
  std::lock_guard guard(lock);
  appUsage = 0;
  totalUsage = meter.read().process;
  return true;
}

std::string getDocumentsDirectory() {
  const std::string home = homeDirectory();
  const std::string configured = configuredDocumentsDirectory(home);
  return configured.empty() ? home : configured;
}

std::string getCachesDirectory() {
  std::string caches = environment("XDG_CACHE_HOME");
  if (caches.empty()) caches = homeDirectory() + "/.cache";
  // The log goes into "Logs" beside the caches; neither need exist on a fresh account.
  std::error_code ignored;
  fs::create_directories(caches, ignored);
  fs::create_directory(fs::path(caches).parent_path() / "Logs", ignored);
  return caches;
}

std::string getDeviceInfo() {
  utsname system{};
  uname(&system);
  long major = 0, minor = 0, patch = 0;
  std::sscanf(system.release, "%ld.%ld.%ld", &major, &minor, &patch);
  char info[256];
  std::snprintf(info, sizeof info, "%s/%s/%s/%ld.%ld.%ld", hardwareModel().c_str(), system.machine,
                system.sysname, major, minor, patch);
  return info;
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

void setThreadName(const char* name) {
  // A longer name would be refused.
  constexpr size_t kMaxLength = 15;
  pthread_setname_np(pthread_self(), std::string(name, strnlen(name, kMaxLength)).c_str());
}

int getLastError() { return errno; }
std::string getErrorString(int code) { return std::generic_category().message(code); }

}  // namespace vocta::rtc
