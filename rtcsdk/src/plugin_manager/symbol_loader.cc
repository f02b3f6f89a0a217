/*
 * Finds OpenSSL functions by name and opens shared libraries. A lookup goes to the loader in
 * g_loader, which starts as a search in a table of linked functions; once the application sets it
 * to null, lookups go to the opened library instead. Loading a bare name tries the folder of the
 * binary that holds this code first, and the same folder is the default plug-in directory.
 */
#include "plugin_manager/symbol_loader.h"

#include <dlfcn.h>
#include <openssl/conf.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <string_view>

#include "common/log.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc {
namespace {

// OpenSSL would free itself at exit, while the engine's threads may still use it.
void initOpenssl(uint64_t what) { OPENSSL_init_crypto(what | OPENSSL_INIT_NO_ATEXIT, nullptr); }

// These four are macros or deprecated in OpenSSL 3.
void loadConfiguration(const char*) { initOpenssl(OPENSSL_INIT_LOAD_CONFIG); }
void addAllAlgorithms() { initOpenssl(OPENSSL_INIT_ADD_ALL_CIPHERS | OPENSSL_INIT_ADD_ALL_DIGESTS); }
void initContext(EVP_CIPHER_CTX* context) { EVP_CIPHER_CTX_reset(context); }
// Leaves OpenSSL as it is, since other threads of the process may still be using it.
void cleanUp() {}

// Erases the signature, so whoever gets the pointer must cast it back to the exact type before
// calling it.
template <class Result, class... Arguments>
void* address(Result (*function)(Arguments...)) {
  return reinterpret_cast<void*>(function);
}

void* findLinkedOpenssl(const char* name) {
  struct Entry {
    std::string_view name;
    void* function;
  };
  static const Entry kEntries[] = {
      {"OPENSSL_config", address(loadConfiguration)},
      {"OPENSSL_add_all_algorithms_noconf", address(addAllAlgorithms)},
      {"EVP_get_cipherbyname", address(EVP_get_cipherbyname)},
      {"EVP_get_digestbyname", address(EVP_get_digestbyname)},
      {"EVP_CIPHER_CTX_new", address(EVP_CIPHER_CTX_new)},
      {"EVP_CIPHER_CTX_init", address(initContext)},
      {"EVP_CIPHER_CTX_free", address(EVP_CIPHER_CTX_free)},
      {"EVP_cleanup", address(cleanUp)},
      {"EVP_BytesToKey", address(EVP_BytesToKey)},
      {"EVP_EncryptInit_ex", address(EVP_EncryptInit_ex)},
      {"EVP_EncryptUpdate", address(EVP_EncryptUpdate)},
      {"EVP_EncryptFinal_ex", address(EVP_EncryptFinal_ex)},
      {"EVP_DecryptInit_ex", address(EVP_DecryptInit_ex)},
      {"EVP_DecryptUpdate", address(EVP_DecryptUpdate)},
      {"EVP_DecryptFinal_ex", address(EVP_DecryptFinal_ex)},
  };
  // Names are compared as text, not by pointer, so the name must not be null.
  const auto* found = std::ranges::find(kEntries, name, &Entry::name);
  return found == std::end(kEntries) ? nullptr : found->function;
}

std::atomic<VoctaSymbolLoader> g_loader = findLinkedOpenssl;

void* open(const std::string& path) {
  void* library = dlopen(path.c_str(), RTLD_LAZY);
  log(kLogInfo, library ? "loaded lib '%s'" : "failed to load lib '%s'", path.c_str());
  return library;
}

// Returns the folder of the SDK's own file, with the "/" at its end.
std::string ownDirectory() {
  Dl_info info;
  if (!dladdr(address(ownDirectory), &info) || !info.dli_fname) return {};
  const std::string_view file = info.dli_fname;
  // In "/opt/app/libx.so" the last slash is at 8, so 9 characters stay: "/opt/app/". Without a
  // slash, npos + 1 wraps to 0 and the result is empty.
  return std::string(file.substr(0, file.rfind('/') + 1));
}

}  // namespace

bool hasSymbolLoader() { return g_loader != nullptr; }

void* findSymbol(void* library, const char* name) {
  // The loader is read once, so the pointer tested is the one called even if it is replaced
  // meanwhile. A null from the loader is final: the library isn't asked.
  if (const VoctaSymbolLoader loader = g_loader) return loader(name);
  return library ? dlsym(library, name) : nullptr;
}

void* loadSharedLibrary(const std::string& name) {
  if (name.find('/') == std::string::npos) {
    if (const std::string directory = ownDirectory(); !directory.empty()) {
      if (void* library = open(directory + name)) return library;
    }
  }
  return open(name);
}

// dlopen counts its opens, so each successful load needs its own close.
void closeSharedLibrary(void* library) { dlclose(library); }

std::string defaultPluginDirectory() {
  std::string directory = ownDirectory();
  if (!directory.empty()) directory.pop_back();
  log(kLogInfo, "use default plugin directory: '%s'", directory.c_str());
  return directory;
}

}  // namespace vocta::rtc

int setVoctaRtcEngineExternalSymbolLoader(VoctaSymbolLoader loader) {
  vocta::rtc::g_loader = loader;
  return 0;
}
