#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "common/formats/packet.h"
#include "protocol/address_entry.h"

// What a client and the directory servers say to each other. Each question exists in two forms: one with IPv4
// addresses, and one for clients whose network speaks IPv6 alone.
namespace vocta::rtc {

constexpr uint16_t kDirectoryService = 0;

// The octets in the order in which they are written: 127.0.0.1 is {127, 0, 0, 1}.
using Ipv4Octets = std::array<uint8_t, 4>;

// Asks for any media servers, without a channel.
template <uint16_t kUri>
struct VocsVosListQuestion : Message<VocsVosListQuestion<kUri>, kDirectoryService, kUri> {
  std::string appId;

  static auto fields(auto& m) { return std::tie(m.appId); }
};
using VocsVosListRequest = VocsVosListQuestion<28>;
using VocsVosListV6Request = VocsVosListQuestion<38>;

struct VosAddress {
  Ipv4Octets ip{};
  uint16_t port = 0;

  static auto fields(auto& m) { return std::tie(m.ip, m.port); }
};

struct VocsVosListResponse : Message<VocsVosListResponse, kDirectoryService, 29> {
  uint32_t code = 0;
  std::vector<VosAddress> servers;

  static auto fields(auto& m) { return std::tie(m.code, m.servers); }
};

struct VocsVosListV6Response : Message<VocsVosListV6Response, kDirectoryService, 39> {
  uint32_t code = 0;
  std::vector<AddressEntry> servers;

  static auto fields(auto& m) { return std::tie(m.code, m.servers); }
};

// Asks for the media servers of a channel, and enters it.
template <uint16_t kUri>
struct VocsCreateChannelQuestion : Message<VocsCreateChannelQuestion<kUri>, kDirectoryService, kUri> {
  uint64_t clientTs = 0;  // wall clock, ms
  std::string key;        // the channel key, or the application id when there is none
  std::string channelName;
  std::string info;
  std::map<std::string, std::string> details;
  uint32_t uid = 0;  // 0 asks the server to choose

  static auto fields(auto& m) { return std::tie(m.clientTs, m.key, m.channelName, m.info, m.details, m.uid); }
};
using VocsCreateChannelRequest = VocsCreateChannelQuestion<36>;
using VocsCreateChannelV6Request = VocsCreateChannelQuestion<40>;

// A media server, and the ticket that its login asks for. `Ip` is Ipv4Octets, or a string of 4 or 16 bytes.
template <class Ip>
struct VosTicket {
  uint16_t reserved = 0;
  Ip ip{};
  uint16_t port = 0;
  std::string ticket;

  static auto fields(auto& m) { return std::tie(m.reserved, m.ip, m.port, m.ticket); }
};

template <uint16_t kUri, class Ip>
struct VocsCreateChannelAnswer : Message<VocsCreateChannelAnswer<kUri, Ip>, kDirectoryService, kUri> {
  uint32_t code = 0;
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint64_t serverTs = 0;  // the server's clock, ms
  std::string spare;
  std::vector<VosTicket<Ip>> servers;
  std::map<std::string, std::string> details;

  static auto fields(auto& m) {
    return std::tie(m.code, m.cid, m.uid, m.serverTs, m.spare, m.servers, m.details);
  }
};
using VocsCreateChannelResponse = VocsCreateChannelAnswer<37, Ipv4Octets>;
using VocsCreateChannelV6Response = VocsCreateChannelAnswer<41, std::string>;

}  // namespace vocta::rtc
