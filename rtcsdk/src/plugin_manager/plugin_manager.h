#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace vocta::rtc {

class IRtcEngine;
class PluginEncryption;

// A shared library that processes audio for one engine. It offers two entries:
//
//   extern "C" int loadVoctaRtcEnginePlugin(IRtcEngine* engine);     // 0 when it is ready
//   extern "C" void unloadVoctaRtcEnginePlugin(IRtcEngine* engine);  // may be missing
class Plugin {
 public:
  // Returns null when the library isn't a plug-in, or doesn't want to serve this engine.
  static std::unique_ptr<Plugin> load(IRtcEngine* engine, const std::string& path);
  ~Plugin();
  Plugin(const Plugin&) = delete;
  Plugin& operator=(const Plugin&) = delete;

 private:
  using LoadEntry = int (*)(IRtcEngine*);
  using UnloadEntry = void (*)(IRtcEngine*);

  Plugin(void* library, IRtcEngine* engine) : m_library(library), m_engine(engine) {}

  void* const m_library;
  IRtcEngine* const m_engine;
  UnloadEntry m_unload = nullptr;
};

// What one run of an engine loads: its packet encryption, and the plug-ins "libapm-*.dylib" of a folder.
// Lives on the engine thread.
class PluginManager {
 public:
  // Answers null when the named crypto library can't serve.
  using EncryptionLoader = std::function<std::shared_ptr<PluginEncryption>(const char* libraryName)>;

  PluginManager(IRtcEngine* engine, const std::string& directory,
                const EncryptionLoader& loadEncryption = {});
  ~PluginManager();
  PluginManager(const PluginManager&) = delete;
  PluginManager& operator=(const PluginManager&) = delete;

  // Returns null when there is no crypto library.
  PluginEncryption* encryption() const { return m_encryption.get(); }

 private:
  void loadPlugins(IRtcEngine* engine, const std::string& directory);

  std::vector<std::unique_ptr<Plugin>> m_plugins;
  std::shared_ptr<PluginEncryption> m_encryption;
};

}  // namespace vocta::rtc
