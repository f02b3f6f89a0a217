#pragma once

#include <cstdint>
#include <string_view>
#include <tuple>
#include <vector>

#include "common/formats/packet.h"

// The commands that the members of a channel give each other. They travel packed inside a VosPeerMessage, a
// VosCompatPeerMessage or over a direct link, and are told apart by service and uri together.
namespace vocta::rtc {

constexpr uint32_t peerCommandKey(uint16_t service, uint16_t uri) { return uint32_t{uri} << 16 | service; }

template <class M>
constexpr uint32_t kPeerCommandKey = peerCommandKey(M::kMessageService, M::kMessageUri);

// What a member tells about itself every few seconds.
struct PeerStateMessage : Message<PeerStateMessage, 0, 2> {
  enum Flag : uint32_t {
    kAudioMuted = 0x01,
    kVideoMuted = 0x02,
    kVideoEnabled = 0x10,
    kCodecSwitchReceived = 0x20,
    kLiveAudience = 0x80,
  };

  uint32_t flags = 0;
  uint8_t networkType = 0;
  uint8_t reserved = 0;

  static auto fields(auto& m) { return std::tie(m.flags, m.networkType, m.reserved); }
};

struct PeerMuteAudio : Message<PeerMuteAudio, 1, 0> {};
struct PeerMuteVideo : Message<PeerMuteVideo, 4, 0> {};
struct PeerQuit : Message<PeerQuit, 5, 0> {};
struct PeerUnmuteAudio : Message<PeerUnmuteAudio, 6, 0> {};
struct PeerUnmuteVideo : Message<PeerUnmuteVideo, 7, 0> {};

// Bytes from one media engine to another.
struct PeerEngineMessage : Message<PeerEngineMessage, 3, 0> {
  uint32_t target = 0;  // 0 is everyone
  std::string_view message;

  static auto fields(auto& m) { return std::tie(m.target, m.message); }
};

struct PeerTacticsMessage : Message<PeerTacticsMessage, 8, 0> {
  std::string_view message;

  static auto fields(auto& m) { return std::tie(m.message); }
};

// The first byte names the codec that the receiver must speak from now on.
struct PeerCodecSwitch {
  std::vector<uint8_t> codec;

  static auto fields(auto& m) { return std::tie(m.codec); }
};
struct PeerAudioCodecSwitch : Message<PeerAudioCodecSwitch, 10, 0>, PeerCodecSwitch {};
struct PeerVideoCodecSwitch : Message<PeerVideoCodecSwitch, 11, 0>, PeerCodecSwitch {};

}  // namespace vocta::rtc
