#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <utility>

#include "protocol/vos_messages.h"
#include "testing/local_servers/endpoint.h"
#include "testing/local_servers/stream_choice.h"
#include "testing/local_servers/uplink_meter.h"

namespace vocta::rtc::testing {

// A packet that is sent again: its uri then, its data stream if it belongs to one, and its number.
struct ResentPacket {
  uint16_t uri;
  uint16_t dataStream;
  uint32_t seq;

  auto operator<=>(const ResentPacket&) const = default;
};

// Carries media, data and commands between the members of a channel, and nothing else: whoever has not logged
// in with its ticket is not heard.
class MediaRelay {
 public:
  explicit MediaRelay(SendDatagram send) : m_send(std::move(send)) {}

  void receive(std::span<const uint8_t> datagram, const Endpoint& from);

  // Logins get this result; `kJoined` lets them in again.
  void answerLoginsWith(VosLoginResponse::Result result) { m_loginResult = result; }

  // What a restart of the server does: nobody is logged in any more.
  void forgetMembers() { m_channels.clear(); }

  size_t memberCount() const;

 private:
  struct Member {
    Endpoint endpoint = {};
    LinkPacketCounts audio = {};
    LinkPacketCounts video = {};
    uint16_t delayMs = 0;  // of the way here
    bool sendsStandardVideo = false;
    // Who came since this member's last key frame, and when it was asked for one.
    std::optional<uint32_t> newcomer = {};
    uint64_t keyFrameAskedMs = 0;
    // When each user last asked this member for a packet.
    std::map<std::pair<ResentPacket, uint32_t>, uint64_t> requestMs = {};
    std::map<uint32_t, StreamChoice> streams = {};  // by the sender
    std::optional<UplinkMeter> uplink = {};         // in a live broadcast
  };
  // A user who has come through two doors is two members.
  struct MemberId {
    uint32_t uid;
    int door;  // its socket

    auto operator<=>(const MemberId&) const = default;
  };
  using Channel = std::map<MemberId, Member>;

  void login(Unpacker& unpacker, const Endpoint& from);
  void askForStreams(uint32_t newcomer, Channel& channel);
  void awaitKeyFrame(const VosVideoInfo& video, uint32_t uid, Member& sender, const Channel& channel);
  void askForStream(uint32_t requester, uint32_t sender, media::VideoStreamType type, const Channel& channel);
  void logout(MemberId leaver, Channel& channel);
  void answerPing(Unpacker& unpacker, Member& member, const Channel& channel);
  void measureDelay(Unpacker& unpacker, Member& member);
  void answerLastmilePing(Unpacker& unpacker, const Endpoint& from);
  void takeStreamChoice(Unpacker& unpacker, Member& member, Channel& channel);
  void answerStreamChoice(Unpacker& unpacker, Member& member, Channel& channel);
  void chooseStream(uint32_t requester, uint32_t sender, uint32_t streamType, Member& member,
                    const Channel& channel);
  void answerRoleRequest(Unpacker& unpacker, const Member& member);
  void reportUplink(std::span<const uint8_t> datagram, uint32_t uid, Member& member);
  void echo(std::span<const uint8_t> datagram, Member& member);
  void relay(std::span<const uint8_t> datagram, uint16_t uri, MemberId sender, Channel& channel);
  void relayRequest(std::span<const uint8_t> datagram, std::span<const ResentPacket> packets, uint32_t sender,
                    Channel& channel);
  void forward(std::span<const uint8_t> datagram, uint16_t uri, Member& to);

  SendDatagram m_send;
  std::map<uint32_t, Channel> m_channels;
  VosLoginResponse::Result m_loginResult = VosLoginResponse::kJoined;
};

}  // namespace vocta::rtc::testing
