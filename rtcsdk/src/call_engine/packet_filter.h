#pragma once

#include "call_engine/link_packet.h"

// Every packet of a call passes a chain of filters on its way in or out. A filter answers 0 to let the packet
// go on to the next; any other value ends its way.
namespace vocta::rtc {

class AudioFilter {
 public:
  virtual ~AudioFilter() = default;
  virtual int onAudioPacket(AudioLinkPacket& packet) = 0;
};

class VideoFilter {
 public:
  virtual ~VideoFilter() = default;
  virtual int onVideoPacket(VideoLinkPacket& packet) = 0;
};

class PeerMessageFilter {
 public:
  virtual ~PeerMessageFilter() = default;
  virtual int onPeerMessage(PeerLinkPacket& packet) = 0;
};

class StreamFilter {
 public:
  virtual ~StreamFilter() = default;
  virtual int onStreamMessage(StreamLinkPacket& packet) = 0;
  // A message that was asked for again.
  virtual int onStreamMessageResend(StreamLinkPacket& packet) = 0;
};

}  // namespace vocta::rtc
