#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "common/socket_address.h"

namespace vocta::rtc {

// An address as text, perhaps with a "%" zone behind it, and the ports it answers on.
struct AddressEntry {
  std::string ip;
  std::vector<uint16_t> ports;

  // The entry has the address's one port. Its text is empty for an address of zeros, or without a family.
  static AddressEntry fromSocketAddress(const SocketAddress& address);
  // Returns the address with the first port, or with port 0 when there is none; it has no family when `ip` is
  // no address.
  SocketAddress toSocketAddress() const;

  auto operator<=>(const AddressEntry&) const = default;
  static auto fields(auto& m) { return std::tie(m.ip, m.ports); }
};
using AddressList = std::vector<AddressEntry>;

// Returns "ip:port", or an empty text when the entry holds no address.
std::string formatAddressEntry(const AddressEntry& entry);
std::string joinAddressList(const AddressList& list, std::string_view separator);

}  // namespace vocta::rtc
