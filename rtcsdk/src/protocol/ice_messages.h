#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "common/formats/packet.h"
#include "protocol/address_entry.h"
#include "protocol/vos_messages.h"

// How two clients find the direct way to each other: what they say to the ICE servers, which bring them
// together, and the probes that they send each other.
namespace vocta::rtc {

constexpr uint16_t kIceService = 200;
constexpr uint16_t kPeerProbeService = 201;

using IceOptions = std::map<uint32_t, std::string>;

struct IcePeerInfo {
  std::string peerId;
  uint32_t uid = 0;

  bool operator==(const IcePeerInfo&) const = default;
  static auto fields(auto& m) { return std::tie(m.peerId, m.uid); }
};
using IcePeerList = std::vector<IcePeerInfo>;

// The client that sends a message to an ICE server, or that an ICE server's message is for.
struct IceIdentity {
  std::string resource = {};  // the application id, a hyphen and the channel's name
  std::string peerId = {};    // names the client's process
  uint32_t uid = 0;

  static auto fields(auto& m) { return std::tie(m.resource, m.peerId, m.uid); }
};

template <uint16_t kUri>
struct IceNotice : Message<IceNotice<kUri>, kIceService, kUri> {
  IceIdentity client;

  static auto fields(auto& m) { return std::tie(m.client); }
};
using IceQuitRequest = IceNotice<5>;
using IceQuitResponse = IceNotice<6>;
// Tells the client to begin anew.
using IcePeerAddressChanged = IceNotice<22>;

struct IcePing : Message<IcePing, kIceService, 12> {
  IceIdentity client;
  uint16_t sequence = 0;

  static auto fields(auto& m) { return std::tie(m.client, m.sequence); }
};

struct IcePong : Message<IcePong, kIceService, 13> {
  IceIdentity client;
  uint16_t sequence = 0;
  IcePeerList peers;  // of the resource, the client included

  static auto fields(auto& m) { return std::tie(m.client, m.sequence, m.peers); }
};

struct IceJoinRequest : Message<IceJoinRequest, kIceService, 18> {
  std::string vendorKey;
  IceIdentity client;
  AddressList localAddresses;
  IceOptions options;

  static auto fields(auto& m) { return std::tie(m.vendorKey, m.client, m.localAddresses, m.options); }
};

struct IceJoinResponse : Message<IceJoinResponse, kIceService, 19> {
  uint32_t code = 0;  // anything else is a refusal
  IceIdentity client;
  AddressEntry publicAddress;  // the client's, as the server sees it
  IcePeerList peers;
  IceOptions options;

  static auto fields(auto& m) { return std::tie(m.code, m.client, m.publicAddress, m.peers, m.options); }
};

// Asks the server to bring the client and the remote peer together.
struct IceStunRequest : Message<IceStunRequest, kIceService, 20> {
  IceIdentity client;
  IcePeerInfo remote;
  IceOptions options;

  static auto fields(auto& m) {
    return std::tie(m.client.resource, m.client.peerId, m.remote.peerId, m.client.uid, m.remote.uid,
                    m.options);
  }
};

// Tells the client to probe these addresses.
struct IceStartStun : Message<IceStartStun, kIceService, 21> {
  // The options' values are decimal numbers.
  enum Option : uint32_t { kMode = 1, kDisable = 2 };
  static constexpr uint32_t kModeShortWaysOnly = 3;

  IceIdentity client;
  std::string stunId;  // the server's name for this attempt
  IcePeerInfo remote;
  AddressList remoteAddresses;
  uint32_t rtt = 0;  // ms: the longest delay of a short way
  IceOptions options;

  static auto fields(auto& m) {
    return std::tie(m.client.resource, m.client.peerId, m.stunId, m.remote.peerId, m.remoteAddresses,
                    m.client.uid, m.remote.uid, m.rtt, m.options);
  }
};

template <uint16_t kUri>
struct PeerProbe : Message<PeerProbe<kUri>, kPeerProbeService, kUri> {
  IcePeerInfo sender;
  IceIdentity target;
  uint64_t timestampMs = 0;  // on the steady clock of who pinged

  static auto fields(auto& m) {
    return std::tie(m.target.resource, m.sender.peerId, m.target.peerId, m.sender.uid, m.target.uid,
                    m.timestampMs);
  }
};
using PeerPing = PeerProbe<16>;
using PeerPong = PeerProbe<17>;

// On the direct path an audio packet has one byte more than a VosAudioPacket. It is only ever received.
struct P2pAudioPacket : Message<P2pAudioPacket, kMediaService, 25> {
  static constexpr uint8_t kSpeech = 1;

  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  uint16_t senderClock = 0;
  uint16_t length = 0;
  uint8_t payloadType = 0;
  uint8_t flags = 0;
  uint32_t timestamp = 0;
  std::string_view payload;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.seq, m.senderClock, m.length, m.payloadType, m.flags, m.timestamp,
                    m.payload);
  }
};

}  // namespace vocta::rtc
