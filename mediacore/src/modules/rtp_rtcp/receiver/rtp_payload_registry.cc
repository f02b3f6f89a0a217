/*
 * Maps the payload types of incoming RTP packets to codecs and answers lookups in both directions.
 * The strategy holds what differs between audio and video, such as when two payloads count as the
 * same codec. Registering a new type also notes RED and ULPFEC and forgets the last received
 * types. For retransmissions, SetRtxStatus and SetIncomingPayloadType record the RTX SSRC and the
 * latest media type, which RestoreOriginalPacket needs to rebuild a media packet. Find,
 * UpdateRegistered and RemoveSameCodec expect their caller to hold lock_.
 */
#include "modules/rtp_rtcp/receiver/rtp_payload_registry.h"

#include <algorithm>
#include <utility>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

using namespace RtpUtility;

// Video is matched by name alone: frequency, channels and rate are ignored, and the rate is only
// stored as a maximum. One codec may have several payload types at once.
class RTPPayloadVideoStrategy final : public RTPPayloadStrategy {
  bool CodecsMustBeUnique() const override { return false; }
  bool PayloadIsCompatible(const Payload& payload, uint32_t, uint8_t, uint32_t) const override {
    return !payload.audio;
  }
  void UpdatePayloadRate(Payload& payload, uint32_t rate) const override {
    payload.specifics.video.max_rate = rate;
  }
  Payload CreatePayloadType(std::string_view name, int8_t, uint32_t, uint8_t, uint32_t rate) const override {
    Payload payload = Payload::Video(name, rate);
    if (HasPrefix(name, "ULPFEC")) payload.specifics.video.codec_type = kRtpVideoNone;
    return payload;
  }
  int32_t GetPayloadTypeFrequency(const Payload&) const override { return kVideoPayloadTypeFrequency; }
};

// Audio compares frequency, channels and rate as well. A codec has a single payload type here, so
// registering it under another one moves it.
class RTPPayloadAudioStrategy final : public RTPPayloadStrategy {
  bool CodecsMustBeUnique() const override { return true; }
  bool PayloadIsCompatible(const Payload& payload, uint32_t frequency, uint8_t channels,
                           uint32_t rate) const override {
    return payload.IsAudioOf(frequency, rate) && payload.specifics.audio.channels == channels;
  }
  void UpdatePayloadRate(Payload& payload, uint32_t rate) const override {
    payload.specifics.audio.rate = rate;
  }
  Payload CreatePayloadType(std::string_view name, int8_t, uint32_t frequency, uint8_t channels,
                            uint32_t rate) const override {
    return Payload::Audio(name, frequency, channels, rate);
  }
  int32_t GetPayloadTypeFrequency(const Payload& payload) const override {
    return static_cast<int32_t>(payload.specifics.audio.frequency);
  }
};

// With the marker bit these would read as RTCP packet types.
bool IsReserved(int8_t payload_type) {
  // The marker bit adds 128: 64 becomes 192, and 72 to 79 become 200 to 207.
  return payload_type == 64 || (payload_type >= 72 && payload_type <= 79);
}

}  // namespace

std::unique_ptr<RTPPayloadStrategy> RTPPayloadStrategy::CreateStrategy(bool handles_audio) {
  if (handles_audio) return std::make_unique<RTPPayloadAudioStrategy>();
  return std::make_unique<RTPPayloadVideoStrategy>();
}

// Returns -1 for a reserved type or one that holds a different audio codec, else 0. `created_new`
// may be null; it becomes true only for a new media codec, not for RED, ULPFEC or a repeated
// registration.
int32_t RTPPayloadRegistry::RegisterReceivePayload(std::string_view name, int8_t payload_type,
                                                   uint32_t frequency, uint8_t channels, uint32_t rate,
                                                   bool* created_new) {
  if (created_new) *created_new = false;
  if (IsReserved(payload_type)) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s invalid payloadtype:%d", __func__, payload_type);
    return -1;
  }
  std::scoped_lock hold(lock_);
  // A known type is settled before RemoveSameCodec, which could otherwise erase the very entry
  // that is to be updated.
  if (payloads_.contains(payload_type)) {
    return UpdateRegistered(payload_type, name, frequency, channels, rate);
  }
  if (strategy_->CodecsMustBeUnique()) RemoveSameCodec(name, frequency, channels, rate);

  Payload payload{.name = std::string(name.substr(0, Payload::kMaxNameLength))};
  if (HasPrefix(name, "red")) {
    red_payload_type_ = payload_type;
  } else if (HasPrefix(name, "ulp")) {
    ulpfec_payload_type_ = payload_type;
  } else {
    payload = strategy_->CreatePayloadType(name, payload_type, frequency, channels, rate);
    if (created_new) *created_new = true;
  }
  payloads_.emplace(payload_type, std::move(payload));
  // -1 stands for no type, so the next packet counts as a change even when its type is the same as
  // before.
  last_received_payload_type_ = -1;
  last_received_media_payload_type_ = -1;
  return 0;
}

// Takes the new rate when the codec is the same. Video under another name also returns 0, but the
// old codec stays: H264 on the type of VP8 changes nothing. Only audio refuses a mismatch.
int32_t RTPPayloadRegistry::UpdateRegistered(int8_t payload_type, std::string_view name, uint32_t frequency,
                                             uint8_t channels, uint32_t rate) {
  Payload& payload = payloads_.at(payload_type);
  if (payload.HasName(name) && strategy_->PayloadIsCompatible(payload, frequency, channels, rate)) {
    strategy_->UpdatePayloadRate(payload, rate);
    return 0;
  }
  if (!payload.audio) return 0;
  Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s invalid argument payload_type:%d already registered",
             "RegisterReceivePayload", payload_type);
  return -1;
}

// Makes way for a codec that comes under a new type. With L16 at 16000 Hz on 96, registering the
// same on 97 erases 96, while an entry for L16 at 8000 Hz stays.
void RTPPayloadRegistry::RemoveSameCodec(std::string_view name, uint32_t frequency, uint8_t channels,
                                         uint32_t rate) {
  std::erase_if(payloads_, [&](const auto& entry) {
    const Payload& payload = entry.second;
    return payload.HasName(name) && (!payload.audio || HasPrefix(name, "red") ||
                                     strategy_->PayloadIsCompatible(payload, frequency, channels, rate));
  });
}

int32_t RTPPayloadRegistry::DeRegisterReceivePayload(int8_t payload_type) {
  std::scoped_lock hold(lock_);
  if (payloads_.erase(payload_type) > 0) return 0;
  Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s failed to find payload_type:%d", __func__, payload_type);
  return -1;
}

// Audio must match in frequency and channels, and in rate unless `rate` is 0; for video the name
// is enough. The first match wins, and without one `payload_type` is left untouched.
int32_t RTPPayloadRegistry::ReceivePayloadType(std::string_view name, uint32_t frequency, uint8_t channels,
                                               uint32_t rate, int8_t* payload_type) const {
  if (!payload_type) {
    Trace::Add(kTraceError, kTraceRtpRtcp, id_, "%s invalid argument", __func__);
    return -1;
  }
  std::scoped_lock hold(lock_);
  for (const auto& [type, payload] : payloads_) {
    const PayloadUnion::Audio& audio = payload.specifics.audio;
    const bool same_audio =
        audio.frequency == frequency && audio.channels == channels && (rate == 0 || audio.rate == rate);
    if (!payload.HasName(name) || (payload.audio && !same_audio)) continue;
    *payload_type = type;
    return 0;
  }
  return -1;
}

// The pointer is good only while lock_ is held, so callers copy what they need before releasing
// it.
const Payload* RTPPayloadRegistry::Find(uint8_t payload_type) const {
  const auto entry = payloads_.find(static_cast<int8_t>(payload_type));
  return entry == payloads_.end() ? nullptr : &entry->second;
}

std::optional<Payload> RTPPayloadRegistry::PayloadTypeToPayload(uint8_t payload_type) const {
  std::scoped_lock hold(lock_);
  const Payload* const payload = Find(payload_type);
  return payload ? std::optional(*payload) : std::nullopt;
}

bool RTPPayloadRegistry::GetPayloadSpecifics(uint8_t payload_type, PayloadUnion* specifics) const {
  std::scoped_lock hold(lock_);
  const Payload* const payload = Find(payload_type);
  if (payload) *specifics = payload->specifics;
  return payload != nullptr;
}

int32_t RTPPayloadRegistry::GetPayloadTypeFrequency(uint8_t payload_type) const {
  std::scoped_lock hold(lock_);
  const Payload* const payload = Find(payload_type);
  return payload ? strategy_->GetPayloadTypeFrequency(*payload) : -1;
}

void RTPPayloadRegistry::SetRtxStatus(bool enable, uint32_t ssrc) {
  std::scoped_lock hold(lock_);
  // An empty optional equals no SSRC, so turning RTX off makes IsRtx false for every packet.
  rtx_ssrc_ = enable ? std::optional(ssrc) : std::nullopt;
}

bool RTPPayloadRegistry::RtxEnabled() const {
  std::scoped_lock hold(lock_);
  return rtx_ssrc_.has_value();
}

void RTPPayloadRegistry::SetRtxPayloadType(int32_t payload_type) {
  std::scoped_lock hold(lock_);
  rtx_payload_type_ = static_cast<int8_t>(payload_type);
}

bool RTPPayloadRegistry::IsRtx(const RTPHeader& header) const {
  std::scoped_lock hold(lock_);
  return header.ssrc == rtx_ssrc_;
}

void RTPPayloadRegistry::SetIncomingPayloadType(const RTPHeader& header) {
  std::scoped_lock hold(lock_);
  // RTX packets are left out, as their own type would overwrite the media type that
  // RestoreOriginalPacket puts back.
  if (header.ssrc != rtx_ssrc_) incoming_payload_type_ = static_cast<int8_t>(header.payload_type);
}

// An RTX packet carries the original sequence number in two bytes between header and payload. The
// copy takes that number and `media_ssrc` into its header and closes the gap, so 114 bytes become
// 112. The result is a view into `buffer`, or empty on failure, when `buffer` may have been
// written already.
std::span<const uint8_t> RTPPayloadRegistry::RestoreOriginalPacket(std::span<uint8_t> buffer,
                                                                   std::span<const uint8_t> packet,
                                                                   uint32_t media_ssrc,
                                                                   const RTPHeader& header) const {
  const size_t payload_offset = header.header_length + kRtxHeaderSize;
  // Has to come first: the subtraction would wrap and the number be read past the end if the
  // packet were shorter.
  if (packet.size() < payload_offset || packet.size() - kRtxHeaderSize > buffer.size()) return {};
  uint8_t* const restored = buffer.data();
  std::ranges::copy(packet.subspan(payload_offset),
                    std::copy_n(packet.data(), header.header_length, restored));
  AssignUWord16ToBuffer(restored + kSequenceNumberOffset, BufferToUWord16(&packet[header.header_length]));
  AssignUWord32ToBuffer(restored + kSsrcOffset, media_ssrc);

  std::scoped_lock hold(lock_);
  // Without an RTX payload type the packet keeps the type it came with. With one, a media packet
  // must have come before, or the type to restore is unknown.
  if (rtx_payload_type_ != -1) {
    if (header.payload_type != rtx_payload_type_ || incoming_payload_type_ == -1) {
      Trace::Add(kTraceWarning, kTraceRtpRtcp, id_, "Incorrect RTX configuration, dropping packet.");
      return {};
    }
    SetPayloadType(restored, incoming_payload_type_);
  }
  return buffer.first(packet.size() - kRtxHeaderSize);
}

int8_t RTPPayloadRegistry::red_payload_type() const {
  std::scoped_lock hold(lock_);
  return red_payload_type_;
}

int8_t RTPPayloadRegistry::ulpfec_payload_type() const {
  std::scoped_lock hold(lock_);
  return ulpfec_payload_type_;
}

int8_t RTPPayloadRegistry::last_received_payload_type() const {
  std::scoped_lock hold(lock_);
  return last_received_payload_type_;
}

void RTPPayloadRegistry::set_last_received_payload_type(int8_t payload_type) {
  std::scoped_lock hold(lock_);
  last_received_payload_type_ = payload_type;
}

bool RTPPayloadRegistry::ReportMediaPayloadType(uint8_t payload_type) {
  std::scoped_lock hold(lock_);
  const auto type = static_cast<int8_t>(payload_type);
  // True when the type is the same as last time. Storing and comparing under one lock leaves no
  // gap for another thread.
  return std::exchange(last_received_media_payload_type_, type) == type;
}

}  // namespace VoctaRTC
