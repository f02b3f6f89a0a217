#include <gmock/gmock.h>

#include "call_engine/directory/vocs_server_list.h"
#include "call_engine/directory/vos_server_list.h"
#include "common/clock.h"

namespace vocta::rtc {
namespace {

using ::testing::AllOf;
using ::testing::EndsWith;
using ::testing::StartsWith;

uint64_t g_nowMs;

class ServerListsTest : public ::testing::Test {
 protected:
  ServerListsTest() {
    g_nowMs = 100000;
    setSteadyClock([] { return g_nowMs; });
  }
  ~ServerListsTest() override { setSteadyClock(nullptr); }

  static std::string select(VocsServerList& list, bool wantIpv4 = true) {
    SocketAddress address;
    return list.select(wantIpv4, address) ? address.text() : "";
  }
  static std::string select(VosServerList& list, bool preferIpv4 = true) {
    SocketAddress address;
    std::string ticket;
    return list.select(preferIpv4, address, ticket) ? address.text() + " " + ticket : "";
  }
  static SocketAddress at(const char* ip, uint16_t port) { return SocketAddress::fromText(ip, port); }
};

TEST_F(ServerListsTest, DirectoryServersComeInThreesOnEveryPortAndWithTwins) {
  VocsServerList list;
  EXPECT_EQ(list.availableCount(), 18u);
  list.setAddresses({"10.0.0.1", "not an address", "10.0.0.1"});
  EXPECT_EQ(list.availableCount(), 18u);
  EXPECT_EQ(select(list), "10.0.0.1:8000");
  EXPECT_EQ(select(list, false), "64:ff9b::a00:1:8000");

  list.setAddresses({"1.1.1.1", "1.1.1.2", "1.1.1.3", "1.1.1.4", "1.1.1.5"});
  for (const char* port : {":8000", ":1080", ":25000"}) {
    for (int i = 0; i < 3; ++i) EXPECT_THAT(select(list), AllOf(StartsWith("1.1.1."), EndsWith(port)));
  }
  EXPECT_EQ(select(list), "");
}

TEST_F(ServerListsTest, ARefusingDirectoryServerIsLeftAloneForLongerEachTime) {
  VocsServerList list;
  list.clear();
  list.setEndpoints({{"10.0.0.1", 8000}});
  const SocketAddress server = at("10.0.0.1", 8000);
  for (uint32_t backOffMs : {4000, 8000, 16000, 30000, 30000}) {
    ASSERT_EQ(select(list), "10.0.0.1:8000") << backOffMs;
    list.reportResult(server, 7);
    g_nowMs += backOffMs;
    EXPECT_EQ(select(list), "");
    ++g_nowMs;
  }
  select(list);
  list.reportSuccess(server);
  select(list);
  list.reportResult(server, -1);
  g_nowMs += 4001;
  EXPECT_EQ(select(list), "10.0.0.1:8000");
}

TEST_F(ServerListsTest, ASilentDirectoryServerMayBeAskedAgainAtOnce) {
  VocsServerList list;
  list.clear();
  list.setEndpoints({{"10.0.0.1", 8000}, {"10.0.0.2", 8000}});
  select(list);
  g_nowMs += 1;
  select(list);
  g_nowMs += 1999;
  EXPECT_EQ(list.collectTimeouts(2000), (std::vector{at("10.0.0.1", 8000)}));
  EXPECT_EQ(select(list), "10.0.0.1:8000");
}

TEST_F(ServerListsTest, MediaServersKeepTheOrderOfTheirAnswer) {
  VosServerList list;
  list.add({{"10.0.0.1", 1, "a"}, {"10.0.0.2", 2, "b"}, {"0.0.0.0", 3, ""}});
  EXPECT_EQ(select(list), "10.0.0.1:1 a");
  list.add({{"10.0.0.3", 3, "c"}, {"10.0.0.1", 1, "a"}});  // the first is in use
  EXPECT_EQ(select(list), "10.0.0.3:3 c");
  EXPECT_EQ(select(list), "10.0.0.2:2 b");
  EXPECT_EQ(select(list), "");
}

TEST_F(ServerListsTest, AMediaServerThatFailedWaitsForTheDirectoryToNameItAgain) {
  VosServerList list;
  list.add({{"10.0.0.1", 1, "old"}});
  select(list);
  list.reportFailure(at("10.0.0.1", 1), VosServerList::kJoinFailed);
  EXPECT_EQ(select(list), "");
  list.add({{"10.0.0.1", 1, "new"}});
  EXPECT_EQ(select(list), "10.0.0.1:1 new");

  g_nowMs += 10;
  list.reportFailure(at("10.0.0.1", 1), VosServerList::kNetworkDown);
  EXPECT_EQ(select(list), "10.0.0.1:1 new");
}

TEST_F(ServerListsTest, OnIpv6OnlyNetworksMediaServersAreReachedThroughNat64) {
  VosServerList list;
  list.add({{"10.0.0.1", 4001, "t"}});
  EXPECT_EQ(select(list, false), "64:ff9b::a00:1:4001 t");
  const SocketAddress way = at("64:ff9b::a00:1", 4001);
  EXPECT_TRUE(list.isInUse(way));
  EXPECT_FALSE(list.checkJoinTimeout(way, 2000));
  g_nowMs += 2000;
  EXPECT_TRUE(list.checkJoinTimeout(way, 2000));
  EXPECT_FALSE(list.checkJoinTimeout(way, 2000));
}

}  // namespace
}  // namespace vocta::rtc
