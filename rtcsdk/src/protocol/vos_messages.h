#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "common/formats/packet.h"
#include "protocol/peer_net_stat.h"
#include "protocol/vocs_messages.h"

// What a client and the media servers say to each other. `cid` is the channel, `uid` the sender, `user`
// another member of the channel. Media payloads are read and written in place: the bytes belong to whoever
// made the message, or to the datagram it was read from.
namespace vocta::rtc {

constexpr uint16_t kMediaService = 1;

// --- Links

struct VosLoginRequest : Message<VosLoginRequest, kMediaService, 68> {
  static constexpr uint32_t kProtocolVersion = 6;

  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t protocolVersion = kProtocolVersion;
  uint64_t wallClockMs = 0;
  std::map<uint32_t, std::string> properties;
  std::string ticket;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.protocolVersion, m.wallClockMs, m.properties, m.ticket);
  }
};

struct VosLoginResponse : Message<VosLoginResponse, kMediaService, 69> {
  enum Result : uint32_t { kJoined = 0, kAborted = 2, kRefused = 3, kTicketRefused = 4 };

  uint32_t result = kJoined;
  uint32_t unused1 = 0;
  uint32_t unused2 = 0;
  uint64_t serverTimeMs = 0;

  static auto fields(auto& m) { return std::tie(m.result, m.unused1, m.unused2, m.serverTimeMs); }
};

struct VosLogout : Message<VosLogout, kMediaService, 3> {
  uint32_t cid = 0;
  uint32_t uid = 0;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid); }
};

// Probes the server to keep the link alive, and tells the link's send counters. The server echoes
// `clientTimeMs`, which gives the link its transit time.
struct VosPing1 : Message<VosPing1, kMediaService, 111> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;  // counts the pings of both kinds
  uint32_t audioPacketsSent = 0;
  uint32_t videoPacketsSent = 0;
  uint64_t clientTimeMs = 0;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.seq, m.audioPacketsSent, m.videoPacketsSent, m.clientTimeMs);
  }
};

// Packets of one kind since the login: those that the client says it sent, those that reached the server, and
// those that the server sent to the client.
struct LinkPacketCounts {
  uint32_t clientSent = 0;
  uint32_t serverReceived = 0;
  uint32_t serverSent = 0;

  static auto fields(auto& m) { return std::tie(m.clientSent, m.serverReceived, m.serverSent); }
};

struct VosPing1Response : Message<VosPing1Response, kMediaService, 112> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  LinkPacketCounts audio;
  LinkPacketCounts video;
  uint64_t clientTimeMs = 0;
  uint64_t serverTimeMs = 0;
  std::map<uint32_t, uint16_t> peerDelays;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.seq, m.audio, m.video, m.clientTimeMs, m.serverTimeMs, m.peerDelays);
  }
};

// Gives the server its own time back.
struct VosPing2 : Message<VosPing2, kMediaService, 20> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  uint64_t serverTimeMs = 0;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.seq, m.serverTimeMs); }
};

// What the client wants to receive.
struct VosStreamTypeSync : Message<VosStreamTypeSync, kMediaService, 94> {
  enum Flag : uint32_t { kAudio = 1, kLowVideo = 2, kHighVideo = 4 };

  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t reserved = 0;
  uint32_t streamFlags = 0;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.reserved, m.streamFlags); }
};

// Parameters that the server sets in the client.
struct VosSetParameters : Message<VosSetParameters, kMediaService, 29> {
  uint32_t unused1 = 0;
  uint32_t unused2 = 0;
  std::string json;

  static auto fields(auto& m) { return std::tie(m.unused1, m.unused2, m.json); }
};

// Two notices that carry nothing for this client.
template <uint16_t kUri>
struct VosNotice : Message<VosNotice<kUri>, kMediaService, kUri> {
  std::array<uint8_t, 16> unused{};

  static auto fields(auto& m) { return std::tie(m.unused); }
};
using VosNotice83 = VosNotice<83>;
using VosNotice95 = VosNotice<95>;

// --- Audio and video

// One voice packet, fresh or sent again.
template <uint16_t kUri>
struct VosAudioMessage : Message<VosAudioMessage<kUri>, kMediaService, kUri> {
  // The `length` field counts the payload and this many bytes more.
  static constexpr uint16_t kLengthOverhead = 7;

  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  uint16_t senderClock = 0;  // low bits of the sender's ms clock when the packet was made
  uint16_t length = 0;
  uint8_t payloadType = 0;
  uint32_t timestamp = 0;
  std::string_view payload;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.seq, m.senderClock, m.length, m.payloadType, m.timestamp, m.payload);
  }
};
using VosAudioPacket = VosAudioMessage<25>;
using VosAudioRexferPacket = VosAudioMessage<27>;

struct VosAudioRexferRequest : Message<VosAudioRexferRequest, kMediaService, 26> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;  // whose packets are missing
  std::set<uint16_t> seqs;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.user, m.seqs); }
};

// Describes one packet of a video frame.
struct VosVideoInfo {
  uint32_t frameNumber = 0;
  uint8_t framePackets = 0;
  uint8_t packetIndex = 0;
  uint8_t kindAndStream = 0;
  uint8_t codec = 0;
  uint8_t flags = 0;
  uint8_t version = 0;
  uint16_t reserved1 = 0;
  uint32_t reserved2 = 0;

  static constexpr uint8_t pack(uint8_t frameKind, uint8_t streamType) {
    return static_cast<uint8_t>(frameKind << 4 | (streamType & 15));
  }
  uint8_t frameKind() const { return kindAndStream >> 4; }
  uint8_t streamType() const { return kindAndStream & 15; }

  static auto fields(auto& m) {
    return std::tie(m.frameNumber, m.framePackets, m.packetIndex, m.kindAndStream, m.codec, m.flags,
                    m.version, m.reserved1, m.reserved2);
  }
};

struct VosVideoPacket : Message<VosVideoPacket, kMediaService, 103> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  uint16_t senderClock = 0;
  VosVideoInfo info;
  std::string_view payload;  // one RTP packet

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.seq, m.senderClock, m.info, m.payload); }
};

struct VosVideoRexferRequest : Message<VosVideoRexferRequest, kMediaService, 107> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;
  std::set<uint16_t> seqs;
  uint32_t requestTimeMs = 0;  // the requester's clock; the answers echo it
  uint8_t streamType = 0;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.user, m.seqs, m.requestTimeMs, m.streamType);
  }
};

struct VosVideoRexferPacket : Message<VosVideoRexferPacket, kMediaService, 108> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  uint16_t senderClock = 0;
  uint32_t requestTimeMs = 0;
  VosVideoInfo info;
  std::string_view payload;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.seq, m.senderClock, m.requestTimeMs, m.info, m.payload);
  }
};

// Video of one stream type, in the older form that names the type by its uri.
template <uint16_t kUri, uint8_t kType>
struct VosVideoStreamMessage : Message<VosVideoStreamMessage<kUri, kType>, kMediaService, kUri> {
  static constexpr uint8_t kStreamType = kType;

  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  uint16_t senderClock = 0;
  std::string_view payload;
  uint32_t frameNumber = 0;
  uint8_t flags = 0;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.seq, m.senderClock, m.payload, m.frameNumber, m.flags);
  }
};
using VosVideoPacketStream0 = VosVideoStreamMessage<87, 0>;
using VosVideoPacketStream1 = VosVideoStreamMessage<91, 1>;
using VosVideoPacketStream2 = VosVideoStreamMessage<101, 2>;

struct VosRtcpFromVos : Message<VosRtcpFromVos, kMediaService, 115> {
  uint32_t unused = 0;
  uint32_t user = 0;
  std::string_view rtcp;

  static auto fields(auto& m) { return std::tie(m.unused, m.user, m.rtcp); }
};

struct VosRtcpToVos : Message<VosRtcpToVos, kMediaService, 116> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  std::string_view rtcp;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.rtcp); }
};

// `requester` asks `target` for a stream, beginning with a key frame.
struct VosKeyFrameRequest : Message<VosKeyFrameRequest, kMediaService, 100> {
  uint32_t unused = 0;
  uint32_t requester = 0;
  uint32_t target = 0;
  uint32_t streamType = 0;

  static auto fields(auto& m) { return std::tie(m.unused, m.requester, m.target, m.streamType); }
};

// --- Between peers, and envelopes

// A command for the other members, relayed as it is.
struct VosPeerMessage : Message<VosPeerMessage, kMediaService, 97> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t seq = 0;
  uint16_t senderClock = 0;
  std::string_view message;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.seq, m.senderClock, m.message); }
};

// Carries the same to peers that know only the older relay.
struct VosCompatPeerMessage : Message<VosCompatPeerMessage, kMediaService, 31> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  std::string_view message;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.message); }
};

// Carries a whole framed message to the server.
struct VosEnvelope : Message<VosEnvelope, kMediaService, 34> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  std::string_view message;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.message); }
};

// --- Statistics

// The server of one link. Address and port are in network order, and 0 where there is none.
struct LinkServerAddress {
  Ipv4Octets ip{};
  std::array<uint8_t, 2> port{};

  static auto fields(auto& m) { return std::tie(m.ip, m.port); }
};

template <uint16_t kUri>
struct VosPeerNetStatMessage : Message<VosPeerNetStatMessage<kUri>, kMediaService, kUri> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;
  std::vector<LinkServerAddress> links;
  PeerNetStat stat;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.user, m.links, m.stat); }
};
using VosPeerAudioNetStat = VosPeerNetStatMessage<22>;
using VosPeerVideoNetStat = VosPeerNetStatMessage<70>;

struct RemoteStreamState {
  uint32_t uid = 0;
  uint32_t state = 0;
  uint16_t width = 0;
  uint16_t height = 0;
  uint16_t frameRate = 0;

  static auto fields(auto& m) { return std::tie(m.uid, m.state, m.width, m.height, m.frameRate); }
};

// This message shares its uri with VosKeyFrameRequest, but travels inside a VosEnvelope, to the server alone.
struct VosVideoStateReport : Message<VosVideoStateReport, kMediaService, 100> {
  enum Flag : uint32_t { kLocalVideoMuted = 1, kRemoteVideoMuted = 2 };

  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t videoProfile = 0;
  uint32_t muteFlags = 0;
  std::vector<RemoteStreamState> streams;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.videoProfile, m.muteFlags, m.streams); }
};

struct VosPeerLinkQuality : Message<VosPeerLinkQuality, kMediaService, 86> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;
  uint8_t localVideoValue = 0;
  uint32_t linkValue = 0;
  uint64_t reserved = 0;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.user, m.localVideoValue, m.linkValue, m.reserved);
  }
};

// How the server receives this client.
struct VosSpeakerStat : Message<VosSpeakerStat, kMediaService, 21> {
  uint32_t unused = 0;
  uint32_t user = 0;
  PeerNetStat stat;

  static auto fields(auto& m) { return std::tie(m.unused, m.user, m.stat); }
};

// How the server receives one of our streams. It tells loss and rates last; what it says before is not used.
struct StreamStat {
  std::array<uint8_t, 12> unused{};
  uint8_t loss = 0;
  uint16_t receivedKbps = 0;
  uint16_t sustainableKbps = 0;

  static auto fields(auto& m) { return std::tie(m.unused, m.loss, m.receivedKbps, m.sustainableKbps); }
};

struct VosStreamStatList : Message<VosStreamStatList, kMediaService, 102> {
  std::array<uint8_t, 9> unused{};
  std::vector<StreamStat> streams;

  static auto fields(auto& m) { return std::tie(m.unused, m.streams); }
};

// How the media engine receives one user's audio.
struct VosAudioReceiveReport : Message<VosAudioReceiveReport, kMediaService, 35> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;
  PeerNetStat::Window window;
  uint16_t networkDelayMs = 0;  // from the user's microphone side to our jitter buffer
  uint16_t bufferDelayMs = 0;
  uint16_t lostPercent = 0;
  uint16_t longestLossBurst = 0;  // in units of 20 ms
  // These are bursts of 200 ms and more, for our own quality report: they aren't sent.
  uint16_t longLossBursts = 0;
  int16_t longLossBurstsMs = 0;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.user, m.window, m.networkDelayMs, m.bufferDelayMs, m.lostPercent,
                    m.longestLossBurst);
  }
};

// --- Choice of streams, data streams, roles

struct VosVideoStreamRequest : Message<VosVideoStreamRequest, kMediaService, 82> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;
  uint32_t streamType = 0;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.user, m.streamType); }
};

// The same request in live broadcasting, where the server answers it.
struct VosLiveVideoStreamRequest : Message<VosLiveVideoStreamRequest, kMediaService, 109> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;
  uint16_t requestId = 0;
  uint8_t streamType = 0;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.user, m.requestId, m.streamType); }
};

struct VosLiveVideoStreamResponse : Message<VosLiveVideoStreamResponse, kMediaService, 110> {
  uint32_t unused1 = 0;
  uint32_t unused2 = 0;
  uint32_t user = 0;
  uint16_t requestId = 0;
  uint32_t code = 0;
  uint8_t streamType = 0;

  static auto fields(auto& m) {
    return std::tie(m.unused1, m.unused2, m.user, m.requestId, m.code, m.streamType);
  }
};

struct VosStreamMessage : Message<VosStreamMessage, kMediaService, 119> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t streamId = 0;
  uint32_t seq = 0;
  uint32_t sendTimeMs = 0;
  std::string_view data;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.streamId, m.seq, m.sendTimeMs, m.data); }
};

struct VosStreamResendRequest : Message<VosStreamResendRequest, kMediaService, 120> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint32_t user = 0;
  uint16_t streamId = 0;
  std::vector<uint32_t> seqs;
  uint32_t requestWord = 0;

  static auto fields(auto& m) { return std::tie(m.cid, m.uid, m.user, m.streamId, m.seqs, m.requestWord); }
};

struct VosStreamMessageResend : Message<VosStreamMessageResend, kMediaService, 121> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t streamId = 0;
  uint32_t seq = 0;
  uint32_t sendTimeMs = 0;
  std::string_view data;
  uint32_t requestWord = 0;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.streamId, m.seq, m.sendTimeMs, m.data, m.requestWord);
  }
};

// Goes out for each open data stream every second, so that a receiver notices when the last messages are
// missing.
struct VosStreamSync : Message<VosStreamSync, kMediaService, 122> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint16_t streamId = 0;
  uint32_t counter = 0;
  uint32_t sendTimeMs = 0;
  uint32_t lastSeq = 0;  // of the stream's messages

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.streamId, m.counter, m.sendTimeMs, m.lastSeq);
  }
};

struct VosClientRoleRequest : Message<VosClientRoleRequest, kMediaService, 123> {
  uint32_t cid = 0;
  uint32_t uid = 0;
  uint64_t wallClockMs = 0;
  uint16_t seq = 0;
  uint16_t role = 0;  // 1 broadcaster, 2 audience
  std::string permissionKey;

  static auto fields(auto& m) {
    return std::tie(m.cid, m.uid, m.wallClockMs, m.seq, m.role, m.permissionKey);
  }
};

struct VosClientRoleResponse : Message<VosClientRoleResponse, kMediaService, 124> {
  uint32_t unused1 = 0;
  uint32_t unused2 = 0;
  uint64_t unused3 = 0;
  uint16_t seq = 0;
  uint16_t role = 0;
  uint32_t code = 0;

  static auto fields(auto& m) { return std::tie(m.unused1, m.unused2, m.unused3, m.seq, m.role, m.code); }
};

// --- Test of the network before a call

struct LastmilePing : Message<LastmilePing, kMediaService, 113> {
  uint16_t seq = 0;
  uint16_t sendTime = 0;  // low bits of the steady clock, ms
  std::string_view payload;

  static auto fields(auto& m) { return std::tie(m.seq, m.sendTime, m.payload); }
};

struct LastmilePong : Message<LastmilePong, kMediaService, 65> {
  uint16_t seq = 0;
  uint16_t sendTime = 0;

  static auto fields(auto& m) { return std::tie(m.seq, m.sendTime); }
};

}  // namespace vocta::rtc
