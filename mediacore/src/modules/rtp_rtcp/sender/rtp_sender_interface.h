#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "modules/rtp_rtcp/pacing/paced_sender.h"
#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {

using PacketBuffer = std::array<uint8_t, kPacketBufferSize>;

// An encoded frame; all of it is lent.
struct OutgoingFrame {
  PacketPlace PlaceOf(int32_t packet_count, int32_t packet_index) const {
    return {type, frame_number, packet_count, packet_index, stream_index};
  }

  FrameType type = kFrameEmpty;
  int8_t payload_type = -1;
  uint32_t timestamp = 0;  // without the start timestamp
  int64_t capture_time_ms = -1;
  std::span<const uint8_t> payload = {};
  const RTPFragmentationHeader* fragmentation = nullptr;
  const RTPVideoTypeHeader* type_header = nullptr;
  uint32_t frame_number = PacketPlace::kNoFrame;
  int32_t stream_index = 0;
};

struct RtpHeaderFields {
  int8_t payload_type = 0;
  bool marker = false;
  std::optional<uint32_t> capture_timestamp = {};  // without it, the last timestamp + 1
  int64_t capture_time_ms = -1;
  int32_t stream_index = 0;  // the low stream counts its own sequence numbers
  bool plain = false;        // 12 bytes: no CSRCs, no extensions
};

struct SendOptions {
  int64_t capture_time_ms = -1;
  StorageType storage = kDontStore;
  PacedSender::Priority priority = PacedSender::kNormalPriority;
  PacketPlace place = {};
};

// The RTP sender, as its audio and video parts see it.
class RTPSenderInterface {
 public:
  virtual ~RTPSenderInterface() = default;

  virtual uint32_t SSRC() const = 0;
  // The timestamp of the last header.
  virtual uint32_t Timestamp() const = 0;
  // The main stream's next number.
  virtual uint16_t SequenceNumber() const = 0;
  // Uses up that stream's next number, and returns it.
  virtual uint16_t IncrementSequenceNumber(int32_t stream_index) = 0;

  // Uses up a sequence number, and returns the length.
  virtual uint16_t BuildRTPheader(uint8_t* packet, const RtpHeaderFields& fields) = 0;
  virtual uint16_t RTPHeaderLength() const = 0;
  // The lengths of a whole packet, of what is left of it for data, and of the headers below RTP.
  virtual uint16_t MaxPayloadLength() const = 0;
  virtual uint16_t MaxDataPayloadLength() const = 0;
  virtual uint16_t PacketOverHead() const = 0;
  virtual uint16_t ActualSendBitrateKbit() const = 0;

  // Three ways out: RTP packets take the first, which goes on through the second; those of the packet FEC
  // begin there, unless the pacer has them; and the back channel's messages take the third.

  // Stamps, stores and counts the packet, and sends it now or when the pacer says. Returns 0 or -1.
  virtual int32_t SendToNetwork(std::span<uint8_t> packet, size_t header_length,
                                const SendOptions& options) = 0;
  // Sends the packet as it is and at once; returns false only without a transport.
  virtual bool SendPacketToNetwork(std::span<const uint8_t> packet, const PacketPlace& place) = 0;
  virtual bool SendMessageToNetwork(uint32_t uid, std::span<const uint8_t> datagram) = 0;
  // Returns -1 without a pacer.
  virtual int32_t PacedSenderUpdateBitrate(int32_t target_kbps, int32_t max_padding_kbps,
                                           int32_t pad_up_to_kbps) = 0;
};

}  // namespace VoctaRTC
