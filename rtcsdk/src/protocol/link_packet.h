#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Media and data on their way through the call engine, from the media engine to a link or back.
namespace vocta::rtc {

constexpr int kNoLink = -1;
// The user id under which a played stream comes to the media engine.
constexpr uint32_t kPlayedStreamUid = 1;
// The most bytes that encryption adds to a payload.
constexpr size_t kMaxEncryptionGrowth = 25;

struct LinkPacket {
  uint32_t uid = 0;  // the sender; 0 for packets made here
  uint16_t seq = 0;
  uint16_t senderClock = 0;    // low bits of the sender's ms clock when the packet was made
  uint32_t length = 0;         // of the payload; a filter that changes the payload says so here
  uint64_t createTimeMs = 0;   // steady clock; of packets made here
  uint64_t receiveTimeMs = 0;  // steady clock; of packets received
  int linkId = kNoLink;
  bool isPlayedStream = false;  // nobody has encrypted it
  std::string payload;
};

struct AudioLinkPacket : LinkPacket {
  uint32_t timestamp = 0;  // in samples
  uint8_t kind = 0;        // 0 is silence, which travels between the peers and in clear
  uint8_t payloadType = 0;
  int result = 0;  // of a received packet: what the media engine answered; 0 when it hasn't got it yet
};

struct VideoLinkPacket : LinkPacket {
  enum Flag : uint8_t { kMark = 2, kHardwareEncoder = 4 };
  enum ReceiveFlag : uint8_t { kResent = 1, kRequestTimeKnown = 4 };

  uint32_t frameNumber = 0;
  uint8_t frameKind = 0;
  uint8_t streamType = 0;
  uint8_t framePackets = 0;
  uint8_t packetIndex = 0;
  uint8_t codec = 0;
  uint8_t flags = 0;
  uint8_t version = 0;
  uint8_t receiveFlags = 0;
  uint32_t requestTimeMs = 0;  // of a packet sent again: when it was asked for
};

struct StreamLinkPacket : LinkPacket {
  uint16_t streamId = 0;
  uint32_t streamSeq = 0;
  uint32_t sendTimeMs = 0;   // the sender's clock
  uint32_t requestWord = 0;  // of a message sent again: echoed from the request
};

// A packed command to or from another member.
struct PeerLinkPacket : LinkPacket {
  bool allowedForAudience = false;
};

}  // namespace vocta::rtc
