#pragma once

#include "context/call_context.h"
#include "protocol/link_packet.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {

// A voice packet made here as a VosAudioMessage of any uri. The payload stays the packet's.
template <class Message>
Message audioMessage(const AudioLinkPacket& packet, const CallSession& session) {
  Message message;
  message.cid = session.channelId;
  message.uid = session.uid;
  message.seq = packet.seq;
  message.senderClock = packet.senderClock;
  message.length = static_cast<uint16_t>(packet.payload.size() + Message::kLengthOverhead);
  message.payloadType = packet.payloadType;
  message.timestamp = packet.timestamp;
  message.payload = packet.payload;
  return message;
}

}  // namespace vocta::rtc
