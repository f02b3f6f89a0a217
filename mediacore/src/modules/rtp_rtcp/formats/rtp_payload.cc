#include "modules/rtp_rtcp/formats/rtp_payload.h"

#include "modules/rtp_rtcp/formats/rtp_utility.h"

namespace VoctaRTC::RtpUtility {

Payload Payload::Audio(std::string_view name, uint32_t frequency, uint8_t channels, uint32_t rate) {
  return {.name = std::string(name.substr(0, kMaxNameLength)),
          .audio = true,
          .specifics = {.audio = {frequency, channels, rate}}};
}

Payload Payload::Video(std::string_view name, uint32_t max_rate) {
  RtpVideoCodecTypes type = kRtpVideoGeneric;
  if (HasPrefix(name, "VP8")) type = kRtpVideoVp8;
  if (HasPrefix(name, "H264")) type = kRtpVideoH264;
  return {.name = std::string(name.substr(0, kMaxNameLength)), .specifics = {.video = {type, max_rate}}};
}

bool Payload::HasName(std::string_view other) const { return StringCompare(name, other, kMaxNameLength); }

bool Payload::IsAudioOf(uint32_t frequency, uint32_t rate) const {
  const PayloadUnion::Audio& own = specifics.audio;
  return audio && own.frequency == frequency && (own.rate == rate || own.rate == 0 || rate == 0);
}

}  // namespace VoctaRTC::RtpUtility
