#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "common_rtp/rtp_records.h"

// What the sending and the receiving side of RTP share with each other and with the video engine.
namespace VoctaRTC {

inline constexpr uint16_t kIpPacketSize = 1400;
inline constexpr uint16_t kIpUdpOverhead = 28;
inline constexpr uint16_t kMaxRtpPacketSize = kIpPacketSize - kIpUdpOverhead;
inline constexpr size_t kRtxHeaderSize = 2;  // the original sequence number (RFC 4588)
// Holds any packet that we send, with all headers and wrappings.
inline constexpr size_t kPacketBufferSize = 1600;

enum RTPExtensionType : int32_t {
  kRtpExtensionNone = 0,
  kRtpExtensionTransmissionTimeOffset = 1,
  kRtpExtensionAudioLevel = 2,
  kRtpExtensionAbsoluteSendTime = 3,
  kRtpExtensionVideoRotation = 4,
};

enum StorageType : int32_t { kDontStore = 0, kDontRetransmit = 1, kAllowRetransmission = 2 };

enum RtxMode : int32_t {
  kRtxOff = 0,
  kRtxRetransmitted = 1,  // and padding
  kRtxAll = 2,            // also a copy of every packet that may be retransmitted
};

// Bits that say which video packets may be retransmitted.
enum RetransmissionMode : uint8_t {
  kRetransmitFecPackets = 0x1,
  kRetransmitBaseLayer = 0x2,
  kRetransmitHigherLayers = 0x4,
};

enum NACKMethod : int32_t { kNackOff = 0, kNackRtcp = 2 };

enum KeyFrameRequestMethod : int32_t {
  kKeyFrameReqFirRtp = 1,
  kKeyFrameReqPliRtcp = 2,
  kKeyFrameReqFirRtcp = 3,
};

// Where an outgoing packet stands in its frame. As it starts, it belongs to none.
struct PacketPlace {
  static constexpr uint32_t kNoFrame = 0xFFFFFFFF;

  FrameType frame_type = kVideoFrameKey;
  uint32_t frame_number = kNoFrame;
  int32_t packet_count = 0;
  int32_t packet_index = 0;
  int32_t stream_index = 0;  // 0 is the main stream, any other the low one
};

// The way out for all packets. They are lent for the call.
class Transport {
 public:
  virtual ~Transport() = default;
  // The channel is the module's id. The result isn't looked at.
  virtual int32_t SendPacket(int32_t channel, std::span<const uint8_t> packet, const PacketPlace& place) = 0;
  // Sends a back-channel datagram; the channel is the remote user's id. A result above 0 means sent.
  virtual int32_t SendRTCPPacket(int32_t channel, std::span<const uint8_t> packet) = 0;
};

// Takes what the receiving side has unpacked.
class RtpData {
 public:
  virtual ~RtpData() = default;
  // Returns 0 when the payload is accepted.
  virtual int32_t OnReceivedPayloadData(std::span<const uint8_t> payload, const VrtcRTPHeader& header) = 0;
  // Takes a whole RTP packet that was inside RED, or was rebuilt.
  virtual bool OnRecoveredPacket(std::span<const uint8_t> packet) = 0;
};

// Hears of changes in a received stream.
class RtpFeedback {
 public:
  virtual ~RtpFeedback() = default;
  // Returns -1 when there is no such decoder.
  virtual int32_t OnInitializeDecoder(int32_t id, int8_t payload_type, const char* name, int32_t frequency,
                                      uint8_t channels, uint32_t rate) = 0;
  virtual void OnIncomingSSRCChanged(int32_t id, uint32_t ssrc) = 0;
  virtual void OnIncomingCSRCChanged(int32_t id, uint32_t csrc, bool added) = 0;
  virtual void ResetStatistics(uint32_t ssrc) = 0;
};

class RtpAudioFeedback {
 public:
  virtual ~RtpAudioFeedback() = default;
  virtual void OnPlayTelephoneEvent(int32_t id, uint8_t event, uint16_t length_ms, uint8_t volume) = 0;
};

// Objects of the process that accept every call and do nothing.
RtpData* NullObjectRtpData();
RtpFeedback* NullObjectRtpFeedback();
RtpAudioFeedback* NullObjectRtpAudioFeedback();

}  // namespace VoctaRTC
