#include "context/cache_manager.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>
#include <fstream>

#include "context/test_context.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"
#include "network/test_dns_server.h"

namespace vocta::rtc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class CacheManagerTest : public testing::Test {
 protected:
  CacheManagerTest() { std::filesystem::create_directories(directory); }
  ~CacheManagerTest() override { std::filesystem::remove_all(directory); }

  const std::string directory = testing::TempDir() + "cache_manager_test." + std::to_string(getpid());
  const std::string file = directory + "/voctasdk.dat";
};

TEST_F(CacheManagerTest, SurvivesTheProcess) {
  {
    TestContext context;
    context->start(directory, "");
    CacheDocument& document = context->cacheManager().document();
    document.__set_lastSid(std::string(1000, 's'));
    Policy policy;
    policy.__set_expired(5);
    policy.__set_params("params");
    document.__set_policy(policy);
    EXPECT_TRUE(context->cacheManager().save());
    // The end of the context saves, too. What is left of the longer document does no harm.
    document.__set_lastSid("sid");
  }
  struct stat status;
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0644u);
  EXPECT_GT(status.st_size, 1000);

  TestContext context;
  context->start(directory + "/", "");
  const CacheDocument& document = context->cacheManager().document();
  EXPECT_EQ(document.lastSid, "sid");
  EXPECT_EQ(document.policy.params, "params");
  EXPECT_FALSE(document.__isset.failedSid);
}

TEST_F(CacheManagerTest, ADamagedFileIsAnEmptyOne) {
  const std::string kDamaged[] = {
      "", std::string("\x28\x03", 2),                      // a text that isn't there
      std::string("\x28\xff\xff\xff\xff\x07", 6),          // a text of 2 GB
      std::string("\x1b\xff\xff\xff\xff\x07\x8b\x00", 8),  // a map of 2 billion entries
  };
  for (const std::string& contents : kDamaged) {
    std::ofstream(file, std::ios::binary) << contents;
    TestContext context;
    context->start(directory, "");
    EXPECT_EQ(context->cacheManager().document(), CacheDocument());
  }
}

TEST_F(CacheManagerTest, FindsValidAddressesOfTheSameNetwork) {
  TestContext context;
  CacheManager& cache = context->cacheManager();
  DnsItem2& entry = cache.document().dnsList2["wifi"]["host"];
  entry.ipList = {"0.0.0.0", "", "example.org", "1.2.3.4", "2001:db8::1"};
  EXPECT_THAT(cache.lookup("wifi", "host"), ElementsAre("1.2.3.4", "2001:db8::1"));
  EXPECT_THAT(cache.lookup("other", "host"), IsEmpty());
  EXPECT_THAT(cache.lookup("wifi", "other"), IsEmpty());

  std::vector<std::string> inTheLastSecond;
  do {
    entry.expired = std::time(nullptr);
    inTheLastSecond = cache.lookup("wifi", "host");
  } while (entry.expired != std::time(nullptr));
  EXPECT_EQ(inTheLastSecond.size(), 2u);
  --entry.expired;
  EXPECT_THAT(cache.lookup("wifi", "host"), IsEmpty());
  entry.expired = std::time(nullptr) + 365 * 86400;  // stored while the clock was a year ahead
  EXPECT_THAT(cache.lookup("wifi", "host"), IsEmpty());
}

TEST_F(CacheManagerTest, RemembersAnswersForEachWifi) {
  TestContext context;
  TestDnsServer server(context->networkEngine());
  server.hosts = {{"host.example", {"1.2.3.4"}}};
  NetworkInfo network;
  network.type = kNetworkWifi;
  network.localIpv4 = network.gatewayIpv4 = "127.0.0.1";
  network.nameServers = {server.text};

  std::vector<std::string> answer;
  const auto resolve = [&](const std::string& bssid) {
    network.bssid = bssid;
    context->networkMonitor().update(network);
    answer.clear();
    const auto lookup = context->resolveHost(
        this, "host.example",
        [&](int, const std::vector<std::string>& addresses) {
          answer = addresses;
          context->networkEngine().stop();
        },
        true);
    if (lookup) context->networkEngine().run();
    return answer;
  };
  EXPECT_THAT(resolve("here"), ElementsAre("1.2.3.4"));
  EXPECT_THAT(resolve("here"), ElementsAre("1.2.3.4"));
  EXPECT_THAT(server.questions, ElementsAre("A host.example"));
  EXPECT_THAT(resolve("there"), ElementsAre("1.2.3.4"));
  EXPECT_EQ(server.questions.size(), 2u);

  network.type = kNetworkLan;
  for (size_t questions = 3; questions <= 4; ++questions) {
    EXPECT_THAT(resolve("here"), ElementsAre("1.2.3.4"));
    EXPECT_EQ(server.questions.size(), questions);
  }
}

}  // namespace
}  // namespace vocta::rtc
