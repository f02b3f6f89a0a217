#include "plugin_manager/plugin_manager.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "plugin_manager/plugin_encryption.h"
#include "plugin_manager/symbol_loader.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc {
namespace {

namespace fs = std::filesystem;
using ::testing::ElementsAre;

class PluginManagerTest : public testing::Test {
 protected:
  PluginManagerTest() {
    fs::create_directories(directory);
    setenv("PLUGIN_TEST_LOG", calls.c_str(), 1);
  }
  ~PluginManagerTest() override { fs::remove_all(directory); }

  void install(const char* library, const std::string& name) { fs::copy_file(library, directory / name); }
  std::string heard() const {
    std::ifstream file(calls);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const fs::path directory =
      fs::path(testing::TempDir()) / ("plugin_manager_test." + std::to_string(getpid()));
  const fs::path calls = directory / "calls";
};

TEST_F(PluginManagerTest, LoadsAudioPluginsAndUnloadsThem) {
  install(SERVING_PLUGIN, "libapm-ns.dylib");
  install(SERVING_PLUGIN, "libapm-ns.dylib.bak");
  install(SERVING_PLUGIN, "libfoo.dylib");
  std::ofstream(directory / "libapm-text.dylib") << "no library";
  {
    const PluginManager manager(nullptr, directory);
    EXPECT_EQ(heard(), "+0");
  }
  EXPECT_EQ(heard(), "+0-0");
}

TEST_F(PluginManagerTest, ARefusingPluginIsNotUnloaded) {
  install(REFUSING_PLUGIN, "libapm-refusing.dylib");
  { const PluginManager manager(nullptr, directory); }
  EXPECT_EQ(heard(), "+3");
}

TEST_F(PluginManagerTest, TakesTheFirstCryptoLibraryThatServes) {
  std::vector<std::string> asked;
  const std::shared_ptr<PluginEncryption> encryption = PluginEncryption::load("");
  ASSERT_TRUE(encryption);
  const PluginManager manager(nullptr, "", [&](const char* library) {
    asked.emplace_back(library);
    return asked.size() == 2 ? encryption : nullptr;
  });
  EXPECT_THAT(asked, ElementsAre("libvocta-crypto.so", "libcrypto.so"));
  EXPECT_EQ(manager.encryption(), encryption.get());
  EXPECT_EQ(PluginManager(nullptr, "/no/such/folder").encryption(), nullptr);
}

TEST(SymbolLoaderTest, TheLinkedOpensslAnswersUntilTheLoaderIsReplaced) {
  using FindDigest = const void* (*)(const char*);
  const auto findDigest = reinterpret_cast<FindDigest>(findSymbol(nullptr, "EVP_get_digestbyname"));
  ASSERT_TRUE(findDigest);
  EXPECT_TRUE(findDigest("sha1"));
  EXPECT_TRUE(findSymbol(nullptr, "EVP_CIPHER_CTX_init"));
  EXPECT_FALSE(findSymbol(nullptr, "EVP_sha1"));

  setVoctaRtcEngineExternalSymbolLoader([](const char*) -> void* { return nullptr; });
  EXPECT_FALSE(findSymbol(nullptr, "EVP_get_digestbyname"));

  setVoctaRtcEngineExternalSymbolLoader(nullptr);
  EXPECT_FALSE(findSymbol(nullptr, "EVP_get_digestbyname"));
  void* library = loadSharedLibrary(SERVING_PLUGIN);
  ASSERT_TRUE(library);
  EXPECT_TRUE(findSymbol(library, "loadVoctaRtcEnginePlugin"));
  closeSharedLibrary(library);
}

// The engine's threads may still use it while the process exits.
TEST(SymbolLoaderDeathTest, OpensslServesUntilTheVeryEnd) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that hasn't used OpenSSL yet
  const auto exitAfterUse = [] {
    std::atexit([] { _exit(EVP_get_cipherbyname("aes-128-xts") ? 0 : 1); });
    PluginEncryption::load("");
    std::exit(2);
  };
  EXPECT_EXIT(exitAfterUse(), testing::ExitedWithCode(0), "");
}

TEST(SymbolLoaderTest, ABareNameIsFoundBesideTheSdk) {
  const fs::path beside = fs::path(defaultPluginDirectory()) / "libbeside-the-sdk.so";
  EXPECT_FALSE(loadSharedLibrary(beside.filename()));
  fs::copy_file(SERVING_PLUGIN, beside);
  void* library = loadSharedLibrary(beside.filename());
  EXPECT_TRUE(library);
  if (library) closeSharedLibrary(library);
  fs::remove(beside);
}

}  // namespace
}  // namespace vocta::rtc
