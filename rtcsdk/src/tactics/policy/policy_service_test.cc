/*
 * Runs the service in a real engine against a local policy server, with a temporary directory for
 * the cache file. A test puts files on the server, starts an engine, waits for the log to show the
 * answers, and then looks at the parameters, the stored policy and the requests. Starting an
 * engine again in the same directory shows what the cache has kept. The tests at the end need no
 * engine: they check the file form, the search in an index and the server's address.
 */
#include "tactics/policy/policy_service.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>

#include "common/formats/test_hex.h"
#include "common/test_log.h"
#include "context/cache_manager.h"
#include "context/join_channel_command.h"
#include "context/test_context.h"
#include "network/network_monitor.h"
#include "network/test_dns_server.h"
#include "network/test_loop.h"
#include "tactics/policy/policy_file.h"
#include "testing/local_servers/policy_server.h"

namespace vocta::rtc {
namespace {

using ::testing::Contains;
using ::testing::Field;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::UnorderedElementsAre;
using Request = testing::PolicyServer::Request;

constexpr const char* kIndex = "/profile/policy/deviceType/index.apf";
constexpr const char* kGlobal = "/profile/policy/global/default.apf";
// The number is policyVendorKey("app1"), for the application that startEngine names.
constexpr const char* kVendor = "/profile/policy/vendor/2647952036134096262.apf";
constexpr const char* kVersion = "/profile/policy/version/1.7.4.apf";

// The file has version 1, and a text whose length takes two bytes.
std::string policyFile(const std::string& json) {
  const std::string packed = packPolicy(json);
  // The length is written as a varint, low seven bits first: 200 becomes the bytes 0xC8 and 0x01.
  // The zero at the end closes the Thrift structure.
  return fromHex("150218") + static_cast<char>(packed.size() | 0x80) + static_cast<char>(packed.size() >> 7) +
         packed + '\0';
}

class PolicyServiceTest : public ::testing::Test {
 protected:
  PolicyServiceTest() {
    // mkdtemp writes the final name over the X's in `directory` itself.
    EXPECT_TRUE(mkdtemp(directory.data()));
    letWallClockFollow(true);
  }
  ~PolicyServiceTest() override {
    // The engine goes first, since it works in the directory that is removed below.
    context.reset();
    letWallClockFollow(false);
    std::filesystem::remove_all(directory);
  }

  // A second call acts like a restart of the application: the new engine finds the cache file of
  // the old one. The engine gets its directory before the call context is made, because the
  // service reads the cache as soon as it exists.
  void startEngine() {
    CallServices services;
    services.policyService = [this](CallContext& call) {
      return std::make_unique<PolicyService>(call, address);
    };
    context.reset();
    context.emplace(services, "app1");
    engine().networkMonitor().update({.type = kNetworkLan});
    engine().start(directory, directory);
    engine().resetTaskContext(std::make_unique<CallContext>(engine(), directory));
  }
  RtcContext& engine() { return **context; }
  CallContext& call() { return *engine().getTaskContext(); }
  int32_t reportLevel() { return call().parameters().session.reportLevel(); }
  std::string storedPolicy() {
    return unpackPolicy(engine().cacheManager().document().policy.params).value_or("");
  }

  // Counts the lines for good and for failed answers, as both contain "received". Taking the lines
  // removes them, so the sum is kept across the polls, and a later look for "[ps] starting" finds
  // only new rounds.
  void awaitAnswers(size_t count) {
    size_t answers = 0;
    ASSERT_TRUE(runUntil(engine().networkEngine(), [&] {
      for (const std::string& line : log.take("[ps]")) answers += line.find("received") != line.npos;
      return answers >= count;
    }));
  }
  void wait(uint32_t seconds) { advance(engine().networkEngine(), seconds * 1000, seconds * 1000); }

  TestLog log;
  testing::PolicyServer server;
  PolicyServerAddress address{.host = "policy.test", .address = "127.0.0.1", .port = server.port()};
  std::string directory = ::testing::TempDir() + "policyXXXXXX";
  std::optional<TestContext> context;
};

TEST_F(PolicyServiceTest, APolicyIsFetchedOnceAndHoldsForADay) {
  // These fixed bytes hold the file form steady without the help of packPolicy. Their text is
  // 0x31, or 49, bytes long, so its length takes a single byte.
  server.serve(kGlobal,
               fromHex("1502183122c6f10c1094951191165511777094969509e8688c0b7070138c711077927570d39513771197"
                       "0be8686bf25f5a634f54c400"));
  startEngine();
  awaitAnswers(4);
  const auto asked = [](const char* path) {
    return ::testing::AllOf(Field(&Request::path, path), Field(&Request::host, "policy.test"));
  };
  EXPECT_THAT(server.takeRequests(),
              UnorderedElementsAre(asked(kIndex), asked(kGlobal), asked(kVendor), asked(kVersion)));
  EXPECT_EQ(reportLevel(), 40);
  // The global policy has version 3. The server has no file for the other three, and each of them
  // adds a 0.
  EXPECT_THAT(storedPolicy(), HasSubstr(R"("policyVersion":"3.0.0.0")"));

  startEngine();
  EXPECT_EQ(reportLevel(), 40);
  // Stays 400 seconds short of the day, so the restarted engine has no reason to fetch.
  wait(86'000);
  EXPECT_THAT(log.take("[ps] starting"), IsEmpty());

  // An expired policy is applied all the same, until the new one is there.
  context.reset();
  NetworkEngine clock;
  // Adds 1000 seconds to the 86,000 while no engine runs, which is past the 86,400 of a day.
  advance(clock, 1'000'000, 1'000'000);
  server.serve(kGlobal, policyFile(R"({"configVersion": 4, "rtc.report_level": 10})"));
  startEngine();
  EXPECT_EQ(reportLevel(), 40);
  awaitAnswers(4);
  EXPECT_EQ(reportLevel(), 10);

  // A policy that was stored while the clock was a year ahead doesn't hold, either.
  (*context)->cacheManager().document().policy.expired += 365 * 86400;
  server.serve(kGlobal, policyFile(R"({"configVersion": 5, "rtc.report_level": 20})"));
  startEngine();
  awaitAnswers(4);
  EXPECT_EQ(reportLevel(), 20);
}

TEST_F(PolicyServiceTest, TheIndexNamesTheDevicesFileAndHigherPrioritiesWin) {
  // The prefix "" fits any device, so its file is asked for; the name has a slash and a space to
  // show that both are encoded.
  server.serve(kIndex, policyFile(R"({"": "../a b.apf", "no such device": "other.apf"})"));
  server.serve(kGlobal,
               policyFile(R"({"configVersion": 1, "rtc.netob": {"version": "all", "tolvar": [1]}})"));
  server.serve("/profile/policy/deviceType/..%2Fa%20b.apf",
               policyFile(R"({"configVersion": 2, "rtc.report_level": 30})"));
  server.serve(kVendor, policyFile("no JSON"));
  server.serve(kVersion,
               policyFile(R"({"configVersion": 4, "rtc.report_level": 0, "rtc.netob": {"tolvar": [2]}})"));
  startEngine();
  // The fifth answer is the device's policy, which is only asked for after the index has come.
  awaitAnswers(5);
  // Only the request for the device's policy goes out without the host name, and so shows the
  // address.
  EXPECT_THAT(server.takeRequests(), Contains(Field(&Request::host, "127.0.0.1")).Times(1));
  // The version's 0 beats the device's 30, so a value of 0 counts as set.
  EXPECT_EQ(reportLevel(), 0);
  // "version" survives from the global policy because objects are merged, while the array [2]
  // replaces [1].
  EXPECT_EQ(call().parameters().network.netob().toString(), R"({"version":"all","tolvar":[2]})");
  EXPECT_THAT(storedPolicy(), HasSubstr(R"("policyVersion":"1.2.4")"));
}

TEST_F(PolicyServiceTest, APolicySetsNoFileAndNoKey) {
  server.serve(
      kVendor,
      policyFile(R"({"rtc.log_file": "x", "rtc.encryption.master_key": "k", "rtc.report_level": 40})"));
  startEngine();
  awaitAnswers(4);
  // The first pass checks the fetched policy and the second the one from the cache. Each restart
  // refuses the log file and the key again, hence two lines each time.
  for (int engines = 0; engines < 2; ++engines) {
    EXPECT_EQ(reportLevel(), 40);
    EXPECT_EQ(call().parameters().session.encryptionMasterKey(), "");
    startEngine();
    EXPECT_THAT(log.take("may not set"), SizeIs(2));
  }
}

TEST_F(PolicyServiceTest, AFailedRoundIsCompletedByTheNextOnAGoodNetwork) {
  server.serve(kGlobal, policyFile(R"({"rtc.report_level": 40})"));
  server.serve(kVendor, "", 500);
  // The file is sound at its start, but the spaces take it over the size limit. With the error 500
  // for the vendor, two of the four policies are missing.
  server.serve(kVersion, policyFile("{}") + std::string(kMaxPolicyFileSize, ' '));
  startEngine();
  awaitAnswers(4);
  EXPECT_EQ(storedPolicy(), "");

  server.serve(kGlobal, policyFile(R"({"rtc.report_level": 0})"));
  server.serve(kVendor, policyFile("{}"));
  // The timer fires on 4G too, but starts no round there.
  engine().networkMonitor().update({.type = kNetwork4G});
  wait(300);
  EXPECT_THAT(log.take("[ps] starting"), IsEmpty());
  engine().networkMonitor().update({.type = kNetworkLan});
  wait(300);
  awaitAnswers(4);
  EXPECT_EQ(storedPolicy(), "");
  // With three policies gathered, a 404 supplies the last one and completes the set.
  server.serve(kVersion, "", 404);
  wait(300);
  awaitAnswers(4);
  EXPECT_EQ(reportLevel(), 40) << "the first answer for a priority stays";
}

TEST_F(PolicyServiceTest, NothingIsAppliedInACall) {
  server.serve(kGlobal, policyFile(R"({"rtc.report_level": 40})"));
  startEngine();
  JoinChannelCommand request;
  request.channelKey = request.channelName = "room";
  call().joinChannel(request);
  // All four answers arrive during the call, so the policy is stored but not applied.
  awaitAnswers(4);
  call().leaveChannel();
  EXPECT_EQ(reportLevel(), 20);
  // 20 is the level without a policy. The timer set by the fetch applies the stored one after the
  // call.
  wait(300);
  EXPECT_EQ(reportLevel(), 40);
}

TEST_F(PolicyServiceTest, ALocalConfigurationHolds) {
  server.serve(kGlobal, policyFile(R"({"rtc.report_level": 40})"));
  std::ofstream(directory + "/voctasdk.json") << R"({"rtc.report_level": 10})";
  startEngine();
  awaitAnswers(4);
  EXPECT_EQ(reportLevel(), 10);
  // The first engine had a fetched policy, this one has a stored one; the local file wins over
  // both.
  startEngine();
  EXPECT_EQ(reportLevel(), 10);
}

TEST_F(PolicyServiceTest, TheHostsOwnAddressComesBeforeTheBuiltInOne) {
  // Keeps the fixture's own service quiet, so that the requests counted below come from the second
  // service.
  address = {};
  startEngine();
  engine().networkMonitor().update({.type = kNetworkWifi, .bssid = "home"});
  // The first cached address is the one the server is reached at; the address passed to the
  // service is a different one.
  engine().cacheManager().document().dnsList2["home"]["policy.test"].ipList = {"127.0.0.1", "127.0.0.2"};
  const PolicyService service(call(), {.host = "policy.test", .address = "127.0.0.3", .port = server.port()});
  awaitAnswers(4);
  EXPECT_THAT(server.takeRequests(), SizeIs(4));
}

TEST_F(PolicyServiceTest, AHostIsAskedSoonAfterItsAddressIsKnown) {
  address = {};
  startEngine();
  TestDnsServer dns(engine().networkEngine());
  engine().networkMonitor().update({.nameServers = {dns.text}, .type = kNetworkLan});
  const PolicyService service(call(), {.host = "policy.test", .port = server.port()});
  ASSERT_TRUE(runUntil(engine().networkEngine(), [&] { return dns.questions.size() == 1; }));
  dns.hosts = {{"policy.test", {"127.0.0.1"}}};
  // Far less than the 300 seconds of the retry, so the requests must come from the answer to the
  // lookup.
  wait(10);
  awaitAnswers(4);
  EXPECT_THAT(server.takeRequests(), SizeIs(4));
}

TEST_F(PolicyServiceTest, WithoutAServerNobodyIsAsked) {
  address = {};
  startEngine();
  // Not even "starting" is logged, as startFetch returns before that.
  EXPECT_THAT(log.take("[ps]"), IsEmpty());
}

TEST(PolicyFileTest, DamagedFilesAreNone) {
  const std::string sound = policyFile("{}");
  EXPECT_EQ(readPolicyFile(sound), "{}");
  // In order: an empty file, a text that claims 2,147,483,647 bytes, a document without a text,
  // one cut off within its text, and a text one byte over the limit of 65,536.
  for (const std::string& file : {std::string(), fromHex("150218ffffffff070000"), fromHex("150200"),
                                  sound.substr(0, sound.size() - 2), policyFile(std::string(65'537, ' '))})
    EXPECT_EQ(readPolicyFile(file), std::nullopt) << toHex(file);
}

TEST(PolicyFileTest, TheFirstOfTheLongestPrefixesNamesTheFile) {
  // "Book" occurs in the description but doesn't begin it. Of the two entries for "Mac" the first
  // is taken.
  EXPECT_EQ(findDevicePolicy(R"({"": "a", "Mac": "b", "Mac": "c", "Book": "d"})", "MacBook"), "b");
  // The longer prefix wins although its value is no text, so the answer is empty and not "a".
  EXPECT_EQ(findDevicePolicy(R"({"": "a", "Mac": 7})", "MacBook"), "");
  EXPECT_EQ(findDevicePolicy(R"(["a"])", "MacBook"), "");
  EXPECT_EQ(findDevicePolicy("{", "MacBook"), std::nullopt);
}

TEST(PolicyServerAddressTest, FollowsTheNetworksFamily) {
  EXPECT_EQ(PolicyServerAddress{.address = "127.0.0.9"}.authority(true), "[64:ff9b::7f00:9]:80");
  EXPECT_EQ(PolicyServerAddress{.address = "64:ff9b::7f00:9"}.authority(false), "127.0.0.9:80");
  // This IPv6 address holds no translated IPv4 address, so a network with IPv4 can't reach it.
  EXPECT_EQ(PolicyServerAddress{.address = "::1"}.authority(false), "");
}

}  // namespace
}  // namespace vocta::rtc
