#include "common/socket_address.h"

#include <gtest/gtest.h>

namespace vocta::rtc {
namespace {

TEST(SocketAddressTest, ReadsNumericAddressesOnly) {
  const struct {
    const char* text;
    int family;
    const char* shown;
  } cases[] = {
      {"192.168.1.20", AF_INET, "192.168.1.20:8000"},
      {"2001:db8::1", AF_INET6, "2001:db8::1:8000"},
      {"0.0.0.0", AF_UNSPEC, ":0"},
      {"1.2.3", AF_UNSPEC, ":0"},
      {"vos.example.com", AF_UNSPEC, ":0"},
      {"", AF_UNSPEC, ":0"},
  };
  for (const auto& [text, family, shown] : cases) {
    const SocketAddress address = SocketAddress::fromText(text, 8000);
    EXPECT_EQ(address.family(), family) << text;
    EXPECT_EQ(address.text(), shown);
    EXPECT_EQ(address.length() == 0, family == AF_UNSPEC) << text;
  }
}

TEST(SocketAddressTest, ComparesAddressAndPort) {
  const SocketAddress address = SocketAddress::fromText("10.0.0.1", 80);
  EXPECT_EQ(address, SocketAddress::fromText("10.0.0.1", 80));
  EXPECT_FALSE(address == SocketAddress::fromText("10.0.0.1", 81));
  EXPECT_FALSE(address == SocketAddress::fromText("10.0.0.2", 80));
  EXPECT_FALSE(address == SocketAddress());
}

}  // namespace
}  // namespace vocta::rtc
