#pragma once

#include <openssl/evp.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace vocta::rtc {

// OpenSSL's functions, found by name. The first two may be missing.
struct EvpFunctionTable {
  void (*OPENSSL_add_all_algorithms_noconf)() = nullptr;
  void (*OPENSSL_config)(const char*) = nullptr;
  void (*EVP_cleanup)() = nullptr;
  const EVP_CIPHER* (*EVP_get_cipherbyname)(const char*) = nullptr;
  const EVP_MD* (*EVP_get_digestbyname)(const char*) = nullptr;
  decltype(&::EVP_BytesToKey) EVP_BytesToKey = nullptr;
  EVP_CIPHER_CTX* (*EVP_CIPHER_CTX_new)() = nullptr;
  void (*EVP_CIPHER_CTX_init)(EVP_CIPHER_CTX*) = nullptr;
  void (*EVP_CIPHER_CTX_free)(EVP_CIPHER_CTX*) = nullptr;
  decltype(&::EVP_EncryptInit_ex) EVP_EncryptInit_ex = nullptr;
  decltype(&::EVP_EncryptUpdate) EVP_EncryptUpdate = nullptr;
  decltype(&::EVP_EncryptFinal_ex) EVP_EncryptFinal_ex = nullptr;
  decltype(&::EVP_DecryptInit_ex) EVP_DecryptInit_ex = nullptr;
  decltype(&::EVP_DecryptUpdate) EVP_DecryptUpdate = nullptr;
  decltype(&::EVP_DecryptFinal_ex) EVP_DecryptFinal_ex = nullptr;

  bool isComplete() const;
};

// The cipher with which the packets of a call are encrypted, on top of a crypto library that is found at run
// time.
class PluginEncryption {
 public:
  // Returns null when the library, or a function that is needed, can't be found.
  static std::shared_ptr<PluginEncryption> load(const char* libraryName);
  ~PluginEncryption();
  PluginEncryption(const PluginEncryption&) = delete;
  PluginEncryption& operator=(const PluginEncryption&) = delete;

  struct Key {
    const EVP_CIPHER* cipher = nullptr;  // null when the name isn't known
    std::vector<uint8_t> key;
    std::vector<uint8_t> iv;
  };
  Key generateKeyAndIv(const char* cipherName, const std::string& secret) const;

  enum class Direction { kEncrypt, kDecrypt };

  // Works on one packet after the other, each from the same start. Only one thread may use it at a time.
  class Cipher {
   public:
    // Makes a cipher that always fails.
    Cipher() = default;
    Cipher(const EvpFunctionTable& functions, const Key& key, Direction direction);

    // Returns the number of bytes written to `out`, which must have room for the input, or 0 on any failure.
    size_t process(std::span<const uint8_t> in, uint8_t* out);

   private:
    std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> m_context{nullptr, nullptr};
    decltype(&::EVP_EncryptInit_ex) m_init = nullptr;
    decltype(&::EVP_EncryptUpdate) m_update = nullptr;
    decltype(&::EVP_EncryptFinal_ex) m_finish = nullptr;
  };
  Cipher createCipher(const Key& key, Direction direction) const {
    return Cipher(m_functions, key, direction);
  }

 private:
  explicit PluginEncryption(void* library) : m_library(library) {}

  void findFunctions();

  void* const m_library;  // null when a symbol loader serves
  EvpFunctionTable m_functions;
};

}  // namespace vocta::rtc
