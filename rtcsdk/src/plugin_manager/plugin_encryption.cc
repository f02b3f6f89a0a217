#include "plugin_manager/plugin_encryption.h"

#include "common/log.h"
#include "plugin_manager/symbol_loader.h"

namespace vocta::rtc {
namespace {

template <class Function>
void find(void* library, const char* name, Function*& function) {
  function = reinterpret_cast<Function*>(findSymbol(library, name));
  if (!function) log(kLogError, "failed to find symbol '%s'", name);
}

}  // namespace

bool EvpFunctionTable::isComplete() const {
  return EVP_cleanup && EVP_get_cipherbyname && EVP_get_digestbyname && EVP_BytesToKey &&
         EVP_CIPHER_CTX_new && EVP_CIPHER_CTX_init && EVP_CIPHER_CTX_free && EVP_EncryptInit_ex &&
         EVP_EncryptUpdate && EVP_EncryptFinal_ex && EVP_DecryptInit_ex && EVP_DecryptUpdate &&
         EVP_DecryptFinal_ex;
}

// Calls stand in brackets where OpenSSL has a macro of the name.
std::shared_ptr<PluginEncryption> PluginEncryption::load(const char* libraryName) {
  void* library = nullptr;
  if (!hasSymbolLoader()) {
    log(kLogInfo, "loading encryption module: '%s'", libraryName);
    library = loadSharedLibrary(libraryName);
    if (!library) return nullptr;
  }
  std::shared_ptr<PluginEncryption> encryption(new PluginEncryption(library));
  encryption->findFunctions();
  const EvpFunctionTable& functions = encryption->m_functions;
  if (!functions.isComplete()) {
    log(kLogError, "built-in encryption is not enabled due to failing to find symbols from openssl");
    return nullptr;
  }
  log(kLogError, "built-in encryption is enabled");
  if (functions.OPENSSL_add_all_algorithms_noconf) (functions.OPENSSL_add_all_algorithms_noconf)();
  if (functions.OPENSSL_config) (functions.OPENSSL_config)(nullptr);
  return encryption;
}

PluginEncryption::~PluginEncryption() {
  if (m_functions.EVP_cleanup) (m_functions.EVP_cleanup)();
  if (m_library) closeSharedLibrary(m_library);
}

void PluginEncryption::findFunctions() {
#define FIND(name) find(m_library, #name, m_functions.name)
  FIND(OPENSSL_config);
  FIND(OPENSSL_add_all_algorithms_noconf);
  FIND(EVP_get_cipherbyname);
  FIND(EVP_get_digestbyname);
  FIND(EVP_CIPHER_CTX_new);
  FIND(EVP_CIPHER_CTX_init);
  FIND(EVP_CIPHER_CTX_free);
  FIND(EVP_cleanup);
  FIND(EVP_BytesToKey);
  FIND(EVP_EncryptInit_ex);
  FIND(EVP_EncryptUpdate);
  FIND(EVP_EncryptFinal_ex);
  FIND(EVP_DecryptInit_ex);
  FIND(EVP_DecryptUpdate);
  FIND(EVP_DecryptFinal_ex);
#undef FIND
}

// One round without salt: peers derive the same key from the same secret.
PluginEncryption::Key PluginEncryption::generateKeyAndIv(const char* cipherName,
                                                         const std::string& secret) const {
  const EVP_CIPHER* cipher = m_functions.EVP_get_cipherbyname(cipherName);
  if (!cipher) {
    log(kLogError, "cannot find cipher '%s'", cipherName);
    return {};
  }
  const EVP_MD* digest = m_functions.EVP_get_digestbyname("sha1");
  if (!digest) {
    log(kLogError, "cannot find digest 'sha1'");
    return {};
  }
  Key key;
  key.key.resize(EVP_MAX_KEY_LENGTH);
  key.iv.resize(EVP_MAX_IV_LENGTH);
  const int length = m_functions.EVP_BytesToKey(
      cipher, digest, nullptr, reinterpret_cast<const unsigned char*>(secret.data()),
      static_cast<int>(secret.size()), 1, key.key.data(), key.iv.data());
  if (length <= 0) return {};
  key.key.resize(static_cast<size_t>(length));
  key.cipher = cipher;
  return key;
}

PluginEncryption::Cipher::Cipher(const EvpFunctionTable& functions, const Key& key, Direction direction)
    : m_context(functions.EVP_CIPHER_CTX_new(), functions.EVP_CIPHER_CTX_free) {
  const bool encrypts = direction == Direction::kEncrypt;
  m_init = encrypts ? functions.EVP_EncryptInit_ex : functions.EVP_DecryptInit_ex;
  m_update = encrypts ? functions.EVP_EncryptUpdate : functions.EVP_DecryptUpdate;
  m_finish = encrypts ? functions.EVP_EncryptFinal_ex : functions.EVP_DecryptFinal_ex;
  if (!m_context) return;
  (functions.EVP_CIPHER_CTX_init)(m_context.get());
  if (m_init(m_context.get(), key.cipher, nullptr, key.key.data(), key.iv.data()) != 1) m_context.reset();
}

size_t PluginEncryption::Cipher::process(std::span<const uint8_t> in, uint8_t* out) {
  int length = 0, rest = 0;
  // Without arguments it begins anew with the key and IV that it has: five times as fast as with them.
  const bool ok = m_context && m_init(m_context.get(), nullptr, nullptr, nullptr, nullptr) == 1 &&
                  m_update(m_context.get(), out, &length, in.data(), static_cast<int>(in.size())) == 1 &&
                  m_finish(m_context.get(), out + length, &rest) == 1;
  return ok ? static_cast<size_t>(length + rest) : 0;
}

}  // namespace vocta::rtc
