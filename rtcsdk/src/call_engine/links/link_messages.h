/*
 * Copies fields between the link packets and the wire messages in both directions. Small templates
 * build on each other: one sets the sender's or the arrival's data, the next adds packet number
 * and sender clock, and the last ones add what belongs to audio, video, peer or stream data. The
 * functions hold no state, so session, cache and arrival are passed in. Outgoing messages borrow
 * the payload, so the packet must live until the message has been written out; incoming packets
 * have a payload of their own.
 */
#pragma once

#include <cstdint>
#include <set>

#include "call_engine/links/rexfer_cache.h"
#include "call_engine/streams/stream_message_screener.h"
#include "common/clock.h"
#include "context/call_context.h"
#include "protocol/link_packet.h"
#include "protocol/vos_messages.h"

// Packets as messages and messages as packets, the same for a link to a server and for the direct one. A
// message only points to the packet's payload.
namespace vocta::rtc {

// --- Outgoing packets

template <class M>
M messageFrom(const CallSession& session) {
  // Works for any message with a cid and a uid. Both come from the session, so a packet can't name
  // another sender.
  M message;
  message.cid = session.channelId;
  message.uid = session.uid;
  return message;
}

template <class M>
M numberedMessage(const LinkPacket& packet, const CallSession& session) {
  M message = messageFrom<M>(session);
  message.seq = packet.seq;
  message.senderClock = packet.senderClock;
  return message;
}

// Makes a VosAudioMessage of any uri.
template <class M>
M audioMessage(const AudioLinkPacket& packet, const CallSession& session) {
  M message = numberedMessage<M>(packet, session);
  // Counts more than the payload, by an amount that depends on the message type. The sum has to
  // fit in 16 bits, or the cast would cut it.
  message.length = static_cast<uint16_t>(packet.payload.size() + M::kLengthOverhead);
  message.payloadType = packet.payloadType;
  message.timestamp = packet.timestamp;
  message.payload = packet.payload;
  return message;
}

template <class M>
M videoMessage(const VideoLinkPacket& packet, const CallSession& session) {
  M message = numberedMessage<M>(packet, session);
  message.info.frameNumber = packet.frameNumber;
  message.info.framePackets = packet.framePackets;
  message.info.packetIndex = packet.packetIndex;
  // Frame kind and stream type share one field; toVideoPacket() takes them apart again with
  // frameKind() and streamType().
  message.info.kindAndStream = VosVideoInfo::pack(packet.frameKind, packet.streamType);
  message.info.codec = packet.codec;
  // kMark is cleared here and so never reaches the other side; the remaining flags go out as they
  // are.
  message.info.flags = packet.flags & ~VideoLinkPacket::kMark;
  message.info.version = packet.version;
  message.payload = packet.payload;
  return message;
}

// What the flags of the older video messages say of codec and frame.
namespace older_video {
// Two bits speak of the key frame, so a message can say "key frame", "no key frame" or nothing.
enum Flag : uint8_t { kOtherCodec = 0x08, kKeyFrame = 0x10, kNoKeyFrame = 0x80 };
constexpr uint8_t kFlaggedCodec = 1, kUsualCodec = 3;
constexpr uint8_t kKeyFrameKind = 2, kPlainFrameKind = 0;
}  // namespace older_video

// This form carries less than videoMessage(): stream type, packet index and the number of packets
// in the frame are not copied. Codecs other than 1 set no flag and are read as 3 at the other end,
// and a frame kind other than 2 or 0 sets neither bit and is read as a plain frame.
inline VosVideoPacketStream0 olderVideoMessage(const VideoLinkPacket& packet, const CallSession& session) {
  using namespace older_video;
  auto message = numberedMessage<VosVideoPacketStream0>(packet, session);
  message.payload = packet.payload;
  message.frameNumber = packet.frameNumber;
  if (packet.codec == kFlaggedCodec) message.flags |= kOtherCodec;
  if (packet.frameKind == kKeyFrameKind) message.flags |= kKeyFrame;
  if (packet.frameKind == kPlainFrameKind) message.flags |= kNoKeyFrame;
  return message;
}

inline VosPeerMessage peerMessage(const PeerLinkPacket& packet, const CallSession& session) {
  auto message = numberedMessage<VosPeerMessage>(packet, session);
  message.message = packet.payload;
  return message;
}

template <class M>
M streamMessage(const StreamLinkPacket& packet, const CallSession& session) {
  M message = messageFrom<M>(session);
  message.streamId = packet.streamId;
  // Stream data is numbered by streamSeq, not by the packet's `seq` as audio and video are. The
  // resend cache is searched by the same number.
  message.seq = packet.streamSeq;
  message.sendTimeMs = packet.sendTimeMs;
  message.data = packet.payload;
  return message;
}

inline VosStreamSync streamSync(uint16_t streamId, uint32_t counter, uint32_t lastSeq,
                                const CallSession& session) {
  auto sync = messageFrom<VosStreamSync>(session);
  sync.streamId = streamId;
  sync.counter = counter;
  // Only the low 32 bits of the steady clock are sent, so the value wraps after about 49.7 days.
  sync.sendTimeMs = static_cast<uint32_t>(steadyMs());
  sync.lastSeq = lastSeq;
  return sync;
}

// Hands `send` each message that was asked for and is still kept, but no more than anybody asks for at once.
void answerResendRequest(const VosStreamResendRequest& request, const StreamRexferCache* cache,
                         const CallSession& session, auto send) {
  if (!cache) return;
  size_t answers = 0;
  // The set removes repeated numbers, so asking twice for one packet brings one answer, and it
  // sends the oldest number first.
  for (uint32_t seq : std::set(request.seqs.begin(), request.seqs.end())) {
    const StreamLinkPacket* packet = cache->find(request.streamId, seq);
    if (!packet) continue;
    // Numbers that are no longer kept were skipped above and don't use up the limit. Exactly
    // kMaxRequests answers go out; the next packet found ends the work.
    if (++answers > StreamMessageScreener::kMaxRequests) return;
    auto answer = streamMessage<VosStreamMessageResend>(*packet, session);
    // Returns the request's own word, which toStreamPacket() reads again on the other side.
    answer.requestWord = request.requestWord;
    // The answer points into the cache, so `send` has to be done with it before the cache changes.
    send(answer);
  }
}

// --- Incoming messages

struct Arrival {
  int linkId;
  uint64_t timeMs;  // steady clock
};

template <class P>
P arrivedPacket(uint32_t uid, std::string_view payload, const Arrival& arrival) {
  P packet;
  // A uid other than 0 is what makes the packet hooks treat the packet as incoming.
  packet.uid = uid;
  packet.length = static_cast<uint32_t>(payload.size());
  packet.receiveTimeMs = arrival.timeMs;
  packet.linkId = arrival.linkId;
  // Copies the bytes, so the packet may outlive the buffer that the message was read from.
  packet.payload = payload;
  return packet;
}

template <class P>
P numberedPacket(const auto& message, std::string_view payload, const Arrival& arrival) {
  P packet = arrivedPacket<P>(message.uid, payload, arrival);
  packet.seq = message.seq;
  packet.senderClock = message.senderClock;
  return packet;
}

// The caller supplies the kind, as it isn't read from the message.
AudioLinkPacket toAudioPacket(const auto& message, uint8_t kind, const Arrival& arrival) {
  auto packet = numberedPacket<AudioLinkPacket>(message, message.payload, arrival);
  packet.timestamp = message.timestamp;
  packet.payloadType = message.payloadType;
  packet.kind = kind;
  return packet;
}

VideoLinkPacket toVideoPacket(const auto& message, const Arrival& arrival) {
  auto packet = numberedPacket<VideoLinkPacket>(message, message.payload, arrival);
  packet.frameNumber = message.info.frameNumber;
  packet.frameKind = message.info.frameKind();
  packet.streamType = message.info.streamType();
  packet.framePackets = message.info.framePackets;
  packet.packetIndex = message.info.packetIndex;
  packet.codec = message.info.codec;
  packet.flags = message.info.flags;
  packet.version = message.info.version;
  return packet;
}

// More specialized than the overload above, so the compiler prefers it for the older messages,
// which have no `info`. Their stream type is part of the message's type and not a field.
template <uint16_t kUri, uint8_t kStreamType>
VideoLinkPacket toVideoPacket(const VosVideoStreamMessage<kUri, kStreamType>& message,
                              const Arrival& arrival) {
  using namespace older_video;
  auto packet = numberedPacket<VideoLinkPacket>(message, message.payload, arrival);
  packet.frameNumber = message.frameNumber;
  packet.streamType = kStreamType;
  // A key frame needs its own bit set and the other one clear: 0x10 is a key frame, while 0x90 and
  // 0 are plain frames.
  packet.frameKind =
      (message.flags & (kKeyFrame | kNoKeyFrame)) == kKeyFrame ? kKeyFrameKind : kPlainFrameKind;
  packet.codec = message.flags & kOtherCodec ? kFlaggedCodec : kUsualCodec;
  return packet;
}

inline PeerLinkPacket toPeerPacket(const VosPeerMessage& message, const Arrival& arrival) {
  return numberedPacket<PeerLinkPacket>(message, message.message, arrival);
}

template <class M>
StreamLinkPacket toStreamPacket(const M& message, const Arrival& arrival) {
  auto packet = arrivedPacket<StreamLinkPacket>(message.uid, message.data, arrival);
  packet.streamId = message.streamId;
  packet.streamSeq = message.seq;
  packet.sendTimeMs = message.sendTimeMs;
  // These messages have no sender clock, so the low 16 bits of the sending time stand in: 70000
  // becomes 4464.
  packet.senderClock = static_cast<uint16_t>(message.sendTimeMs);
  // Decided at compile time, because the other message types need not have a requestWord; their
  // packets keep the default.
  if constexpr (std::is_same_v<M, VosStreamMessageResend>) packet.requestWord = message.requestWord;
  return packet;
}

}  // namespace vocta::rtc
