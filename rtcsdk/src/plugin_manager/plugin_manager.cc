#include "plugin_manager/plugin_manager.h"

#include <dlfcn.h>

#include <filesystem>
#include <system_error>

#include "common/log.h"
#include "plugin_manager/symbol_loader.h"

namespace vocta::rtc {
namespace {

constexpr const char* kCryptoLibraries[] = {"libvocta-crypto.so", "libcrypto.so"};

bool isPluginName(const std::filesystem::path& name) {
  return name.native().starts_with("libapm-") && name.extension() == ".dylib";
}

}  // namespace

std::unique_ptr<Plugin> Plugin::load(IRtcEngine* engine, const std::string& path) {
  void* library = loadSharedLibrary(path);
  if (!library) return nullptr;
  std::unique_ptr<Plugin> plugin(new Plugin(library, engine));

  const auto load = reinterpret_cast<LoadEntry>(dlsym(library, "loadVoctaRtcEnginePlugin"));
  if (!load) {
    log(kLogInfo, "error loading plugin %s", path.c_str());
    return nullptr;
  }
  if (const int result = load(engine)) {
    log(kLogWarning, "%s!loadVoctaRtcEnginePlugin() returns %d", path.c_str(), result);
    return nullptr;
  }
  log(kLogInfo, "plugin %s has been loaded successfully", path.c_str());
  plugin->m_unload = reinterpret_cast<UnloadEntry>(dlsym(library, "unloadVoctaRtcEnginePlugin"));
  return plugin;
}

Plugin::~Plugin() {
  if (m_unload) m_unload(m_engine);
  closeSharedLibrary(m_library);
}

PluginManager::PluginManager(IRtcEngine* engine, const std::string& directory,
                             const EncryptionLoader& loadEncryption) {
  log(kLogDebug, "initialize plugin manager");
  for (const char* library : kCryptoLibraries) {
    if (!m_encryption && loadEncryption) m_encryption = loadEncryption(library);
  }
  if (!directory.empty()) loadPlugins(engine, directory);
}

PluginManager::~PluginManager() {
  m_encryption.reset();
  for (std::unique_ptr<Plugin>& plugin : m_plugins) plugin.reset();
}

void PluginManager::loadPlugins(IRtcEngine* engine, const std::string& directory) {
  namespace fs = std::filesystem;
  std::error_code error;
  for (fs::directory_iterator entry(directory, error), end; entry != end; entry.increment(error)) {
    const fs::path name = entry->path().filename();
    log(kLogDebug, "[pm] checking candidate: '%s'", name.c_str());
    if (!isPluginName(name)) continue;
    if (auto plugin = Plugin::load(engine, directory + "/" + name.native())) {
      m_plugins.push_back(std::move(plugin));
    }
  }
}

}  // namespace vocta::rtc
