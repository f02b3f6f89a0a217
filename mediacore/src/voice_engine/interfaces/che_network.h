#pragma once

#include <cstdint>

namespace VoctaRTC {

class AudioEngine;
class ChETransport;
class Transport;

// Where voice packets leave and enter the engine. Operations return 0, or -1 when they fail, which
// ChEBase::LastError explains.
class ChENetwork {
 public:
  // Returns null for null.
  static ChENetwork* GetInterface(AudioEngine* engine);
  virtual int Release() = 0;

  // The transport is for RTP, which this engine doesn't send.
  virtual int RegisterExternalTransport(Transport& transport) = 0;
  virtual int DeRegisterExternalTransport() = 0;

  // Without a transport voice packets are dropped. It isn't called after DeRegisterChETransport.
  virtual int RegisterChETransport(ChETransport& transport) = 0;
  virtual int DeRegisterChETransport() = 0;

  // Both check their arguments and drop the packet. RTCP also asks where playout is, and records it as an
  // error when that can't be told.
  virtual int ReceivedRTPPacket(const void* packet, int length) = 0;
  virtual int ReceivedRTCPPacket(const void* packet, int length) = 0;

  // Takes a voice packet of a remote user, with the values that its sender's ChETransport got beside it. All
  // calls come from one thread. Returns 1 for a packet without frames, or whose frames all came too late.
  virtual int ReceivedRawPacket(uint32_t uid, const void* packet, uint16_t length, int payload_type,
                                uint32_t timestamp, uint16_t sequence_number) = 0;

 protected:
  ~ChENetwork() = default;
};

}  // namespace VoctaRTC
