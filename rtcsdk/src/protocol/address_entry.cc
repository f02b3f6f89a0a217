/*
 * Turns socket addresses into entries and back. Text is made by way of toSocketAddress, so an
 * entry that it can't convert is written as empty text.
 */
#include "protocol/address_entry.h"

#include <arpa/inet.h>

#include "common/formats/split_string.h"

namespace vocta::rtc {

AddressEntry AddressEntry::fromSocketAddress(const SocketAddress& address) {
  std::string ip = address.addressText();
  if (ip == "0.0.0.0" || ip == "::") ip.clear();
  return {.ip = std::move(ip), .ports = {address.port()}};
}

SocketAddress AddressEntry::toSocketAddress() const {
  const SocketAddress address = SocketAddress::fromText(ip, ports.empty() ? 0 : ports.front());
  in6_addr parsed;
  // inet_pton accepts no zone, so "fe80::1%eth0" ends up without a family, and formatAddressEntry
  // returns an empty text for it.
  if (address.family() == AF_INET6 && inet_pton(AF_INET6, ip.c_str(), &parsed) != 1) return {};
  return address;
}

std::string formatAddressEntry(const AddressEntry& entry) {
  const SocketAddress address = entry.toSocketAddress();
  return address.family() == AF_UNSPEC ? "" : address.text();
}

std::string joinAddressList(const AddressList& list, std::string_view separator) {
  return joinStrings(list, separator, formatAddressEntry);
}

}  // namespace vocta::rtc
