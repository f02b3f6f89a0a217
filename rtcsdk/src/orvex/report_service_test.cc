/*
 * Runs a real ReportService against a collector on loopback, on clocks that move when a test says
 * so. The fixture gives the engine a factory that reads `servers` when it runs, and the tests rely
 * on that being at the first service() call: `servers`, and where needed the cache, are set before
 * it. A report then goes to the collector, which acknowledges it unless silenced, and countAfter()
 * moves time and lets both sides work.
 */
#include "orvex/report_service.h"

#include <event2/event.h>
#include <gmock/gmock.h>

#include "common/clock.h"
#include "common/formats/test_hex.h"
#include "common/test_log.h"
#include "context/cache_manager.h"
#include "context/test_context.h"
#include "network/nat64.h"
#include "network/network_monitor.h"
#include "network/test_dns_server.h"
#include "network/test_loop.h"
#include "orvex/call_reporter.h"
#include "testing/local_servers/report_collector.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::SizeIs;

constexpr uint8_t kReport[] = {1, 2, 3};

class ReportServiceTest : public ::testing::Test {
 protected:
  // A kept report's age is measured on the wall clock, so that clock must move with advance(). The
  // setting outlasts the fixture, so the destructor takes it back.
  ReportServiceTest() {
    letWallClockFollow(true);
    context->networkMonitor().update({.type = kNetworkLan});
  }
  ~ReportServiceTest() override { letWallClockFollow(false); }

  CallServices services() {
    CallServices services;
    services.reportService = [this](RtcContext& engine) {
      return std::make_unique<ReportService>(engine, servers);
    };
    return services;
  }
  ReportService& service() { return static_cast<ReportService&>(*context->getReportService()); }

  // How many datagrams the collector has after that time.
  size_t countAfter(uint32_t seconds) {
    // Round zero moves no time and just delivers what is under way, so countAfter(0) means "now".
    // The collector settles before the engine's loop runs, so that its acknowledgements can be
    // read in the same round.
    for (uint32_t second = 0; second <= seconds; ++second) {
      if (second) advance(context->networkEngine(), 1000, 1000);
      collector.settle();
      event_base_loop(context->networkEngine().eventBase(), EVLOOP_NONBLOCK);
    }
    return collector.count();
  }

  TestLog log;
  // Declared before `servers`, which reads its port, and before `context`, whose factory reads
  // `servers`. Reordering these members would read them before they are built.
  testing::ReportCollector collector;
  ReportServers servers{.addresses = {"127.0.0.1", "127.0.0.2"}, .port = collector.address().port()};
  TestContext context{services(), "app1"};
};

// Five retries follow the first transmission, at 5, 10, 15, 20 and 25 s. The time is
// little-endian: 00f15365 is 0x6553f100, or 1,700,000,000, and 19f15365 is 25 more. The sequence
// before it stays 1.
TEST_F(ReportServiceTest, ARatingGoesOutSixTimesToASilentServer) {
  const std::string record = "15e20f0ce20f1c1802533100180461707031150a18026f6b0000";
  collector.silence(true);
  EXPECT_EQ(CallReporter::reportRating(*context, "S1", 5, "ok"), 0);
  ASSERT_EQ(countAfter(60), 6u);
  const auto reports = collector.reports();
  // The datagrams tell the time: 1,700,000,000 s, and then 5 and 25 more.
  EXPECT_EQ(toHex(reports[0].datagram), "260002010100000000f15365" + record);
  EXPECT_EQ(toHex(reports[1].datagram), "260000010100000005f15365" + record);
  EXPECT_EQ(toHex(reports[5].datagram), "260000010100000019f15365" + record);
  EXPECT_EQ(service().pendingCount(), 0u);
  // Each datagram has 12 bytes of header and 26 of record; the 28 are the IPv4 and UDP headers, 20
  // + 8.
  EXPECT_EQ(service().sentBytes(), 6u * (38 + 28));
}

// Twenty seconds would hold four resends if the acknowledgement had not ended them.
TEST_F(ReportServiceTest, AnAcknowledgedReportIsNotSentAgain) {
  EXPECT_EQ(service().sendReport(kReport, 5), 0);
  EXPECT_EQ(countAfter(20), 1u);
  EXPECT_EQ(service().receivedBytes(), 12u + 28);
  service().logStats();
  EXPECT_THAT(log.take("[rs]"), ElementsAre("[rs] report stats: TX 1 N/A 0"));
}

// Both datagrams are 15 bytes long (0f00), 12 of header and 3 of report, and carry sequence 0, the
// mark of a report that isn't kept.
TEST_F(ReportServiceTest, ReportsWithoutRetriesAndOn2GAreNotKept) {
  service().sendReport(kReport, 0);
  context->networkMonitor().update({.type = kNetwork2G});
  service().sendReport(kReport, 5);
  ASSERT_EQ(countAfter(0), 2u);
  for (const auto& report : collector.reports())
    EXPECT_EQ(toHex(report.datagram).substr(0, 16), "0f00020000000000");
  EXPECT_EQ(service().sendReport({}, 5), -2);
}

// The 101st report still goes out once, but unnumbered. The hundred kept ones are each sent again
// once, which makes 201, and then leave room. The next gets number 101, so the unkept one used
// none up.
TEST_F(ReportServiceTest, AtMostAHundredWait) {
  collector.silence(true);
  for (int i = 0; i < 101; ++i) service().sendReport(kReport, 1);
  EXPECT_THAT(log.take("[rs]"), ElementsAre("[rs] too many report items: 100"));
  ASSERT_EQ(countAfter(0), 101u);
  EXPECT_FALSE(collector.reports().back().header.ackRequested);
  EXPECT_EQ(countAfter(10), 201u);
  service().sendReport(kReport, 1);
  countAfter(0);
  EXPECT_EQ(collector.reports().back().header.sequence, 101u);
}

// Transmissions at 0, 5, ... 3595 s make 720; at 3600 s the report is dropped instead of sent. The
// second report seems to come from the future once the clock is set back, and is dropped without a
// resend.
TEST_F(ReportServiceTest, UnlimitedRetriesEndAfterAnHourOrWhenTheClockIsSetBack) {
  collector.silence(true);
  service().sendReport(kReport, -1);
  EXPECT_EQ(countAfter(3700), 720u);
  service().sendReport(kReport, -1);
  setWallClock([] { return uint64_t{1}; });
  EXPECT_EQ(countAfter(10), 721u);
  EXPECT_EQ(service().pendingCount(), 0u);
}

TEST_F(ReportServiceTest, OnlyAWholeAcknowledgementOfTheServerCounts) {
  udp_server server(context->networkEngine()), stranger(context->networkEngine());
  SocketAddress client;
  server.open(
      [&](udp_server&, const SocketAddress& sender, Unpacker&, uint16_t, uint16_t) { client = sender; });
  stranger.open({});
  servers.port = server.localPort();
  service().sendReport(kReport, 5);
  ASSERT_TRUE(runUntil(context->networkEngine(), [&] { return client.port(); }));
  // Twelve bytes: the length 12, then sequence 1, both little-endian. The stranger sends the same
  // bytes from another port, and the cut one states its true length of 11, so each is turned down
  // for one reason alone.
  const uint8_t whole[] = {12, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0};
  const uint8_t cut[] = {11, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0};
  stranger.send_buffer(client, whole);
  server.send_buffer(client, cut);
  countAfter(0);
  EXPECT_EQ(service().pendingCount(), 1u);
  EXPECT_THAT(log.take("too short"), SizeIs(1));
  server.send_buffer(client, whole);
  countAfter(0);
  EXPECT_EQ(service().pendingCount(), 0u);
}

// Cached addresses are found by the network's bssid and then by host.
TEST_F(ReportServiceTest, TheHostsOwnAddressComesBeforeTheBuiltInOnes) {
  context->networkMonitor().update({.type = kNetworkWifi, .bssid = "home"});
  context->cacheManager().document().dnsList2["home"]["reports.test"].ipList = {"127.0.0.1", "127.0.0.2"};
  servers.host = "reports.test";
  servers.addresses = {"127.0.0.3"};
  EXPECT_EQ(service().sendReport(kReport, 0), 0);
  EXPECT_EQ(countAfter(0), 1u);
}

// Twenty seconds are four resend rounds, more than the two retries. The report still arrives
// later, so rounds without an address use no retries up.
TEST_F(ReportServiceTest, ReportsWaitForTheHostsAddress) {
  TestDnsServer dns(context->networkEngine());
  context->networkMonitor().update({.nameServers = {dns.text}, .type = kNetworkLan});
  servers = {.host = "reports.test", .port = collector.address().port()};
  EXPECT_EQ(service().sendReport(kReport, 2), -4);
  EXPECT_EQ(countAfter(20), 0u);
  dns.hosts = {{"reports.test", {"127.0.0.1"}}};
  EXPECT_EQ(countAfter(10), 1u);
  EXPECT_EQ(service().pendingCount(), 0u);
}

// With just an IPv6 address and a NAT64 prefix, the first report heads for a translated address
// and misses the collector. The count of one is the second report, sent after the socket followed
// the change.
TEST_F(ReportServiceTest, ReportsFollowTheUserToAnotherNetwork) {
  NetworkMonitor& monitor = context->networkMonitor();
  monitor.update({.localIpv6 = "2001:db8::2", .type = kNetworkWifi});
  monitor.learnNat64Prefix("2001:db8:64::1");
  service().sendReport(kReport, 0);
  monitor.update({.localIpv4 = "10.0.0.2", .gatewayIpv4 = "10.0.0.1", .type = kNetworkWifi});
  EXPECT_EQ(service().sendReport(kReport, 0), 0);
  EXPECT_EQ(countAfter(0), 1u);
}

TEST_F(ReportServiceTest, ReportsFollowTheUserFromOneIpv6OnlyNetworkToAnother) {
  TestDnsServer dns(context->networkEngine());
  // The names must be in place before the update, which starts the lookups. Both networks are
  // IPv6-only, so the second change has to be noticed without a change of family.
  const auto enter = [&](const char* ownAddress, const std::string& prefix) {
    dns.hosts = {{"ipv4only.arpa", {prefix + "192.0.0.170"}}, {"reports.test", {prefix + "127.0.0.1"}}};
    context->networkMonitor().update(
        {.localIpv6 = ownAddress, .nameServers = {dns.text}, .type = kNetworkWifi});
    countAfter(1);
  };
  servers.host = "reports.test";
  service();
  enter("2001:db8:1::2", "2001:db8:64::");
  enter("2001:db8:2::2", "::ffff:");  // which leads to the collector
  EXPECT_EQ(service().sendReport(kReport, 0), 0);
  EXPECT_EQ(countAfter(0), 1u);
}

TEST_F(ReportServiceTest, AnAddressOfAnotherNetworkIsPassedOver) {
  NetworkMonitor& monitor = context->networkMonitor();
  monitor.update({.localIpv6 = "2001:db8::2", .type = kNetworkWifi, .bssid = "work"});
  auto& known = context->cacheManager().document().dnsList2;
  known["work"]["reports.test"].ipList = {"2001:db8:64::7f00:1"};
  servers.host = "reports.test";
  service();
  const NetworkInfo home = {
      .localIpv4 = "10.0.0.2", .gatewayIpv4 = "10.0.0.1", .type = kNetworkWifi, .bssid = "home"};
  monitor.update(home);
  EXPECT_EQ(service().sendReport(kReport, 0), 0);
  EXPECT_EQ(countAfter(0), 1u);

  // Without a built-in address the host is looked up again.
  known["home"]["reports.test"].ipList = {"127.0.0.1"};
  monitor.update({.localIpv6 = "2001:db8::2", .type = kNetworkWifi, .bssid = "work"});
  ReportService hostOnly(*context, {.host = "reports.test", .port = servers.port});
  monitor.update(home);
  EXPECT_EQ(hostOnly.sendReport(kReport, 0), 0);
  EXPECT_EQ(countAfter(0), 2u);
}

// An empty configuration can't improve, whereas ::1 may come into reach on another network, so
// just the latter is worth keeping.
TEST_F(ReportServiceTest, WithoutAServerNothingIsKeptButOneOutOfReachIsTriedAgain) {
  ReportService nowhere(*context, {});
  EXPECT_EQ(nowhere.sendReport(kReport, 5), -4);
  EXPECT_EQ(nowhere.pendingCount(), 0u);
  ReportService outOfReach(*context, {.addresses = {"::1"}});
  EXPECT_EQ(outOfReach.sendReport(kReport, 5), -4);
  EXPECT_EQ(outOfReach.pendingCount(), 1u);
}

TEST(ReportAddressTest, FollowsTheNetworksFamily) {
  const struct {
    const char* server;
    bool isIpv6Only;
    const char* reached;
  } kCases[] = {
      {"127.0.0.6", false, "127.0.0.6:8000"},
      {"127.0.0.6", true, "64:ff9b::7f00:6:8000"},
      {"64:ff9b::7f00:6", false, "127.0.0.6:8000"},
      {"::ffff:127.0.0.6", false, "127.0.0.6:8000"},
      {"::1", true, "::1:8000"},
      {"::1", false, "none"},
      {"a.name", true, "none"},
  };
  for (const auto& [server, isIpv6Only, reached] : kCases) {
    const auto address = reachableInFamily(SocketAddress::fromText(server, 8000), isIpv6Only);
    EXPECT_EQ(address ? address->text() : "none", reached) << server;
  }
}

}  // namespace
}  // namespace vocta::rtc
