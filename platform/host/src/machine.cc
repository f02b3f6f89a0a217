/*
 * Answers questions about the machine and the user's directories, and prepares new threads. When
 * isSimulated() holds, the home and the model come from environment variables instead of the real
 * system. The directory functions all start from homeDirectory, which is worked out anew at each
 * call, so a change of the environment takes effect at once.
 */
#include <dlfcn.h>
#include <pthread.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cfenv>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/host.h"
#include "platform/simulated_host.h"

namespace host {
namespace {

namespace fs = std::filesystem;

std::string environment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

// The real desktop's variables would lead out of the simulated home, so a simulation treats them
// as unset.
std::string desktopSetting(const char* name) { return isSimulated() ? "" : environment(name); }

std::string homeDirectory() {
  if (isSimulated()) return environment(kSimulatedHostVariable);
  // A HOME that is set but empty counts as missing, and the user database is asked instead.
  if (std::string home = environment("HOME"); !home.empty()) return home;
  const passwd* user = getpwuid(getuid());
  return user ? user->pw_dir : "";
}

// The line XDG_DOCUMENTS_DIR="$HOME/Documents" of the desktop's settings; empty without it.
std::string configuredDocumentsDirectory(const std::string& home) {
  constexpr std::string_view kKey = "XDG_DOCUMENTS_DIR=\"";
  constexpr std::string_view kHome = "$HOME";
  std::string config = desktopSetting("XDG_CONFIG_HOME");
  if (config.empty()) config = home + "/.config";

  std::ifstream settings(config + "/user-dirs.dirs");
  for (std::string line; std::getline(settings, line);) {
    if (!line.starts_with(kKey)) continue;
    // With a home of /home/me, the line above has a key of 19 characters and its closing quote at
    // 34, so 15 are taken: $HOME/Documents, which becomes /home/me/Documents.
    std::string path = line.substr(kKey.size(), line.rfind('"') - kKey.size());
    return path.starts_with(kHome) ? home + path.substr(kHome.size()) : path;
  }
  return {};
}

}  // namespace

std::string hardwareModel() {
  if (isSimulated()) return environment(kSimulatedModelVariable);
  std::ifstream file("/sys/class/dmi/id/product_name");
  std::string model;
  std::getline(file, model);
  return model;
}

System system() {
  utsname kernel{};
  uname(&kernel);
  long major = 0, minor = 0, patch = 0;
  // Parts that are absent stay 0, and a suffix is dropped: both 6.8 and 6.8.0-45-generic give
  // 6.8.0.
  std::sscanf(kernel.release, "%ld.%ld.%ld", &major, &minor, &patch);
  return {kernel.machine, kernel.sysname,
          std::to_string(major) + "." + std::to_string(minor) + "." + std::to_string(patch)};
}

Kernel kernel() {
  const std::string simulated = environment(kSimulatedKernelVariable);
  return {"Darwin", simulated.empty() ? "16.7.0" : simulated};
}

// What stands in for the frameworks is linked already.
void* frameworkFunction(const char* path, const char* name) {
  return environment(kSimulatedMissingFunctionVariable) == name ? nullptr : dlsym(RTLD_DEFAULT, name);
}

std::string documentsDirectory() {
  const std::string home = homeDirectory();
  const std::string configured = configuredDocumentsDirectory(home);
  return configured.empty() ? home : configured;
}

std::string cachesDirectory() {
  std::string caches = desktopSetting("XDG_CACHE_HOME");
  if (caches.empty()) caches = homeDirectory() + "/.cache";
  // Neither need exist on a fresh account.
  std::error_code ignored;
  fs::create_directories(caches, ignored);
  // The logs go beside the caches: /home/me/.cache gives /home/me/Logs.
  fs::create_directory(fs::path(caches).parent_path() / "Logs", ignored);
  return caches;
}

void beginThread(std::string_view name) {
  // A new thread inherits its creator's rounding mode and exception masks. This restores the
  // defaults for the calling thread alone.
  std::fesetenv(FE_DFL_ENV);
  if (name.empty()) return;
  // A longer name would be refused.
  constexpr size_t kMaxLength = 15;
  pthread_setname_np(pthread_self(), std::string(name.substr(0, kMaxLength)).c_str());
}

}  // namespace host
