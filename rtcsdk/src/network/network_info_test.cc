/*
 * Checks when a network counts as IPv6-only, how a host's report becomes a NetworkInfo, and how
 * reachability flags turn into a status. The provider tests share one sample host; those on
 * special cases copy it and alter a few parts, so a different result can be traced to them. The
 * last test asks the running system about loopback and therefore needs a machine that resolves
 * "localhost".
 */
#include "network/network_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "network/network_info_provider.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;

// The second row shows that a local IPv4 address without an IPv4 gateway isn't enough for IPv4. A
// link-local "fe80::2" alone doesn't make a network IPv6-only, and neither do the cellular and
// unknown types with a global IPv6 address.
TEST(NetworkInfoTest, IsIpv6OnlyWithoutAWholeIpv4Road) {
  struct {
    int32_t type;
    const char* localIpv4;
    const char* gatewayIpv4;
    const char* localIpv6;
    bool expected;
  } const networks[] = {
      {kNetworkWifi, "10.0.0.2", "10.0.0.1", "2001:db8::2", false},
      {kNetworkWifi, "10.0.0.2", "", "2001:db8::2", true},
      {kNetworkLan, "", "10.0.0.1", "3fff::2", true},
      {kNetworkWifi, "", "", "fe80::2", false},
      {kNetworkWifi, "", "", "", false},
      {kNetwork4G, "", "", "2001:db8::2", false},
      {kNetworkUnknown, "", "", "2001:db8::2", false},
  };
  for (const auto& network : networks) {
    NetworkInfo info;
    info.type = network.type;
    info.localIpv4 = network.localIpv4;
    info.gatewayIpv4 = network.gatewayIpv4;
    info.localIpv6 = network.localIpv6;
    EXPECT_EQ(info.isIpv6Only(), network.expected)
        << network.type << ' ' << network.localIpv4 << ' ' << network.gatewayIpv4 << ' ' << network.localIpv6;
  }
}

// The order matters: the route of "en1" stands before those of "en0", and "fe80::2" before the
// global address, so taking simply the first entry would fail the test below.
const host::Network kHost = {
    .reachability = host::kFlagReachable,
    .addresses = {{"lo0", "127.0.0.1"},
                  {"lo0", "::1"},
                  {"pdp_ip0", "100.64.0.2"},
                  {"en0", "192.168.1.2"},
                  {"en0", "fe80::2"},
                  {"en0", "2001:db8::2"},
                  {"en1", "10.0.0.2"}},
    .defaultRoutes = {{"en1", "10.0.0.1"}, {"en0", "192.168.1.1"}, {"en0", "fe80::1"}},
    .nameServers = {"192.168.1.1", "2001:db8::53"},
    .wifi = {.ssid = "home", .bssid = "02:00:00:00:00:01"},
};

TEST(NetworkInfoProviderTest, DescribesTheHost) {
  const NetworkInfo info = NetworkInfoProvider::describe(kHost);
  EXPECT_EQ(info.type, kNetworkWifi);
  EXPECT_EQ(info.localIpv4, "192.168.1.2");
  EXPECT_EQ(info.gatewayIpv4, "192.168.1.1");
  EXPECT_EQ(info.localIpv6, "2001:db8::2");
  EXPECT_EQ(info.gatewayIpv6, "fe80::1");
  EXPECT_THAT(info.localIpv6List, ElementsAre("fe80::2", "2001:db8::2"));
  // The network has a local IPv4 address and an IPv4 gateway, so the IPv6 name server is left out.
  EXPECT_THAT(info.nameServers, ElementsAre("192.168.1.1"));
  EXPECT_EQ(info.ssid, "home");
}

TEST(NetworkInfoProviderTest, AnIpv6OnlyHostAsksIpv6NameServers) {
  host::Network network = kHost;
  network.defaultRoutes = {{"en0", "fe80::1"}};
  EXPECT_THAT(NetworkInfoProvider::describe(network).nameServers, ElementsAre("2001:db8::53"));
}

TEST(NetworkInfoProviderTest, AnAssociationCountsWithoutReachability) {
  host::Network network = kHost;
  network.reachability = 0;
  EXPECT_EQ(NetworkInfoProvider::describe(network).type, kNetworkWifi);

  // Now neither reachability nor an association is left. The routes are still there, yet gateways
  // are filled in for Wi-Fi alone, and the local address comes from "pdp_ip0".
  network.wifi = {};
  const NetworkInfo info = NetworkInfoProvider::describe(network);
  EXPECT_EQ(info.type, kNetworkDisconnected);
  EXPECT_EQ(info.gatewayIpv4, "");
  EXPECT_EQ(info.localIpv4, "100.64.0.2");
}

// A required connection blocks reachability unless it comes up on traffic or on demand without
// intervention. The intervention flag alone, with no connection required, changes nothing.
TEST(VoctaReachabilityTest, ReadsTheFlags) {
  using namespace host;
  struct {
    uint32_t flags;
    ReachabilityStatus status;
  } const rows[] = {
      {0, kNotReachable},
      {kFlagConnectionOnTraffic, kNotReachable},
      {kFlagReachable, kReachable},
      {kFlagReachable | kFlagInterventionRequired, kReachable},
      {kFlagReachable | kFlagConnectionRequired, kNotReachable},
      {kFlagReachable | kFlagConnectionRequired | kFlagConnectionOnTraffic, kReachable},
      {kFlagReachable | kFlagConnectionRequired | kFlagConnectionOnDemand, kReachable},
      {kFlagReachable | kFlagConnectionRequired | kFlagConnectionOnDemand | kFlagInterventionRequired,
       kNotReachable},
  };
  for (const auto& row : rows) {
    EXPECT_EQ(VoctaReachability::networkStatusForFlags(row.flags), row.status) << std::hex << row.flags;
  }
  // The local Wi-Fi status also wants the direct flag.
  EXPECT_EQ(VoctaReachability::localWiFiStatusForFlags(kFlagReachable), kNotReachable);
  EXPECT_EQ(VoctaReachability::localWiFiStatusForFlags(kFlagReachable | kFlagIsDirect), kReachable);
}

TEST(VoctaReachabilityTest, ReachesThisHost) {
  const SocketAddress loopback = SocketAddress::fromText("127.0.0.1", 0);
  EXPECT_EQ(VoctaReachability::reachabilityWithAddress(loopback).currentReachabilityStatus(), kReachable);
  const auto byName = VoctaReachability::reachabilityWithHostName("localhost");
  // Stops the test here, since the next lines dereference the pointer.
  ASSERT_NE(byName, nullptr);
  EXPECT_EQ(byName->currentReachabilityStatus(), kReachable);
  EXPECT_FALSE(byName->connectionRequired());
}

}  // namespace
}  // namespace vocta::rtc
