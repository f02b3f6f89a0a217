/*
 * Tests the host functions against the real machine and against the simulated one. The tests of
 * the real host share a fixture that takes the simulation's variable out of the environment and
 * puts it back afterwards. Both kinds expect the simulation to be on when they start.
 */
#include "platform/host.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <net/route.h>
#include <netinet/in.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <bit>
#include <chrono>
#include <filesystem>
#include <thread>

#include "platform/simulated_host.h"

namespace host {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::Field;

// These only ask the real host; they send nothing.
class RealHostTest : public testing::Test {
 protected:
  RealHostTest() { unsetenv(kSimulatedHostVariable); }
  ~RealHostTest() override { setenv(kSimulatedHostVariable, m_simulatedHome.c_str(), 1); }

  // Read before the constructor's body removes the variable, since members are initialised first.
  // The variable must be set by then, as a string can't be made from null.
  const std::string m_simulatedHome = std::getenv(kSimulatedHostVariable);
};

sockaddr ipv4(const char* text) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  inet_pton(AF_INET, text, &address.sin_addr);
  // The cast compiles only because both structures have the same size.
  return std::bit_cast<sockaddr>(address);
}

uint32_t reachabilityOf(const char* address) { return reachability(ipv4(address)); }

TEST_F(RealHostTest, KnowsItsInterfacesAndRoutes) {
  const Network network = host::network();
  EXPECT_THAT(network.addresses, Contains(AllOf(Field(&InterfaceAddress::interface, "lo"),
                                                Field(&InterfaceAddress::address, "127.0.0.1"))));
  EXPECT_EQ(network.reachability, reachabilityOf("0.0.0.0"));
  // A machine without a default route is fine too, so this part depends on there being one.
  if (!network.defaultRoutes.empty()) {
    EXPECT_EQ(network.reachability, kFlagReachable);
    EXPECT_EQ(network.defaultRoutes.front().interface, "en0");
  }
  EXPECT_EQ(reachabilityOf("127.0.0.1"), kFlagReachable | kFlagIsDirect);
}

// In a network of its own, which starts with everything down.
TEST_F(RealHostTest, SeesTheNetworkChange) {
  bool isAllowed = false, wasQuiet = false, hasChanged = false;
  uint32_t withoutRoute = 0, withRoute = 0;
  // `unshare` moves only the calling thread to the new network, so a thread of its own keeps the
  // rest of the process where it was. It is joined at once, and the results are checked after
  // that.
  std::thread([&] {
    isAllowed = unshare(CLONE_NEWNET) == 0;
    if (!isAllowed) return;
    const int watch = watchNetwork();
    // Nothing may be waiting before the change, or the later reading would prove nothing.
    wasQuiet = !takeNetworkChanges(watch);
    const int control = socket(AF_INET, SOCK_DGRAM, 0);
    ifreq request{.ifr_ifrn = {"lo"}, .ifr_ifru = {}};
    // Bringing up the loopback interface is the change that the watch must report.
    request.ifr_flags = IFF_UP;
    ioctl(control, SIOCSIFFLAGS, &request);
    pollfd readable{.fd = watch, .events = POLLIN, .revents = 0};
    poll(&readable, 1, 10'000);
    hasChanged = takeNetworkChanges(watch);

    // Asked before and after the route is added, so that only the route can explain the
    // difference.
    withoutRoute = reachabilityOf("192.0.2.7");
    char interface[] = "lo";
    rtentry route{};
    route.rt_dst = ipv4("192.0.2.0");
    route.rt_genmask = ipv4("255.255.255.0");
    route.rt_flags = RTF_UP;
    route.rt_dev = interface;
    ioctl(control, SIOCADDRT, &route);
    withRoute = reachabilityOf("192.0.2.7");
    close(control);
    close(watch);
  }).join();
  // Skipping returns from the function it is in, so it has to be done here and not in the thread's
  // lambda.
  if (!isAllowed) GTEST_SKIP() << "no right to a network of its own";
  EXPECT_TRUE(wasQuiet);
  EXPECT_TRUE(hasChanged);
  EXPECT_EQ(withoutRoute, 0u);
  EXPECT_EQ(withRoute, kFlagReachable);
}

TEST_F(RealHostTest, SeesWhatTheProcessComputes) {
  const auto start = std::chrono::steady_clock::now();
  CpuMeter meter;
  // `clock` counts processor time, so the loop computes for 50 ms however long that takes.
  const clock_t end = std::clock() + CLOCKS_PER_SEC / 20;
  while (std::clock() < end) {
  }
  const CpuMeter::Load load = meter.read();
  // A busy machine takes longer for those 50 ms.
  const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start;
  // Asks for 45 of the 50 ms, to leave room for coarse clocks. If 0.05 s passed, the load must be
  // at least 9000; if 0.1 s, 4500.
  EXPECT_GE(load.process, static_cast<int>(10'000 * 0.045 / passed.count()));
  EXPECT_GT(load.system, 0);
  EXPECT_LE(load.system, 10'000);
}

TEST_F(RealHostTest, MakesTheCachesDirectoryAndItsNeighbour) {
  setenv("XDG_CACHE_HOME", (m_simulatedHome + "/new/Caches").c_str(), 1);
  EXPECT_EQ(cachesDirectory(), m_simulatedHome + "/new/Caches");
  EXPECT_TRUE(std::filesystem::is_directory(m_simulatedHome + "/new/Logs"));
}

TEST(SimulatedHostTest, NamesNobodyToSendToAndHasAHomeOfItsOwn) {
  EXPECT_EQ(network().reachability, kFlagReachable);
  EXPECT_TRUE(network().defaultRoutes.empty());
  EXPECT_TRUE(network().nameServers.empty());
  EXPECT_THAT(cachesDirectory(), testing::HasSubstr("rtc-home-"));
  EXPECT_EQ(CpuMeter().read().system, 0);
  simulateLoad(9000);
  // A simulated load is reported as it stands, so a new meter needs no time to pass between
  // readings.
  EXPECT_EQ(CpuMeter().read().system, 9000);
}

}  // namespace
}  // namespace host
