/*
 * Plays the media server: keeps the members of each channel by uid and socket, answers what
 * concerns the server itself and passes the rest between members. Datagrams come in at receive and
 * go out through m_send. A login makes a member; other messages, save the last-mile ping, count
 * only when they come from a member's own endpoint. Requests for lost packets are noted with the
 * member they are aimed at, and relay reads these notes to find who gets the answers. Nothing here
 * takes a lock, so calls must not overlap.
 */
#include "testing/local_servers/media_relay.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "common/clock.h"
#include "testing/local_servers/directory_server.h"

namespace vocta::rtc::testing {
namespace {

// Everyone in the echo test has this channel and this user; what they say comes back to them.
constexpr uint32_t kEchoChannel = 0xffffffff;
constexpr uint32_t kEchoUid = 1;

template <class M>
std::optional<M> readIf(std::span<const uint8_t> datagram, uint16_t uri) {
  // Starts behind the two length bytes with an unpacker of its own, so that several types can be
  // tried in turn on the same datagram.
  return uri == M::kMessageUri ? readMessage<M>(Unpacker(datagram, 2)) : std::nullopt;
}

// The packets that a request asks for; none if the message is no request.
std::vector<ResentPacket> packetsAskedFor(std::span<const uint8_t> datagram, uint16_t uri) {
  std::vector<ResentPacket> packets;
  // Files each packet under the uri of its answer, not of the request, so that it equals what
  // resentPacketIn makes of the answer. A voice request for 3 and 4 gives two entries with the uri
  // of VosAudioRexferPacket, stream 0 and those numbers.
  const auto add = [&](uint16_t answerUri, uint16_t dataStream, const auto& seqs) {
    for (const uint32_t seq : seqs) packets.push_back({answerUri, dataStream, seq});
  };
  if (const auto voice = readIf<VosAudioRexferRequest>(datagram, uri))
    add(VosAudioRexferPacket::kMessageUri, 0, voice->seqs);
  if (const auto video = readIf<VosVideoRexferRequest>(datagram, uri))
    add(VosVideoRexferPacket::kMessageUri, 0, video->seqs);
  if (const auto data = readIf<VosStreamResendRequest>(datagram, uri))
    add(VosStreamMessageResend::kMessageUri, data->streamId, data->seqs);
  return packets;
}

// The counterpart of packetsAskedFor: both must fill the fields alike, or relay finds no request
// and drops the answer. Null means that the packet isn't one sent again.
std::optional<ResentPacket> resentPacketIn(std::span<const uint8_t> datagram, uint16_t uri) {
  if (const auto voice = readIf<VosAudioRexferPacket>(datagram, uri)) return ResentPacket{uri, 0, voice->seq};
  if (const auto video = readIf<VosVideoRexferPacket>(datagram, uri)) return ResentPacket{uri, 0, video->seq};
  if (const auto data = readIf<VosStreamMessageResend>(datagram, uri))
    return ResentPacket{uri, data->streamId, data->seq};
  return std::nullopt;
}

bool isVideo(uint16_t uri) {
  return uri == VosVideoPacket::kMessageUri || uri == VosVideoRexferPacket::kMessageUri;
}

bool isRelayed(uint16_t uri) {
  // Messages that are neither handled by receive nor listed here are dropped, so a new type that
  // members exchange has to be added.
  switch (uri) {
    case VosAudioPacket::kMessageUri:
    case VosAudioRexferPacket::kMessageUri:
    case VosVideoPacket::kMessageUri:
    case VosVideoRexferPacket::kMessageUri:
    case VosPeerMessage::kMessageUri:
    case VosCompatPeerMessage::kMessageUri:
    case VosStreamMessage::kMessageUri:
    case VosStreamMessageResend::kMessageUri:
    case VosStreamSync::kMessageUri:
      return true;
    default:
      return false;
  }
}

bool isLive(const VosLoginRequest& request) {
  // A login without this property, or with "0", isn't live and gets no uplink meter.
  constexpr uint32_t kMode = 12;
  const auto mode = request.properties.find(kMode);
  return mode != request.properties.end() && mode->second != "0";
}

bool isStandard(const VosVideoInfo& video) {
  using enum media::IVideoListener::PacketInfo::Codec;
  // Decides whether askForStreams and awaitKeyFrame ask this sender for key frames on a newcomer's
  // behalf.
  return video.codec == kStandardVp8 || video.codec == kStandardH264;
}

template <class VideoMessage>
std::optional<VosVideoInfo> videoInfoIn(std::span<const uint8_t> datagram, uint16_t uri) {
  const auto message = readIf<VideoMessage>(datagram, uri);
  return message ? std::optional(message->info) : std::nullopt;
}

}  // namespace

size_t MediaRelay::memberCount() const {
  size_t count = 0;
  for (const auto& [cid, channel] : m_channels) count += channel.size();
  return count;
}

void MediaRelay::receive(std::span<const uint8_t> datagram, const Endpoint& from) {
  Unpacker unpacker(datagram);
  uint16_t service = 0, uri = 0;
  if (!unpacker.checkHeader(service, uri) || service != kMediaService) return;
  // Logins and last-mile pings come from clients that needn't be members, so they are taken before
  // the lookup below.
  if (uri == VosLoginRequest::kMessageUri) return login(unpacker, from);
  if (uri == LastmilePing::kMessageUri) return answerLastmilePing(unpacker, from);

  // Every other message begins with channel and sender.
  Unpacker body(datagram, kFrameHeaderSize);
  const auto cid = body.read<uint32_t>();
  const auto uid = body.read<uint32_t>();
  const auto channel = m_channels.find(cid);
  if (!body.ok() || channel == m_channels.end()) return;
  // The socket is part of the key, so a user who came through two doors is two members. The
  // endpoint is compared as well, because another client can name the same uid at the same door.
  const auto sender = channel->second.find({uid, from.socket});
  if (sender == channel->second.end() || sender->second.endpoint != from) return;
  Member& member = sender->second;

  if (uri == VosPing1::kMessageUri) return answerPing(unpacker, member, channel->second);
  if (uri == VosPing2::kMessageUri) return measureDelay(unpacker, member);
  if (uri == VosLiveVideoStreamRequest::kMessageUri)
    return answerStreamChoice(unpacker, member, channel->second);
  if (uri == VosVideoStreamRequest::kMessageUri) return takeStreamChoice(unpacker, member, channel->second);
  if (uri == VosClientRoleRequest::kMessageUri) return answerRoleRequest(unpacker, member);
  if (uri == VosLogout::kMessageUri) return logout(sender->first, channel->second);
  // Counted before the packet is passed on, so these numbers tell what arrived even if nobody is
  // there to get it.
  if (uri == VosAudioPacket::kMessageUri || uri == VosAudioRexferPacket::kMessageUri)
    ++member.audio.serverReceived;
  if (isVideo(uri)) ++member.video.serverReceived;
  if (uri == VosVideoPacket::kMessageUri && member.uplink) reportUplink(datagram, uid, member);
  // Strangers share the echo channel, so nothing is relayed there; fresh audio goes back to its
  // sender and the rest ends here.
  if (cid == kEchoChannel) {
    if (uri == VosAudioPacket::kMessageUri) echo(datagram, member);
  } else if (const auto packets = packetsAskedFor(datagram, uri); !packets.empty()) {
    // Requests go to the one user they name, which is why they are sorted out before relay could
    // send them to everyone.
    relayRequest(datagram, packets, uid, channel->second);
  } else if (isRelayed(uri)) {
    relay(datagram, uri, sender->first, channel->second);
  }
}

void MediaRelay::login(Unpacker& unpacker, const Endpoint& from) {
  const auto request = readMessage<VosLoginRequest>(unpacker);
  // A login that can't be read or has another protocol version gets no answer at all, unlike a
  // refused one.
  if (!request || request->protocolVersion != VosLoginRequest::kProtocolVersion) return;

  VosLoginResponse response;
  response.result = m_loginResult;
  response.serverTimeMs = wallClockMs();
  const bool ticketFits = request->ticket.empty() || request->ticket == ticketFor(request->cid, request->uid);
  // Comes after the set result, so a wrong ticket is refused as such whatever answerLoginsWith has
  // chosen.
  if (!ticketFits) response.result = VosLoginResponse::kTicketRefused;
  // Both sides count packets from the login on.
  if (response.result == VosLoginResponse::kJoined) {
    Channel& channel = m_channels[request->cid];
    // A repeated login through the same socket replaces the whole member: counts, stream choices
    // and noted requests begin anew. The meter must therefore be added after this.
    Member& member = channel[{request->uid, from.socket}] = Member{.endpoint = from};
    if (isLive(*request)) member.uplink.emplace();
    askForStreams(request->uid, channel);
  }
  sendMessage(m_send, from, response);
}

// Over standard RTP the newcomer can't ask for key frames.
void MediaRelay::askForStreams(uint32_t newcomer, Channel& channel) {
  for (auto& [id, member] : channel) {
    if (id.uid == newcomer || !member.sendsStandardVideo) continue;
    askForStream(newcomer, id.uid, media::kLargeStream, channel);
    // Only the latest newcomer is kept. If two join before the key frame comes, the one frame
    // serves both.
    member.newcomer = newcomer;
    member.keyFrameAskedMs = steadyMs();
  }
}

// The request may have been lost. One too many costs a narrow uplink more than a newcomer's wait.
void MediaRelay::awaitKeyFrame(const VosVideoInfo& video, uint32_t uid, Member& sender,
                               const Channel& channel) {
  // Allows for a round trip: with a delay of 40 ms the patience is 580 ms, and the request is
  // repeated at the first fresh packet after that. There is no timer, so a sender who has stopped
  // isn't asked again.
  const uint64_t patienceMs = 500 + 2 * sender.delayMs;
  if (video.frameKind() == media::IVideoListener::PacketInfo::kKeyFrame) sender.newcomer.reset();
  if (!sender.newcomer || steadyMs() - sender.keyFrameAskedMs <= patienceMs) return;
  sender.keyFrameAskedMs = steadyMs();
  askForStream(*sender.newcomer, uid, media::kLargeStream, channel);
}

void MediaRelay::askForStream(uint32_t requester, uint32_t sender, media::VideoStreamType type,
                              const Channel& channel) {
  VosKeyFrameRequest request;
  request.requester = requester;
  request.target = sender;
  request.streamType = type;
  // A user present through several doors is asked at each; one who isn't in the channel gets
  // nothing.
  for (const auto& [id, member] : channel) {
    if (id.uid == sender) sendMessage(m_send, member.endpoint, request);
  }
}

// A user who has left altogether and comes back must be told anew which stream the others wish.
void MediaRelay::logout(MemberId leaver, Channel& channel) {
  // The id is taken by value because erase destroys the map's key, which the caller passes.
  channel.erase(leaver);
  // As long as the user is still here through another door, the others' choices for them stay.
  if (std::ranges::any_of(channel, [&](const auto& each) { return each.first.uid == leaver.uid; })) return;
  for (auto& [id, member] : channel) member.streams.erase(leaver.uid);
}

void MediaRelay::answerPing(Unpacker& unpacker, Member& member, const Channel& channel) {
  const auto ping = readMessage<VosPing1>(unpacker);
  if (!ping) return;
  // The client's own counts are kept beside the relay's, and the answer returns both.
  member.audio.clientSent = ping->audioPacketsSent;
  member.video.clientSent = ping->videoPacketsSent;

  VosPing1Response response;
  response.cid = ping->cid;
  response.uid = ping->uid;
  response.seq = ping->seq;
  response.audio = member.audio;
  response.video = member.video;
  response.clientTimeMs = ping->clientTimeMs;
  response.serverTimeMs = wallClockMs();
  for (const auto& [id, other] : channel) {
    // Kept by uid: of a peer with two doors, the delay of the later entry stands.
    if (id.uid != ping->uid) response.peerDelays[id.uid] = other.delayMs;
  }
  sendMessage(m_send, member.endpoint, response);
}

void MediaRelay::measureDelay(Unpacker& unpacker, Member& member) {
  const auto ping = readMessage<VosPing2>(unpacker);
  // The client sends back a server time it was given, so the difference is a whole round trip.
  // Sent at 1000 and back at 1080 gives a delay of 40 ms.
  if (ping) member.delayMs = static_cast<uint16_t>((wallClockMs() - ping->serverTimeMs) / 2);
}

void MediaRelay::answerLastmilePing(Unpacker& unpacker, const Endpoint& from) {
  const auto ping = readMessage<LastmilePing>(unpacker);
  if (!ping) return;
  LastmilePong pong;
  // Both fields go back untouched, which lets the client match the answer to its ping.
  pong.seq = ping->seq;
  pong.sendTime = ping->sendTime;
  sendMessage(m_send, from, pong);
}

// The sender has to know: the new stream must begin with a key frame, and may not be sent yet.
void MediaRelay::chooseStream(uint32_t requester, uint32_t sender, uint32_t streamType, Member& member,
                              const Channel& channel) {
  // The choice belongs to this member and is kept per sender. Nothing is asked of the sender when
  // wish answers false.
  if (!member.streams[sender].wish(streamType)) return;
  // Any type but 0 means the small stream, so a wish for 2 asks for the same stream as a wish for
  // 1.
  askForStream(requester, sender, streamType == 0 ? media::kLargeStream : media::kSmallStream, channel);
}

void MediaRelay::takeStreamChoice(Unpacker& unpacker, Member& member, Channel& channel) {
  const auto request = readMessage<VosVideoStreamRequest>(unpacker);
  if (request) chooseStream(request->uid, request->user, request->streamType, member, channel);
}

void MediaRelay::answerStreamChoice(Unpacker& unpacker, Member& member, Channel& channel) {
  const auto request = readMessage<VosLiveVideoStreamRequest>(unpacker);
  if (!request) return;
  // The response follows even when the wish changes nothing, as the client waits for its request
  // id.
  chooseStream(request->uid, request->user, request->streamType, member, channel);
  VosLiveVideoStreamResponse response;
  response.user = request->user;
  response.requestId = request->requestId;
  response.streamType = request->streamType;
  sendMessage(m_send, member.endpoint, response);
}

void MediaRelay::answerRoleRequest(Unpacker& unpacker, const Member& member) {
  const auto request = readMessage<VosClientRoleRequest>(unpacker);
  if (!request) return;
  VosClientRoleResponse response;
  response.seq = request->seq;
  // Every role is granted as asked and none is kept, so it has no bearing on what is relayed.
  response.role = request->role;
  sendMessage(m_send, member.endpoint, response);
}

void MediaRelay::reportUplink(std::span<const uint8_t> datagram, uint32_t uid, Member& member) {
  const auto packet = readMessage<VosVideoPacket>(Unpacker(datagram, 2));
  if (!packet) return;
  // Needs a member with a meter, which receive checks. One packet may yield several reports or
  // none; they go back to the sender alone.
  for (const UplinkMeter::Datagram& report : member.uplink->add(*packet)) {
    VosRtcpFromVos message;
    message.user = uid;
    message.rtcp = {reinterpret_cast<const char*>(report.data()), report.size()};
    sendMessage(m_send, member.endpoint, message);
  }
}

void MediaRelay::echo(std::span<const uint8_t> datagram, Member& member) {
  auto audio = readMessage<VosAudioPacket>(Unpacker(datagram, 2));
  if (!audio) return;
  // The message is packed anew because its sender changes; its number and payload stay.
  audio->uid = kEchoUid;
  sendMessage(m_send, member.endpoint, *audio);
}

// Relays to everyone else; a packet that is sent again only to those who asked for it. Of video, each gets
// one stream.
void MediaRelay::relay(std::span<const uint8_t> datagram, uint16_t uri, MemberId sender, Channel& channel) {
  const auto resent = resentPacketIn(datagram, uri);
  // Fresh video and video sent again are told apart, because only fresh packets may move a
  // member's choice of stream or end the wait for a key frame.
  const auto fresh = videoInfoIn<VosVideoPacket>(datagram, uri);
  const auto video = fresh ? fresh : videoInfoIn<VosVideoRexferPacket>(datagram, uri);
  if (fresh) {
    Member& member = channel[sender];
    member.sendsStandardVideo = isStandard(*fresh);
    awaitKeyFrame(*fresh, sender.uid, member, channel);
  }
  for (auto& [id, member] : channel) {
    // Skips the sender at every door. A packet sent again passes only where its number was noted
    // for that uid: if Bob asked for 3 and 4 and Eve for 4, she doesn't get 3.
    if (id.uid == sender.uid || (resent && !channel[sender].requestMs.contains({*resent, id.uid}))) continue;
    // Must come before includes, so that the packet that brings the change of stream is itself let
    // through.
    if (fresh) member.streams[sender.uid].follow(*fresh);
    if (!video || member.streams[sender.uid].includes(*video)) forward(datagram, uri, member);
  }
}

void MediaRelay::relayRequest(std::span<const uint8_t> datagram, std::span<const ResentPacket> packets,
                              uint32_t sender, Channel& channel) {
  constexpr uint64_t kPatienceMs = 10'000;  // later the same numbers stand for other packets
  const uint64_t now = steadyMs();
  // Skips channel and sender to reach the user from whom the packets are wanted.
  Unpacker body(datagram, kFrameHeaderSize + 2 * sizeof(uint32_t));
  const auto target = body.read<uint32_t>();
  for (auto& [id, member] : channel) {
    if (!body.ok() || id.uid != target) continue;
    // Clears old notes before the new ones are made: one from 10,000 ms ago stays, one from 10,001
    // goes. Asking again for the same packet renews its time.
    std::erase_if(member.requestMs, [&](const auto& each) { return now - each.second > kPatienceMs; });
    for (const ResentPacket& packet : packets) member.requestMs[{packet, sender}] = now;
    // Goes on unchanged, so the target can read who is asking.
    m_send(member.endpoint, datagram);
  }
}

// Counts as clients do: audio that is sent again counts on its way up alone.
void MediaRelay::forward(std::span<const uint8_t> datagram, uint16_t uri, Member& to) {
  if (uri == VosAudioPacket::kMessageUri) ++to.audio.serverSent;
  if (isVideo(uri)) ++to.video.serverSent;
  m_send(to.endpoint, datagram);
}

}  // namespace vocta::rtc::testing
