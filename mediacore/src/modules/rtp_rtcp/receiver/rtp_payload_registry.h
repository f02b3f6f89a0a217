#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>

#include "modules/rtp_rtcp/formats/rtp_payload.h"

namespace VoctaRTC {

// How the registry treats payloads of one medium.
class RTPPayloadStrategy {
 public:
  static std::unique_ptr<RTPPayloadStrategy> CreateStrategy(bool handles_audio);

  virtual ~RTPPayloadStrategy() = default;
  // Whether a codec that gets a second payload type loses its first.
  virtual bool CodecsMustBeUnique() const = 0;
  virtual bool PayloadIsCompatible(const RtpUtility::Payload& payload, uint32_t frequency, uint8_t channels,
                                   uint32_t rate) const = 0;
  virtual void UpdatePayloadRate(RtpUtility::Payload& payload, uint32_t rate) const = 0;
  virtual RtpUtility::Payload CreatePayloadType(std::string_view name, int8_t payload_type,
                                                uint32_t frequency, uint8_t channels,
                                                uint32_t rate) const = 0;
  virtual int32_t GetPayloadTypeFrequency(const RtpUtility::Payload& payload) const = 0;
};

// What the payload types of received packets mean. A payload type of -1 is none; int32_t results are 0 or -1.
// Callable from any thread.
class RTPPayloadRegistry {
 public:
  RTPPayloadRegistry(int32_t id, std::unique_ptr<RTPPayloadStrategy> strategy)
      : id_(id), strategy_(std::move(strategy)) {}

  // A name that begins with "red" or "ulp" makes it the type of RED or ULPFEC. A video type that is taken
  // keeps its meaning, without an error. `created_new` may be null.
  int32_t RegisterReceivePayload(std::string_view name, int8_t payload_type, uint32_t frequency,
                                 uint8_t channels, uint32_t rate, bool* created_new);
  int32_t DeRegisterReceivePayload(int8_t payload_type);
  // Finds the lowest type of that name; for audio also of that frequency, channels and, unless it is 0, rate.
  int32_t ReceivePayloadType(std::string_view name, uint32_t frequency, uint8_t channels, uint32_t rate,
                             int8_t* payload_type) const;
  std::optional<RtpUtility::Payload> PayloadTypeToPayload(uint8_t payload_type) const;
  bool GetPayloadSpecifics(uint8_t payload_type, PayloadUnion* specifics) const;
  // Returns the frequency in Hz, or -1.
  int32_t GetPayloadTypeFrequency(uint8_t payload_type) const;

  void SetRtxStatus(bool enable, uint32_t ssrc);
  bool RtxEnabled() const;
  void SetRtxPayloadType(int32_t payload_type);
  // Notes the type that RestoreOriginalPacket gives back; RTX packets don't count.
  void SetIncomingPayloadType(const RTPHeader& header);
  // Writes the media packet inside an RTX packet to `buffer`. The result is empty when there is none or it
  // doesn't fit.
  std::span<const uint8_t> RestoreOriginalPacket(std::span<uint8_t> buffer, std::span<const uint8_t> packet,
                                                 uint32_t media_ssrc, const RTPHeader& header) const;

  bool IsRed(const RTPHeader& header) const { return header.payload_type == red_payload_type(); }
  bool IsRtx(const RTPHeader& header) const;
  bool IsEncapsulated(const RTPHeader& header) const { return IsRed(header) || IsRtx(header); }
  int8_t red_payload_type() const;
  int8_t ulpfec_payload_type() const;

  // These are for the receiver. A new registration makes both last types none.
  int8_t last_received_payload_type() const;
  void set_last_received_payload_type(int8_t payload_type);
  // Returns true when the type is the same as last time.
  bool ReportMediaPayloadType(uint8_t payload_type);

 private:
  int32_t UpdateRegistered(int8_t payload_type, std::string_view name, uint32_t frequency, uint8_t channels,
                           uint32_t rate);
  void RemoveSameCodec(std::string_view name, uint32_t frequency, uint8_t channels, uint32_t rate);
  const RtpUtility::Payload* Find(uint8_t payload_type) const;

  const int32_t id_;
  const std::unique_ptr<RTPPayloadStrategy> strategy_;
  mutable std::mutex lock_;
  std::map<int8_t, RtpUtility::Payload> payloads_;
  int8_t red_payload_type_ = -1;
  int8_t ulpfec_payload_type_ = -1;
  int8_t incoming_payload_type_ = -1;
  int8_t last_received_payload_type_ = -1;
  int8_t last_received_media_payload_type_ = -1;
  std::optional<uint32_t> rtx_ssrc_;  // while RTX is on
  int8_t rtx_payload_type_ = -1;
};

}  // namespace VoctaRTC
