/*
 * Feeds NetworkMonitor hand-made descriptions and answers its lookups from a DNS server on the
 * same engine. The fixture records both signals, and the server's list of questions shows how
 * often the monitor asked. Lookups and retries make progress while a test turns the loop, so
 * expectations about them follow runUntil or advance.
 */
#include "network/network_monitor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "network/test_dns_server.h"
#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::FieldsAre;

class NetworkMonitorTest : public ::testing::Test, public SlotOwner {
 protected:
  NetworkMonitorTest() {
    m_monitor.networkChanged.connect(this, [this](bool ipv6OnlyChanged, int32_t oldType, int32_t newType) {
      m_changes.emplace_back(ipv6OnlyChanged, oldType, newType);
    });
    m_monitor.nat64PrefixLearned.connect(this, [this] { ++m_learned; });
  }

  NetworkMonitor::Environment environment() {
    // Asks the test server whatever name servers the description holds, and for IPv6 addresses
    // alone.
    const auto resolveHost = [this](const void* owner, const std::string& host, DnsCallback callback) {
      return m_resolver.resolve(owner, std::move(callback), m_engine.eventBase(),
                                {.host = host, .nameServers = {m_dnsServer.text}, .family = AF_INET6});
    };
    return {.resolveHost = resolveHost,
            .onSystemChange = [](const NetworkInfo&) {},
            .nat64Host = "directory.test"};
  }

  // Both local addresses are fixed, so on Wi-Fi an empty gateway is what makes the network
  // IPv6-only.
  static NetworkInfo network(int32_t type, const std::string& gatewayIpv4) {
    NetworkInfo info;
    info.type = type;
    info.localIpv4 = "10.0.0.2";
    info.gatewayIpv4 = gatewayIpv4;
    info.localIpv6 = "2001:db8::2";
    return info;
  }

  // The monitor's constructor uses the engine, and its lookups use the server and the resolver, so
  // it is declared after them and destroyed before them.
  NetworkEngine m_engine;
  TestDnsServer m_dnsServer{m_engine};
  DnsResolver m_resolver;
  NetworkMonitor m_monitor{m_engine, environment()};
  std::vector<std::tuple<bool, int32_t, int32_t>> m_changes;
  int m_learned = 0;
};

TEST_F(NetworkMonitorTest, TellsOfChangedTypesAndFamilies) {
  // The result speaks of the IPv6-only state, which stays false here; the change of type is still
  // signalled.
  EXPECT_FALSE(m_monitor.update(network(kNetworkWifi, "10.0.0.1")));
  NetworkInfo renamed = network(kNetworkWifi, "10.0.0.1");
  renamed.ssid = "other";
  EXPECT_FALSE(m_monitor.update(renamed));
  EXPECT_EQ(m_monitor.info().ssid, "other");
  EXPECT_TRUE(m_monitor.update(network(kNetworkWifi, "")));
  // Cellular doesn't count as IPv6-only, so the state flips back and the result is true.
  EXPECT_TRUE(m_monitor.update(network(kNetwork4G, "")));
  EXPECT_THAT(m_changes, ElementsAre(FieldsAre(false, kNetworkUnknown, kNetworkWifi),
                                     FieldsAre(true, kNetworkWifi, kNetworkWifi),
                                     FieldsAre(true, kNetworkWifi, kNetwork4G)));
}

TEST_F(NetworkMonitorTest, LearnsTheNat64PrefixOfAnIpv6OnlyNetwork) {
  // The change of type also forgets a prefix that an earlier monitor in this process may have
  // left.
  m_monitor.update(network(kNetworkWifi, ""));
  // Failed lookups are repeated.
  ASSERT_TRUE(runUntil(m_engine, [&] { return m_dnsServer.questions.size() >= 2; }));
  EXPECT_EQ(NetworkMonitor::getNat64Prefix(), std::nullopt);
  advance(m_engine, 5000, 10);
  // The first failure is repeated at once and later ones after 1000 ms, so 5000 ms add about five
  // questions.
  EXPECT_LE(m_dnsServer.questions.size(), 8u);

  m_dnsServer.hosts["directory.test"] = {"2001:db8:64:ff9b:1:2:10.1.2.3", "2001:db8:ffff::10.1.2.3"};
  ASSERT_TRUE(runUntil(m_engine, [&] { return m_learned == 1; }));
  ASSERT_NE(NetworkMonitor::getNat64Prefix(), std::nullopt);
  EXPECT_THAT(*NetworkMonitor::getNat64Prefix(),
              ElementsAre(0x20, 1, 0x0d, 0xb8, 0, 0x64, 0xff, 0x9b, 0, 1, 0, 2));

  EXPECT_FALSE(m_monitor.learnNat64Prefix("1.2.3.4"));

  // The prefix belongs to the network, whatever address the host has there.
  const size_t questions = m_dnsServer.questions.size();
  // "2001:db8::3" shares its first eight bytes with "2001:db8::2", so no lookup follows;
  // "2001:db8:1::3" doesn't, and causes exactly one.
  NetworkInfo info = network(kNetworkWifi, "");
  info.localIpv6 = "2001:db8::3";
  m_monitor.update(info);
  info.localIpv6 = "2001:db8:1::3";
  m_monitor.update(info);
  EXPECT_NE(NetworkMonitor::getNat64Prefix(), std::nullopt);
  ASSERT_TRUE(runUntil(m_engine, [&] { return m_dnsServer.questions.size() > questions; }));
  advance(m_engine, 100, 10);
  EXPECT_EQ(m_dnsServer.questions.size(), questions + 1);
  // The same prefix came back, so listeners aren't told again.
  EXPECT_EQ(m_learned, 1);

  m_dnsServer.hosts["directory.test"] = {"2001:db8:ffff::10.1.2.3"};
  info.localIpv6 = "2001:db8:2::3";
  m_monitor.update(info);
  ASSERT_TRUE(runUntil(m_engine, [&] { return m_learned == 2; }));
  // With no answer left, the failed lookup on the renamed network drops the prefix learned before.
  m_dnsServer.hosts.clear();
  info.ssid = "other";
  m_monitor.update(info);
  EXPECT_TRUE(runUntil(m_engine, [&] { return !NetworkMonitor::getNat64Prefix(); }));
}

TEST_F(NetworkMonitorTest, StopsLookingOnOtherNetworks) {
  m_monitor.update(network(kNetworkWifi, ""));
  // The IPv4 gateway ends the IPv6-only state, which drops the running lookup and its retry; at
  // most the first question has gone out.
  m_monitor.update(network(kNetworkWifi, "10.0.0.1"));
  advance(m_engine, 10'000, 100);
  EXPECT_LE(m_dnsServer.questions.size(), 1u);
}

}  // namespace
}  // namespace vocta::rtc
